import { expect, test, vi } from 'vitest';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { uploadFiles } from '../../api/uploads/uploads';
import { executeLocalAgentSkill, type SkillContext } from './executeLocalAgentSkill';

vi.mock('../../api/uploads/uploads');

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

const asFound = (id: string) => ({ id, name: id, kind: 'image', mimeType: 'image/pjpeg' });
const readLocalAssetFile = async (id: string) => ({
  ok: id !== 'deleted',
  bytes: new TextEncoder().encode(id === 'renamed' ? 'a text' : 'GIF89a'),
  name: `${id}.jfif`,
});

test.each([
  ['passes over files that can not be used', ['deleted', 'a', 'renamed', 'b'], ['a', 'b']],
  ['tells the first refusal if nothing is left', ['deleted', 'renamed'], '读取「deleted」失败'],
  ['fails when an upload fails', ['a', 'unsent', 'b'], '素材上传失败'],
  ['ends when it was stopped while a file was read', ['a', 'stopped'], '本地任务已停止'],
  ['ends when it was stopped during the last upload', ['a', 'sent late'], '本地任务已停止'],
])('a search %s', async (_, found, expected) => {
  let isStopped = false;
  const check = () => {
    if (isStopped) throw new UserRefusal('本地任务已停止');
  };
  vi.stubGlobal('orvanta', {
    listLocalAssets: async () => ({ items: found.map(asFound) }),
    readLocalAssetFile: async (id: string) => {
      isStopped = id === 'stopped';
      return readLocalAssetFile(id);
    },
  });
  vi.mocked(uploadFiles).mockImplementation(async (_, [file]) => {
    if (isStopped || file?.name === 'unsent.jpg') throw new UserRefusal('素材上传失败');
    isStopped = file?.name === 'sent late.jpg';
    return [`https://files.test/${file?.name}`];
  });
  const searching = executeLocalAgentSkill('asset_search', {}, { ...context, check });
  if (typeof expected === 'string') await expect(searching).rejects.toThrow(expected);
  else
    expect(await searching).toMatchObject({
      items: expected.map((id) => ({ asset_id: id, url: `https://files.test/${id}.jpg` })),
    });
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
