import { expect, test, vi } from 'vitest';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { createApiClient } from '../../api/ApiClient';
import { openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope } from '../../base/accountScope';
import { generatedAssetsFromTask } from '../../library/generatedAssets';
import { aTask } from '../../tasks/testing/aTask';
import { SetDesigner } from '../state/SetDesigner';
import { changeAnalysed, changeSetCount, changeSetMode, editSetItem } from './formActions';
import { keepPromptDraft } from './promptDraft';
import {
  addLibraryReferences,
  removeReference,
  replaceSetReference,
  setReferenceRole,
  uploadSetReferences,
} from './referenceActions';
import { isNameLost } from './renamePhotos';

vi.mock('../../api/uploads/uploadAssetFile', () => ({
  async uploadAssetFile(_api: unknown, { name }: File) {
    if (name === 'broken.jpg') throw new UserRefusal('素材上传失败');
    return { ...(name !== 'anonymous.jpg' && { asset_id: name }), url: `https://files.test/${name}` };
  },
}));

const files = (...names: string[]) => names.map((name) => new File(['x'], name, { lastModified: 1 }));

async function designerWithTwo() {
  openTestPage();
  const session = { access_token: 'token', actor_user_id: 7 };
  beginAccountScope(session);
  const designer = new SetDesigner({ apiClient: createApiClient(), session, businessMode: 'domestic' });
  await uploadSetReferences(designer, files('a.jpg', 'b.png'), 'reference');
  return designer;
}

const listed = ({ state }: SetDesigner) =>
  state.references.map(({ token, role, asset_id }) => `${token} ${role} ${asset_id}`);
const TWO = ['@图片1 product a.jpg', '@图片2 reference b.png'];

test.each([
  [['c.gif'], '请上传 JPG、PNG 或 WEBP 图片，最多 5 张'],
  [['c.jpg', 'd.jpg', 'e.jpg', 'f.jpg'], '最多 5 张图片，当前已有 2 张，还可添加 3 张'],
  [['c.jpg', 'broken.jpg'], '素材上传失败'],
  [['anonymous.jpg'], '上传完成但服务端未返回可用素材 ID，请联系管理员检查上传接口'],
])('%j adds nothing', async (names, text) => {
  const designer = await designerWithTwo();
  await uploadSetReferences(designer, files(...names));
  expect(designer.state).toMatchObject({ uploadNotice: { text, tone: 'error' }, isUploading: false });
  expect(listed(designer)).toEqual(TWO);
});

test('files of other types are named beside the photos that were added', async () => {
  const designer = await designerWithTwo();
  await uploadSetReferences(designer, files('c.gif', 'd.jpg'));
  expect(designer.state.references).toHaveLength(3);
  expect(designer.state.uploadNotice.text).toMatch(/^已上传 1 张图片，已跳过 1 个文件/);
});

test('replacing keeps the role, removing renumbers, and both outdate the analysis', async () => {
  const designer = await designerWithTwo();
  const [first = '', second = ''] = designer.state.references.map(({ id }) => id);
  designer.set({ analysisId: 'a1' });
  await replaceSetReference(designer, second, files('c.webp'));
  removeReference(designer, first);
  expect([listed(designer), designer.state.isStale]).toEqual([['@图片1 reference c.webp'], true]);
  expect(designer.state.uploadNotice.text).toBe('');
});

test('photos of before a restart keep their roles, and one that was removed comes back as what is asked for', async () => {
  const designer = await designerWithTwo();
  const [, second = ''] = designer.state.references.map(({ id }) => id);
  removeReference(designer, second);
  await uploadSetReferences(designer, files('b.png'), 'product');
  expect(listed(designer)).toEqual(['@图片1 product a.jpg', '@图片2 product b.png']);

  const [asset] = generatedAssetsFromTask(
    aTask({ title: '场景', resultImages: ['data:image/png;base64,AAAA'] }),
  );
  if (!asset) throw new Error('no asset');
  await addLibraryReferences(designer, [asset]);
  setReferenceRole(designer, designer.state.references[2]?.id ?? '', 'scene');
  designer.set({ references: [] });
  await uploadSetReferences(designer, files('a.jpg'), 'reference');
  await addLibraryReferences(designer, [asset]);
  expect(designer.state.references.map(({ role }) => role)).toEqual(['product', 'scene']);

  // Replaced, it is free to be added once more.
  await replaceSetReference(designer, designer.state.references[1]?.id ?? '', files('c.jpg'));
  await addLibraryReferences(designer, [asset]);
  expect(new Set(designer.state.references.map(({ id }) => id)).size).toBe(3);
});

test('the next product photo takes the place of the deleted one, which the prompts name', async () => {
  const designer = await designerWithTwo();
  editSetItem(designer, 1, '@图片1 的窗边');
  const losesName = () => designer.state.references.map((photo) => isNameLost(designer.state, photo));
  expect(losesName()).toEqual([false, false]);
  removeReference(designer, designer.state.references[0]?.id ?? '');
  await uploadSetReferences(designer, files('next.jpg', 'd.jpg'));
  const next = ['@图片1 product next.jpg', '@图片2 reference b.png', '@图片3 reference d.jpg'];
  expect(listed(designer)).toEqual(next);
  await uploadSetReferences(designer, files('e.jpg'));
  expect(listed(designer)).toEqual([...next, '@图片4 product e.jpg']);
  // The other one doesn't, since it has a place.
  expect(losesName()).toEqual([true, false, false, false]);
});

test('all texts go on naming the same photos when one is deleted, and name it again when it comes back', async () => {
  const designer = await designerWithTwo();
  await uploadSetReferences(designer, files('c.jpg', 'd.jpg'), 'reference');
  const [a = '', b = ''] = designer.state.references.map(({ id }) => id);
  const text = '@图片1 旁放 @图片2，背景用 @图片3 和 @图片4';
  const texts = () => {
    const { notes, items, hiddenItems, otherPlan } = designer.state;
    const rows = [...items, ...hiddenItems, ...(otherPlan?.items ?? [])];
    return [...new Set([notes, ...rows.map(({ prompt }) => prompt).filter(Boolean)])];
  };
  changeAnalysed(designer, { notes: text });
  for (const index of [1, 4]) editSetItem(designer, index, text);
  changeSetMode(designer, 'main_image_set');
  editSetItem(designer, 4, text);
  changeSetCount(designer, 2);

  removeReference(designer, b);
  expect(texts()).toEqual(['@图片1 旁放 ，背景用 @图片2 和 @图片3']);
  editSetItem(designer, 2, '只有 @图片1');
  removeReference(designer, a);
  expect(texts()).toEqual([' 旁放 ，背景用 @图片1 和 @图片2', '只有 ']);
  editSetItem(designer, 1, '@图片2 的窗边');
  await uploadSetReferences(designer, files('next.jpg'));
  expect(designer.state.items[0]?.prompt).toBe('@图片3 的窗边');
  editSetItem(designer, 1, '');
  expect(texts()).toEqual(['@图片1 旁放 ，背景用 @图片2 和 @图片3', '只有 @图片1']);
  await uploadSetReferences(designer, files('b.png'));
  expect(texts()).toEqual([text, '只有 @图片1']);

  // With none left, they count the next ones.
  for (const { id } of designer.state.references) removeReference(designer, id);
  expect([texts(), designer.state.references]).toEqual([[text, '只有 @图片1'], []]);
});

test('rows that differ only in the photo that they name stay apart for the next photos, also after a restart', async () => {
  const designer = await designerWithTwo();
  const stop = keepPromptDraft(designer);
  await uploadSetReferences(designer, files('c.jpg'), 'reference');
  const texts = ['把 @图片1 放在 @图片2 里', '把 @图片1 放在 @图片3 里'];
  const promptsOf = ({ state }: SetDesigner) => state.items.map(({ prompt }) => prompt).filter(Boolean);
  for (const [place, text] of texts.entries()) editSetItem(designer, place + 1, text);
  removeReference(designer, designer.state.references[0]?.id ?? '');
  const { session, api: apiClient, businessMode } = designer;
  const restarted = new SetDesigner({ apiClient, session, businessMode });
  keepPromptDraft(restarted)();
  expect(promptsOf(restarted)).toEqual(texts);

  for (const { id } of designer.state.references) removeReference(designer, id);
  expect(promptsOf(designer)).toEqual(texts);

  // A photo that is still to come keeps its name, also when a wrong one is deleted before.
  await uploadSetReferences(designer, files('next.jpg', 'wrong.jpg'));
  removeReference(designer, designer.state.references[1]?.id ?? '');
  await uploadSetReferences(designer, files('b.png', 'c.jpg'), 'reference');
  expect(promptsOf(designer)[1]).toBe(texts[1]);
  removeReference(designer, designer.state.references[1]?.id ?? '');
  expect(promptsOf(designer)[1]).toBe(texts[0]);
  stop();
});

test('photos that are chosen while others are uploaded are refused, not dropped without a word', async () => {
  const designer = await designerWithTwo();
  const uploading = uploadSetReferences(designer, files('c.jpg'));
  await uploadSetReferences(designer, files('d.jpg'));
  expect(designer.state.uploadNotice.text).toBe('正在上传其他图片，请稍后再添加');
  await uploading;
  expect(designer.state.references).toHaveLength(3);
});

test('a photo that is removed while another one takes its place is not said to be replaced', async () => {
  const designer = await designerWithTwo();
  const [, second = ''] = designer.state.references.map(({ id }) => id);
  const replacing = replaceSetReference(designer, second, files('c.webp'));
  removeReference(designer, second);
  await replacing;
  expect([listed(designer), designer.state.uploadNotice.text]).toEqual([TWO.slice(0, 1), '']);
});

test('an upload that ends after an account switch is dropped', async () => {
  const designer = await designerWithTwo();
  const uploading = uploadSetReferences(designer, files('c.jpg'));
  beginAccountScope({ actor_user_id: 8 });
  await uploading;
  expect(listed(designer)).toEqual(TWO);
});

test('a result is taken from its file, without which only the service has it', async () => {
  const designer = await designerWithTwo();
  const readSavedMediaFile = async ({ url, name }: { url: string; name: string }) =>
    url.endsWith('/there')
      ? { ok: true, bytes: new Uint8Array(1), name: `${name}.png`, mimeType: 'image/png' }
      : { ok: false, bytes: new Uint8Array() };
  vi.stubGlobal('orvanta', { readSavedMediaFile });
  const tiles = ['orvx-local://preview/there', 'orvx-local://preview/moved'];
  const [there, moved] = generatedAssetsFromTask(aTask({ title: '买家秀', resultImages: tiles }));
  expect(await addLibraryReferences(designer, there ? [there] : [])).toBe('');
  expect(listed(designer)[2]).toBe('@图片3 reference 买家秀-1.png');
  expect(await addLibraryReferences(designer, moved ? [moved] : [])).toContain('无法读取本地素材');
  vi.unstubAllGlobals();
});

test('results of two tasks with the same title are different pictures', async () => {
  const designer = await designerWithTwo();
  const results = ['AAAA', 'AAAB'].flatMap((bytes) =>
    generatedAssetsFromTask(
      aTask({ id: bytes, title: '图片生成', resultImages: [`data:image/png;base64,${bytes}`] }),
    ),
  );
  expect(await addLibraryReferences(designer, results)).toBe('');
  expect(new Set(designer.state.references.map(({ file }) => file)).size).toBe(4);
});
