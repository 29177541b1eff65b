import { expect, test, vi } from 'vitest';
import type { CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import { openPracticeCanvas } from '../../../tests/canvasPages';
import type { LocalAssetItem } from '../../library/localAssets';
import { checkPublicMedia } from '../media/nodeMedia';
import { formFromEditorState } from '../models/CanvasGenerationForm';
import { createNodeMedia } from './createNodeMedia';

const FORM = formFromEditorState(
  { logical_model_key: 'image_gpt_2_5', aspect_ratio: '1:1', resolution: '1K' },
  '保温杯',
);

async function openMedia(bridge: object = {}) {
  const canvas = await openPracticeCanvas();
  Object.assign(orvanta, bridge);
  const [notify, reveal] = [vi.fn(), vi.fn()];
  return {
    ...canvas,
    notify,
    reveal,
    media: createNodeMedia({ document: canvas.document, notify, reveal, outputDir: () => '/out' }),
  };
}

test('an upload replaces a picture, also when another computer edits, but never a text, nor with a video', async () => {
  const { media, notify, stored, textId, imageId } = await openMedia();
  const picture = new File(['GIF89a'], 'a.png', { type: 'image/png' });
  const uploading = media.uploadIntoNode(imageId, picture);
  stored.revision += 1;
  expect(media.getState().uploadingNodeIds).toEqual([imageId]);
  expect([await uploading, media.getState().uploadingNodeIds]).toEqual([true, []]);

  expect(await media.uploadIntoNode(textId, picture)).toBe(false);
  expect(await media.uploadIntoNode(imageId, new File(['bytes'], 'b.MOV'))).toBe(false);
  for (const [name, type] of [
    ['c.png', 'image/png'],
    ['d.jfif', 'image/pjpeg'],
  ] as const)
    expect(await media.uploadIntoNode(imageId, new File(['bytes'], name, { type }))).toBe(false);
  expect(notify.mock.calls.flat()).toEqual([
    '素材已添加',
    '图片节点仅支持上传图片文件',
    expect.stringContaining('「c.png」无法识别为图片'),
    expect.stringContaining('「d.jpg」无法识别为图片'),
  ]);
  expect([...stored.nodes.values()].map((node) => node.current_payload?.file_name)).toEqual([
    undefined,
    'a.png',
  ]);
});

test('an upload never replaces what was generated meanwhile, and waits for a run', async () => {
  const { media, document, api, notify, pass, stored, imageId } = await openMedia();
  const picture = new File(['GIF89a'], 'a.png', { type: 'image/png' });
  const put = api.uploadToOss;
  vi.spyOn(api, 'uploadToOss').mockImplementation(async (...call) => {
    await document.submitGeneration(imageId, FORM);
    await pass(60_000);
    return put(...call);
  });
  expect(await media.uploadIntoNode(imageId, picture)).toBe(false);
  await document.submitGeneration(imageId, FORM);
  expect(await media.uploadIntoNode(imageId, picture)).toBe(false);
  expect(notify.mock.calls.flat()).toEqual([
    '节点内容已更新，素材未放入，请重试',
    '此节点正在处理中，请稍后再放入素材',
  ]);
  expect(stored.nodes.get(imageId)?.current_payload?.file_name).toBe('1.png');
});

test('a history asset whose upload failed goes into the same node on retry; one that is no picture gets none', async () => {
  let content = 'a text';
  const readLocalAssetFile = async () => ({
    ok: true,
    bytes: new TextEncoder().encode(content),
    name: 'a.png',
    mimeType: 'image/png',
  });
  const { media, order, stored, reveal } = await openMedia({ readLocalAssetFile });
  const asset = { id: 'a', kind: 'image', filePath: '/a.png' } as LocalAssetItem;
  await expect(media.placeHistoryAsset(asset)).rejects.toThrow('「a.png」无法识别为图片');
  content = 'GIF89a';
  order('kindRefused');
  await expect(media.placeHistoryAsset(asset)).rejects.toThrow('素材节点未能保存，请重试');
  await media.placeHistoryAsset(asset);
  expect([...stored.nodes.values()].slice(2)).toMatchObject([{ current_payload: { file_name: 'a.png' } }]);
  expect(reveal).toHaveBeenCalledWith(expect.objectContaining({ width: 320, height: 220 }));
});

test('a failed download does not stop the others, and a local address is never copied', async () => {
  const saveGeneratedImages = vi.fn(async ({ images: [url = ''] }) => ({
    savedCount: 1,
    savedPaths: [url.includes('dead') ? '' : '/out/1.png'],
    results: [{ ok: true }],
    failures: [],
  }));
  const { media, notify } = await openMedia({ saveGeneratedImages });
  const card = (title: string, download_url: string) =>
    ({ id: title, title, type: 'image', editor_state: {}, current_payload: { download_url } }) as CanvasNode;
  const good = card('乙', 'https://cdn.test/good.png');
  await media.saveNodesMedia(
    [card('甲', 'https://cdn.test/dead.png'), good, good, card('丙', '/etc/passwd')],
    'download',
  );
  expect(notify).toHaveBeenCalledWith(
    '甲：文件未保存成功；丙：仅支持公开 http/https 媒体，本地文件请从资产库导入',
  );
  expect(saveGeneratedImages).toHaveBeenCalledTimes(2);
});

test('when the output folder takes no files, the downloads go into one that the user names', async () => {
  const saveGeneratedImages = vi.fn(async ({ outputDir }) =>
    outputDir === '/out'
      ? { savedCount: 0, savedPaths: [''], results: [{ ok: false }], failures: ['无法创建保存目录'] }
      : { savedCount: 1, savedPaths: ['/usb/1.png'], results: [{ ok: true }], failures: [] },
  );
  const selectDirectory = vi.fn(async () => '/usb');
  const { media } = await openMedia({ saveGeneratedImages, selectDirectory });
  const assets = ['甲', '乙'].map((id) => ({ id, url: `https://cdn.test/${id}.png` }) as LocalAssetItem);
  expect(await media.downloadAssets(assets)).toMatchObject({ failedAssetIds: [], message: '' });
  expect(selectDirectory).toHaveBeenCalledOnce();
});

test.each(['file:///etc/passwd', 'https://user:secret@cdn.test/a.png', 'not an address'])(
  '%s is no public media',
  (url) => {
    expect(() => checkPublicMedia({ url, name: '', kind: 'image' })).toThrow('仅支持公开');
  },
);
