/*
 * Runs GenerationV2Workflow against a faked service, host and storage, with fake timers in place
 * of real waiting. A test opens a page, orders through beginQuote (mostly by way of press or
 * order), moves the clock, and then compares up to three things: the workflow's state, the stored
 * task list, and the pictures handed to the host. The api, the storage and the two lists of
 * pictures are shared variables that are rebuilt before each test, so a helper acts on whatever
 * the running test has set up. Opening another workflow over the same storage plays a restart or a
 * second page. Mocks have to be set before the clock moves past the call that they answer.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest';
import type {
  SaveGeneratedImagesRequest,
  SaveGeneratedImagesResult,
} from '../../../contracts/bridge/resultChannels';
import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { transportError } from '../../../contracts/errors/transportError';
import type { GenerationV2Body } from '../../../contracts/generation-v2/buildGenerationV2Body';
import type { PlainRecord } from '../../../contracts/values/records';
import capabilities from '../../../service/capabilities/generation-v2.json';
import { memoryStorage, openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope, currentAccountScope } from '../../base/accountScope';
import { wait } from '../../base/wait';
import { loadGenerationTasks, patchGenerationTask } from '../records/generationTaskStore';
import { acquireBatchPollTask, claimTaskSave, releaseBatchPollTask } from '../records/taskClaims';
import { aPendingRequest, POSTER } from '../testing/aPendingRequest';
import { aLookup, aReceipt, aResult, imageCalls } from '../testing/imageCalls';
import { GenerationV2Workflow } from './GenerationV2Workflow';
import { pauseBetweenSteps } from './ImageRequestFollower';
import { mergePendingImageRequests } from './imageJournal';
import type { ImageWorkflow } from './imageWorkflows';
import type { PendingImageRequest } from './PendingImageRequest';
import type { WorkflowPage } from './WorkflowState';

/**
 * Has to equal the id that aPendingRequest gives by default, since press often passes none and the
 * tests then look for this one. The accepted task is called v2_poster-1.
 */
const ID = 'poster-1';
/**
 * press asks for the key 'form', so a request with this detail is the form's own picture. Tests
 * that press twice depend on the two keys being the same.
 */
const inForm = { details: { pictureKey: 'form' } };
let api: ReturnType<typeof imageCalls>;
/**
 * Held outside the page, so that openTestPage can be called again over the same content.
 */
let storage: ReturnType<typeof memoryStorage>;
/** Every picture handed to the host, with its folder. */
let saved: string[];
/** Pictures that the host can't save now. */
let unsaved: Set<string>;

beforeEach(() => {
  // The clock stands still at 0 until a test moves it. advanceTimersByTimeAsync fires the timers
  // on its way; setSystemTime changes only the time of day.
  vi.useFakeTimers({ now: 0 });
  api = imageCalls(capabilities);
  storage = memoryStorage();
  saved = [];
  unsaved = new Set();
  vi.stubGlobal('orvanta', {
    fileUrls: async (paths: string[]) => paths.map((path) => `orvx-local://${path}`),
    localPreviewExists: async () => true,
    removeTiles: async () => {},
    // A picture that can't be saved is reported in its own result and nothing is thrown, so one
    // call can succeed for some pictures and fail for others.
    async saveGeneratedImages({ images, outputDir }: SaveGeneratedImagesRequest) {
      const results = images.map((image, index) => {
        // Looked up at each call: a test that clears the set lets the next attempt succeed.
        const ok = !unsaved.has(image);
        // Refused pictures are recorded too, so the list counts attempts and not files. Tests that
        // look for a later save therefore use the last entry or empty the list first.
        saved.push(`${outputDir} ${image}`);
        return {
          index,
          ok,
          path: ok ? `${outputDir}/${image.slice(-5)}` : '',
          error: ok ? '' : '磁盘空间不足',
          stage: 'write',
        };
      });
      return { results };
    },
  });
  openTestPage(storage);
  // Requests and tasks belong to an account, so its scope has to begin before a workflow is
  // opened.
  beginAccountScope({ actor_user_id: 1 });
});

/**
 * Each call gives a separate, started workflow with a draft revision of its own, but all of them
 * work on the same api and storage. Two calls in one test are two pages that compete for the same
 * requests.
 */
function open(page: Partial<WorkflowPage> = {}, pendingWorkflow: ImageWorkflow = POSTER) {
  const draftRevisionRef = { current: 0 };
  const workflow = new GenerationV2Workflow({
    apiClient: api,
    businessMode: 'domestic',
    pendingWorkflow,
    page: () => ({ draftRevisionRef, ...page }),
  });
  workflow.start();
  return workflow;
}

/**
 * The promise is returned inside an object and not awaited, so a test can act while the order is
 * still under way. The build spy tells whether the press got as far as making a request at all.
 */
const press = (workflow: GenerationV2Workflow, request = aPendingRequest(inForm)) => {
  const build = vi.fn(async () => [request]);
  return { build, done: workflow.beginQuote(build, { asked: ['form'] }) };
};

/** Orders a picture for each key, which is also the id of its request. */
const order = (workflow: GenerationV2Workflow, asked: string[], fields: Partial<PendingImageRequest> = {}) =>
  workflow.beginQuote(
    async (keys) => keys.map((key) => aPendingRequest({ id: key, details: { pictureKey: key }, ...fields })),
    { asked },
  );

/**
 * Promises settle between the timers as well, so seconds(0) is enough to let an order run up to
 * its next unanswered call.
 */
const seconds = (count: number) => vi.advanceTimersByTimeAsync(count * 1000);

/** From now on the journal has room, and the task list has none. */
function fillTaskList() {
  // Taken before the spy replaces it. If the mock called storage.setItem instead, it would call
  // itself without end.
  const { setItem: write } = storage;
  return vi.spyOn(storage, 'setItem').mockImplementation((key, value) => {
    // Just the keys of the task list fail. Other keys are still written, which lets a test see
    // what the workflow does when its two records can't be brought in line.
    if (key.startsWith('orvx.generation.tasks')) throw new Error('QuotaExceededError');
    write(key, value);
  });
}

// Takes two messages of different origin through the same rule: a refusal while the request is
// built, and a price that the service has changed by the time of sending. An edit of the form
// clears both.
test('what the last press lacked is said until the form changes', async () => {
  const workflow = open();
  const tooLarge = async () => Promise.reject(new UserRefusal('素材文件过大'));
  await workflow.beginQuote(tooLarge, { asked: ['form'] });
  expect(workflow.getState().message.text).toBe('素材文件过大');
  workflow.invalidateQuote();
  expect(workflow.getState().message.text).toBe('');

  api.submitGenerationV2.mockImplementationOnce(async (body, beforeSend) => {
    // Stands for the moment at which the request leaves. The workflow gets a copy of the body, so
    // it shares no object with the caller.
    beforeSend?.(structuredClone(body) as never);
    throw new ApiRequestError(409, { error_code: 'QUOTE_CHANGED' });
  });
  await press(workflow).done;
  expect(workflow.getState().message.text).toContain('服务端价格已更新');
  workflow.invalidateQuote();
  expect(workflow.getState().message.text).toBe('');
});

test('that an order was not sent is still said once the one before it is saved', async () => {
  const workflow = open();
  await order(workflow, ['first']);
  // The edit falls into the building itself, so the request that is returned belongs to a form
  // that no longer exists.
  const changed = async () => {
    workflow.invalidateQuote();
    return [aPendingRequest(inForm)];
  };
  await workflow.beginQuote(changed, { asked: ['form'] });
  // Task ids here are the request id after v2_, so slice(3) turns v2_first back into first.
  api.queryTask.mockImplementation(async (taskId) => aResult(taskId.slice(3)));
  await seconds(60);
  // Without this check the test would also pass if the first order had never been saved, and so
  // had never had a chance to replace the message.
  expect(saved).not.toEqual([]);
  expect(workflow.getState().message).toMatchObject({ reason: 'outdated' });
});

// The second press meets the first while it is still running, the third comes after the first has
// been sent but not finished. They are refused with different messages, and neither may build a
// request.
test('one press at a time, and none for a form that is being worked on', async () => {
  const workflow = open();
  const first = press(workflow);
  const second = press(workflow);
  await second.done;
  expect(workflow.getState().message.text).toBe('原操作正在进行，请勿重复提交');
  await first.done;
  const third = press(workflow);
  await third.done;
  expect(workflow.getState()).toMatchObject({
    message: { text: '这份任务正在处理，结果会自动更新', tone: 'warning' },
    busy: false,
  });
  expect([second, third].flatMap(({ build }) => build.mock.calls)).toEqual([]);
  expect(api.submitGenerationV2).toHaveBeenCalledOnce();
});

// The last column is how often the second press builds. With 0 the stored request is continued and
// keeps its id, although the press offered one called 'new'; with 1 the refused request is
// replaced by that new one.
test.each<[string, number, string, number]>([
  ['goes on with its request when the service had no time for it', 503, '待确认报价', 0],
  ['makes a new one when the service refuses it', 422, '报价失败', 1],
])('after a failed price the form %s', async (_, status, word, built) => {
  const workflow = open();
  api.quoteGenerationV2.mockRejectedValueOnce(new ApiRequestError(status, {}, '请重新选择素材'));
  await press(workflow).done;
  expect(workflow.getState().message.text).toBe('请重新选择素材');
  expect(loadGenerationTasks()).toMatchObject([{ id: ID, status: word }]);
  const { build, done } = press(workflow, aPendingRequest({ ...inForm, id: 'new' }));
  await done;
  expect(build).toHaveBeenCalledTimes(built);
  expect(workflow.getState().pending).toMatchObject([{ id: built ? 'new' : ID, taskId: expect.any(String) }]);
});

/** The request is sent and its reply is lost. */
const loseReply = () =>
  api.submitGenerationV2.mockImplementationOnce(async (body, beforeSend) => {
    // The order matters: the request has left first, and only then does the connection break. The
    // workflow can't know whether the service has it and must look it up instead of sending it
    // again.
    beforeSend?.(structuredClone(body as GenerationV2Body));
    throw transportError('network_error');
  });

// The second press starts while the first request is still undecided and is held up for a minute
// by the capabilities. During that minute a lookup reports that the first was accepted. The press
// must then not send its own request, even with allowsAnother.
test('a picture whose request had no answer at the click is not ordered again by an answer that comes just then', async () => {
  const workflow = open();
  const pressFor = (id: string) =>
    workflow.beginQuote(async () => [aPendingRequest({ ...inForm, id })], {
      asked: ['form'],
      allowsAnother: true,
    });
  loseReply();
  api.lookupGenerationV2Request.mockResolvedValue(aLookup(ID, 'accepting'));
  await pressFor(ID);
  // 40 seconds is more than the 30 for which CapabilityWatch keeps an answer, so the capabilities
  // have to be read again, which is where the next mock holds up the second press.
  await seconds(40);

  api.getGenerationV2Capabilities.mockImplementationOnce(async () => {
    await wait(60_000);
    return capabilities as never;
  });
  const { query_path } = aReceipt(ID);
  api.lookupGenerationV2Request.mockResolvedValue(
    aLookup(ID, 'accepted', { task_id: `v2_${ID}`, query_path }),
  );
  const second = pressFor('again');
  // Outlasts the 60 seconds of the slow answer, so the press comes to its decision within this
  // step.
  await seconds(70);
  await second;
  expect(loadGenerationTasks()).toMatchObject([{ id: ID, taskId: `v2_${ID}` }]);
  expect(api.submitGenerationV2).toHaveBeenCalledOnce();
});

test('a lookup reply delayed by sleep does not prove that the request is missing', async () => {
  loseReply();
  api.lookupGenerationV2Request.mockImplementationOnce(async () => {
    // The clock jumps 20 hours while the lookup is under way, as when a computer sleeps. The
    // request then looks old enough to be given up, but the reply may date from the time when it
    // had only just been sent. A later lookup without such a jump has to confirm it.
    vi.setSystemTime(20 * 3_600_000);
    return aLookup(ID, 'not_found');
  });
  await press(open()).done;
  await seconds(1);
  expect(loadGenerationTasks()).toMatchObject([{ message: '原请求仍在受理中，稍后自动查询；不会重复提交' }]);
  await seconds(60);
  expect(loadGenerationTasks()).toMatchObject([{ message: '服务端没有收到原请求，未扣点；可以重新生成' }]);
});

// Each row names the call during whose answer the task list runs full, and the status that the
// card must reach once there is room again.
test.each([
  ['quoteGenerationV2', '待确认报价'],
  ['submitGenerationV2', '报价变化'],
  ['lookupGenerationV2Request', '生成失败'],
] as const)(
  'while storage is full after %s, the news waits, and the card says %s later',
  async (call, word) => {
    let setItem: ReturnType<typeof fillTaskList> | undefined;
    // A lookup takes place only after a lost reply. The submit case brings a failure of its own,
    // and since mocks for one call are used in the order in which they were added, the lost reply
    // would be taken in its place.
    if (call !== 'submitGenerationV2') loseReply();
    api[call].mockImplementationOnce(async (body, beforeSend?: (body: never) => void) => {
      beforeSend?.(structuredClone(body) as never);
      // Filled inside the call, so that whatever was stored before it is in place and only the
      // news of this answer can't be written.
      setItem = fillTaskList();
      if (call === 'quoteGenerationV2') throw transportError('network_error');
      if (call === 'submitGenerationV2') throw new ApiRequestError(409, { error_code: 'QUOTE_CHANGED' }, '');
      return aLookup(ID, 'rejected') as never;
    });
    await press(open()).done;
    await seconds(10);
    // The card must still lack the news here. Otherwise the last check would prove nothing about
    // catching up.
    expect(loadGenerationTasks()).not.toMatchObject([{ status: word }]);
    setItem?.mockRestore();
    await seconds(30);
    expect(loadGenerationTasks()).toMatchObject([{ id: ID, status: word }]);
  },
);

test('what is being prepared can be given up until it leaves', async () => {
  const workflow = open();
  // Replaced by the resolver as soon as the promise is made, so the test decides when the price
  // arrives.
  let answer = (_price: unknown) => {};
  api.quoteGenerationV2.mockReturnValueOnce(new Promise((resolve) => (answer = resolve)) as never);
  const { done } = press(workflow);
  // Brings the press to the price call, where it hangs. Cancelling now can only stop what follows;
  // the order ends as cancelled once the price is there.
  await seconds(0);
  await workflow.cancelPending();
  expect(workflow.getState().message.text).toBe('已停止后续提交，正在结束当前准备操作');
  answer({ estimated_points: 1 });
  await done;
  expect(workflow.getState()).toMatchObject({ pending: [], message: { text: '已取消未提交的生成请求' } });
  expect(loadGenerationTasks()).toMatchObject([{ status: '已取消生成' }]);

  let accept = (_reply: unknown) => {};
  api.submitGenerationV2.mockImplementationOnce(async (body, beforeSend) => {
    beforeSend?.(structuredClone(body) as never);
    return new Promise((resolve) => (accept = resolve)) as never;
  });
  const { done: sent } = press(workflow, aPendingRequest({ ...inForm, id: 'sent' }));
  await seconds(0);
  // From the moment of leaving until the reply, the state is 'unknown'. Such a request may cost
  // points already, so cancelling must keep it, both now and after the receipt below.
  expect(workflow.getState().pending).toMatchObject([{ generationSubmissionState: 'unknown' }]);
  await workflow.cancelPending();
  expect(workflow.getState().message.text).toBe('已发出的任务不能放弃，系统会继续查询结果');
  accept(aReceipt('sent'));
  await sent;
  await workflow.cancelPending();
  expect(workflow.getState()).toMatchObject({
    message: { text: '已发出的任务不能放弃，系统会继续查询结果' },
  });
  expect(workflow.getState().pending).toHaveLength(1);
});

test('a hanging connection disables the form for a minute, not permanently', async () => {
  const workflow = open();
  // The price never comes, so only the workflow's own time limit can end the press.
  api.quoteGenerationV2.mockReturnValueOnce(new Promise(() => {}) as never);
  const { done } = press(workflow);
  await seconds(60);
  await done;
  expect(workflow.getState()).toMatchObject({ busy: false, message: { text: '请求响应超时，请稍后重试' } });

  // One failed read makes the form unavailable, and refreshCapability says so at once. The retry
  // that CapabilityWatch plans by itself has to bring it back within 3 seconds.
  api.getGenerationV2Capabilities.mockRejectedValueOnce(new Error('offline'));
  expect(await workflow.refreshCapability()).toBe(false);
  await seconds(3);
  expect(workflow.getState().capability).toMatchObject({
    available: true,
    priceLabel: '按所选参数获取服务端报价',
  });
});

test('half a minute after a long outage the form can be used again', async () => {
  const read = vi
    .spyOn(api, 'getGenerationV2Capabilities')
    .mockRejectedValue(transportError('network_error'));
  const workflow = open();
  // An hour of failures would make the growing pause very long. Calls that get no answer are
  // capped at 30 seconds, so one more such pause after the connection returns is enough.
  await seconds(3600);
  read.mockRestore();
  await seconds(30);
  expect(workflow.getState().capability.available).toBe(true);
});

test('priced requests that are held for the user outlive edits of the form, and leave when the user says so', async () => {
  const workflow = open();
  // With quoteOnly the order stops after its price and waits in review for confirmQuote.
  const hold = () =>
    workflow.beginQuote(async () => [aPendingRequest(inForm)], { asked: ['form'], quoteOnly: true });
  const review = await hold();
  expect(workflow.getState().review).toEqual(review);
  // Cancelling makes the held order void, so the confirmation that follows sends nothing. The
  // second order is only followed by an edit, which must not have that effect.
  await workflow.cancelPending();
  await workflow.confirmQuote();
  expect(workflow.getState().message.text).toBe('本次准备已失效，请重新点击生成');
  await hold();
  workflow.invalidateQuote();
  await workflow.confirmQuote();
  expect(workflow.getState()).toMatchObject({ review: null, pending: [{ taskId: `v2_${ID}` }] });
});

test('requests that a restart left unsent are sent as they are, whatever happens to the form', async () => {
  const left = ['a', 'b'].map((id) => aPendingRequest({ id, details: { pictureKey: id } }));
  // Puts two unsent requests into the journal before a workflow exists, which is what a page finds
  // after a restart.
  mergePendingImageRequests('domestic', left, currentAccountScope(), POSTER);
  const workflow = open();
  const sent = workflow.recoverPending(['a', 'b']);
  workflow.invalidateQuote();
  await sent;
  expect(workflow.getState().pending).toMatchObject([{ taskId: 'v2_a' }, { taskId: 'v2_b' }]);
});

// The rows fit the longer of two pauses. By age it is 3 seconds at the start and 60 after 15
// minutes; by failures it is 3 seconds, doubled with each one after the first, so 3 failures give
// 12 and 6 give 96. After 15 minutes, 3 failures still give 60, as 12 is less. 20 failures end at
// the limit of 300.
test.each([
  [0, 0, 3],
  [0, 1, 3],
  [0, 3, 12],
  [15, 0, 60],
  [15, 3, 60],
  [15, 6, 96],
  [0, 20, 300],
])('after %i minutes and %i failures in a row comes a pause of %i seconds', (minutes, failures, pause) => {
  expect(pauseBetweenSteps(minutes * 60_000, failures)).toBe(pause * 1000);
});

test('another account sees nothing of a request; its own goes on with it', async () => {
  const workflow = open();
  await press(workflow).done;
  // The claim can't be had because the open workflow holds it. It has to be given back by stop, or
  // the page opened later for the same account could not go on with the task.
  expect(acquireBatchPollTask(`v2_${ID}`)).toBe(false);
  workflow.stop();
  beginAccountScope({ actor_user_id: 2 });
  // Counted here and compared after 100 seconds in the other account: no query may be added for a
  // request that isn't its own.
  const calls = api.queryTask.mock.calls.length;
  expect(open().getState().pending).toEqual([]);
  await seconds(100);
  expect(api.queryTask).toHaveBeenCalledTimes(calls);

  beginAccountScope({ actor_user_id: 1 });
  api.queryTask.mockResolvedValue(aResult(ID));
  open();
  await seconds(1);
  expect(saved).toEqual([`/out https://r.test/${ID}.png`]);
  expect(loadGenerationTasks()).toMatchObject([{ status: '已完成', message: '已自动保存 1 张图片' }]);
});

/** With a request whose picture is made and could not be saved. */
async function openUnsaved() {
  api.queryTask.mockResolvedValue(aResult(ID));
  // Set before the press, since the result is there at the first query and the save follows within
  // the five seconds below.
  unsaved.add(`https://r.test/${ID}.png`);
  const workflow = open();
  await press(workflow).done;
  await seconds(5);
  return workflow;
}

test('an incomplete save keeps the request open, and its reason on the card, until the file is there', async () => {
  const workflow = await openUnsaved();
  await seconds(15);
  expect(workflow.getState()).toMatchObject({
    pending: [{ id: ID, status: '保存失败' }],
    message: { text: expect.stringContaining('磁盘空间不足') },
  });
  unsaved.clear();
  await seconds(60);
  expect(workflow.getState().pending).toEqual([]);
  expect(loadGenerationTasks()).toMatchObject([{ status: '已完成' }]);
});

test('a lost request is told by its card alone, also after its picture was ordered again', async () => {
  const workflow = open();
  const { submitGenerationV2: submit } = api;
  submit.mockImplementationOnce(async (body, beforeSend) => {
    beforeSend?.(structuredClone(body) as never);
    throw transportError('network_error');
  });
  await press(workflow).done;
  // Ten minutes are enough for the lookups to settle that the request never arrived. The page
  // stays silent about it; the card is where the user learns of it.
  await seconds(600);
  expect(workflow.getState().message.text).toBe('');
  api.queryTask.mockImplementation(async (taskId) => aResult(taskId.slice(3)));
  await press(workflow, aPendingRequest({ ...inForm, id: 'poster-2' })).done;
  await seconds(10);
  // As after a restart, which shows the requests as they were sent.
  patchGenerationTask(ID, { message: '正在提交原请求' });
  // The patched message is out of date, so the lost request has to be looked at again and its card
  // corrected, although the same picture has been made by another request since.
  await seconds(600);
  const card = loadGenerationTasks().find(({ id }) => id === ID);
  expect(card?.message).toBe('服务端没有收到原请求，未扣点；可以重新生成');
  await seconds(7200);
  expect(workflow.getState()).toMatchObject({ pending: [], message: { text: '已自动保存 1 张图片' } });
});

test('that the service does not answer is told by the card alone', async () => {
  const workflow = open();
  await order(workflow, ['a', 'b'], { generationBatchId: 'batch' });
  const failure = { status: 'failed', terminal: true, charged_points: 0 };
  const outputs = { data: { status: 3, outputs: [{ index: 0, status: 'failed' }] } };
  const answer = async (taskId: string) =>
    taskId === 'v2_a' ? aResult('a') : aReceipt('b', { ...failure, ...outputs });
  // One task of the batch is finished and the other never gets an answer. The page speaks of the
  // finished one, while the broken connection appears on the card that it concerns.
  api.queryTask.mockImplementation(async (taskId) =>
    taskId === 'v2_a' ? answer(taskId) : Promise.reject(transportError('network_error')),
  );
  await seconds(8);
  expect(workflow.getState().message.text).toBe('已自动保存 1 张图片');
  expect(loadGenerationTasks().map(({ message }) => message)).toContain('原任务查询连接中断，稍后自动恢复');
});

const REFUNDED = { status: 'failed', terminal: true, charged_points: 0, data: { status: 3 } };
// An empty text also marks the case in which the form is edited before the order ends. The outcome
// then no longer belongs to what the form shows and isn't told there.
test.each([
  ['as it was', '生成失败', aReceipt(ID, REFUNDED)],
  ['as it was', '已自动保存 1 张图片', aResult(ID)],
  ['changed since', '', aReceipt(ID, REFUNDED)],
])('a form that is %s says of its order, until it changes: %s', async (_, text, end) => {
  const workflow = open();
  await press(workflow).done;
  if (text === '') workflow.invalidateQuote();
  api.queryTask.mockResolvedValue(end);
  await seconds(10);
  expect(workflow.getState().message.text).toBe(text);
  workflow.invalidateQuote();
  expect(workflow.getState().message.text).toBe('');
});

test('pictures that their folder did not take are saved into the one that the form shows now', async () => {
  const workflow = await openUnsaved();
  unsaved.clear();
  // The folder given here takes the place of the request's own /out, and the stored task has to
  // name it afterwards, so that its card points to where the files are.
  await workflow.saveSelected('/other');
  await seconds(1);
  expect(saved.at(-1)).toBe(`/other https://r.test/${ID}.png`);
  expect(loadGenerationTasks()).toMatchObject([{ status: '已完成', outputDir: '/other' }]);
});

test('a page no longer says that pictures are unsaved once the user has saved them elsewhere', async () => {
  const workflow = await openUnsaved();
  // A change of the task that leaves its status alone must not clear the message. Only the new
  // status below says that the pictures are safe on disk.
  patchGenerationTask(ID, { progress: 100 });
  expect(workflow.getState().message.text).toContain('磁盘空间不足');
  patchGenerationTask(ID, { status: '已完成' });
  expect(workflow.getState().message.text).toBe('');
});

test('the service is asked for a new address when that of a picture can not be reached', async () => {
  // It is the download that failed and not the disk, so trying the same address again would not
  // help.
  const failure = { error: '资源下载失败', errorCode: 'unreachable', stage: 'download' };
  const results = [{ index: 0, ok: false, path: '', ...failure }];
  vi.spyOn(orvanta, 'saveGeneratedImages').mockResolvedValueOnce({ results } as SaveGeneratedImagesResult);
  // The answer for one call is used first: the first query gives the old address, every later one
  // the new. The failed save is a mock that records nothing, which is why the list holds just the
  // new address.
  api.queryTask.mockResolvedValue(aResult(ID, 'https://new.test/1.png')).mockResolvedValueOnce(aResult(ID));
  await press(open()).done;
  await seconds(20);
  expect(saved).toEqual(['/out https://new.test/1.png']);
});

test('a relative folder is refused before anything is priced or stored', async () => {
  const workflow = open();
  await press(workflow, aPendingRequest({ ...inForm, outputDir: 'pics' })).done;
  expect(workflow.getState()).toMatchObject({
    pending: [],
    message: { text: expect.stringContaining('完整路径') },
  });
  expect(api.submitGenerationV2).not.toHaveBeenCalled();
});

test('a request that was open for days still ends, once', async () => {
  await press(open()).done;
  // Three days pass at once and no timer fires, so nothing is asked in between. The reopened page
  // finds a request that is far older than usual and must still finish it.
  vi.setSystemTime(72 * 3_600_000);
  api.queryTask.mockResolvedValue(aResult(ID));
  openTestPage(storage);
  beginAccountScope({ actor_user_id: 1 });
  const workflow = open();
  await seconds(10);
  expect(workflow.getState().pending).toEqual([]);
  expect(loadGenerationTasks()).toMatchObject([{ id: ID, status: '已完成' }]);
  expect(saved).toHaveLength(1);
});

test('a request in flight is claimed and not looked up, even when its page closes', async () => {
  const workflow = open();
  api.submitGenerationV2.mockImplementationOnce(async (body, beforeSend) => {
    beforeSend?.(structuredClone(body as GenerationV2Body));
    // The page closes and opens again at the moment of sending. The restarted workflow finds a
    // request without a task id in the journal, and would look it up if it didn't know that its
    // reply is still expected.
    workflow.stop();
    workflow.start();
    await wait(1_000);
    return aReceipt(ID) as never;
  });
  void press(workflow);
  await seconds(0);
  // Claimed under the request's id, as the task id is not known before the reply.
  expect(acquireBatchPollTask(ID)).toBe(false);
  await seconds(2);
  expect(api.lookupGenerationV2Request).not.toHaveBeenCalled();
  expect(workflow.getState().pending).toMatchObject([{ taskId: `v2_${ID}` }]);
});

test('once accepted, a task is claimed while others of the same click are in flight', async () => {
  api.submitGenerationV2.mockImplementationOnce(async (body, beforeSend) => {
    beforeSend?.(structuredClone(body as GenerationV2Body));
    await wait(1_000);
    return aReceipt('a') as never;
  });
  void order(open(), ['a', 'b']);
  // Half a second in, 'a' still waits for its reply while 'b' has its receipt. So 'b' must already
  // be claimed under its task id as well; v2_a can't be known yet.
  await seconds(0.5);
  expect(['a', 'b', 'v2_b'].map(acquireBatchPollTask)).toEqual([false, false, false]);
});

test('the page counts the pictures of the whole batch, and each card its own', async () => {
  api.queryTask.mockImplementation(async (taskId: string) => aResult(taskId.replace('v2_', '')) as never);
  const workflow = open();
  await order(workflow, ['a', 'b'], { generationBatchId: 'both' });
  await seconds(20);
  expect(workflow.getState()).toMatchObject({ pending: [], message: { text: '已自动保存 2 张图片' } });
  // Two requests with one picture each: the page adds them up to 2 because they share a batch id,
  // and each card stays at 1.
  expect(loadGenerationTasks().map(({ message }) => message)).toEqual(Array(2).fill('已自动保存 1 张图片'));
});

test('a task that another part of the client follows is left to it', async () => {
  const workflow = open();
  // Claimed before the order is made, so the workflow finds its new task taken and must not query
  // it until the claim is released.
  acquireBatchPollTask(`v2_${ID}`);
  await press(workflow).done;
  await seconds(10);
  expect(api.queryTask).not.toHaveBeenCalled();
  releaseBatchPollTask(`v2_${ID}`);
  await seconds(10);
  expect(api.queryTask).toHaveBeenCalled();
});

test('while its user saves a request from its card, the page waits with its own save', async () => {
  api.queryTask.mockResolvedValue(aResult(ID));
  // The card's save began before the task id was known.
  const release = claimTaskSave('actor-1', { id: ID });
  await press(open()).done;
  await seconds(10);
  expect(saved).toEqual([]);
  release?.();
  await seconds(20);
  expect(saved).toHaveLength(1);
});

test('requests that wait for their turn are asked about once, however often the page looks at its list', async () => {
  const ids = ['a', 'b', 'c', 'd', 'e', 'f'];
  const earlier = open();
  await order(earlier, ids);
  await seconds(1);
  // Stopped with all six accepted and none finished, so the next workflow has to take up every one
  // of them from the journal.
  earlier.stop();
  const asked: string[] = [];
  api.queryTask.mockImplementation(async (taskId) => {
    // Noted before the wait, so a query that is still running counts too. A second query for the
    // same id would show as a double entry in the sorted list.
    asked.push(taskId);
    await wait(1_000);
    throw transportError('network_error');
  });
  const workflow = open();
  // Every page operation ends by re-reading the journal.
  await workflow.saveSelected();
  await seconds(2);
  expect(asked.sort()).toEqual(ids.map((id) => `v2_${id}`));
});

test('pictures that take long to arrive keep no other requests waiting', async () => {
  const ids = ['a', 'b', 'c', 'd', 'e', 'f'];
  const earlier = open();
  await order(earlier, ids);
  await seconds(1);
  earlier.stop();
  api.queryTask.mockImplementation(async (taskId: string) => aResult(taskId.replace('v2_', '')) as never);
  // No save ever ends. If a running save kept its place among the requests being followed, those
  // behind it would never be queried, and fewer than six saves would begin.
  const save = vi.spyOn(orvanta, 'saveGeneratedImages').mockReturnValue(new Promise(() => {}));
  open();
  await seconds(90);
  expect(save).toHaveBeenCalledTimes(ids.length);
});

test('two pages with the same request save its pictures once', async () => {
  api.queryTask.mockResolvedValue(aResult(ID));
  const first = open();
  const second = open();
  await press(first).done;
  // The second page was opened before the order existed, so it has to read the journal again to
  // learn of it. From then on both follow the request and only one may save it.
  await second.recoverPending();
  await seconds(10);
  expect(saved).toHaveLength(1);
  expect(second.getState().pending).toEqual([]);
});

describe('four tiles of one picture', () => {
  // Has to agree with the page and workspace that collage gives its requests, or the workflow
  // would not take them for its own.
  const DETAIL = { page: 'batch', workspace: 'product_main' } as const;
  const params = {
    ...{ slice_rows: 2, slice_cols: 2, display_output_count: 4 },
    client_result_flow: 'collage_then_client_slice',
  };
  const tiles = ['1', '2', '3', '4'].map((name) => `https://r.test/${name}.png`);
  // A new array at each call, so the notice is never attached to the shared tiles. The notice
  // travels as a property of the list and ends up behind the saved count in the card's message.
  const prepareResult = vi.fn(async () => Object.assign([...tiles], { processingNotice: '边缘已裁切' }));
  const collage = (fields: Partial<PendingImageRequest> = {}, body: PlainRecord = {}) =>
    aPendingRequest({ ...inForm, page: 'batch', ...fields }, { workspace: 'product_main', params, ...body });

  beforeEach(() => {
    api.queryTask.mockResolvedValue(aResult(ID));
    // The spy is shared by the tests of this group. Clearing drops its counted calls and keeps
    // what it returns.
    prepareResult.mockClear();
  });

  test('only the missing ones are tried again, also after a restart, and the card keeps its status', async () => {
    unsaved.add(tiles[2] ?? '');
    const workflow = open({ prepareResult }, DETAIL);
    await press(workflow, collage()).done;
    await seconds(1);
    const message = '本地保存部分失败：已保存 3/4；磁盘空间不足，请清理空间或重新选择目录；边缘已裁切';
    const words = { status: '保存失败', message };
    expect(loadGenerationTasks()).toMatchObject([words]);
    const onEvent = vi.fn();
    workflow.stop();
    openTestPage(storage);
    open({ prepareResult, onEvent }, DETAIL);
    await seconds(1);
    expect(loadGenerationTasks()).toMatchObject([words]);
    // The unfinished save is taken up again after the restart, but no event may show another
    // status meanwhile, or the card would flicker between failed and running.
    expect(onEvent.mock.calls.every(([{ task }]) => task.status === words.status)).toBe(true);
    unsaved.clear();
    await seconds(20);
    // The attempts are 1, 2, 3, 4, then 3 after the restart and 3 again once there is room.
    // Without the first three that leaves 4, 3, 3, and without the fourth tile just the two
    // retries of the third.
    const [, , third, ...rest] = saved;
    expect(rest.slice(1)).toEqual([third, third]);
    expect(loadGenerationTasks()).toMatchObject([
      { status: '已完成', message: '已自动保存 4 张图片；边缘已裁切', resultImages: { length: 4 } },
    ]);
    // The second workflow has to go on with the tiles that were already cut; cutting them again
    // could give other pictures than the three on disk.
    expect(prepareResult).toHaveBeenCalledOnce();
  });

  test('a manual save writes all of them into the chosen folder', async () => {
    unsaved.add(tiles[2] ?? '');
    const workflow = open({ prepareResult }, DETAIL);
    await press(workflow, collage()).done;
    await seconds(1);
    const [task] = loadGenerationTasks();
    if (!task) throw new Error('No task');
    unsaved.clear();
    saved = [];
    workflow.selectTask({ ...task, outputDir: '/mine' });
    await workflow.saveSelected();
    // Three of the tiles are in /out already. A folder chosen by the user gets the complete set
    // all the same, not just the one that was missing.
    expect(saved).toEqual(tiles.map((tile) => `/mine ${tile}`));
    expect(workflow.getState()).toMatchObject({
      pending: [],
      message: { text: '已自动保存 4 张图片；边缘已裁切' },
    });
    // Nothing is pending any more, and the selected task can still be saved: four more entries
    // make eight.
    await workflow.saveSelected();
    expect(saved).toHaveLength(8);
  });

  test('a request leaves the journal only when the task list holds its end', async () => {
    const workflow = open({ prepareResult }, DETAIL);
    await press(workflow, collage()).done;
    // Full only after the order is sent. The pictures are then saved, but their end can't be
    // written to the task list, so the journal must keep the request or its outcome would be lost.
    const setItem = fillTaskList();
    await seconds(1);
    expect(workflow.getState().pending).toMatchObject([{ status: '已完成' }]);
    setItem.mockRestore();
    await seconds(10);
    expect(workflow.getState().pending).toEqual([]);
    // Still four: the request waits only for its record to be written, and its files must not be
    // saved a second time.
    expect(saved).toHaveLength(4);
  });
});

test('a finished task is saved again into the folder that the user chose', async () => {
  const workflow = open();
  await press(workflow).done;
  api.queryTask.mockResolvedValue(aResult(ID));
  await seconds(10);
  expect(workflow.getState().pending).toEqual([]);
  const [task = aPendingRequest()] = loadGenerationTasks();
  saved = [];
  // The request has left the journal, so the save has to work from the task alone, and with the
  // folder it names now.
  await workflow.saveTask({ ...task, outputDir: '/other' });
  expect(saved).toEqual([expect.stringMatching(/^\/other /)]);
});

test('a finished task whose folder has gone since is saved into the one that the form shows', async () => {
  const workflow = open();
  await press(workflow).done;
  api.queryTask.mockResolvedValue(aResult(ID));
  await seconds(10);
  saved = [];
  // The first attempt goes to the task's old folder and fails. This mock records nothing, so the
  // one entry expected below is the second attempt, into the folder of the form.
  const results = [{ index: 0, ok: false, path: '', error: '磁盘空间不足' }];
  vi.spyOn(orvanta, 'saveGeneratedImages').mockResolvedValueOnce({ results } as SaveGeneratedImagesResult);
  workflow.selectTask(loadGenerationTasks()[0] ?? aPendingRequest());
  await workflow.saveSelected('/other');
  expect(saved).toEqual([expect.stringMatching(/^\/other /)]);
  expect(workflow.getState().message).toMatchObject({ tone: 'success' });
});

describe('an order of several pictures', () => {
  const keys = ['a', 'b', 'c'];
  // Makes a request for each key it is asked for, so its recorded arguments show which pictures
  // were built anew and which went on with an earlier request.
  const build = vi.fn(async (asked: readonly string[]) =>
    asked.map((key) => aPendingRequest({ id: `poster-${key}`, details: { pictureKey: key } })),
  );
  const sentIds = () =>
    api.submitGenerationV2.mock.calls.map(([body]) => (body as GenerationV2Body).client_request_id);
  // The hook must return nothing: vitest runs a returned function as a clean-up, and mockClear
  // returns the spy, which is a function.
  beforeEach(() => void build.mockClear());

  test('sends the others when one is refused, and continues those that the service had no time for', async () => {
    const workflow = open();
    // The two refusals go to 'a' and 'b' in this order, and 'c' gets its price. 'a' is refused for
    // good, 'b' only for now.
    api.quoteGenerationV2
      .mockRejectedValueOnce(new ApiRequestError(422, { detail: '素材无效' }, '素材无效'))
      .mockRejectedValueOnce(new ApiRequestError(503, {}, '服务繁忙'));
    await workflow.beginQuote(build, { asked: keys });
    expect(sentIds()).toEqual(['poster-c']);
    expect(workflow.getState().message.text).toBe('2 张未提交：素材无效');

    await workflow.beginQuote(build, { asked: keys });
    // The second press builds 'a' alone: 'b' keeps its priced-later request and 'c' is already
    // with the service. Hence 'b' and 'a' are sent and 'c' isn't repeated.
    expect(build.mock.calls).toEqual([[keys], [['a']]]);
    expect(sentIds()).toEqual(['poster-c', 'poster-b', 'poster-a']);
  });

  test('is stopped by an edit only until it is priced, and by 取消 until each request leaves', async () => {
    const workflow = open();
    let leave = () => {};
    api.submitGenerationV2.mockImplementation(async (body, beforeSend) => {
      // Holds each request just before it leaves, which is the last point at which it can be
      // stopped. Every call sets leave anew, so it releases the latest one.
      await new Promise<void>((resolve) => (leave = resolve));
      beforeSend?.(structuredClone(body) as never);
      return aReceipt((body as GenerationV2Body).client_request_id ?? '') as never;
    });
    const early = workflow.beginQuote(build, { asked: ['a'] });
    // Comes before the order has a price, so the edit still ends it and nothing is sent.
    workflow.invalidateQuote();
    await early;
    expect(workflow.getState().pending).toEqual([]);

    const order = workflow.beginQuote(build, { asked: ['a'] });
    await seconds(0);
    // By now the order is priced and waits to leave. The same edit as above must no longer stop
    // it.
    workflow.invalidateQuote();
    leave();
    await order;
    expect(workflow.getState().pending).toMatchObject([{ taskId: 'v2_poster-a' }]);

    const other = workflow.beginQuote(build, { asked: ['b'] });
    await seconds(0);
    // Unlike the edit, a cancel still counts at this point. The request is released only
    // afterwards and must not go out, while the earlier one of 'a' stays pending.
    await workflow.cancelPending();
    leave();
    await other;
    expect(workflow.getState().pending).toMatchObject([{ taskId: 'v2_poster-a' }]);
    expect(workflow.getState().message.text).toBe('已取消未提交的生成请求');
  });
});
