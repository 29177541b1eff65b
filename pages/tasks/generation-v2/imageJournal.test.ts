import { beforeEach, describe, expect, it, test, vi } from 'vitest';
import type { PlainRecord } from '../../../contracts/values/records';
import { memoryStorage, openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope, currentAccountScope } from '../../base/accountScope';
import { surroundings } from '../../base/surroundings';
import { isStoredImageList } from '../records/isStoredImageList';
import { aPendingRequest, POSTER } from '../testing/aPendingRequest';
import {
  mergePendingImageRequests,
  type RemovalReason,
  readPendingImageRequests,
  removePendingImageRequests,
} from './imageJournal';
import { type ImageWorkflow, pendingImageStorageKey, pendingWorkflowForTask } from './imageWorkflows';
import type { PendingImageRequest } from './PendingImageRequest';

const UNREADABLE = '图片原请求恢复记录无法读取';
const SENT = { generationSubmissionState: 'unknown' } as const;
const ACCEPTED = { ...SENT, taskId: 'v2_1', generationQueryPath: '/client/generation-v2/tasks/v2_1' };
const COUNT_OF_SET = { workspace: 'multi_image', output_count: 3 };

const CLONE = {
  task_type: 'hot_clone_image',
  image_refs: undefined,
  reference_roles: { own_product: [{ asset_id: 'a' }], hot_reference: [{ asset_id: 'b' }] },
};

const read = (workflow: ImageWorkflow = POSTER) =>
  readPendingImageRequests('domestic', currentAccountScope(), workflow);
const merge = (entries: PendingImageRequest[], workflow: ImageWorkflow = POSTER) =>
  mergePendingImageRequests('domestic', entries, currentAccountScope(), workflow);
const remove = (reason: RemovalReason) =>
  removePendingImageRequests('domestic', ['poster-1', 'gone'], reason, currentAccountScope(), POSTER);
const key = (workflow: ImageWorkflow = POSTER) =>
  pendingImageStorageKey('domestic', currentAccountScope(), workflow);

beforeEach(() => {
  vi.useFakeTimers({ now: 0 });
  openTestPage();
  beginAccountScope({ actor_user_id: 42 });
});

test('lists are kept by account, market, page and workspace', () => {
  const start = 'orvx.image.pending.v1:domestic:';
  expect(key({ page: 'multi_image', workspace: 'poster' })).toBe(`${start}multi_image:account:actor-42`);
  expect(key({ page: 'multi_image', workspace: 'multi_image' })).toBe(`${start}multi_image:account:actor-42`);
  expect(key({ page: 'batch', workspace: 'detail' })).toBe(`${start}batch:detail:account:actor-42`);
  expect(() => key({ page: 'white', workspace: 'poster' })).toThrow('未登记的图片恢复工作流');
  expect(() => key({ page: 'poster', workspace: 'constructor' })).toThrow('未登记的图片恢复工作流');
});

test('the image page finds both of its kinds in one list', () => {
  const page = 'multi_image';
  merge([aPendingRequest({ page })], { page, workspace: 'poster' });
  const several = aPendingRequest({ id: 'set', page, outputCount: '3' }, COUNT_OF_SET);
  expect(merge([several], { page, workspace: 'multi_image' })).toHaveLength(2);
  expect(read({ page, workspace: 'poster' }).map(pendingWorkflowForTask)).toEqual([
    { page, workspace: 'poster' },
    { page, workspace: 'poster' },
  ]);
});

describe('an entry is refused', () => {
  test.each<[string, Partial<PendingImageRequest>, PlainRecord, string]>([
    ['of another account', { storageAccountScope: 'actor-7' }, {}, '身份不完整'],
    ['of another page', { page: 'white' }, {}, '身份不完整'],
    ['without a folder', { outputDir: ' ' }, {}, '身份不完整'],
    ['in an unknown state', { generationSubmissionState: 'support_required' as 'unknown' }, {}, '身份不完整'],
    ['for one result among several', { resultIndex: 1 }, {}, '身份不完整'],
    ['with a body under another id', {}, { client_request_id: 'other' }, '参数不完整'],
    ['for the other market', {}, { business_mode: 'cross' }, '参数不完整'],
    ['of another workspace', {}, COUNT_OF_SET, '参数不完整'],
    ['for a clone', {}, CLONE, '参数不完整'],
    ['with a body that can not be sent', {}, { prompt: ' ' }, '请填写有效生成提示词'],
    [
      'with the path of another task',
      { ...ACCEPTED, generationQueryPath: '/client/generation/tasks/v2_1' },
      {},
      '参数不完整',
    ],
    ['with an end but no task', { generationTerminalReceipt: {} as never }, {}, '终态凭据缺少'],
    ['with an end that proves nothing', { ...ACCEPTED, generationTerminalReceipt: {} as never }, {}, '凭据'],
  ])('%s', (_, fields, body, refusal) => {
    expect(() => merge([aPendingRequest(fields, body)])).toThrow(refusal);
    expect(surroundings.storage.getItem(key())).toBeNull();
  });
});

test.each([
  ['no JSON', '[{'],
  ['no list', '{"id":"poster-1"}'],
  [
    'an entry of another account',
    () => [aPendingRequest(), aPendingRequest({ id: 'b', storageAccountScope: 'x' })],
  ],
  ['an id twice', () => [aPendingRequest(), aPendingRequest()]],
])('a list with %s is neither read, mended nor written over', (_, content) => {
  const text = typeof content === 'string' ? content : JSON.stringify(content());
  surroundings.storage.setItem(key(), text);
  expect(() => read()).toThrow(UNREADABLE);
  expect(() => merge([aPendingRequest({ id: 'new' })])).toThrow(UNREADABLE);
  expect(surroundings.storage.getItem(key())).toBe(text);
});

describe('a stored request', () => {
  const rejected = { generationSubmissionState: 'rejected' } as const;
  const quoteChanged = { generationSubmissionState: 'quote_changed' } as const;

  test.each<[string, Partial<PendingImageRequest>, Partial<PendingImageRequest>, PlainRecord, boolean]>([
    ['gets another word and folder', SENT, { ...SENT, status: '等待恢复', outputDir: '/b' }, {}, true],
    ['is sent', {}, SENT, {}, true],
    ['is accepted', SENT, ACCEPTED, {}, true],
    ['has another price', SENT, quoteChanged, {}, true],
    ['is priced again', quoteChanged, {}, {}, true],
    ['asks for something else', {}, {}, { prompt: '雪山' }, false],
    ['changes its price on the way', SENT, SENT, { quote_fingerprint: 'f'.repeat(64) }, false],
    ['moves to another batch', {}, { generationBatchId: 'b' }, {}, false],
    ['counts as unsent again', SENT, {}, {}, false],
    ['loses its task', ACCEPTED, SENT, {}, false],
    [
      'gets another task',
      ACCEPTED,
      { ...SENT, taskId: 'v2_2', generationQueryPath: '/client/generation-v2/tasks/v2_2' },
      {},
      false,
    ],
    ['comes back from its refusal', rejected, {}, {}, false],
  ])('%s', (_, stored, changes, body, isAllowed) => {
    merge([aPendingRequest(stored), aPendingRequest({ id: 'other' })]);
    const next = aPendingRequest(changes, body);
    if (isAllowed) expect(merge([next]).map(({ id }) => id)).toEqual(['poster-1', 'other']);
    else expect(() => merge([next])).toThrow('不能更改已发出的图片请求');
    expect(read()[0]).toEqual(isAllowed ? next : aPendingRequest(stored));
  });

  test.each<[RemovalReason, Partial<PendingImageRequest>, boolean]>([
    ['cancel-unconfirmed', {}, true],
    ['cancel-unconfirmed', quoteChanged, true],
    ['cancel-unconfirmed', SENT, false],
    ['cancel-unconfirmed', ACCEPTED, false],
    ['terminal-recorded', { ...ACCEPTED, status: '部分完成' }, true],
    ['terminal-recorded', { ...ACCEPTED, status: '保存失败' }, false],
    ['terminal-recorded', { ...SENT, status: '已完成' }, false],
    ['server-rejected', { ...rejected, status: '生成失败' }, true],
    ['server-rejected', { ...SENT, status: '生成失败' }, false],
  ])('%s with %j: %s', (reason, fields, isAllowed) => {
    merge([aPendingRequest(fields), aPendingRequest({ id: 'other' })]);
    if (isAllowed) expect(remove(reason).map(({ id }) => id)).toEqual(['other']);
    else expect(() => remove(reason)).toThrow();
    expect(read()).toHaveLength(isAllowed ? 1 : 2);
  });
});

it('stops when the list is too long, not kept, or no longer of this account', () => {
  const overhead = JSON.stringify([aPendingRequest({ message: '' })]).length;
  const ofLength = (length: number) => aPendingRequest({ message: 'x'.repeat(length - overhead) });
  expect(() => merge([ofLength(2_000_001)])).toThrow('超过本地容量');
  expect(read()).toEqual([]);
  expect(merge([ofLength(2_000_000)])).toHaveLength(1);

  openTestPage({ ...memoryStorage(), setItem: () => {} });
  expect(() => merge([aPendingRequest()])).toThrow('无法完整保存');

  const scope = currentAccountScope();
  const entry = aPendingRequest();
  beginAccountScope({ actor_user_id: 42 });
  expect(() => mergePendingImageRequests('domestic', [entry], scope, POSTER)).toThrow('账号已切换');
  beginAccountScope();
  expect(read()).toEqual([]);
});

test.each([
  [[], false],
  [['data:image/png;base64,AA'], false],
  [[`/${'a'.repeat(8192)}`], false],
  [['https://r.test/1.png', 'data:,'], false],
  [['C:/out/a.png', '\\\\nas\\a.png', 'ORVX-LOCAL://a', 'FILE:///a', 'HTTPS://r.test/a'], true],
])('%j can be stored as pictures: %s', (images, isStored) => {
  expect(isStoredImageList(images)).toBe(isStored);
});
