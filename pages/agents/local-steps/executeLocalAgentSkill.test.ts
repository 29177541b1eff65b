import { expect, test, vi } from 'vitest';
import { executeLocalAgentSkill, type SkillContext } from './executeLocalAgentSkill';

const context = { check() {} } as SkillContext;

test.each([
  [3, 3],
  [20, 8],
  [-1, 8],
  [0.5, 8],
  [undefined, 8],
])('a search with the limit %s asks for %i assets', async (limit, asked) => {
  const listLocalAssets = vi.fn(async () => ({ items: [] }));
  vi.stubGlobal('orvanta', { listLocalAssets });
  await executeLocalAgentSkill('asset_search', { limit }, context);
  expect(listLocalAssets).toHaveBeenCalledWith({ query: '', kind: 'image', limit: asked });
});

test('a library that cannot be read is not taken for an empty one', async () => {
  const error = '资产库索引无法读取；文件仍在 /home/a';
  vi.stubGlobal('orvanta', { listLocalAssets: async () => ({ ok: false, items: [], error }) });
  await expect(executeLocalAgentSkill('asset_search', {}, context)).rejects.toThrow('资产库索引已损坏');
});

test.each([{ end_seconds: 300.5 }, { start_seconds: -1 }, { end_seconds: 0 }, { asset_id: 'other' }])(
  'a trim with %j is refused',
  async (changes) => {
    const source = { asset_id: 'a', kind: 'video', url: 'https://a.test/a.mp4' };
    const args = { asset_id: 'a', source, start_seconds: 0, end_seconds: 2, ...changes };
    await expect(executeLocalAgentSkill('video_trim', args, context)).rejects.toThrow(
      '裁剪素材或时间范围无效',
    );
  },
);
