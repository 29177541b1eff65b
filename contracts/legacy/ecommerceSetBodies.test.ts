/*
 * Checks the bodies sent to analyse and to generate a set of e-commerce pictures, and the paths of
 * their tasks. Small factories make a valid request, and each test overrides a few fields to see
 * what is rebuilt, dropped or refused. The constants beginning with `sent` hold the outgoing form
 * of the same asset, mention and item, with names in snake case.
 */
import { describe, expect, test } from 'vitest';
import type { PlainRecord } from '../values/records';
import {
  buildEcommerceSetAnalyzeBody,
  buildEcommerceSetGenerateBody,
  ecommerceSetTaskPath,
} from './ecommerceSetBodies';
import { setPromptQualityRules } from './ecommerceSetPrompts';

const url = 'https://cdn.example.com/1.png';
const anAsset = (fields: PlainRecord = {}) => ({
  token: '@图片1',
  id: 'a1',
  url,
  role: 'product',
  ...fields,
});
/**
 * `id` goes out as `asset_id`, and without a preview of its own the asset uses its `url` as
 * `preview_url`.
 */
const sentAsset = { token: '@图片1', asset_id: 'a1', url, role: 'product', preview_url: url };
/** The label comes second, before the rest of the asset. */
const sentMention = { token: '@图片1', label: '图片1' };
const anItem = (index: number, fields: PlainRecord = {}) => ({
  ...{ index, imageType: '标准主图', ratio: '1:1', references: ['@图片1', '图1'], prompt: '杯子' },
  ...fields,
});
/**
 * Leaves out the prompt, since analysis and generation each add different fields to an item.
 */
const sentItem = { index: 1, image_type: '标准主图', ratio: '1:1', references: ['@图片1'] };

/**
 * Covers more than the index: items with a missing prompt text or an unknown field are refused
 * with the same message.
 */
const INDEX = '套图图片索引必须从 1 连续对应所选数量';
const COUNT = '套图数量必须为 1–12 的整数';
const NOT_UPLOADED = '参考图片尚未上传完成，请稍后再生成';

describe('buildEcommerceSetAnalyzeBody', () => {
  const aRequest = (fields: PlainRecord = {}) => ({
    ...{ client_request_id: 'r1', mode: 'main_image_set', image_count: 1, assets: [anAsset()] },
    ...fields,
  });

  test('sends uploaded pictures, the notes about them and the rules for prompts', () => {
    const mentions = [{ token: '@图片1' }, { token: '@图片2' }, { token: '@图片1', label: '主图', key: 1 }];
    const body = buildEcommerceSetAnalyzeBody(
      aRequest({ notes: { plain_text: ' 夜景 ', mentions }, analysis_requirement: ' 逐张分析 ' }),
    );
    // Compares the JSON text because `toEqual` would ignore the order of the fields, which is
    // fixed here.
    expect(JSON.stringify(body)).toBe(
      JSON.stringify({
        client_request_id: 'r1',
        mode: 'main_image_set',
        image_count: 1,
        language: 'zh',
        assets: [sentAsset],
        notes: { plain_text: '夜景', mentions: [{ ...sentMention, ...sentAsset }] },
        analysis_requirement: '逐张分析',
        prompt_quality_requirements: setPromptQualityRules,
      }),
    );
  });

  test('rebuilds the profile with the fixed output schema', () => {
    // Mixes values to keep with values to correct: 1.6 is rounded to 2, "x" counts as 0, the role
    // of a picture without an asset goes, and an unknown mode becomes `detail_page_set` although
    // the request says `main_image_set`.
    const analysis_profile = {
      ...{ mode: 'other', image_count: 1, output_schema: 'x', provider: 'x', target_items: [anItem(1)] },
      role_counts: { product: '1.6', style: 'x' },
      asset_roles: [
        { token: '@图片1', role: 'product', key: 1 },
        { token: '@图片2', role: 'style' },
      ],
      reference_behaviors: { product: ' keep ', style: ' ' },
      prompt_quality_requirements: { reject_if_missing: ['光线', ''] },
    };
    const body = buildEcommerceSetAnalyzeBody(aRequest({ analysis_profile }));
    const target = { ...sentItem, target_goal: '', prompt_instruction: '' };
    // The targets stand only in the profile, yet they also have to appear at the top level of the
    // body.
    expect(body).toMatchObject({ target_items: [target], analysis_profile: { target_items: [target] } });
    expect(body.analysis_profile).toMatchObject({
      profile_version: '1',
      prompt_owner: 'server',
      mode: 'detail_page_set',
      role_counts: { product: 2, style: 0 },
      asset_roles: [{ token: '@图片1', role: 'product' }],
      reference_behaviors: { product: 'keep' },
      output_schema: { prompt_source: 'server_llm', negative_prompt_visible: false },
    });
    const rules = { ...setPromptQualityRules, reject_if_missing: ['光线'] };
    // The profile replaces just the rule it names, without the blank entry; the other rules keep
    // their defaults.
    expect(body.prompt_quality_requirements).toEqual(rules);
    // `toMatchObject` lets extra fields pass, so the absence of one needs its own check.
    expect(body.analysis_profile).not.toHaveProperty('provider');
  });

  // A count must be a whole number from 1 to 12 and of type number, so "4" is refused too.
  // `target_items` may be absent but not null, and its first index must be 1.
  test.each([
    [{ image_count: 13 }, COUNT],
    [{ image_count: '4' }, COUNT],
    [{ image_count: 4.5 }, COUNT],
    [{ target_items: null }, INDEX],
    [{ target_items: [anItem(2)] }, INDEX],
    [{ analysis_profile: { image_count: 2 } }, '套图分析配置数量与所选数量不一致'],
  ])('refuses %o', (fields, message) => {
    expect(() => buildEcommerceSetAnalyzeBody(aRequest(fields))).toThrow(message);
  });
});

describe('buildEcommerceSetGenerateBody', () => {
  const common = {
    mode: 'main_image_set',
    ratio: '1:1',
    resolution: '1K',
    format: 'jpeg',
    client_request_id: 'r1',
  };
  const aManualSet = (fields: PlainRecord = {}) => ({
    ...{ ...common, input_mode: 'manual', image_count: 1, assets: [anAsset()], items: [anItem(1)] },
    ...fields,
  });
  const prompt = '杯子，比例为1:1，暖光';

  test('ratio mentions are stripped from analysed prompts, not from manual ones', () => {
    const items = [anItem(1, { prompt })];
    const sent = (text: string) => [{ ...sentItem, prompt: text, negative_prompt: '' }];
    // `toEqual` also proves that the extra `token` is not sent, and that `client_model` goes out
    // as `model_id`.
    expect(
      buildEcommerceSetGenerateBody(aManualSet({ items, client_model: 'image_gpt', token: 'x' })),
    ).toEqual({
      ...{ ...common, input_mode: 'manual', image_count: 1, assets: [sentAsset], model_id: 'image_gpt' },
      items: sent(prompt),
    });
    // An `analysis_id` takes the place of input mode, count and assets. The same prompt now loses
    // "，比例为1:1" and keeps the rest.
    const analysed = { ...common, items, analysis_id: 'n1', item_contract_version: 2, model: 'image_gpt' };
    expect(buildEcommerceSetGenerateBody(analysed)).toEqual({
      ...{ ...common, analysis_id: 'n1', item_contract_version: 2, model_id: 'image_gpt' },
      items: sent('杯子，暖光'),
    });
  });

  // Each row spoils one part of a valid manual set. Indexes 1, 2, 4 have a gap; a prompt with
  // nothing but a ratio and an orientation is refused even here; and a local path is caught in the
  // id and the preview as well as in the address. An unknown asset field gives the upload message.
  test.each<[PlainRecord, string]>([
    [{ input_mode: '', items: undefined }, COUNT],
    [{ image_count: 3, items: [anItem(1), anItem(2), anItem(4)] }, INDEX],
    [{ items: [anItem(1, { prompt: '3:4 竖版' })] }, INDEX],
    [{ items: [anItem(1, { price: 1 })] }, INDEX],
    [{ item_contract_version: 3 }, '套图逐图合同版本不受支持'],
    [{ assets: [anAsset({ token: '@图片10' })] }, NOT_UPLOADED],
    [{ assets: [anAsset({ previewUrl: 'data:image/png;base64,AA' })] }, NOT_UPLOADED],
    [{ assets: [anAsset({ id: 'C:/1.png' })] }, NOT_UPLOADED],
    [{ assets: [anAsset({ price: 1 })] }, NOT_UPLOADED],
  ])('refuses %o', (fields, message) => {
    expect(() => buildEcommerceSetGenerateBody(aManualSet(fields))).toThrow(message);
  });
});

test('a task id is URL-encoded in the path', () => {
  // Encoding the slash keeps the id in one path segment. Tasks that generate have no segment for
  // their kind, and a numeric id is accepted.
  expect(ecommerceSetTaskPath('analysis', 'a/b')).toBe('/client/ecommerce-set/analysis/tasks/a%2Fb');
  expect(ecommerceSetTaskPath('generate', 7)).toBe('/client/ecommerce-set/tasks/7');
});
