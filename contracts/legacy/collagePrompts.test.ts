/*
 * Checks the Chinese prompts that ask an image model for one collage of equal tiles: main images,
 * buyer shows and detail pages. The builders get small inputs, and the tests look for the fixed
 * sentences, sizes and requirement blocks that should or should not come out. The detail tests
 * also pass finished prompts back in, because `ensureDetailMotherPrompt` has to accept its own
 * result unchanged.
 */
import { describe, expect, test } from 'vitest';
import {
  buildBuyerShowMotherPrompt,
  buildDetailMotherPrompt,
  buildProductMainMotherPrompt,
  ensureDetailMotherPrompt,
  stripProductMainMarketLine,
} from './collagePrompts';

/**
 * Takes the text up to the first "。", the same stretch that other code replaces, so a size
 * sentence must not contain that mark earlier. Gives undefined when the sentence is missing.
 */
const sizes = (prompt: string) => prompt.match(/整张母图目标尺寸为 ([^。]+)。/)?.[1];

// "9 : 16" finds the sizes of 9:16 because the lookup drops spaces. 4:5 has no sizes of its own,
// so a main image takes those of 1:1 and a buyer show those of 3:4.
test.each([
  ['3:4', '2160x2880，最终每格裁切后为 1080x1440', '2160x2880，最终每格裁切后为 1080x1440'],
  ['9 : 16', '2016x3584，最终每格裁切后为 1008x1792', '2016x3584，最终每格裁切后为 1008x1792'],
  ['1:1', '2880x2880，最终每格裁切后为 1440x1440', '2880x2880，最终每格裁切后为 1440x1440'],
  ['4:5', '2880x2880，最终每格裁切后为 1440x1440', '2160x2880，最终每格裁切后为 1080x1440'],
])('the sizes of main images and buyer shows at %s', (outputRatio, mainImage, buyerShow) => {
  expect(sizes(buildProductMainMotherPrompt({ outputRatio }))).toBe(mainImage);
  expect(sizes(buildProductMainMotherPrompt({ outputRatio, promptMode: 'combined' }))).toBe(mainImage);
  expect(sizes(buildBuyerShowMotherPrompt({ outputRatio }))).toBe(buyerShow);
  // The ratio is printed as it was given, spaces included; only the lookup drops them.
  expect(buildBuyerShowMotherPrompt({ outputRatio })).toContain(`单格比例 ${outputRatio}。`);
});

describe('buildProductMainMotherPrompt', () => {
  // The position decides the tile: top left, top right, bottom left, bottom right. Blank entries
  // therefore have to stay in the list.
  const manualPrompts = ['', ' 夜景 ', '', '寄给父母'];

  test('the automatic mode leaves out the requirements and the market', () => {
    const prompt = buildProductMainMotherPrompt({ productHint: ' 杯子 ', manualPrompts, platform: '某平台' });
    expect(prompt).toContain('商品名称：杯子\n核心卖点：\n未填写，请根据商品图自动提炼核心卖点。\n\n');
    expect(prompt).toContain('2x2');
    expect(prompt).toContain('母图');
    expect(prompt).not.toMatch(/夜景|寄给父母|某平台/);
  });

  test('the separate mode gives each tile its own requirement', () => {
    const prompt = buildProductMainMotherPrompt({ promptMode: 'separate', manualPrompts });
    const fallback = '根据商品图自动匹配卖点、构图和文案。';
    expect(prompt.slice(prompt.indexOf('四格内容要求：'))).toBe(
      `四格内容要求：\n左上方案：${fallback}\n右上方案：夜景\n左下方案：${fallback}\n右下方案：寄给父母`,
    );
    // With nothing but blanks there is no block at all, neither for the four tiles nor for the
    // combined requirements.
    expect(buildProductMainMotherPrompt({ promptMode: 'separate', manualPrompts: [' '] })).not.toContain(
      '要求：',
    );
  });

  test('the combined mode joins them and names the market', () => {
    const input = { promptMode: 'combined', manualPrompts, businessMode: 'crossBorder' };
    const prompt = buildProductMainMotherPrompt({ ...input, motherPixelSize: '2048x2048' });
    expect(prompt.endsWith('\n用户补充要求：\n夜景\n\n寄给父母')).toBe(true);
    expect(prompt).toContain('\n面向跨境电商，按目标市场');
    expect(sizes(prompt)).toMatch(/^2048x2048，客户端按 2 列 x 2 行等分裁切/);
    // The market line of a main image has no "，文案语言：" part, so the function that strips market
    // lines leaves it alone.
    expect(stripProductMainMarketLine(prompt)).toBe(prompt);
    expect(buildProductMainMotherPrompt({ ...input, businessMode: 'domestic' })).not.toContain('面向');
  });
});

// `regenerateModel` matters only together with a buyer's photo; alone it gives the same text as no
// input.
test.each([
  [{}, '先确定一位成年模特'],
  [{ hasBuyerReference: true }, '唯一的模特'],
  [{ hasBuyerReference: true, regenerateModel: true }, '另选一位成年模特'],
  [{ regenerateModel: true }, '先确定一位成年模特'],
])('the model instructions of a buyer show of %o', (input, model) => {
  const prompt = buildBuyerShowMotherPrompt({ productName: '杯子', category: ' ', ...input });
  expect(prompt).toContain('商品名称 / 类型：杯子。');
  expect(prompt).toContain('【同组人物一致性：必须遵守】');
  expect(prompt).toContain(model);
});

test('a buyer show without people, for another market', () => {
  const prompt = buildBuyerShowMotherPrompt({
    scene: '露营',
    userRequirements: '傍晚',
    businessMode: 'cross',
    requirePerson: false,
  });
  expect(prompt).toContain('商品名称 / 类型：商品。');
  expect(prompt).toContain('\n面向跨境电商，文案语言：English。\n用户补充要求：\n露营\n傍晚\n整组照片只展示');
  expect(prompt).not.toContain('模特');
  expect(stripProductMainMarketLine(prompt)).not.toContain('面向');
});

describe('ensureDetailMotherPrompt', () => {
  const DEMAND = '\n必须返回一张完整拼版母图：固定 3 列网格';

  test('describes the grid around an ordinary prompt', () => {
    const prompt = ensureDetailMotherPrompt('突出保温\n面向国内电商，文案语言：中文。', { detailCount: 9 });
    expect(prompt).toBe(buildDetailMotherPrompt({ detailCount: 9, manualPrompts: ['突出保温'] }));
    expect(prompt).toContain('9 张独立详情页方案，固定布局为 3 列 x 3 行。');
    expect(prompt.endsWith('\n用户补充要求：\n突出保温')).toBe(true);
    // A built prompt already describes its grid and forbids a single page, so a second pass
    // neither wraps it nor adds the demand.
    expect(ensureDetailMotherPrompt(prompt, { detailCount: 9 })).toBe(prompt);
    expect(ensureDetailMotherPrompt(' ', { detailCount: 6 })).toBe(
      buildDetailMotherPrompt({ detailCount: 6 }),
    );
  });

  // Each of these matches the pattern for a grid but not the one for the demand, so the words stay
  // and the demand follows.
  test.each(['按 3 x 3 排列', '3列x2行', '3×2', '按固定网格排列'])(
    'keeps "%s" and demands one picture',
    (own) => {
      expect(ensureDetailMotherPrompt(own, { detailCount: 6 }).startsWith(own + DEMAND)).toBe(true);
    },
  );
});
