import { beforeEach, expect, test, vi } from 'vitest';
import { transportError } from '../../../contracts/errors/transportError';
import type { PlainRecord } from '../../../contracts/values/records';
import type { ApiClient } from '../../api/ApiClient';
import { rememberDefaultOutputRoot } from '../../api/outputFolders';
import { openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope, currentAccountScope } from '../../base/accountScope';
import { mergePendingImageRequests, readPendingImageRequests } from '../../tasks/generation-v2/imageJournal';
import {
  loadGenerationTasks,
  patchGenerationTask,
  storedTask,
  upsertGenerationTask,
} from '../../tasks/records/generationTaskStore';
import { stageOf } from '../../tasks/records/requestStage';
import { aPendingRequest, POSTER } from '../../tasks/testing/aPendingRequest';
import { aTask, type TaskFields } from '../../tasks/testing/aTask';
import { fakeSaving } from '../../tasks/testing/fakeSaving';
import { aResult, imageCalls } from '../../tasks/testing/imageCalls';
import type { Message } from '../../ui/Tone';
import { takeUpFoundRequests } from '../foundRequests';
import { historyEntries, serverEntry } from './HistoryEntry';
import { HistoryStore } from './HistoryStore';

const RESULT = 'https://results.example/a.png';
const REMOVED_DRIVE = '/media/stick';

beforeEach(() => {
  openTestPage();
  beginAccountScope({ actor_user_id: 1 });
  fakeSaving({ platform: 'linux', selectDirectory: async () => '/other' }).refuse(REMOVED_DRIVE);
});

const legacy: TaskFields = {
  id: 'r',
  taskId: 'image_1',
  page: 'white',
  outputDir: REMOVED_DRIVE,
  resultImages: [RESULT],
};

/** Presses 重新保存 on the request's card. Returns what the page says then. */
async function saveAgain({ isOffline = false, records = [] as PlainRecord[] }): Promise<Message> {
  const api = {
    ...imageCalls({}),
    async queryTask(task_id: string) {
      if (isOffline) throw new TypeError('Failed to fetch');
      return task_id === 'v2_r'
        ? aResult('r', RESULT)
        : { data: { task_id, status: 2, result_urls: [RESULT] } };
    },
    fetchAccountHistory: async () => [],
  } as unknown as ApiClient;
  const history = new HistoryStore(api, { access_token: 'token', actor_user_id: 1 }, 'domestic');
  history.start();
  const task = storedTask('r');
  const known = records.map((record, place) => serverEntry(record, place, 'domestic', ''));
  const [entry] = historyEntries(task ? [task] : [], known);
  if (entry) await history.resaveEntry(entry);
  history.stop();
  return history.getState().notice;
}

test.each<[string, () => void, isOffline?: boolean]>([
  ['a finished task', () => upsertGenerationTask(aTask({ ...legacy, status: '已完成' }))],
  ['an unsaved task', () => upsertGenerationTask(aTask({ ...legacy, status: '保存失败' }))],
  [
    'a task that the service does not answer about',
    () => upsertGenerationTask(aTask({ ...legacy, status: '保存失败' })),
    true,
  ],
  [
    'an open request of Vessa 3.5',
    () => {
      const entry = aPendingRequest({
        id: 'r',
        taskId: 'v2_r',
        generationQueryPath: '/client/generation-v2/tasks/v2_r',
        generationSubmissionState: 'unknown',
        status: '保存失败',
        outputDir: REMOVED_DRIVE,
      });
      upsertGenerationTask(entry);
      mergePendingImageRequests('domestic', [entry], currentAccountScope(), POSTER);
    },
  ],
])(
  'the pictures of %s on a removed drive are saved into the folder that the user names',
  async (_, order, isOffline) => {
    order();
    expect(await saveAgain({ isOffline })).toMatchObject({ tone: 'success' });
    expect(storedTask('r')).toMatchObject({ status: '已完成', outputDir: '/other' });
    expect(readPendingImageRequests('domestic', currentAccountScope(), POSTER)).toEqual([]);
  },
);

test.each<TaskFields>([
  { status: '等待恢复', generationSubmissionState: 'unknown' },
  { status: '提交已停止等待', generationSubmissionState: 'support_required' },
])('a request whose reply was lost, now %j, is saved as its own task', async (fields) => {
  upsertGenerationTask(
    aTask({ ...legacy, taskId: undefined, outputDir: '/own', resultImages: [], ...fields }),
  );
  const record = { task_id: 'image_1', client_request_id: 'r', status: 'completed', result_urls: [RESULT] };
  await saveAgain({ records: [record] });
  expect(storedTask('r')).toMatchObject({ status: '已完成', taskId: 'image_1', outputDir: '/own' });
});

test.each<[TaskFields, PlainRecord, string?]>([
  [{ status: '提交已停止等待' }, { task_id: 'image_1', status: 'running' }, 'running'],
  [{ status: '提交已停止等待' }, { task_id: 'image_1', status: 'reserving' }],
  [{ status: '提交已停止等待' }, { id: 'row', status: 'running' }],
  [
    { status: '提交已停止等待', generationRoute: 'v2', details: { replaySourceTaskId: 'first' } },
    { task_id: 'v2_r', query_path: '/client/generation-v2/tasks/v2_r', status: 'running' },
    'running',
  ],
])(
  'a request %j that counts as never received waits once the history lists it as %j',
  async (fields, listed, stage = 'missing') => {
    const { details, ...others } = fields;
    upsertGenerationTask(
      aTask({
        ...legacy,
        taskId: undefined,
        resultImages: [],
        generationSubmissionState: 'support_required',
        ...others,
        details: { ...details, legacyLookupEvidence: 'not_found' },
      }),
    );
    const record = { client_request_id: 'r', actor_user_id: 1, ...listed };
    const api = {
      queryTask: () => new Promise(() => {}),
      fetchAccountHistory: async () => [record],
    } as unknown as ApiClient;
    const history = new HistoryStore(api, { access_token: 'token', actor_user_id: 1 }, 'domestic');
    history.start();
    await history.refreshHistory();
    await vi.waitFor(() => expect(history.getState().refreshNotice.text).not.toBe(''));
    history.stop();
    expect(stageOf(storedTask('r') ?? aTask())).toBe(stage);
  },
);

test.each([
  ['completed', [RESULT], 'saved'],
  ['completed', [], 'failed'],
  ['failed', [RESULT], 'failed'],
])(
  'a task that ended here without its pictures, and that the history lists as %s with %j, is %s',
  async (status, result_urls, stage) => {
    upsertGenerationTask(aTask({ ...legacy, status: '生成失败', resultImages: [], outputDir: '/own' }));
    const record = { task_id: 'image_1', client_request_id: 'r', status, result_urls };
    const api = {
      // The task still lacks them.
      queryTask: async (task_id: string) => ({ data: { task_id, status: 2 } }),
      fetchAccountHistory: async () => [record],
    } as unknown as ApiClient;
    const history = new HistoryStore(api, { access_token: 'token', actor_user_id: 1 }, 'domestic');
    history.start();
    await vi.waitFor(() => expect(history.getState().refreshNotice.text).not.toBe(''));
    await history.refreshHistory();
    await vi.waitFor(() => expect(stageOf(storedTask('r') ?? aTask())).toBe(stage));
    history.stop();
  },
);

test('a picture that the history lists is known, should the service have forgotten its task', () => {
  const message = '没有提交，未扣点。可以重新提交。';
  upsertGenerationTask(
    aTask({ ...legacy, taskId: undefined, status: '提交失败', message, resultImages: [] }),
  );
  takeUpFoundRequests([
    { task_id: 'image_1', client_request_id: 'r', status: 'completed', result_urls: [RESULT] },
  ]);
  expect(storedTask('r')).toMatchObject({
    status: '待保存结果',
    message: '已找到原任务，正在继续查询结果',
    generationOriginalResultImages: [RESULT],
  });
});

test('a request of Vessa 3.5 that was not found is followed again once the history lists it', async () => {
  const entry = aPendingRequest({
    id: 'r',
    generationSubmissionState: 'unknown',
    status: '等待恢复',
    details: { legacyLookupEvidence: 'not_found' },
  });
  upsertGenerationTask(entry);
  mergePendingImageRequests('domestic', [entry], currentAccountScope(), POSTER);
  const query_path = '/client/generation-v2/tasks/v2_r';
  takeUpFoundRequests([{ task_id: 'v2_r', client_request_id: 'r', query_path, status: 'running' }]);
  const stages = [storedTask('r'), ...readPendingImageRequests('domestic', currentAccountScope(), POSTER)];
  expect(stages.map((task) => task && stageOf(task))).toEqual(['running', 'running']);
});

test('a save that failed is told, though another one that went on beside it has succeeded', async () => {
  rememberDefaultOutputRoot('/pictures');
  const queryTask = async (task_id: string) => ({ data: { task_id, status: 2, result_urls: [RESULT] } });
  const api = { ...imageCalls({}), queryTask } as unknown as ApiClient;
  const history = new HistoryStore(api, { access_token: '', actor_user_id: 1 }, 'domestic');
  history.start();
  const records = [{ id: 7 }, { task_id: 'image_1', status: 'completed', result_urls: [RESULT] }];
  const entries = historyEntries(
    [],
    records.map((record, place) => serverEntry(record, place, 'domestic', '')),
  );
  await Promise.all(entries.map(history.resaveEntry));
  expect(history.getState().notice.text).toContain('没有可保存的结果');
  history.stop();
});

test('a lost reply to 单张重做 is spoken of until the new picture is there', async () => {
  const payload = { model: 'image_gpt', client_request_id: 'r', business_mode: 'domestic' };
  const source = { ...legacy, status: '已完成', outputDir: '/own' } as const;
  upsertGenerationTask(aTask({ ...source, regenerateRequest: { submitMethod: 'generation', payload } }));
  const submitGeneration = async (_: object, beforeSend: () => void) => {
    beforeSend();
    throw transportError('network_error');
  };
  const api = { ...imageCalls({}), submitGeneration, fetchAccountHistory: async () => [] };
  const session = { access_token: 'token', actor_user_id: 1 };
  const history = new HistoryStore(api as unknown as ApiClient, session, 'domestic');
  history.start();
  const [entry] = historyEntries(loadGenerationTasks(), []);
  if (entry) await history.redoSingleImage(entry);
  const noticeAfterRefresh = async () => {
    await history.refreshHistory();
    return history.getState().notice.text;
  };
  expect(await noticeAfterRefresh()).toContain('请勿重复提交');
  const redo = loadGenerationTasks().find(({ id }) => id !== 'r');
  const found = { taskId: 'image_2', generationSubmissionState: undefined, status: '已完成' } as const;
  patchGenerationTask(redo?.id ?? '', found);
  expect(await noticeAfterRefresh()).toBe('');
  history.stop();
});

test('reads the records page by page, and says how far back they go until an outage', async () => {
  const day = (place: number) => new Date(Date.UTC(2026, 0, 100 - place)).toISOString();
  const records = Array.from({ length: 70 }, (_, place) => ({
    task_id: `t${place}`,
    created_at: day(place),
  }));
  let isOffline = false;
  const fetchAccountHistory = async (limit: number, offset: number) => {
    if (isOffline) throw new TypeError('Failed to fetch');
    return records.slice(offset, offset + limit);
  };
  const api = { ...imageCalls({}), fetchAccountHistory } as unknown as ApiClient;
  const history = new HistoryStore(api, { access_token: 'token', actor_user_id: 1 }, 'domestic');
  history.start();
  const after = async (read: () => Promise<void>) => {
    await read();
    const { serverEntries, readSince } = history.getState();
    return [serverEntries.length, readSince];
  };
  await vi.waitFor(() => expect(history.getState().serverEntries).toHaveLength(50));
  const firstPage = [50, Date.parse(day(49))];
  expect(await after(history.refreshHistory)).toEqual(firstPage);
  isOffline = true;
  expect(await after(history.refreshHistory)).toEqual(firstPage);
  expect(await after(history.loadMore)).toEqual([50, 0]);
  isOffline = false;
  expect(await after(history.refreshHistory)).toEqual([50, 0]);
  expect(await after(history.loadMore)).toEqual([70, 0]);
  history.stop();
});
