import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import { memoryStorage, openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope, scopedStorageKey } from '../../base/accountScope';
import { isoNow } from '../../base/isoNow';
import { surroundings } from '../../base/surroundings';
import { mergeTemplateCaches } from './mergeTemplateCaches';
import { normalizeTemplateRecord, type SavedTemplate } from './SavedTemplate';
import { syncTemplatesFromCloud } from './syncTemplatesFromCloud';
import { createTemplateInCloud, deleteSavedTemplate, updateSavedTemplate } from './templateChanges';
import { editableTemplateNotes } from './templatePayload';
import {
  loadSavedTemplates,
  refreshTemplateCacheFromDisk,
  TEMPLATE_STORE_CHANGE_EVENT,
  templatesForPage,
  writeSavedTemplates,
} from './templateStore';
import { readPendingTemplateDeletes } from './templateTombstones';

const day = (number: number) => `2025-01-0${number}T00:00:00.000Z`;
const template = (fields: object) =>
  normalizeTemplateRecord({
    id: 'c1',
    name: '晨光',
    updatedAt: day(1),
    payload: { prompt_a: 'x' },
    ...fields,
  }) as SavedTemplate;
const local = template({});
const known = template({ id: 's1', clientTemplateId: 'c1', revision: 1 });
const offline = () => Promise.reject(new Error('offline'));
const names = () => loadSavedTemplates().map(({ name }) => name);

const serviceWith = (templates: unknown[] = []) => ({
  listTemplates: vi.fn(async (): Promise<unknown> => ({ templates })),
  createTemplate: vi.fn(
    async (body: object): Promise<unknown> => ({ template: { ...body, id: 's1', revision: 1 } }),
  ),
  updateTemplate: vi.fn(async (_id: string, _body: object): Promise<unknown> => ({})),
  deleteTemplate: vi.fn(async (_id: string): Promise<unknown> => ({})),
});

let files: Record<string, unknown>;
beforeEach(() => {
  openTestPage();
  beginAccountScope({ actor_user_id: 1 });
  files = {};
  // Like the host: one operation at a time, in order of arrival.
  let queue = Promise.resolve<unknown>(undefined);
  const inOrder = (step: () => unknown) => (queue = queue.then(step));
  vi.stubGlobal('orvanta', {
    listTemplates: (scope: string) => inOrder(() => files[scope] ?? []),
    replaceTemplates: (list: unknown, scope: string) =>
      inOrder(() => Object.assign(files, { [scope]: list })),
  });
});
afterEach(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

test('a read drops unnamed, deleted and outdated records, and stores the cleaned list', () => {
  const key = scopedStorageKey('orvx.saved.templates.v2');
  const stored = [
    { id: 'a', name: '旧', updated_at: day(1) },
    { client_template_id: 'b', name: '跨境', workspace: '跨境视频', group: 'video', updated_at: day(2) },
    { id: 'a', name: '新', workspace: '图片生成', updated_at: day(3) },
    { id: 'c', name: '已删', deleted_at: day(1) },
    { id: 'd', name: ' ' },
  ];
  surroundings.storage.setItem(key, JSON.stringify(stored));
  expect(names()).toEqual(['新', '跨境']);
  expect(JSON.parse(surroundings.storage.getItem(key) ?? '')).toHaveLength(2);
  expect(templatesForPage('product', 'domestic')).toMatchObject([{ id: 'a' }]);
  expect(templatesForPage('videoBatch', 'crossBorder')).toMatchObject([{ id: 'b' }]);
});

test.each([
  ['the newer copy wins', { name: '云端', updatedAt: day(2) }, { name: '云端', id: 's1' }],
  ['the local copy wins a tie', { name: '云端' }, { name: '晨光', id: 's1', revision: 1 }],
  ['an empty payload is filled', { updatedAt: day(2), payload: {} }, { revision: 1, payload: local.payload }],
])('merge: %s', (_, changes, expected) => {
  expect(mergeTemplateCaches([local], [{ ...known, ...changes }])).toMatchObject([expected]);
});

test('a deleted local template does not return from the mirror, and leaves no tombstone', async () => {
  await writeSavedTemplates([local]).mirrored;
  const refreshes: Promise<unknown>[] = [];
  surroundings.events.addEventListener(TEMPLATE_STORE_CHANGE_EVENT, () =>
    refreshes.push(refreshTemplateCacheFromDisk()),
  );
  refreshes.push(refreshTemplateCacheFromDisk());
  await deleteSavedTemplate(serviceWith(), local);
  await Promise.all(refreshes);
  expect([names(), files['actor-1'], readPendingTemplateDeletes()]).toEqual([[], [], []]);
});

test('the tombstone stays when the mirror could not be written', async () => {
  await writeSavedTemplates([local]).mirrored;
  orvanta.replaceTemplates = offline;
  await deleteSavedTemplate(serviceWith(), local);
  expect(await refreshTemplateCacheFromDisk()).toEqual([]);
});

test('a deletion that the service missed is replayed, and hides the template for 30 days', async () => {
  vi.useFakeTimers();
  const service = serviceWith([known]);
  service.deleteTemplate.mockImplementation(offline);
  writeSavedTemplates([known]);
  await deleteSavedTemplate(service, known);
  expect(await syncTemplatesFromCloud(service)).toEqual([]);
  expect(service.deleteTemplate.mock.calls).toEqual([['s1'], ['s1']]);
  vi.advanceTimersByTime(31 * 24 * 3600_000);
  expect(await syncTemplatesFromCloud(service)).toHaveLength(1);
});

test('a missed deletion is replayed also for a template that the service lists by one id only', async () => {
  const listed = template({ id: 's1', revision: 1 });
  const service = serviceWith([listed]);
  service.deleteTemplate.mockImplementationOnce(offline);
  writeSavedTemplates([listed]);
  await deleteSavedTemplate(service, listed);
  await syncTemplatesFromCloud(service);
  expect(service.deleteTemplate).toHaveBeenCalledTimes(2);
});

test('synchronisation restores the mirror, creates what the service lacks and adds its list', async () => {
  files['actor-1'] = [{ ...local, businessMode: 'crossBorder' }];
  const service = serviceWith([template({ id: 's2', name: '云端', revision: 3 })]);
  expect(await syncTemplatesFromCloud(service)).toMatchObject([
    { id: 's1', clientTemplateId: 'c1', revision: 1, businessMode: 'crossBorder' },
    { id: 's2' },
  ]);
  expect(service.createTemplate.mock.calls).toMatchObject([
    [{ client_template_id: 'c1', business_mode: 'cross' }],
  ]);
});

test('a list that arrives after an account switch is stored for neither account', async () => {
  const service = serviceWith();
  service.listTemplates.mockImplementation(async () => {
    beginAccountScope({ actor_user_id: 2 });
    return { templates: [known] };
  });
  expect(await syncTemplatesFromCloud(service)).toEqual([]);
  expect([names(), files['actor-2']]).toEqual([[], undefined]);
});

test('an edit or a deletion during the create call is not undone by its reply', async () => {
  const service = serviceWith();
  writeSavedTemplates([local]);
  await Promise.all([createTemplateInCloud(service, local), updateSavedTemplate(service, local, '改名', [])]);
  expect(loadSavedTemplates()).toMatchObject([{ id: 's1', revision: 1, name: '改名' }]);

  writeSavedTemplates([local]);
  await Promise.all([createTemplateInCloud(service, local), deleteSavedTemplate(service, local)]);
  expect(service.deleteTemplate).toHaveBeenCalledWith('s1');
  expect([names(), readPendingTemplateDeletes()]).toMatchObject([[], [{ id: 's1' }]]);
});

test('an edit that the service refuses is kept and reported as not synchronised', async () => {
  const service = serviceWith();
  service.updateTemplate.mockImplementation(offline);
  writeSavedTemplates([known]);
  expect(await updateSavedTemplate(service, known, '改名', ['近景'])).toMatchObject({ synced: false });
  expect(loadSavedTemplates()).toMatchObject([
    { name: '改名', revision: 1, payload: { '方案 1 补充要求': '近景', prompt_主图方案1提示词: '近景' } },
  ]);
});

/** A service that refuses edits of an older revision, for several computers. */
function sharedService(msAhead = 0) {
  let stored = { ...known, ...(msAhead && { updatedAt: new Date(Date.now() + msAhead).toISOString() }) };
  const service = serviceWith();
  service.listTemplates.mockImplementation(async () => ({ templates: [stored] }));
  service.updateTemplate.mockImplementation(async (_id, body) => {
    const { revision = 0 } = body as SavedTemplate;
    if (revision !== stored.revision) throw new ApiRequestError(409, { detail: '模板已在其他设备更新' });
    stored = { ...stored, ...body, revision: revision + 1, updatedAt: isoNow() };
    return { template: stored };
  });
  return { service, stored: () => stored };
}

/** Two computers that share an account. Each turn starts the client anew. */
async function twoComputers() {
  vi.useFakeTimers();
  const { service, stored } = sharedService();
  const computers = [new Map(), new Map()].map((values) => ({ storage: memoryStorage(values), files: {} }));
  const sitAt = (number: number) => {
    openTestPage(computers[number]?.storage);
    files = computers[number]?.files ?? {};
    beginAccountScope({ actor_user_id: 1 });
    vi.advanceTimersByTime(60_000);
  };
  const shown = () => loadSavedTemplates()[0] ?? known;
  const edit = (name: string, notes: string[] = [], from = shown()) =>
    updateSavedTemplate(service, from, name, notes);
  const editOffline = (...changes: Parameters<typeof edit>) => {
    service.updateTemplate.mockImplementationOnce(offline);
    return edit(...changes);
  };
  for (const number of [0, 1]) {
    sitAt(number);
    await syncTemplatesFromCloud(service);
  }
  const sync = () => syncTemplatesFromCloud(service);
  const texts = () =>
    [stored(), shown()].map(({ name, payload }) => [name, ...editableTemplateNotes(payload)]);
  return { sitAt, shown, edit, editOffline, sync, texts, service };
}

test('of two changes of one text, the later one stays on both computers, also after an edit offline', async () => {
  const { sitAt, edit, editOffline, sync, texts } = await twoComputers();
  expect(await edit('二号')).toMatchObject({ synced: true });
  sitAt(0);
  expect(await edit('一号')).toMatchObject({ synced: true });
  sitAt(1);
  expect(await editOffline('离线')).toMatchObject({ synced: false });
  await sync();
  expect(texts().map(([name]) => name)).toEqual(['离线', '离线']);
  await editOffline('较早');
  sitAt(0);
  await sync();
  await edit('较晚');
  sitAt(1);
  await sync();
  expect(texts().map(([name]) => name)).toEqual(['较晚', '较晚']);
});

test('different texts of one template can be changed on two computers, also offline and around a restart', async () => {
  const { sitAt, shown, edit, editOffline, sync, texts } = await twoComputers();
  await edit('晨光', ['', '二', '三']);
  sitAt(0);
  expect(await edit('晨光', ['一'])).toMatchObject({ synced: true });
  expect(texts()).toEqual(Array(2).fill(['晨光', '一', '二', '三', '']));

  sitAt(1);
  await editOffline('改名', ['', '二', '三']);
  await editOffline('改名', ['', '二', '三', '四']);
  sitAt(0);
  await edit('晨光', ['一', '', '三']);
  sitAt(1);
  const opened = shown();
  await sync();
  expect(texts()).toEqual(Array(2).fill(['改名', '一', '', '三', '四']));
  expect(shown().unsent).toBeUndefined();
  // The dialog was open meanwhile, and still shows what has changed elsewhere.
  await edit('改名', ['', '二', '3', '四'], opened);
  expect(texts()).toEqual(Array(2).fill(['改名', '一', '', '3', '四']));
});

test('an edit outlives an earlier one that arrived without a reply, also when another text has changed since', async () => {
  const { sitAt, shown, edit, editOffline, sync, texts, service } = await twoComputers();
  const arrive = service.updateTemplate.getMockImplementation();
  service.updateTemplate.mockImplementationOnce(async (...call) => {
    await arrive?.(...call);
    return offline();
  });
  await edit('一');
  await editOffline('二');
  sitAt(0);
  await edit(shown().name, ['近景']);
  sitAt(1);
  await sync();
  expect(texts()).toEqual(Array(2).fill(['二', '近景', '', '', '']));
});

test('an edit that a later one has overtaken takes back nothing that another computer writes meanwhile', async () => {
  const { shown, edit, sync, texts, service } = await twoComputers();
  const arrive = service.updateTemplate.getMockImplementation();
  service.updateTemplate.mockImplementationOnce(async (...call) => {
    await new Promise((resolve) => setTimeout(resolve, 1_000));
    await arrive?.('s1', { ...shown(), payload: { ...shown().payload, '方案 1 补充要求': '近景' } });
    return arrive?.(...call);
  });
  const overtaken = edit('一');
  vi.advanceTimersByTime(500);
  await edit('二');
  await vi.advanceTimersByTimeAsync(500);
  await overtaken;
  await sync();
  expect(texts()).toEqual(Array(2).fill(['二', '近景', '', '', '']));
});

test('an edit that an earlier version left unsent outlives an edit of another text', async () => {
  const { shown, editOffline, sync, texts } = await twoComputers();
  await editOffline('晨光', ['一']);
  writeSavedTemplates([{ ...shown(), unsent: undefined }]);
  await editOffline('晨光', ['一', '二']);
  await sync();
  expect(texts()).toEqual(Array(2).fill(['晨光', '一', '二', '', '']));
});

test('what is written offline stays on this computer when another one has deleted the template', async () => {
  const { editOffline, sync, service, shown } = await twoComputers();
  await editOffline('离线');
  service.listTemplates.mockResolvedValue({ templates: [] });
  await sync();
  expect(shown()).toMatchObject({ name: '离线' });
  expect(service.createTemplate).not.toHaveBeenCalled();
});

test("an edit made offline isn't lost on a computer whose clock is behind the service's", async () => {
  const minutesAhead = new Date(Date.now() + 600_000).toISOString();
  const service = serviceWith([{ ...known, updatedAt: minutesAhead }]);
  await syncTemplatesFromCloud(service);
  service.updateTemplate.mockImplementationOnce(offline);
  await updateSavedTemplate(service, known, '离线', []);
  await syncTemplatesFromCloud(service);
  expect(names()).toEqual(['离线']);
  expect(service.updateTemplate).toHaveBeenLastCalledWith('s1', expect.objectContaining({ name: '离线' }));
});

test("an edit outlives an earlier one that arrived without a reply, when the service's clock is ahead", async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  const serviceTime = () => new Date(Date.now() + 600_000).toISOString();
  const service = serviceWith();
  let stored = known;
  service.listTemplates.mockImplementation(async () => ({ templates: [stored], server_time: serviceTime() }));
  service.updateTemplate
    .mockImplementationOnce(async (_id, body) => {
      stored = { ...stored, ...body, revision: 2, updatedAt: serviceTime() };
      return offline();
    })
    .mockImplementationOnce(offline);
  await syncTemplatesFromCloud(service);
  await updateSavedTemplate(service, known, '第一次', []);
  await updateSavedTemplate(service, known, '第二次', []);
  await syncTemplatesFromCloud(service);
  expect(names()).toEqual(['第二次']);
});

test('an edit outlives the synchronisation that finds the template created, after all, by a call without a reply', async () => {
  const { service, stored } = sharedService(600_000);
  service.createTemplate.mockImplementation(async () => ({ template: stored() }));
  writeSavedTemplates([local]);
  await updateSavedTemplate(service, local, '改名', []);
  await syncTemplatesFromCloud(service);
  expect([stored().name, ...names()]).toEqual(['改名', '改名']);
});

test("an edit during the create call outlives the synchronisation when the service's clock is ahead", async () => {
  const { service, stored } = sharedService(600_000);
  service.createTemplate.mockImplementation(async () => ({ template: stored() }));
  writeSavedTemplates([local]);
  await Promise.all([createTemplateInCloud(service, local), updateSavedTemplate(service, local, '改名', [])]);
  await syncTemplatesFromCloud(service);
  expect([stored().name, ...names()]).toEqual(['改名', '改名']);
});

test('a template can be deleted while storage is full', async () => {
  const values = new Map<string, string>();
  const storage = memoryStorage(values);
  openTestPage(storage);
  writeSavedTemplates([known]);
  const size = () => [...values.values()].join('').length;
  const full = size();
  const setItem = storage.setItem.bind(storage);
  storage.setItem = (key, value) => {
    const grown = size() - (values.get(key) ?? '').length + value.length;
    if (grown > full) throw new DOMException('full', 'QuotaExceededError');
    setItem(key, value);
  };
  await deleteSavedTemplate(serviceWith(), known);
  expect([names(), readPendingTemplateDeletes()]).toMatchObject([[], [{ id: 's1' }]]);
});
