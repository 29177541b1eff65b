/*
 * Vitest cases that run the capability filter and the submit-body builder together with the real
 * catalogue lists. Small factories supply a valid option or draft, and each case overrides the
 * fields it is about. The builder cases pass unfiltered capabilities, so they exercise the filter
 * on the way as well.
 */
import { expect, test } from 'vitest';
import { buildPoseSubmitBody } from './buildPoseSubmitBody';
import { filterPoseCapabilities } from './filterPoseCapabilities';
import type { PoseCapabilities, PoseModelOption, PoseSubmitBody } from './poseRequests';

const option = (changes: Partial<PoseModelOption> = {}): PoseModelOption => ({
  generationMode: 'standard',
  sizeTier: '2K',
  aspectRatios: ['1:1'],
  countValues: [1],
  ...changes,
});
const offering = (mode: PoseCapabilities['mode'], modelId: string, ...options: PoseModelOption[]) => ({
  mode,
  models: [{ modelId, displayName: '', options }],
});

// An undefined expectation means the model was dropped because no option survived. In the text
// case the counts 2, 3, 5 shrink to 2, 3, while smart mode allows a count of 1 alone and so loses
// the same kind of option entirely.
test.each<[PoseCapabilities, PoseModelOption[] | undefined]>([
  [offering('smart', 'image_nanoBanana2', option({ countValues: [2, 3] })), undefined],
  [
    offering('text', 'image_nanoBanana2', option({ countValues: [2, 3, 5] })),
    [option({ countValues: [2, 3] })],
  ],
  [offering('image', 'image_gpt', option()), undefined],
  [offering('image', 'unknown', option()), undefined],
  [
    offering(
      'image',
      'image_nanoBanana2_1',
      option(),
      option({ aspectRatios: ['auto', '3:4', '1:8', '1:1'] }),
    ),
    [option({ aspectRatios: ['1:1', '3:4'] })],
  ],
])('filters and merges capabilities %#', (capabilities, options) => {
  expect(filterPoseCapabilities(capabilities).models[0]?.options).toEqual(options);
});

const draft: PoseSubmitBody = {
  clientRequestId: 'AAAAAAAA-0000-4000-8000-000000000000',
  pricingKey: 'key',
  mode: 'image',
  modelId: 'image_nanoBanana2_1',
  customerAssetId: 'photo',
  count: 1,
  sizeTier: '2K',
  generationMode: 'standard',
  conditionKind: 'mannequin',
  aspectRatio: '1:1',
  poseSources: [{ templateId: 't' }],
};
/**
 * The offering follows a changed mode but keeps the draft's model id, so the image_gpt row meets a
 * list that lacks its model.
 */
const build = (changes: Partial<PoseSubmitBody>) =>
  buildPoseSubmitBody({ ...draft, ...changes }, offering(changes.mode ?? 'image', draft.modelId, option()));

test('a body holds the fields of its mode, in wire order', () => {
  // Compared as JSON text because toEqual ignores key order.
  expect(JSON.stringify(build({ textPrompt: 'unused' }))).toBe(JSON.stringify(draft));
});

// The first row breaks two rules and expects the mannequin message, which pins the order of the
// checks. toThrow matches part of a message, so a row may give just its beginning.
test.each<[Partial<PoseSubmitBody>, string]>([
  [{ mode: 'text', clientRequestId: 'bad' }, '文字换姿不使用人偶条件'],
  [{ clientRequestId: draft.clientRequestId.replace('-4', '-9') }, '请求标识无效'],
  [{ pricingKey: ' ' }, '报价已失效'],
  [{ modelId: 'image_gpt' }, '当前图片模型不可用'],
  [{ aspectRatio: '3:4' }, '当前模型不支持所选参数组合'],
  [{ mode: 'smart', poseSources: undefined }, '智能换姿须选择一个有效姿势来源'],
  [{ mode: 'text', conditionKind: undefined, textPrompt: ' ' }, '请输入换姿文字'],
  [{ poseSources: [{ templateId: 't', conditionReceiptId: '' }] }, '每张成品须选择一个有效姿势来源'],
  [{ poseSources: [{ depthReceiptId: 'd' }] }, '每张成品须选择一个有效姿势来源'],
  [
    { conditionKind: undefined, poseSources: [{ conditionReceiptId: 'pm_1' }] },
    '每张成品须选择一个有效姿势来源',
  ],
])('refuses %j', (changes, message) => {
  expect(() => build(changes)).toThrow(message);
});
