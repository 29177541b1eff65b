/*
 * Carries an image run from its stored request to saved pictures. A first pass checks the
 * selection, submits and polls; a recovery pass looks up the earlier request if needed and polls,
 * without submitting again. Both feed replies through the same step, which updates the tasks and
 * saves the pictures, and both end by deriving the run's state from its tasks. Changes to the run
 * go through one publishing method, which stops the pass once the account or page is no longer
 * current.
 */
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import { requireGenerationV2ImageSelection } from '../../../contracts/generation-v2/capabilityOptions';
import { generationV2ErrorCode, generationV2QueryPath } from '../../../contracts/generation-v2/taskReceipts';
import type { ApiClient } from '../../api/ApiClient';
import { isoNow } from '../../base/isoNow';
import { wait } from '../../base/wait';
import { lookupAnswer } from '../../tasks/generation-v2/lookupAnswer';
import { sendBy } from '../../tasks/legacy/legacyPageRequest';
import { sendStoredRequest } from '../../tasks/legacy/sendStoredRequest';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { storedTask, upsertGenerationTask } from '../../tasks/records/generationTaskStore';
import { asRecorded } from '../../tasks/records/recordMessage';
import { isAt } from '../../tasks/records/requestStage';
import { cacheResultImages } from '../../tasks/records/resultImageCache';
import { TaskUnderway } from '../../tasks/records/TaskUnderway';
import { saveOutcomeMessage } from '../../tasks/saving/saveResults';
import { saveOnce } from '../../tasks/saving/saveTaskResults';
import type { AgentImageRun } from '../conversation/AgentConversation';
import type { RunOwner } from './planAgentImageRun';
import { readRunReply } from './readRunReply';

/**
 * Up to 90 queries with 89 pauses of two seconds between them, so about three minutes of waiting
 * plus the time of the queries.
 */
const MAX_QUERIES = 90;
const QUERY_PAUSE_MS = 2_000;
const RECONNECTING = '正在恢复连接';

export interface AgentRunContext extends RunOwner {
  api: ApiClient;
  isCurrent(): boolean;
  /** Stores the run in its conversation, or throws. */
  onUpdate(run: AgentImageRun): void;
}

/** Nothing more can come of the task. */
const isFinal = (task: GenerationTask) => isAt(task, 'saved', 'failed', 'waiting');
const isSaved = (task: GenerationTask) => isAt(task, 'saved');
/**
 * An unsaved picture ends the polling but is not final, so its task can still be changed by a
 * later pass.
 */
const hasEnded = (task: GenerationTask) => isFinal(task) || isAt(task, 'unsaved');

/** The history page can save a picture while the run is at work on it; the file's path must stay. */
function asSavedElsewhere(task: GenerationTask): GenerationTask {
  // A task that is already saved needs no look at the store.
  const stored = isSaved(task) ? undefined : storedTask(task.id);
  return stored && isSaved(stored) ? stored : task;
}

/** Whether the run's request may have been sent, and a picture may still be owed or unsaved. */
export const needsRecovery = ({ state, tasks }: AgentImageRun): boolean =>
  state !== 'completed' &&
  // The client may have ended between the last task's end and the run's.
  ((state !== 'failed' && tasks.every(isFinal)) ||
    tasks.some((task) => !isFinal(task) && (task.taskId || task.generationSubmissionState === 'unknown')));

/** One pass over an image run: the first one sends its request, later ones only look it up. */
export class AgentRunPass {
  /**
   * Replaced as a whole on each publish, so a task object taken earlier may be out of date.
   */
  #run: AgentImageRun;
  readonly #context: AgentRunContext;

  constructor(run: AgentImageRun, context: AgentRunContext) {
    this.#run = run;
    this.#context = context;
  }

  async start(): Promise<void> {
    // Changes nothing in the run, but while it is preparing this stores its tasks before any
    // request goes out.
    this.#publish({});
    const { generationRoute, regenerateRequest } = this.#first;
    try {
      if (generationRoute === 'v2') {
        const capabilities = await this.#context.api.getGenerationV2Capabilities();
        requireGenerationV2ImageSelection(capabilities, 'multi_image', regenerateRequest?.payload ?? {});
      }
      this.#publish({ state: 'running' });
    } catch (error) {
      // Nothing has been submitted at this point, so the run can fail outright instead of waiting
      // for recovery.
      return this.#fail(asRecorded(failureMessage(error, RECONNECTING)));
    }
    // From here on the request may have reached the service, so an error leaves the tasks waiting
    // for recovery. If the account or page has changed, recording that throws too and the pass
    // ends.
    await this.#submit().catch(() => this.#awaitRecovery(RECONNECTING));
    this.#finish();
  }

  async recover(): Promise<void> {
    const { accountScope, businessMode } = this.#context;
    const isOwn = (task: GenerationTask) =>
      task.storageAccountScope === accountScope &&
      task.businessMode === businessMode &&
      task.details?.agentRunId === this.#run.id;
    // One foreign task refuses the whole run before anything is published or queried.
    if (!this.#run.tasks.every(isOwn)) throw new UserRefusal('原任务账号或轮次不一致');
    this.#publish({ state: 'running', error: undefined });
    try {
      // Without a task id, a v2 request can still be found by the client request id. On other
      // routes the poll then has nothing to ask and returns at once.
      if (!this.#first.taskId && this.#first.generationRoute === 'v2') await this.#lookUp();
      await this.#poll();
    } catch (error) {
      this.#awaitRecovery(failureMessage(error, RECONNECTING).text);
    }
    this.#finish();
  }

  /** Its id is the client request id of the whole run. */
  get #first(): GenerationTask {
    const [first] = this.#run.tasks;
    if (!first) throw new UserRefusal('原请求记录缺失');
    return first;
  }

  #fail({ message, reason }: Pick<GenerationTask, 'message' | 'reason'>): void {
    this.#publish({ state: 'failed', error: message, reason });
  }

  async #submit(): Promise<void> {
    const { api } = this.#context;
    const request = this.#first.regenerateRequest;
    if (!request) throw new UserRefusal('原请求记录缺失');
    const underway = new TaskUnderway(this.#first);
    const send = (markAsSent: () => void) =>
      sendBy({ api, submitMethod: request.submitMethod }, request.payload, () => {
        const texts = { status: '提交中', message: '正在提交原请求' } as const;
        // Recorded before the request is marked as sent: if the client ends in between, the
        // unknown state makes the run count as needing recovery. If storing it throws, the mark is
        // not reached.
        this.#change({ ...texts, generationSubmissionState: 'unknown' });
        underway.note(texts);
        markAsSent();
      });
    const outcome = await sendStoredRequest(underway, request, send, '任务记录保存失败，本次未提交');
    if (outcome.kind === 'answered') {
      await this.#apply(outcome.reply);
      // The first answer may already complete the tasks, and then there is nothing to poll.
      if (!this.#run.tasks.every(hasEnded)) await this.#poll();
    } else if (outcome.kind === 'refused') {
      // A changed quote gets its own state and status, so it can be told from other refusals.
      const isRepriced = generationV2ErrorCode(outcome.error) === 'QUOTE_CHANGED';
      this.#change({
        status: isRepriced ? '报价变化' : '准备失败',
        generationSubmissionState: isRepriced ? 'quote_changed' : 'unconfirmed',
        progress: 0,
        ...asRecorded(failureMessage(outcome.error, RECONNECTING)),
      });
    } else this.#awaitRecovery(RECONNECTING);
  }

  async #lookUp(): Promise<void> {
    const { id } = this.#first;
    const answer = lookupAnswer(await this.#context.api.lookupGenerationV2Request(id), id);
    // A text answer gives no task to follow. The tasks stay as they are, the poll finds no task
    // id, and unfinished ones leave the run in need of recovery.
    if (typeof answer === 'string') return;
    const { taskId } = answer;
    if (taskId) {
      // The id goes to all tasks that are not final, since one request covers the whole run.
      return this.#change({
        taskId,
        generationQueryPath: generationV2QueryPath(taskId),
        status: RECONNECTING,
      });
    }
    const message = '服务端确认原请求未受理、未扣点';
    this.#change({ generationSubmissionState: 'rejected', status: '生成失败', progress: 100, message });
  }

  async #poll(): Promise<void> {
    const { taskId, generationRoute: route } = this.#first;
    if (!taskId) return;
    for (let query = 1; query <= MAX_QUERIES; query += 1) {
      // Checked before each query, so a pass whose account or page has changed asks nothing more.
      this.#assertCurrent();
      await this.#apply(await this.#context.api.queryTask(taskId, route, route && 'image_gpt_2_5'));
      if (this.#run.tasks.every(hasEnded)) return;
      // No pause after the last query, as nothing follows it.
      if (query < MAX_QUERIES) await wait(QUERY_PAUSE_MS);
    }
  }

  async #apply(reply: unknown): Promise<void> {
    const read = readRunReply(reply, this.#first, this.#run.tasks.length);
    const { urls, facts, chargePerImage: chargedPoints } = read;
    // A failed request may still have brought pictures: their tasks end only by being saved.
    const hasPicture = (task: GenerationTask) => urls[task.resultIndex ?? 0] !== undefined;
    // The facts go to all tasks, even final ones, which the default condition would skip.
    this.#change(facts, () => true);
    // Progress must not end a task whose picture is about to be saved. If a request for three ends
    // with pictures 0 and 1, only task 2 takes the progress here, unless it is already saved.
    this.#change(read.progress, (task) => !isSaved(task) && !(hasPicture(task) && read.hasEnded));
    // The places of early pictures aren't final.
    if (urls.length === 0 || !read.hasEnded) return;
    this.#publish({ state: 'saving' });
    // Walks the list as it was at the start, while each change puts a new list in the run. That is
    // why changes and saves go by id.
    for (const task of this.#run.tasks) {
      const url = urls[task.resultIndex ?? 0];
      const isThis = ({ id }: GenerationTask) => id === task.id;
      // A picture that is already saved is not saved again; just its charge is brought up to date.
      if (isSaved(task)) this.#change({ chargedPoints }, isThis);
      else if (url) await this.#save(task.id, url, chargedPoints);
      else {
        const message = '服务端未返回该张图片的结果';
        // A picture that did not come is recorded as costing nothing.
        this.#change({ status: '生成失败', progress: 100, chargedPoints: '0', message }, isThis);
      }
    }
  }

  async #save(id: string, url: string, chargedPoints: string): Promise<void> {
    const isThis = (task: GenerationTask) => task.id === id;
    const images = [url];
    const pictures = { generationOriginalResultImages: images, resultImages: images };
    // The addresses are recorded before the saving starts, so they are kept if it is interrupted.
    this.#change({ ...pictures, status: '保存中', progress: 95, chargedPoints }, isThis);
    // Read again because publishing can swap in a record that the history page has saved
    // meanwhile, and then there is nothing left to do.
    const task = this.#run.tasks.find(isThis);
    if (!task || isSaved(task)) return;
    const outcome = await saveOnce(task, images, { outputDir: this.#run.outputDir, baseName: id });
    // The account or page can change during the save, so this comes before the previews are cached
    // under the account.
    this.#assertCurrent();
    cacheResultImages(id, outcome.previewImages, this.#context.accountScope);
    const status = outcome.complete ? '已完成' : '保存失败';
    const message = saveOutcomeMessage(outcome, '张图片');
    this.#change({ status, progress: 100, message, resultImages: outcome.previewImages }, isThis);
  }

  #awaitRecovery(message: string): void {
    // Uses the default condition, so tasks that are already final keep their outcome.
    this.#change({ status: '等待恢复', progress: 0, message });
  }

  #finish(): void {
    const { tasks } = this.#run;
    // The order matters: one open task outweighs all others, and completion needs every picture
    // saved. With two saved and one failed, the run fails with the message of the failed one.
    if (!tasks.every(hasEnded)) this.#publish({ state: 'needs_recovery', error: '正在生成' });
    else if (tasks.every(isSaved)) this.#publish({ state: 'completed', error: undefined });
    else this.#fail(tasks.find((task) => !isSaved(task)) ?? {});
  }

  /**
   * Unless told otherwise, final tasks are left alone. Tasks that are not changed keep their
   * identity and their time of update.
   */
  #change(changes: Partial<GenerationTask>, applies = (task: GenerationTask) => !isFinal(task)): void {
    const updatedAt = isoNow();
    this.#publish({
      tasks: this.#run.tasks.map((task) => (applies(task) ? { ...task, ...changes, updatedAt } : task)),
    });
  }

  #publish(changes: Partial<AgentImageRun>): void {
    this.#assertCurrent();
    // Runs on each publish, even without new tasks, so a picture saved elsewhere is not
    // overwritten by an older state.
    const tasks = (changes.tasks ?? this.#run.tasks).map(asSavedElsewhere);
    this.#run = { ...this.#run, ...changes, tasks };
    // The conversation comes first: if storing the run throws, the task store is not touched.
    this.#context.onUpdate(this.#run);
    // Changes to the run alone skip the task store, except while preparing, when the tasks have to
    // be stored for the first time.
    if (changes.tasks || this.#run.state === 'preparing') tasks.forEach(upsertGenerationTask);
  }

  #assertCurrent(): void {
    if (!this.#context.isCurrent()) throw new UserRefusal('账号或页面已切换，请在原账号恢复任务');
  }
}
