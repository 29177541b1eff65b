import { expect, test, vi } from 'vitest';
import { formatContentCopyAll, parseContentPackage } from './ContentPackage';
import { contentResultText, defaultContentDraft, generateContent } from './generateContent';

test.each([
  [{ status: 'failed', data: { body: ' 正文 ' } }, { body: '正文' }],
  [{ title_options: '一个标题', titleOptions: ['不读'] }, { titleOptions: ['一个标题'] }],
  [
    { task_id: 'c1', data: { charged_points: 1, estimated_points: 2 } },
    { chargedPoints: '', estimatedPoints: '2' },
  ],
  [{ task_id: 'c1', charged_points: 0 }, { chargedPoints: '0' }],
])('reads %j', (reply, content) => {
  expect(parseContentPackage(reply)).toMatchObject(content);
});

test.each([
  [{ success: false, body: '正文' }, '文案生成失败'],
  [{ status: 'Failed', message: '余额不足' }, '余额不足'],
  [{ code: 500, message: '余额不足', data: null }, '余额不足'],
  [{ status: 'success', message: 'ok' }, '文案生成失败'],
  [{ code: 200, message: 'ok' }, '文案生成失败'],
])('both kinds of page refuse %j', async (reply, message) => {
  expect(() => parseContentPackage(reply)).toThrow(message);
  const api = { generateContentPackage: async () => reply };
  await expect(generateContent(api, defaultContentDraft)).rejects.toThrow(message);
});

test('the whole text leaves out empty blocks, and gives each topic one hash', () => {
  const content = parseContentPackage({ body: '正文', topics: ['#夏日', '通勤'] });
  expect(formatContentCopyAll(content, false)).toBe(
    '小红书笔记文案\n\n正文文案：\n正文\n\n话题标签：\n#夏日 #通勤',
  );
});

test('a free draft travels in the usage scene, and other field names of the reply are read', async () => {
  const generateContentPackage = vi.fn(async () => ({ data: { script: '脚本', tags: ['a', 0, 'b'] } }));
  const draft = { ...defaultContentDraft, platform: 'tiktok', materialBrief: '海边' };
  const result = await generateContent({ generateContentPackage }, draft);
  expect(generateContentPackage).toHaveBeenCalledWith(
    expect.objectContaining({ platform: 'douyin', usage_scene: '素材说明：海边\n目标时长：30秒' }),
  );
  expect(contentResultText(result)).toBe('正文/脚本文案：\n脚本\n\n话题：a b');
});
