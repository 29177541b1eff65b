import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { ApiRequestError } from '../../../../contracts/errors/ApiRequestError';
import { type PoseSubTask, poseResultAccessPath } from '../../../../contracts/pose/PoseTask';
import { MANNEQUIN_VERSION_TRANSPARENT, type PoseTemplate } from '../../../../contracts/pose/poseAssets';
import type { PoseSubmitBody } from '../../../../contracts/pose/poseRequests';
import type { ApiClient } from '../../../api/ApiClient';
import { openTestPage } from '../../../api/testing/openTestPage';
import { beginAccountScope } from '../../../base/accountScope';
import { randomUuid } from '../../../base/requestIds';
import { surroundings } from '../../../base/surroundings';
import { settingsOffer } from '../../../forms/batch/restoredSettings';
import { lostNote } from '../../../tasks/generation-v2/planOrder';
import { fileAddress } from '../../../tasks/records/requestKey';
import { receiptKey, templateKey } from '../submit/poseSources';
import { canStartNewBatch } from './createPoseFolder';
import { createPoseWorkspace } from './createPoseWorkspace';
import { planPictures, poseSubmitBlocker } from './poseDraft';
import { unfinishedPoses } from './unfinishedPoses';

const JOURNAL = 'pose:pending:actor-1';
const condition = { conditionKind: 'mannequin', conditionVersion: 'pose-mannequin-condition-v1' };
const options = [
  { generationMode: 'standard', sizeTier: '1K', aspectRatios: ['3:4', '9:16'], countValues: [1] },
];
const named = (name: string) =>
  Object.assign(new File(['GIF89a', name], name, { type: 'image/png', lastModified: 0 }), {
    webkitRelativePath: `folder/${name}`,
  });
const [photo, another] = [named('a.png'), named('bb.png')];
const failure = (status: number, payload = {}) => new ApiRequestError(status, payload, '服务器连接失败');
const pass = (milliseconds = 0) => vi.advanceTimersByTimeAsync(milliseconds);

/** A workspace with a photo and one pose chosen, on a service whose tasks never end. */
async function openWorkspace() {
  const mannequin = { status: 'ready' };
  const preparation = async (clientRequestId: string) => ({
    ...condition,
    ...mannequin,
    clientRequestId,
    preparationId: `pmp_${clientRequestId}`,
    referenceAssetId: 'own',
    conditionAssetId: 'c',
    chargedPoints: '0.00',
  });
  const api = {
    getPoseCapabilities: async (mode: string) => ({
      mode,
      mannequinPreparation: { enabled: true },
      models: ['image_gpt_2_5', 'image_gpt'].map((modelId) => ({ modelId, options })),
    }),
    listPoseTemplates: async () => ({
      items: [{ templateId: 't', enabled: true, mannequinStatus: 'ready', ...condition }],
    }),
    listPoseAssets: async () => ({ items: [] }),
    listPoseUploadedReferences: async () => ({ items: [] }),
    listPoseTasks: async () => ({ items: [], nextCursor: '' }),
    uploadPoseAsset: async () => ({ assetId: 'photo' }),
    deletePoseAsset: vi.fn(async () => {}),
    preparePoseMannequin: ({ clientRequestId = '' }) => preparation(clientRequestId),
    getPoseMannequinPreparation: (id: string) => preparation(id.slice('pmp_'.length)),
    findPoseMannequinPreparationByRequest: preparation,
    confirmPoseMannequin: vi.fn(async ({ clientRequestId = '', preparationId = '' }) => ({
      ...(await preparation(clientRequestId)),
      preparationId,
      conditionReceiptId: 'pm_1',
      cached: false,
      chargedPoints: '0.30',
    })),
    findPoseMannequinConfirmationByRequest: async () => null,
    quotePose: async ({ modelId = '' }) => ({ modelId, pricingKey: 'key' }),
    submitPose: vi.fn(async (_body: PoseSubmitBody) => ({ mainTaskId: 'task' })),
    findPoseTaskByRequest: vi.fn(() => Promise.reject(failure(404))),
    async queryPoseTask(mainTaskId: string) {
      if (mainTaskId === 'forgotten') throw failure(404);
      const status = mainTaskId.startsWith('failed') ? 'failed' : 'processing';
      return { mainTaskId, status, subTasks: [] };
    },
  };
  const workspace = createPoseWorkspace(api as unknown as ApiClient, 'actor-1');
  workspace.mount();
  workspace.setActive(true);
  workspace.form.changePhoto(photo);
  workspace.library.commitPoseSelection(['template:t']);
  await pass();
  const press = () => Promise.all([workspace.submitPoseDraft(), pass(1_000)]);
  return { api, mannequin, workspace, press, state: workspace.getState };
}

beforeEach(() => {
  vi.useFakeTimers();
  openTestPage();
  beginAccountScope({ actor_user_id: 1 });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test.each([
  ['image_gpt', failure(409, { code: 'QUOTE_CHANGED' }), 'quote_changed', '报价已变化', 2],
  ['image_gpt_2_5', failure(409, { code: 'QUOTE_CHANGED' }), 'submit_unknown', '正在恢复连接', 1],
  ['image_gpt_2_5', failure(422, { detail: '余额不足' }), 'failed', '余额或额度不足', 2],
  ['image_gpt_2_5', failure(422, { detail: '子账号额度不足' }), 'failed', '子账号额度不足', 2],
  ['image_gpt_2_5', failure(403, { detail: '没有使用权限' }), 'failed', '服务器连接失败', 2],
  ['image_gpt_2_5', failure(403, { message: 'Forbidden' }), 'submit_unknown', '正在恢复连接', 1],
  ['image_gpt', failure(400, { code: 'not-connected' }), 'failed', '服务器连接失败', 2],
  ['image_gpt', failure(400), 'submit_unknown', '正在恢复连接', 1],
  ['image_gpt', failure(500), 'submit_unknown', '正在恢复连接', 1],
])(
  '%s refused with case %#: only a refusal that is free allows another press',
  async (model, error, status, words, sent) => {
    const { api, workspace, press, state } = await openWorkspace();
    workspace.form.changeModel(model);
    api.submitPose.mockRejectedValueOnce(error);
    await press();
    expect(state().cards).toMatchObject([{ status, error: expect.stringContaining(words) }]);
    await pass(60_000);
    await press();
    expect(api.submitPose).toHaveBeenCalledTimes(sent);
  },
);

test.each(['image_gpt_2_5', 'image_gpt'])(
  '%s: a request that its lookup reports as rejected is released',
  async (model) => {
    const { api, workspace, press, state } = await openWorkspace();
    workspace.form.changeModel(model);
    api.submitPose.mockRejectedValueOnce(failure(0));
    api.findPoseTaskByRequest.mockRejectedValue(failure(409, { code: 'POSE_PRECHECK_REJECTED' }));
    await press();
    await pass(5_000);
    expect(state()).toMatchObject({
      journal: [],
      cards: [{ status: 'failed', error: expect.stringContaining('未开始扣点') }],
    });
    expect(poseSubmitBlocker(state())).toBe('');
  },
);

test('a look at another page or mode changes nothing in the form', async () => {
  const { workspace, state } = await openWorkspace();
  workspace.setMode('text');
  await pass();
  workspace.form.changeModel('image_gpt');
  workspace.form.changeRatio('9:16');
  workspace.form.changeCount(3);
  workspace.setActive(false);
  workspace.setActive(true);
  await pass();
  expect(state()).toMatchObject({ modelId: 'image_gpt', aspectRatio: '9:16', count: 3 });
  workspace.setMode('smart');
  workspace.setMode('image');
  await pass();
  expect(state()).toMatchObject({ modelId: 'image_gpt', aspectRatio: '9:16', selection: ['template:t'] });
});

test('after a new sign-in, what was typed is there for its account alone', async () => {
  (await openWorkspace()).workspace.form.changePrompt('坐姿');
  for (const [actor_user_id, textPrompt] of [[2, ''] as const, [1, '坐姿'] as const]) {
    beginAccountScope({ actor_user_id });
    expect((await openWorkspace()).state()).toMatchObject({ textPrompt });
  }
});

test.each(['text', 'smart'] as const)(
  'in %s mode, clicks that follow each other order once',
  async (mode) => {
    const { api, workspace, press } = await openWorkspace();
    workspace.setMode(mode);
    workspace.form.changePrompt('坐姿');
    await pass();
    await press();
    await press();
    expect(api.submitPose).toHaveBeenCalledTimes(1);
    await pass(3_000);
    await press();
    expect(api.submitPose).toHaveBeenCalledTimes(2);
  },
);

test('a press that waited for the price orders what the form had shown', async () => {
  const { api, workspace, state } = await openWorkspace();
  const shown = state();
  workspace.form.changeModel('image_gpt');
  workspace.form.changePhoto(null);
  await Promise.all([workspace.submitPoseDraft(shown), pass(1_000)]);
  expect(api.submitPose).toHaveBeenCalledWith(expect.objectContaining({ modelId: 'image_gpt_2_5' }));
  expect(state()).toMatchObject({ modelId: 'image_gpt', customerAssetId: '' });
});

test('an order goes on while another page is shown', async () => {
  const { api, workspace, state } = await openWorkspace();
  api.uploadPoseAsset = async () => {
    await new Promise((done) => setTimeout(done, 2_000));
    return { assetId: 'photo' };
  };
  workspace.form.changePhoto(new File(['y'], 'b.png', { type: 'image/png' }));
  const order = workspace.submitPoseDraft();
  workspace.setActive(false);
  await Promise.all([order, pass(3_000)]);
  expect(api.submitPose).toHaveBeenCalledOnce();
  api.queryPoseTask = async (mainTaskId) => ({ mainTaskId, status: 'failed', subTasks: [] });
  await pass(5_000);
  expect(state().tasks).toMatchObject({ task: { status: 'failed' } });
});

test('an order that never arrived can be given again', async () => {
  const { api, press, state } = await openWorkspace();
  api.submitPose.mockRejectedValueOnce(failure(0));
  await press();
  await pass(14 * 60_000);
  await press();
  expect(api.submitPose).toHaveBeenCalledTimes(1);
  await pass(10 * 60_000);
  expect(state().cards).toMatchObject([{ status: 'missing', error: expect.stringContaining('没有收到') }]);
  await press();
  expect(api.submitPose).toHaveBeenCalledTimes(2);
});

test('a short outage, in which everything is not found, makes no order look lost', async () => {
  const { api, press } = await openWorkspace();
  const answers = (status: number) =>
    Object.assign(api, { findPoseTaskByRequest: () => Promise.reject(failure(status)) });
  api.submitPose.mockRejectedValueOnce(failure(0));
  answers(0);
  await press();
  await pass(30 * 60_000);
  answers(404);
  await pass(5 * 60_000);
  answers(0);
  await press();
  expect(api.submitPose).toHaveBeenCalledTimes(1);
});

test('an order that never arrived, it seemed, waits once the service lists it', async () => {
  const { api, workspace, press, state } = await openWorkspace();
  api.submitPose.mockRejectedValueOnce(failure(0));
  await press();
  await pass(24 * 60_000);
  const clientRequestId = `pose:${api.submitPose.mock.lastCall?.[0].clientRequestId}`;
  const found = { mainTaskId: 'task', status: 'processing', subTasks: [] };
  const items = [{ mainTaskId: 'task', status: 'processing', clientRequestId }];
  Object.assign(api, {
    findPoseTaskByRequest: async () => found,
    listPoseTasks: async () => ({ items, nextCursor: '' }),
  });
  workspace.setActive(false);
  workspace.setActive(true);
  await pass();
  expect(state().cards).toMatchObject([{ status: 'accepted', mainTaskId: 'task' }]);
  await press();
  expect(api.submitPose).toHaveBeenCalledTimes(1);
});

test('an order whose reply was lost is no longer being looked for once it was found', async () => {
  const { api, workspace, press, state } = await openWorkspace();
  workspace.setMode('text');
  workspace.form.changePrompt('坐姿');
  await pass();
  api.submitPose.mockRejectedValueOnce(failure(0));
  await press();
  await pass(5_000);
  expect(state().message.text).toContain('正在恢复连接');
  const found = { mainTaskId: 'task', status: 'processing', subTasks: [] };
  Object.assign(api, { findPoseTaskByRequest: async () => found });
  await pass(60_000);
  expect(state()).toMatchObject({ shownTaskId: 'task', message: { text: '' } });
});

test.each([
  ['image', 'the service refuses it', 503, 2],
  ['image', 'the network is down', 0, 1],
  ['text', 'the network is down', 0, 1],
  ['smart', 'the network is down', 0, 1],
] as const)(
  'a finished picture is not ordered again while the client goes on saving it: mode %s, %s',
  async (mode, _, status, sent) => {
    const { api, workspace, press, state } = await openWorkspace();
    workspace.setMode(mode);
    workspace.form.changePrompt('坐姿');
    await pass();
    const output = {
      subTaskId: 's',
      status: 'completed',
      resultAccessPath: poseResultAccessPath('task', 's'),
    };
    Object.assign(api, {
      queryPoseTask: async () => ({ mainTaskId: 'task', status: 'completed', subTasks: [output] }),
      getPoseResultAccess: () => Promise.reject(failure(status)),
    });
    await press();
    await pass(500_000);
    await press();
    expect(api.submitPose).toHaveBeenCalledTimes(1);
    await pass(500_000);
    expect(planPictures(state()).note).toBe(mode === 'image' && sent > 1 ? lostNote(false) : '');
    await press();
    expect(api.submitPose).toHaveBeenCalledTimes(sent);
  },
);

test('a picture that could only be saved after an outage is shown from its file', async () => {
  const { api, press, state } = await openWorkspace();
  vi.stubGlobal('orvanta', {
    saveGeneratedImages: async () => ({ results: [{ index: 0, path: '/out/a.jpg', error: '' }] }),
    fileUrls: async (paths: string[]) => paths,
  });
  const resultAccessPath = poseResultAccessPath('task', 's');
  const output = { subTaskId: 's', status: 'completed', resultAccessPath };
  Object.assign(api, {
    queryPoseTask: async () => ({ mainTaskId: 'task', status: 'completed', subTasks: [output] }),
    getPoseResultAccess: vi
      .fn(async () => ({ url: 'https://r.test/a.jpg' }))
      .mockRejectedValueOnce(failure(503)),
  });
  await press();
  await pass(100_000);
  expect(state().savedTasks.task?.pictureUrl).toBe('/out/a.jpg');
});

test('a picture is saved into the folder of its press, also after a restart or by hand, while it takes files', async () => {
  const saveGeneratedImages = vi.fn(async (_: { outputDir?: string }): Promise<unknown> => ({ results: [] }));
  vi.stubGlobal('orvanta', { saveGeneratedImages, fileUrls: async (paths: string[]) => paths });
  const output = { subTaskId: 's', status: 'completed', genericResultUrl: 'https://r.test/a.jpg' };
  const openAt = async (folder: string) => {
    const opened = await openWorkspace();
    opened.workspace.setOutputDir(folder);
    return opened;
  };
  const { workspace, press } = await openAt('/shirts');
  await press();
  workspace.setOutputDir('/shoes');
  beginAccountScope({ actor_user_id: 1 });
  const { api, workspace: reopened } = await openAt('/shoes');
  Object.assign(api, {
    queryPoseTask: async () => ({ mainTaskId: 'task', status: 'completed', subTasks: [output] }),
  });
  await pass(5_000);
  const folders = () => saveGeneratedImages.mock.calls.map(([{ outputDir }]) => outputDir);
  expect(folders()).toEqual(['/shirts']);
  await reopened.saving.savePoseTaskCard('task');
  expect(folders()).toEqual(['/shirts', '/shirts']);
  saveGeneratedImages.mockRejectedValueOnce(new Error('ENOSPC: no space left on device'));
  await reopened.saving.savePoseTaskCard('task');
  expect(folders().slice(2)).toEqual(['/shirts', '/shoes']);
});

test('a press pays for the poses without a picture, and for all of them only when that was said', async () => {
  const { api, workspace, press, state } = await openWorkspace();
  const poses = ['t', 'u'].map((templateId) => ({ ...(state().templates[0] as PoseTemplate), templateId }));
  api.listPoseTemplates = async () => ({ items: poses }) as never;
  api.submitPose.mockImplementation(async ({ poseSources }) => ({
    mainTaskId: `${poseSources?.[0]?.templateId}${api.submitPose.mock.calls.length}`,
  }));
  api.queryPoseTask = async (mainTaskId) => ({
    mainTaskId,
    status: mainTaskId === 'u2' ? 'failed' : 'completed',
    subTasks: [],
  });
  const sent = () => api.submitPose.mock.calls.map(([body]) => body.poseSources?.[0]?.templateId).join('');
  workspace.library.loadPoseLibraryLists();
  workspace.library.commitPoseSelection(['template:t', 'template:u']);
  await pass();
  await press();
  await pass(10_000);
  await press();
  expect(sent()).toBe('tuu');
  await pass(10_000);
  workspace.form.changePhoto(new File(['x'], 'again.png', { type: 'image/png' }));
  await press();
  expect([sent(), state().message.text]).toEqual(['tuu', '图片已生成过，再次生成会重新扣点']);
  await press();
  expect(sent()).toBe('tuutu');
});

test.each([false, true])(
  'a photo that the service has lost is uploaded again, and its pictures are still known (folder: %s)',
  async (isFolder) => {
    const { api, workspace, press, state } = await openWorkspace();
    const poses = ['t', 'u'].map((templateId) => ({ ...(state().templates[0] as PoseTemplate), templateId }));
    api.listPoseTemplates = async () => ({ items: poses }) as never;
    api.queryPoseTask = async (mainTaskId) => ({ mainTaskId, status: 'completed', subTasks: [] });
    workspace.library.loadPoseLibraryLists();
    workspace.form.setFolderMode(isFolder);
    if (isFolder) await workspace.folder.readPoseFolder([photo]);
    await press();
    await pass(10_000);

    const error_code = 'UPLOAD_REUPLOAD_REQUIRED';
    api.uploadPoseAsset = async () => ({ assetId: 'photo again' });
    api.submitPose.mockRejectedValueOnce(failure(422, { detail: '请重新选择素材', error_code }));
    workspace.folder.startNewPoseBatch();
    workspace.form.changePhoto(photo);
    if (isFolder) await workspace.folder.readPoseFolder([photo]);
    workspace.library.commitPoseSelection(['template:t', 'template:u']);
    await press();
    await press();
    expect(
      api.submitPose.mock.calls.map(([body]) => [body.customerAssetId, body.poseSources?.[0]?.templateId]),
    ).toEqual([
      ['photo', 't'],
      ['photo', 'u'],
      ['photo again', 'u'],
    ]);
    workspace.form.setFolderMode(false);
    expect(planPictures(state()).missing).toBe(0);

    beginAccountScope({ actor_user_id: 1 });
    const reopened = await openWorkspace();
    reopened.api.queryPoseTask = api.queryPoseTask;
    reopened.workspace.form.setFolderMode(false);
    await pass(10_000);
    await reopened.press();
    expect(reopened.api.submitPose).toHaveBeenCalledWith(
      expect.objectContaining({ customerAssetId: 'photo' }),
    );
  },
);

describe('an unfinished order', () => {
  const HOUR = 60 * 60_000;
  const both = ['t', 'u'].map(templateKey);
  const ordered = { modelId: 'image_gpt', aspectRatio: '9:16', selection: both };

  /** Of its two poses, only the first is made. */
  async function open(afterHours = 0, subTasks: Partial<PoseSubTask>[] = []) {
    vi.setSystemTime(Date.now() + afterHours * HOUR);
    const page = await openWorkspace();
    const { api, workspace, press, state } = page;
    const [template] = state().templates as PoseTemplate[];
    Object.assign(api, {
      listPoseTemplates: async () => ({
        items: ['t', 'u'].map((templateId) => ({ ...template, templateId })),
      }),
      uploadPoseAsset: async (_kind: string, { name }: File) => ({ assetId: name }),
      queryPoseTask: async (mainTaskId: string) => ({ mainTaskId, status: 'completed', subTasks }),
      getPoseResultAccess: async () => ({ url: 'https://r.test/a.jpg' }),
    });
    workspace.form.changePhoto(null);
    workspace.library.commitPoseSelection([]);
    workspace.library.loadPoseLibraryLists();
    await pass(10_000);
    const choose = (file: File) => {
      workspace.form.changePhoto(file);
      return state();
    };
    const sent = () => api.submitPose.mock.calls.map(([body]) => body.poseSources?.[0]?.templateId).join('');
    const offer = () => {
      const unfinished = unfinishedPoses(state());
      return unfinished && settingsOffer({ ...unfinished, ...workspace.form });
    };
    return { ...page, choose, sent, offer, press: () => press().then(() => pass(10_000)) };
  }

  async function orderHalf(refused = ['u']) {
    const { api, workspace, press, choose } = await open();
    choose(photo);
    workspace.form.changeModel(ordered.modelId);
    workspace.form.changeRatio(ordered.aspectRatio);
    workspace.library.commitPoseSelection(both);
    api.submitPose.mockImplementation(async ({ poseSources }) => {
      if (refused.includes(poseSources?.[0]?.templateId ?? '')) throw failure(422, { detail: '余额不足' });
      return { mainTaskId: 'task' };
    });
    await press();
    workspace.setActive(false);
  }

  test('goes on after a weekend in a new form, and gives back what was there', async () => {
    await orderHalf();
    const { workspace, press, choose, sent, offer, state } = await open(61);
    expect(choose(photo)).toMatchObject(ordered);
    // The photo can be there before the models are.
    workspace.setMode('smart');
    workspace.setMode('image');
    await pass();
    expect(state()).toMatchObject(ordered);
    await press();
    expect(sent()).toBe('u');
    expect(choose(another)).toMatchObject(ordered);
    expect(offer()?.label).toBe('改回');
    offer()?.accept();
    expect(state()).toMatchObject({ modelId: 'image_gpt_2_5', aspectRatio: '3:4', selection: [] });

    // Complete, though its halves were made on different days.
    const last = await open(40);
    expect(last.choose(photo)).toMatchObject({ modelId: 'image_gpt_2_5', selection: [] });
    expect(last.offer()?.label).toBe('恢复设置');
  });

  test('keeps the way back while it goes on, also if nothing of it was made', async () => {
    await orderHalf(['t', 'u']);
    const { press, choose, sent, offer } = await open(1);
    choose(photo);
    await press();
    choose(another);
    expect([sent(), offer()?.label]).toEqual(['tu', '改回']);
  });

  test('does not return by itself once the user has changed its settings back', async () => {
    await orderHalf();
    const { workspace, choose, offer } = await open(1);
    expect(choose(photo)).toMatchObject(ordered);
    workspace.form.changeModel('image_gpt_2_5');
    workspace.library.commitPoseSelection([]);
    expect(choose(photo)).toMatchObject({ modelId: 'image_gpt_2_5', selection: [] });
    expect(offer()?.label).toBe('恢复设置只补其余');
  });

  test('belongs to the form once another photo is ordered with it, whatever that one had before', async () => {
    const first = await open();
    first.choose(another);
    first.workspace.library.commitPoseSelection(both.slice(1));
    await first.press();
    first.workspace.setActive(false);
    await orderHalf();
    const { press, choose, offer } = await open(1);
    expect(choose(photo)).toMatchObject(ordered);
    choose(another);
    expect(offer()?.label).toBe('恢复设置');
    await press();
    choose(named('ccc.png'));
    expect(offer()).toBe(undefined);
  });

  test('gives way to that of the next photo', async () => {
    await orderHalf();
    const last = await open();
    last.choose(another);
    last.workspace.library.commitPoseSelection(both.slice(1));
    last.api.submitPose.mockRejectedValue(failure(422, { detail: '余额不足' }));
    await last.press();
    last.workspace.setActive(false);

    const { press, choose } = await open(1);
    expect(choose(photo)).toMatchObject(ordered);
    await press();
    expect(choose(another)).toMatchObject({ selection: both.slice(1) });
  });

  test('is only offered to a form with settings of its own, until its photo is ordered with them', async () => {
    await orderHalf();
    const { workspace, press, choose, sent, offer, state } = await open();
    const own = { modelId: 'image_gpt_2_5', aspectRatio: '3:4', selection: both.slice(1) };
    workspace.library.commitPoseSelection(own.selection);
    choose(another);
    await press();
    expect(choose(photo)).toMatchObject(own);
    expect(offer()?.text).toBe('已用上次的设置生成 1 张');
    offer()?.accept();
    expect(state()).toMatchObject(ordered);
    offer()?.accept();
    expect(state()).toMatchObject(own);
    await press();
    expect([sent(), offer()]).toEqual(['uu', undefined]);
    expect((await open()).choose(photo)).toMatchObject({ selection: [] });
  });

  test('is no news to the form that has ordered it, until it had another photo', async () => {
    const { workspace, press, choose, offer } = await open();
    choose(photo);
    workspace.library.commitPoseSelection(both);
    await press();
    workspace.form.changePhoto(null);
    choose(photo);
    workspace.form.changeRatio('9:16');
    expect(offer()).toBe(undefined);
    choose(another);
    expect(offer()).toBe(undefined);
    choose(photo);
    expect(offer()?.text).toBe('已用上次的设置生成 2 张');
  });

  test.each<[string, Error?]>([
    ['made'],
    ['refused', failure(422, { detail: '余额不足' })],
    ['looked up', failure(0)],
  ])('of a folder is not hidden by one photo tried anew, which is %s', async (_, error) => {
    const folder = [photo, another, named('ccc.png')];
    const { api, workspace, press, choose } = await open();
    workspace.form.setFolderMode(true);
    await workspace.folder.readPoseFolder(folder);
    workspace.form.changeModel(ordered.modelId);
    workspace.library.commitPoseSelection(both);
    await press();
    workspace.folder.startNewPoseBatch();
    workspace.form.setFolderMode(false);
    choose(photo);
    workspace.form.changeRatio(ordered.aspectRatio);
    if (error) api.submitPose.mockRejectedValue(error);
    await press();
    workspace.setActive(false);

    const last = await open(0.1);
    last.workspace.form.setFolderMode(true);
    last.workspace.library.commitPoseSelection(both.slice(1));
    await last.workspace.folder.readPoseFolder(folder);
    expect(last.offer()).toMatchObject({ text: '已用上次的设置生成 6 张' });
    last.offer()?.accept();
    expect(last.state()).toMatchObject({ modelId: ordered.modelId, aspectRatio: '3:4', selection: both });
  });

  test('finds its own poses on any page of their list', async () => {
    const press = { at: Date.now(), keys: [fileAddress(photo)], selection: [receiptKey('r2')] };
    surroundings.storage.setItem('pose:presses:actor-1', JSON.stringify([press]));
    const { api, workspace, choose, state } = await open();
    const listPoseAssets = async (cursor: string) => ({
      items: [
        { ...condition, status: 'ready', referenceAssetId: 'a', conditionReceiptId: `r${cursor || 0}` },
      ],
      nextCursor: `${Number(cursor) + 1}`,
    });
    Object.assign(api, { listPoseAssets });
    workspace.library.loadPoseLibraryLists();
    await pass();
    choose(photo);
    await pass();
    expect(state().readyPoses.map(({ receiptId }) => receiptId)).toEqual(['r0', 'r1', 'r2']);
    expect(poseSubmitBlocker(state())).toBe('');
  });

  test('that was cut off counts as unfinished when its pictures have come since', async () => {
    vi.stubGlobal('orvanta', {
      saveGeneratedImages: async () => ({ results: [{ index: 0, path: '/out/a.jpg', error: '' }] }),
      fileUrls: async (paths: string[]) => paths,
    });
    const resultAccessPath = poseResultAccessPath('task', 's');
    const { press } = await openWorkspace();
    await press();
    for (const selection of [[templateKey('t')], []]) {
      await pass(1_000);
      beginAccountScope({ actor_user_id: 1 });
      const { choose } = await open(0, [{ subTaskId: 's', status: 'completed', resultAccessPath }]);
      expect(choose(photo)).toMatchObject({ selection });
    }
  });
});

test('nothing is sent over an unreadable journal', async () => {
  surroundings.storage.setItem(JOURNAL, '{');
  const { api, press, state } = await openWorkspace();
  await press();
  expect(state().cards).toMatchObject([{ error: '本地任务记录读取失败，请联系客服' }]);
  expect(api.submitPose).not.toHaveBeenCalled();
});

test('a folder job without an answer is never sent again, and frees the plan after 15 minutes', async () => {
  const { api, workspace, press, state } = await openWorkspace();
  workspace.form.setFolderMode(true);
  await workspace.folder.readPoseFolder([photo]);
  api.submitPose.mockRejectedValueOnce(failure(0));
  await press();
  await pass(14 * 60_000);
  await press();
  expect([canStartNewBatch(state()), api.submitPose.mock.calls.length]).toEqual([false, 1]);
  await pass(65_000);
  workspace.folder.startNewPoseBatch();
  expect(state()).toMatchObject({ plan: null, journal: [{ status: 'submit_unknown' }] });

  // The next batch finds its task before the page asks for it again.
  Object.assign(api, {
    findPoseTaskByRequest: async () => ({ mainTaskId: 'late' }),
    uploadPoseAsset: async () => ({ assetId: 'b' }),
  });
  await workspace.folder.readPoseFolder([photo, another]);
  await press();
  expect(api.submitPose).toHaveBeenCalledTimes(2);
  await pass(10_000);
  expect(state()).toMatchObject({
    cards: [{ status: 'accepted', mainTaskId: 'late' }, {}],
    tasks: { late: {} },
  });
});

test('a new folder batch does not order what another one is still making', async () => {
  const { api, workspace, press, state } = await openWorkspace();
  workspace.form.setFolderMode(true);
  await workspace.folder.readPoseFolder([photo]);
  await press();
  await workspace.folder.readPoseFolder([photo, another]);
  expect(state().message.text).toContain('请重新选择原文件夹');
  workspace.form.setFolderMode(false);
  expect(state().message.text).toBe('');
  workspace.form.setFolderMode(true);
  workspace.folder.startNewPoseBatch();
  await workspace.folder.readPoseFolder([photo]);
  await press();
  expect(api.submitPose).toHaveBeenCalledTimes(1);
  expect(poseSubmitBlocker(state())).toContain('正在处理');
  api.queryPoseTask = async (mainTaskId) => ({ mainTaskId, status: 'failed', subTasks: [] });
  await pass(5_000);
  await press();
  expect(api.submitPose).toHaveBeenCalledTimes(2);
});

test('a new folder batch orders only what the last ones have not made, and all anew when they made it all', async () => {
  let { api, workspace, press, state } = await openWorkspace();
  const sent: string[] = [];
  const connect = () =>
    Object.assign(api, {
      uploadPoseAsset: async (_kind: string, { name }: File) => ({ assetId: name }),
      submitPose: async ({ customerAssetId }: PoseSubmitBody) => ({
        mainTaskId: `${sent.push(customerAssetId)} ${customerAssetId}`,
      }),
      queryPoseTask: async (mainTaskId: string) => ({
        mainTaskId,
        // One of them fails twice.
        status: ['3 c', '5 c'].includes(mainTaskId) ? 'failed' : 'completed',
        subTasks: [],
      }),
    });
  const order = async (...names: string[]) => {
    workspace.folder.startNewPoseBatch();
    workspace.form.setFolderMode(true);
    await workspace.folder.readPoseFolder(names.map(named));
    const { count } = planPictures(state());
    const before = sent.length;
    await press();
    expect(sent).toHaveLength(before + count);
    return sent.slice(before).join('');
  };
  connect();
  workspace.form.changeModel('image_gpt');
  expect(await order('a', 'b')).toBe('ab');
  // While the others are being made.
  expect(await order('a', 'b', 'c')).toBe('c');
  await pass(10_000);
  expect(await order('e')).toBe('e');
  await pass(10_000);
  const restart = async () => {
    workspace.folder.startNewPoseBatch();
    workspace.setActive(false);
    ({ api, workspace, press, state } = await openWorkspace());
    connect();
    await pass(10_000);
  };

  await restart();
  expect(await order('c')).toBe('c');
  await pass(10_000);
  await restart();
  workspace.form.setFolderMode(true);
  await workspace.folder.readPoseFolder(['c', 'x', 'y'].map(named));
  expect(state().modelId).toBe('image_gpt_2_5');
  expect(await order('c', 'a', 'b', 'd', 'f')).toBe('cdf');
  await pass(10_000);
  expect(await order('a', 'b', 'c', 'd')).toBe('abcd');
});

test('pictures of the folder that can not be used are counted', async () => {
  const { workspace, state } = await openWorkspace();
  const webp = new File(['x'], 'b.webp', { type: 'image/webp' });
  // A Mac writes the hidden one to a drive.
  const files = [photo, named('._a.png'), Object.assign(webp, { webkitRelativePath: 'folder/b.webp' })];
  await workspace.folder.readPoseFolder(files);
  expect(state().folderPhotos).toHaveLength(1);
  expect(state().message.text).toContain('已跳过 1 张图片');
});

test('after the picture of one folder photo has failed, the next press makes only that one', async () => {
  const { api, workspace, press, state } = await openWorkspace();
  api.uploadPoseAsset = async (_kind?: string, file?: File) => ({ assetId: file?.name ?? '' });
  api.submitPose.mockImplementation(async ({ customerAssetId }) => ({
    mainTaskId:
      customerAssetId === 'b.png' && api.submitPose.mock.calls.length < 3 ? 'failed' : customerAssetId,
  }));
  workspace.form.setFolderMode(true);
  await workspace.folder.readPoseFolder([named('a.png'), named('b.png')]);
  await press();
  await pass(10_000);
  expect(canStartNewBatch(state())).toBe(true);
  await press();
  await pass(10_000);
  await press();
  expect(api.submitPose.mock.calls.map(([body]) => body.customerAssetId)).toEqual([
    'a.png',
    'b.png',
    'b.png',
  ]);
  expect(state().cards.map(({ mainTaskId }) => mainTaskId)).toEqual(['a.png', 'b.png']);
});

test('when the points run out for a folder, its message and cards offer to recharge', async () => {
  const { api, workspace, press, state } = await openWorkspace();
  workspace.form.setFolderMode(true);
  await workspace.folder.readPoseFolder([photo]);
  api.submitPose.mockRejectedValueOnce(failure(422, { detail: '余额不足' }));
  await press();
  const reason = 'points';
  expect(state()).toMatchObject({ message: { text: '部分任务未提交', reason }, cards: [{ reason }] });
});

test('a folder job without an answer stays open when the login ends before its lookup', async () => {
  const { api, workspace, press, state } = await openWorkspace();
  workspace.form.setFolderMode(true);
  await workspace.folder.readPoseFolder([photo]);
  api.submitPose.mockRejectedValueOnce(failure(0));
  api.findPoseTaskByRequest.mockRejectedValue(failure(401));
  await press();
  await press();
  expect([state().plan?.jobs[0]?.status, canStartNewBatch(state())]).toEqual(['submit_unknown', false]);
});

test('an earlier rejection of a folder job does not release its unanswered retry', async () => {
  const { api, workspace, press, state } = await openWorkspace();
  workspace.form.setFolderMode(true);
  await workspace.folder.readPoseFolder([photo]);
  api.submitPose.mockRejectedValue(failure(0));
  api.findPoseTaskByRequest.mockImplementation((id?: string) => {
    const isFirst = id === api.submitPose.mock.calls[0]?.[0].clientRequestId;
    return Promise.reject(isFirst ? failure(409, { code: 'POSE_PRECHECK_REJECTED' }) : failure(404));
  });
  for (let round = 0; round < 3; round++) {
    await press();
    await pass(10_000);
  }
  expect(api.submitPose).toHaveBeenCalledTimes(2);
  expect(state().cards).toMatchObject([{ status: 'submit_unknown' }]);
});

test('a folder job that is found to be refused while others are being sent can be sent again', async () => {
  const { api, workspace, press } = await openWorkspace();
  workspace.form.setFolderMode(true);
  await workspace.folder.readPoseFolder([photo, another]);
  api.submitPose.mockRejectedValueOnce(failure(0));
  api.submitPose.mockImplementationOnce(async () => {
    await new Promise((resolve) => setTimeout(resolve, 20_000));
    return { mainTaskId: 'slow' };
  });
  api.findPoseTaskByRequest.mockRejectedValue(failure(409, { code: 'POSE_PRECHECK_REJECTED' }));
  void press();
  await pass(30_000);
  await press();
  expect(api.submitPose).toHaveBeenCalledTimes(3);
});

test('a folder job whose entry is accepted stays accepted while lookups fail', async () => {
  const first = await openWorkspace();
  first.workspace.form.setFolderMode(true);
  await first.workspace.folder.readPoseFolder([photo]);
  await first.press();
  first.workspace.setActive(false);
  const key = 'pose:folder-batch:actor-1';
  surroundings.storage.setItem(
    key,
    surroundings.storage.getItem(key)?.replace('"accepted"', '"submitting"') ?? '',
  );
  const { state } = await openWorkspace();
  expect(state().plan?.jobs).toMatchObject([{ status: 'accepted', mainTaskId: 'task' }]);
});

test('beyond the newest 200, only entries that are done with are pruned', async () => {
  const entry = (id: string, more = {}) => ({
    status: 'accepted',
    mainTaskId: id,
    body: { clientRequestId: id, mode: 'image' },
    ...more,
  });
  const old = [
    entry('saved'),
    entry('failed'),
    entry('stale', { status: 'quote_changed', mainTaskId: undefined }),
    entry('running'),
    entry('open', { status: 'submit_unknown', mainTaskId: undefined }),
    entry('failed-job', { batchId: 'plan' }),
    // Of an order that may go on.
    entry('made', {
      photoAddress: 'photo',
      body: { clientRequestId: 'made', mode: 'image', poseSources: [{ templateId: 't' }] },
    }),
  ];
  const newest = Array.from({ length: 200 }, (_, index) => entry(`failed-${index}`));
  const plan = { version: 1, accountScope: 'actor-1', batchId: 'plan', jobs: [], photos: [] };
  surroundings.storage.setItem(JOURNAL, JSON.stringify({ version: 2, items: [...old, ...newest] }));
  surroundings.storage.setItem('pose:folder-batch:actor-1', JSON.stringify(plan));
  const presses = [{ at: Date.now(), keys: ['photo'], selection: [templateKey('t'), templateKey('u')] }];
  surroundings.storage.setItem('pose:presses:actor-1', JSON.stringify(presses));
  for (const id of ['saved', 'made']) surroundings.storage.setItem(`pose:auto-saved:actor-1:${id}`, '1');
  const { state } = await openWorkspace();
  await pass(5_000);
  expect(
    state()
      .journal.slice(0, -200)
      .map(({ body }) => body.clientRequestId),
  ).toEqual(['running', 'open', 'failed-job', 'made']);
});

test('a newly confirmed transparent pose is selected, and refused at once', async () => {
  const { mannequin, workspace, state } = await openWorkspace();
  Object.assign(mannequin, { conditionVersion: MANNEQUIN_VERSION_TRANSPARENT });
  workspace.library.openPoseLibrary();
  await workspace.custom.resumeUploadedPose('own');
  workspace.library.closePoseLibrary(true);
  const selection = state().selection.filter((key) => key.startsWith(receiptKey('')));
  for (const templates of [state().templates, []])
    expect(poseSubmitBlocker({ ...state(), templates, selection })).toBe('所选人偶姿势尚未就绪，请重新选择');
});

test('a pose that is confirmed late joins the chosen ones only in the library that it was uploaded in', async () => {
  const { mannequin, workspace, state } = await openWorkspace();
  mannequin.status = 'processing';
  workspace.library.openPoseLibrary();
  const conversion = workspace.custom.resumeUploadedPose('own');
  await pass(1_000);
  workspace.library.closePoseLibrary(false);
  workspace.library.openPoseLibrary();
  mannequin.status = 'ready';
  await Promise.all([conversion, pass(60_000)]);
  expect(state()).toMatchObject({ readyPoses: [{}], dialog: { selection: ['template:t'] } });
});

test('own poses can be ordered while the templates are not there', async () => {
  const { workspace, state } = await openWorkspace();
  workspace.library.openPoseLibrary();
  await workspace.custom.resumeUploadedPose('own');
  workspace.library.closePoseLibrary(true);
  const [template = '', own = ''] = state().selection;
  const blockerOf = (key: string, readyPoses = state().readyPoses) =>
    poseSubmitBlocker({ ...state(), templates: [], readyPoses, selection: [key] });
  const loading = '姿势库正在加载，请稍候';
  expect([blockerOf(own), blockerOf(template), blockerOf(own, [])]).toEqual(['', loading, loading]);
});

test('an uploaded photo whose conversion ends late is paid only when the user confirms it', async () => {
  const { api, mannequin, workspace, state } = await openWorkspace();
  const resume = async (milliseconds = 0) => {
    await Promise.all([workspace.custom.resumeUploadedPose('own'), pass(milliseconds)]);
    return state().message.text;
  };
  mannequin.status = 'processing';
  expect(await resume(15 * 60_000)).toBe('处理超时，其他姿势可继续使用');
  expect(await resume()).toBe('部分姿势正在处理');
  mannequin.status = 'ready';
  expect(await resume()).toContain('等待明确确认');
  expect(api.confirmPoseMannequin).not.toHaveBeenCalled();
  expect([await resume(), await resume()]).toEqual(['姿势已经就绪', '姿势已经就绪']);
  expect(api.confirmPoseMannequin).toHaveBeenCalledOnce();
});

test('two equal photos pay for one pose, and the second says so', async () => {
  const { api, workspace, state } = await openWorkspace();
  api.uploadPoseAsset = async () => ({ assetId: 'own', kind: 'reference', size: photo.size }) as never;
  workspace.library.openPoseLibrary();
  await Promise.all([workspace.custom.uploadCustomPoses([photo, photo]), pass(1_000)]);
  expect(api.confirmPoseMannequin).toHaveBeenCalledOnce();
  expect(state().message.text).toContain('第 2 张与已选姿势相同：已免费复用');
});

test('a page of own poses that arrives after the list was read again leaves no gap in it', async () => {
  const { api, workspace, state } = await openWorkspace();
  const own = (id: string) => ({ status: 'uploaded', referenceAssetId: id });
  api.listPoseUploadedReferences = (async (cursor = '') => {
    if (cursor === '3') await new Promise((done) => setTimeout(done, 5_000));
    const page = Number(cursor || 1);
    return { items: [own(`p${page}`)], nextCursor: `${page + 1}` };
  }) as never;
  workspace.library.openPoseLibrary();
  await pass();
  await workspace.library.loadMoreUploadedPoses();
  const late = workspace.library.loadMoreUploadedPoses();
  workspace.library.closePoseLibrary(false);
  workspace.library.openPoseLibrary();
  await Promise.all([late, pass(5_000)]);
  await workspace.library.loadMoreUploadedPoses();
  expect(state().uploadedPoses.map(({ referenceAssetId }) => referenceAssetId)).toEqual(['p1', 'p2']);
});

test('deleting a photo deselects its pose, but not while a task uses it', async () => {
  const { api, workspace, press, state } = await openWorkspace();
  await workspace.custom.resumeUploadedPose('own');
  workspace.library.commitPoseSelection([receiptKey('pm_1')]);
  await press();
  await workspace.deleteUploadedPose('own');
  expect([state().message.text, api.deletePoseAsset.mock.calls]).toEqual([
    expect.stringContaining('仍被处理中任务使用'),
    [],
  ]);

  api.queryPoseTask = async (mainTaskId) => ({ mainTaskId, status: 'failed', subTasks: [] });
  await pass(60_000);
  await workspace.deleteUploadedPose('own');
  expect(state()).toMatchObject({ selection: [], readyPoses: [], deletedAssetIds: ['own'] });
});

test('an old task that the service no longer knows keeps no photo from being deleted', async () => {
  const body = { clientRequestId: randomUuid(), mode: 'text' };
  const entry = { status: 'accepted', mainTaskId: 'forgotten', body };
  surroundings.storage.setItem(JOURNAL, JSON.stringify([entry]));
  const { workspace } = await openWorkspace();
  expect(workspace.mayDeleteUploadedPose('own')).toBe(true);
});

test('the photo of a depth confirmation that an earlier version left open is not deleted', async () => {
  const open = { clientRequestId: randomUuid(), referenceAssetId: 'own', depthAssetId: 'depth' };
  surroundings.storage.setItem('pose:reference-confirm:actor-1', JSON.stringify(open));
  const { workspace } = await openWorkspace();
  expect(['own', 'other'].map(workspace.mayDeleteUploadedPose)).toEqual([false, true]);
});

test('the characters written for each job do not grow with the folder', async () => {
  const writtenFor = async (count: number) => {
    const { storage } = openTestPage();
    let written = 0;
    const write = storage.setItem;
    storage.setItem = (key, value) => {
      written += value.length;
      write(key, value);
    };
    const { workspace, press, state } = await openWorkspace();
    workspace.form.setFolderMode(true);
    await workspace.folder.readPoseFolder(Array.from({ length: count }, (_, index) => named(`${index}.png`)));
    await press();
    while (state().busy) await pass(1_000);
    expect(state().message.text).toBe('文件夹任务已提交。');
    return written;
  };
  // Differences, because the first request also writes the reserve.
  const [few, some, many] = [await writtenFor(10), await writtenFor(200), await writtenFor(1_000)];
  expect((many - some) / 800).toBeLessThan(((some - few) / 190) * 1.1);
});

test('more of the history is read until there is another pose change', async () => {
  const { api, workspace, state } = await openWorkspace();
  // Each page of the service holds the work of all kinds.
  const listPoseTasks = vi.fn(async (cursor = '0') => {
    const items = ['4', '9'].includes(cursor) ? [{ mainTaskId: cursor, status: 'succeeded' }] : [];
    return { items, nextCursor: `${Number(cursor) + 1}` };
  });
  Object.assign(api, { listPoseTasks });
  await workspace.history.reload();
  await workspace.history.loadMorePoseHistory();
  expect(state().history.map(({ mainTaskId }) => mainTaskId)).toEqual(['4']);
  await workspace.history.loadMorePoseHistory();
  expect(state().history).toHaveLength(2);
  // A year of other work may follow.
  await workspace.history.loadMorePoseHistory();
  expect(state().isLoadingMore).toBe(false);
});

test('models that could not be read in an outage are there after it', async () => {
  const { api, workspace, state } = await openWorkspace();
  const { getPoseCapabilities } = api;
  api.getPoseCapabilities = () => Promise.reject(failure(503));
  workspace.setMode('smart');
  workspace.form.checkPoseModes();
  await pass();
  expect(state()).toMatchObject({ capabilities: null, availability: { smart: 'error' } });
  api.getPoseCapabilities = getPoseCapabilities;
  await pass(15_000);
  expect(state()).toMatchObject({ capabilities: { mode: 'smart' }, availability: { smart: 'available' } });
});

test('poses that could not be listed are listed after the outage', async () => {
  const { api, workspace, state } = await openWorkspace();
  vi.spyOn(api, 'listPoseTemplates').mockRejectedValueOnce(failure(503));
  vi.spyOn(api, 'listPoseAssets').mockRejectedValueOnce(failure(503));
  workspace.library.openPoseLibrary();
  await pass();
  const failed = expect.stringMatching(/./);
  expect(state().dialog).toMatchObject({ templatesError: failed, uploadsError: failed });
  await pass(15_000);
  expect(state().dialog).toMatchObject({ templatesError: '', uploadsError: '' });
});
