import { expect, test } from 'vitest';
import { parseBuyerComment } from './buyerComment';
import { buildBuyerShowTask, buyerShowSliceSpec } from './buyerShowTask';

const input = {
  id: 'show-1',
  page: 'buyer_show',
  businessMode: 'domestic',
  session: { actor_user_name: '' },
  productUrl: 'https://files.example/product.jpg',
  productName: ' ',
  category: '女装',
  scene: '',
  outputDir: '/pictures',
} as const;

test.each([
  [{}, /整张母图目标尺寸为 2448x3264，四切后每格为 1224x1632。.*\n画面风格：真实用户照片。$/s],
  [{ resolution: '1K', ratio: '9:16' }, /整张母图目标尺寸为 720x1280，四切后每格为 360x640。/],
  [{ requirePerson: false, style: 'outfit' }, /画面风格：自然商品展示，不出现人物。$/],
  [{ requirePerson: false, style: 'home_natural', strength: 'high' }, /画面风格：居家自然。$/],
  [{ referenceUrl: 'https://files.example/buyer.jpg', strength: 'high' }, /\n买家参考图强度：高。$/],
])('words the prompt for %j', (choice, words) => {
  expect(buildBuyerShowTask({ ...input, ...choice }).regenerateRequest.payload.prompt).toMatch(words);
});

test.each([
  [{ category: ' ', ratio: '1:3' }, '商品名称或商品类目至少填写一个'],
  [{ ratio: '1:3' }, '请选择当前母图清晰度支持的比例'],
])('refuses %j', (choice, message) => {
  expect(() => buildBuyerShowTask({ ...input, ...choice })).toThrow(message);
});

test('does not cut the result of another kind of request', async () => {
  const task = { ...buildBuyerShowTask(input), regenerateRequest: undefined };
  await expect(buyerShowSliceSpec(task, {})).rejects.toThrow('原任务不属于Vessa3.5买家秀');
});

test.each([
  [{ data: { body: ' 好看 ' } }, '好看'],
  [{ data: 'x', body: 42 }, '42'],
  [{ status: 'FAILED', body: '仍有正文' }, '仍有正文'],
])('reads the comment of %j', (reply, body) => {
  expect(parseBuyerComment(reply)).toBe(body);
});

test.each([
  [{ status: 'Failed' }, '评语生成失败'],
  [{ success: false, body: '正文', msg: '内容不合规' }, '内容不合规'],
])('refuses the comment of %j', (reply, message) => {
  expect(() => parseBuyerComment(reply)).toThrow(message);
});
