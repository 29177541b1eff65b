import { expect, it } from 'vitest';
import { workspaceLabel } from '../../contracts/values/workspaces';
import { assetKindFromUrl, generatedAssetsFromTask, mergeAssetLists } from './generatedAssets';

it.each([
  ['https://x.test/a.MP4?sign=1', 'video'],
  ['blob:video/1', 'video'],
  ['https://x.test/a.mp3', 'audio'],
  ['https://x.test/a.docx', 'document'],
  ['https://x.test/a.mp4.png', 'image'],
  ['orvx-local://preview/L2EvYi5wbmc', 'image'],
])('%s is shown as %s', (address, kind) => {
  expect(assetKindFromUrl(address)).toBe(kind);
});

it('a result of two tasks is one card, its copy in the library another', () => {
  const task = {
    id: 'a',
    businessMode: 'domestic',
    workspace: workspaceLabel('商品主图'),
    resultImages: ['x.png'],
  } as const;
  const [first, second] = [task, { ...task, id: 'b' }].map((of) =>
    generatedAssetsFromTask({ ...of, resultImages: ['x.png'] }),
  );
  const copies = (first ?? []).map((item) => ({ ...item, id: 'copy', hash: 'f0' }));
  const merged = mergeAssetLists([...copies, ...(first ?? [])], second ?? []);
  expect(merged.map(({ id, name }) => [id, name])).toEqual([
    ['copy', '商品主图-1'],
    ['a-0', '商品主图-1'],
  ]);
});

it('a saved video result is a video, although its address has no extension', () => {
  const resultImages = ['orvx-local://preview/L2EvYi5tcDQ'];
  const task = {
    id: 'a',
    businessMode: 'domestic',
    workspace: workspaceLabel('视频生成'),
    page: 'video',
  } as const;
  expect(generatedAssetsFromTask({ ...task, resultImages })).toMatchObject([{ kind: 'video' }]);
});
