// @vitest-environment happy-dom
import { act, createElement } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import type { AccountSession } from '../../api/AccountSession';
import type { ApiClient } from '../../api/ApiClient';
import { uploadFiles } from '../../api/uploads/uploads';
import { beginAccountScope } from '../../base/accountScope';
import { type LocalAssetItem, loadLocalAssets } from '../../library/localAssets';
import { loadLegacyPending } from '../../tasks/pose-receipts/legacyJournal';
import { aTask } from '../../tasks/testing/aTask';
import { detectOutfitFaceBoxes } from '../detection/outfitPoseDetection';
import { useNextPress } from '../useNextPress';
import type { MaterialKind } from './OutfitState';
import { OutfitWorkspace } from './OutfitWorkspace';
import { useOutfitView } from './useOutfitView';

// Automocked, so `uploadFiles` does nothing until `beforeEach` gives it an implementation.
vi.mock('../../api/uploads/uploads');
vi.mock('../detection/outfitPoseDetection', () => ({ detectOutfitFaceBoxes: vi.fn() }));
// The prefix lets a test tell from the name of an uploaded file whether the masked or the original
// photo was sent.
vi.mock('../detection/mosaicFaces', () => ({
  mosaicFaces: async ({ name }: File) => new File([], `masked ${name}`),
}));
vi.mock('../../library/localAssets', () => ({
  loadLocalAssets: vi.fn(),
  // Assets whose names differ only in a trailing digit have the same bytes.
  readLocalAssetAsFile: async ({ id }: LocalAssetItem) => new File([id.replace(/\d$/, '')], id),
}));

/**
 * The end of the key follows from the business mode and the actor id of `session`. Tests that
 * write a draft by hand depend on this match; with another key the workspace would start empty.
 */
const DRAFT_KEY = 'orvx.outfit.workspace.v1:domestic:account:actor-7';
const session = { actor_user_id: 7, access_token: 'token' } as AccountSession;
/**
 * Never settles, so a submitted task stays in progress for the rest of the test unless the test
 * supplies another answer.
 */
const never = () => new Promise<never>(() => {});
const submitGeneration = vi.fn<(body: object, beforeSend: (body: object) => void) => Promise<never>>(never);
const apiClient = { getGenerationV2Capabilities: never, submitGeneration } as unknown as ApiClient;
const box = { x: 0.1, y: 0.1, w: 0.2, h: 0.2 };
const asset = (id: string) => ({ id, name: id, kind: 'image', size: 1 }) as LocalAssetItem;

let workspace: OutfitWorkspace;
/**
 * Stops the workspace before it and leaves localStorage alone, so a second call in a test acts as
 * a restart with the saved draft and journal. Only the assets listed in `library` can then be
 * found again.
 */
async function open(library: string[] = []) {
  workspace?.stop();
  vi.mocked(loadLocalAssets).mockResolvedValue({
    ok: true,
    items: library.map(asset),
    total: library.length,
    root: '',
  });
  workspace = new OutfitWorkspace({ apiClient, session, businessMode: 'domestic' });
  await workspace.start();
}
/**
 * A face needs a base photo beside it: masks are made per base photo, and the wait at the end
 * would otherwise time out.
 */
async function fill(materials: Partial<Record<MaterialKind, string>>) {
  await open();
  // Replaces the initial model, because the tests look for their tasks in the legacy journal.
  workspace.changeSettings({ model: 'image_gpt' });
  for (const [kind, id] of Object.entries(materials))
    await workspace.addAssets(kind as MaterialKind, [asset(id)]);
  if (materials.face) await vi.waitFor(() => expect(workspace.getState().masks).not.toEqual({}));
}
const message = () => workspace.getState().message.text;
/**
 * Looks at the first file of each call only, in the order of the calls.
 */
const uploaded = () => vi.mocked(uploadFiles).mock.calls.map(([, [file]]) => file?.name);
/**
 * `pending` is the whole length of the journal afterwards, not the number of tasks added: a second
 * batch of one picture is awaited with 2. The start isn't awaited here; the two waits below cover
 * it.
 */
async function queueBatch(pending: number, isAnother = false) {
  void workspace.startBatch('/results', { isAnother });
  await vi.waitFor(() => expect(loadLegacyPending('domestic')).toHaveLength(pending));
  await vi.waitFor(() => expect(workspace.getState().activity).toBe('idle'));
}

/**
 * Records the count of each render, so a test can compare the first with the last.
 */
function PressCount({ counts }: { counts: number[] }) {
  useOutfitView(workspace);
  counts.push(useNextPress(workspace).count);
  return null;
}

beforeEach(() => {
  localStorage.clear();
  submitGeneration.mockClear();
  beginAccountScope(session);
  vi.stubGlobal('orvanta', {});
  // The reset also clears the recorded calls, so `uploaded` starts empty in each test. The number
  // of calls so far gives each upload its own address.
  vi.mocked(uploadFiles)
    .mockReset()
    .mockImplementation(async () => [`https://files.test/${uploaded().length}.jpg`]);
  vi.mocked(detectOutfitFaceBoxes).mockResolvedValue({ boxes: [box], needsReview: false });
});
afterEach(() => {
  workspace.stop();
  // Undoes `setSystemTime`, which would otherwise leave a shifted clock to the next test.
  vi.useRealTimers();
});

test.each([
  ['fails', () => Promise.reject(new Error('no model'))],
  ['is unsure', async () => ({ boxes: [box], needsReview: true })],
])('when face detection %s nothing is uploaded until the boxes are drawn', async (_, detect) => {
  vi.mocked(detectOutfitFaceBoxes).mockImplementation(detect);
  await fill({ garment: 'dress', model: 'base', face: 'face' });
  await workspace.startBatch('/results');
  expect([message(), uploaded()]).toEqual(['请先完成底图「base」的人脸打码', []]);

  // Ids in the state consist of the kind, a colon and the asset id.
  await workspace.applyFaceBoxes('model:base', [box]);
  await queueBatch(1);
  // Sorted, because the order of the uploads isn't part of what is checked. The base photo appears
  // only in its masked form.
  expect(uploaded().sort()).toEqual(['dress', 'face', 'masked base']);
});

test('after a refusal for want of a mask, the next photo without one is named, until none is left', async () => {
  // Holds one resolver per detection, so the test decides when each photo is finished and whether
  // its boxes need a review.
  const answers: ((isFound: boolean) => void)[] = [];
  vi.mocked(detectOutfitFaceBoxes).mockImplementation(
    () => new Promise((done) => answers.push((isFound) => done({ boxes: [box], needsReview: !isFound }))),
  );
  await fill({ garment: 'dress' });
  for (const id of ['a', 'b', 'c', 'd']) await workspace.addAssets('model', [asset(id)]);
  await workspace.addAssets('face', [asset('face')]);
  workspace.setQuantity('garment:dress', 4);
  // Gives the name between the brackets, or the whole message when it names no photo, so an empty
  // string means that no message is left.
  const named = () => /「(.*)」/.exec(message())?.[1] ?? message();
  await workspace.addAssets('garment', [asset('hat')]);
  await workspace.startBatch('/results');
  expect(named()).toBe('a');
  // Changing the order takes the refusal away, and the next press brings it back.
  workspace.removeMaterial('garment', 'garment:hat');
  expect(named()).toBe('');
  await workspace.startBatch('/results');
  expect(named()).toBe('a');
  // The answers belong to a, b, c and d in turn: a and d are found, b and c need a review.
  for (const [place, isFound] of [true, false, false, true].entries()) {
    // Photos are masked one at a time, so the next resolver appears only after the answer before
    // it.
    await vi.waitFor(() => expect(answers).toHaveLength(place + 1));
    answers[place]?.(isFound);
  }
  await vi.waitFor(() => expect(Object.keys(workspace.getState().masks)).toHaveLength(4));
  // a has its mask by now, so the message has moved on to b by itself, without another press.
  expect(named()).toBe('b');
  await workspace.applyFaceBoxes('model:b', [box]);
  expect(named()).toBe('c');
  workspace.removeMaterial('model', 'model:c');
  expect(named()).toBe('');
});

test('a copy of a base photo is masked as a garment, and refused as the face', async () => {
  // All three ids become `base` once the mock strips the digit, so the files have equal bytes. The
  // assets have equal sizes and no hash, which leaves the comparison to the digests.
  await fill({ garment: 'base2', model: 'base', face: 'base3' });
  await workspace.startBatch('/results');
  expect(message()).toMatch(/^指定脸和底图用了同一张原图/);
  await workspace.addAssets('face', [asset('face')]);
  await queueBatch(1);
  // The garment is sent as the masked base photo too; its original would show the face that the
  // mask hides.
  expect(uploaded().sort()).toEqual(['face', 'masked base', 'masked base']);
});

test('photos beyond the limit are refused before one of them is copied into the library', async () => {
  await open();
  // 99 garments are accepted, and the two photos below would make 101.
  const known = Array.from({ length: 99 }, (_, place) => asset(`衣服${place}`));
  await workspace.addAssets('garment', known);
  const photo = new File(['x'], '红裙.png', { type: 'image/png' });
  await workspace.addFiles('garment', [photo, photo]);
  expect(message()).toContain('最多添加 100 张');
});

test('an upload without an https address stores nothing', async () => {
  vi.mocked(uploadFiles).mockResolvedValue(['http://files.test/a.jpg']);
  await fill({ garment: 'dress', model: 'base' });
  await workspace.startBatch('/results');
  // This failure is reported by the runner, not in the workspace's own message.
  expect(workspace.runners.legacy.getState().message.text).toBe('素材上传未返回有效云端地址，此批尚未提交');
  expect(loadLegacyPending('domestic')).toEqual([]);
});

test('another batch is prepared while the first is sending, if it is asked for; a restart cancels what is unsent', async () => {
  await fill({ garment: 'dress', model: 'base' });
  await queueBatch(1);
  // A plain press while the same picture is under way adds nothing, so the journal stays at one
  // task.
  await workspace.startBatch('/results');
  expect([workspace.refusalOf(workspace.next()), loadLegacyPending('domestic').length]).toEqual([
    '这批图片正在生成',
    1,
  ]);
  // Asking for another batch is allowed in principle, but this press comes too soon after the
  // first.
  await workspace.startBatch('/results', { isAnother: true });
  expect([message(), loadLegacyPending('domestic').length]).toEqual([
    '刚刚已提交；要再次生成，请停 3 秒再点',
    1,
  ]);
  // Fake timers are off, so this moves only `Date`; timers keep running in real time, hence the
  // long wait for the message to clear.
  vi.setSystemTime(Date.now() + 5_000);
  await vi.waitFor(() => expect(message()).toBe(''), { timeout: 5_000 });
  // More of them would cost more than the button said at the press.
  const shown = workspace.next();
  workspace.setQuantity('garment:dress', 2);
  // `shown` was taken at a quantity of 1 and the form now asks for 2, so the press is refused.
  await workspace.startBatch('/results', { isAnother: true, shown });
  expect(message()).toBe('内容已修改，未提交；请再次点击');
  workspace.setQuantity('garment:dress', 1);
  await queueBatch(2, true);
  // The second batch is in the journal but has not been submitted, as the first submission never
  // settles.
  expect(submitGeneration).toHaveBeenCalledOnce();
  await open(['dress', 'base']);
  // The default submission never calls `beforeSend`, so neither task counts as sent and the
  // restart drops both.
  await vi.waitFor(() => expect(loadLegacyPending('domestic')).toEqual([]));
});

test('while all pictures are being made, the price is that of as many as the form has now', async () => {
  // Tells React that updates here are wrapped in `act`; it warns about them otherwise.
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  await fill({ garment: 'dress', model: 'base' });
  workspace.setQuantity('garment:dress', 6);
  await queueBatch(6);
  workspace.setQuantity('garment:dress', 2);
  const counts: number[] = [];
  const root = createRoot(document.createElement('div'));
  act(() => root.render(createElement(PressCount, { counts })));
  act(() => workspace.setQuantity('garment:dress', 6));
  // The form asks for 2 and later for 6 while six are being made. Neither count drops to 0, and
  // the last render is taken because there may be renders in between.
  expect([counts[0], counts.at(-1)]).toEqual([2, 6]);
  act(() => root.unmount());
});

test('a press after a refusal orders only what is missing, under its number and with another base photo', async () => {
  await fill({ garment: 'dress', model: 'stand' });
  await workspace.addAssets('model', [asset('walk')]);
  workspace.setQuantity('garment:dress', 2);
  // The first picture is refused without a charge after it was sent, and the second stays in
  // progress, so exactly one is missing.
  submitGeneration.mockImplementationOnce(async (body, beforeSend) => {
    beforeSend(body);
    throw new ApiRequestError(402, { allowed: false, charged: false }, '点数不足');
  });
  submitGeneration.mockImplementationOnce((body, beforeSend) => {
    beforeSend(body);
    return never();
  });
  void workspace.startBatch('/results');
  await vi.waitFor(() => expect(submitGeneration).toHaveBeenCalledTimes(2));
  await vi.waitFor(() => expect(workspace.next().asked).toHaveLength(1));
  expect(workspace.next().note).toBe('本次只生成 1 张，其余 1 张不重复生成');
  const [sent] = loadLegacyPending('domestic');

  // After a restart, the materials come from the library.
  await open(['dress', 'stand', 'walk']);
  // Again the length of the whole journal: the picture still in progress and the one ordered anew.
  await queueBatch(2);
  const [, again] = loadLegacyPending('domestic');
  // Sorted, so the check doesn't depend on which of the two numbers was refused.
  expect([sent, again].map((task) => task?.details.outfitGarmentOutputNumber).sort()).toEqual(['1', '2']);
  expect(again?.details.outfitModelId).not.toBe(sent?.details.outfitModelId);

  await workspace.addAssets('garment', [asset('coat')]);
  // Both pictures of the dress are under way, so only the new garment is left to order.
  expect(workspace.next().asked).toHaveLength(1);
});

test('a press just after a slow preparation does not start a second batch', async () => {
  await fill({ garment: 'dress', model: 'base' });
  vi.mocked(uploadFiles).mockImplementation(async () => {
    // Taken before the delay; after it, uploads started together would see the same number of
    // calls and get the same address.
    const address = `https://files.test/${uploaded().length}.jpg`;
    await new Promise((resolve) => setTimeout(resolve, 1_200));
    return [address];
  });
  void workspace.startBatch('/results');
  // Subscribed after the start, when the activity is no longer `idle`, so it resolves at the end
  // of the preparation and the second press follows at once.
  await new Promise<void>((resolve) =>
    workspace.subscribe(({ activity }) => void (activity === 'idle' && resolve())),
  );
  void workspace.startBatch('/results');
  expect([workspace.getState().activity, loadLegacyPending('domestic').length]).toEqual(['idle', 1]);
});

test('that a batch is being sent is said only until it has been', async () => {
  await fill({ garment: 'dress', model: 'base' });
  // Not awaited yet, so that `saveTask` runs while the batch is still being prepared.
  const sent = queueBatch(1);
  await workspace.saveTask(aTask());
  expect(message()).toBe('正在提交本批任务，请稍候');
  await sent;
  expect(message()).toBe('');
});

test('another batch can be asked for again at once when its preparation failed, but not just after it was slow', async () => {
  await fill({ garment: 'dress', model: 'base' });
  await queueBatch(1);
  vi.setSystemTime(Date.now() + 5_000);
  // Fails one upload only, which is enough to end the preparation without a new task in the
  // journal.
  vi.mocked(uploadFiles).mockRejectedValueOnce(new Error('offline'));
  await workspace.startBatch('/results', { isAnother: true });
  vi.mocked(uploadFiles).mockImplementation(async () => {
    // Moves the clock during the preparation. If the pause were counted from the press, it would
    // be over by the time of the last press below, which is still refused.
    vi.setSystemTime(Date.now() + 5_000);
    return [`https://files.test/${uploaded().length}.jpg`];
  });
  await queueBatch(2, true);
  await workspace.startBatch('/results', { isAnother: true });
  expect(message()).toBe('刚刚已提交；要再次生成，请停 3 秒再点');
});

test('a draft keeps its garments while the library can not be read, until there are others', async () => {
  await fill({ garment: 'coat' });
  vi.mocked(loadLocalAssets).mockResolvedValueOnce({
    ok: false,
    items: [],
    total: 0,
    root: '',
    error: '无法读取',
  });
  // Built by hand, because `open` would replace the failing library answer with a successful one.
  workspace = new OutfitWorkspace({ apiClient, session, businessMode: 'domestic' });
  await workspace.start();
  expect(message()).toBe('无法读取');
  // Reads the raw draft and returns the first garment id in it, so it shows what is stored and not
  // what the form displays.
  const garments = () => /garment:\w+/g.exec(localStorage.getItem(DRAFT_KEY) ?? '')?.[0];
  // Any change of the settings will do: it must not write the empty garment list of the form over
  // the stored one.
  workspace.changeSettings({ resolution: '1K' });
  expect(garments()).toBe('garment:coat');
  await workspace.addAssets('garment', [asset('shirt')]);
  expect(garments()).toBe('garment:shirt');
});

test('a face that left the library stays in the draft and stops the batch', async () => {
  await fill({ garment: 'dress', model: 'base', face: 'face' });
  // The library now lacks the face, while the draft still refers to it.
  await open(['dress', 'base']);
  expect(message()).toBe('部分素材已从资产库移除，请重新添加；已有任务仍可恢复');
  await workspace.startBatch('/results');
  expect([message(), uploaded()]).toEqual(['指定脸素材已移除，请重新选择或移除图一后再生成', []]);
  expect(localStorage.getItem(DRAFT_KEY)).toContain('face:face');
});

const settings = { model: 'image_gpt', resolution: '1K', ratio: '9:16', requirements: '' };
/**
 * The id has to agree with `kind` and `assetId`; one of the drafts below breaks exactly this.
 */
const garment = { id: 'garment:dress', assetId: 'dress', name: 'dress', kind: 'garment' };
/**
 * A draft that can be read as it stands; `changes` replaces whole top-level fields.
 */
const draft = (changes: object) =>
  JSON.stringify({ version: 1, materials: [garment], pairs: [], settings, ...changes });

// In order: broken JSON, an unknown version, an id that doesn't fit its asset, a quantity of 101,
// and a resolution that the model doesn't offer at this ratio.
test.each([
  ['{', '工作区草稿格式无法读取'],
  [draft({ version: 2 }), '工作区草稿格式无法读取'],
  [draft({ materials: [{ ...garment, assetId: 'other' }] }), '工作区草稿格式无法读取'],
  [draft({ quantities: { a: 101 } }), '数量或姿势分组草稿格式无法读取'],
  [draft({ settings: { ...settings, resolution: '2K', ratio: '16:9' } }), '当前模型不支持所选分辨率'],
])('an unreadable draft blocks the page and is kept (%#)', async (text, refusal) => {
  localStorage.setItem(DRAFT_KEY, text);
  await open(['dress']);
  expect(message()).toContain(refusal);
  // Even a harmless change must not overwrite the draft, so the stored text is compared character
  // by character.
  workspace.setAvoidDuplicatePoses(true);
  expect([message(), localStorage.getItem(DRAFT_KEY)]).toEqual([
    '工作区草稿无法读取，请保留本地数据并联系支持',
    text,
  ]);
});

test('an old draft gets quantities and the resolution that its model has now', async () => {
  // Unlike the 2K draft at 16:9 above, this one keeps the ratio 9:16 and is converted to 1K
  // instead of being refused. It has no quantities, so its garment gets 1.
  localStorage.setItem(DRAFT_KEY, draft({ settings: { ...settings, resolution: '2K' } }));
  await open(['dress']);
  expect(workspace.getState()).toMatchObject({
    settings,
    quantities: { 'garment:dress': 1 },
    allocationMode: 'manual',
    allocationDirty: true,
  });
  expect(message()).toMatch(/^Vessa3.0新任务已切换/);
});
