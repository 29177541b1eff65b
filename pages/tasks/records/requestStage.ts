import { isTaskDone, isTaskFailed } from '../../../contracts/errors/taskStatusWords';
import type { GenerationTask } from './GenerationTask';

/**
 * How far a request has come.
 * - `preparing`: about to be sent.
 * - `waiting`: nothing was sent, and the user decides whether it will be.
 * - `unanswered`: the service may have charged it, and hasn't named its task yet.
 * - `missing`: unknown to the service after the longest time that it could have taken to arrive.
 * - `running`: accepted.
 * - `saving`, `unsaved`, `saved`: the pictures are made and paid for.
 * - `failed`, `cancelled`: over, without a picture.
 * - `review`: only a person can find out what became of it.
 */
export type RequestStage =
  | 'preparing'
  | 'waiting'
  | 'unanswered'
  | 'missing'
  | 'running'
  | 'saving'
  | 'unsaved'
  | 'saved'
  | 'failed'
  | 'cancelled'
  | 'review';

export type Repeating = 'anew' | 'wait' | 'held' | 'made' | 'lost';

/**
 * What ordering the same picture again means while a request is at a stage. `anew`: a new request costs nothing extra.
 * `wait`: both would be paid for. `held`, `made`: the user may want a second picture, but has to ask for it explicitly.
 * `lost`, see `repeatingOf`: it is paid for once more, since the first picture can't be had.
 */
export const REPEATING: Record<RequestStage, Exclude<Repeating, 'lost'>> = {
  preparing: 'wait',
  waiting: 'anew',
  unanswered: 'wait',
  missing: 'anew',
  running: 'wait',
  saving: 'wait',
  unsaved: 'held',
  saved: 'made',
  failed: 'anew',
  cancelled: 'anew',
  review: 'held',
};

/** Every word that is stored as a status, and what it means for a request of which nothing else is known. */
const STATUS_STAGES = {
  准备中: 'preparing',
  准备生成: 'preparing',
  准备提交: 'preparing',
  等待创建: 'preparing',
  创建任务: 'preparing',
  上传素材: 'preparing',
  上传商品图: 'preparing',
  待确认报价: 'waiting',
  报价变化: 'waiting',
  准备失败: 'waiting',
  提交任务: 'unanswered',
  提交白底图任务: 'unanswered',
  提交中: 'unanswered',
  提交待确认: 'unanswered',
  提交状态待核对: 'unanswered',
  提交状态查询暂不可用: 'unanswered',
  等待恢复: 'unanswered',
  已提交: 'running',
  排队中: 'running',
  上传处理中: 'running',
  生成中: 'running',
  等待结果: 'running',
  正在恢复连接: 'running',
  正在查询已受理任务: 'running',
  服务端正在核对: 'running',
  状态查询暂缓: 'running',
  状态查询暂不可用: 'running',
  任务回执待核对: 'running',
  生成完成: 'saving',
  待保存结果: 'saving',
  保存中: 'saving',
  保存待核查: 'saving',
  保存失败: 'unsaved',
  保存部分失败: 'unsaved',
  已完成: 'saved',
  部分完成: 'saved',
  部分成功: 'saved',
  失败: 'failed',
  提交失败: 'failed',
  生成失败: 'failed',
  报价失败: 'failed',
  部分失败: 'failed',
  已取消生成: 'cancelled',
  已取消报价: 'cancelled',
  已放弃报价: 'cancelled',
  已取消等待: 'review',
  提交已停止等待: 'review',
  结果待核查: 'review',
  结果待确认: 'review',
  恢复失败: 'review',
} as const satisfies Record<string, RequestStage>;

export type TaskStatus = keyof typeof STATUS_STAGES;

const isTaskStatus = (word: string): word is TaskStatus => Object.hasOwn(STATUS_STAGES, word);

/** Also for words that the service has left in stored records. */
function stageOfWord(word: string): RequestStage {
  if (isTaskStatus(word)) return STATUS_STAGES[word];
  if (/保存.*失败/.test(word)) return 'unsaved';
  if (/(?:查询|恢复|连接).*失败|查询暂停/.test(word)) return 'running';
  if (isTaskFailed(word) || /未(?:完成|成功)/.test(word)) return 'failed';
  return isTaskDone(word) ? 'saved' : 'running';
}

/** Said of a request that is `missing`: the same may be ordered again. */
export const NEVER_ARRIVED = '服务端没有收到原请求，未扣点；可以重新生成';

const isMissing = ({ generationSubmissionState: state, details }: GenerationTask): boolean =>
  (state === 'unknown' || state === 'support_required') && details?.legacyLookupEvidence === 'not_found';

/** The only place that decides by a stored status. Ids and the submission state outrank a word that contradicts them. */
export function stageOf(task: GenerationTask): RequestStage {
  const { taskId, generationSubmissionState: state, details } = task;
  const told = stageOfWord(task.status ?? '');
  const isOver = told === 'failed' || told === 'cancelled';
  if (told === 'saving' || told === 'unsaved' || told === 'saved' || (taskId && isOver)) return told;
  if (!taskId && isMissing(task)) return 'missing';
  if (told === 'review' || state === 'support_required')
    return !taskId && details?.legacyLookupTerminal === 'failed_pre_upstream' ? 'failed' : 'review';
  if (taskId) return 'running';
  if (state === 'unknown') return 'unanswered';
  if (isOver) return told;
  if (state === 'rejected') return 'failed';
  if (told === 'waiting' || state === 'quote_changed') return 'waiting';
  return state === 'unconfirmed' ? 'preparing' : told;
}

/** Key in `details`: the service hasn't given the finished pictures for a long time, so a new order may ask for them. */
export const RESULT_LOST = 'resultLost';

/**
 * What a press of the form that asked for it means. An unsaved picture is paid for, and the client goes on saving it: a
 * press orders it again only once the service hasn't given it for a long time.
 */
export function repeatingOf(task: GenerationTask): Repeating {
  const stage = stageOf(task);
  if (stage !== 'saving' && stage !== 'unsaved') return REPEATING[stage];
  return task.details?.[RESULT_LOST] ? 'lost' : 'wait';
}

/** Whether a new request makes up for one that gave no picture, or one that can't be had. */
export const isPictureMissing = (repeating: Repeating): boolean =>
  repeating === 'anew' || repeating === 'lost';

export const isAt = (task: GenerationTask, ...stages: RequestStage[]): boolean =>
  stages.includes(stageOf(task));

/**
 * The service has delivered some of the pictures, and no more will come. A record of a whole image set keeps this apart
 * while its images are being saved.
 */
export function isPartlyMade({ status, details }: GenerationTask): boolean {
  const outcome = details?.生成状态 ?? status;
  return outcome === '部分完成' || outcome === '部分成功';
}

/** The service doesn't answer about it now, and the client goes on asking. */
export const isReconnecting = ({ status }: GenerationTask): boolean =>
  status === '等待恢复' || status === '正在恢复连接';

/** The details of a record that holds a whole image set, which is saved apart from its request. */
export const SET_SAVE = {
  saving: { 自动保存: '保存中' },
  saved: { 自动保存: '成功' },
  unsaved: { 自动保存: '失败' },
} as const;

export const isSetSaveAt = ({ details }: GenerationTask, step: keyof typeof SET_SAVE): boolean =>
  details?.自动保存 === SET_SAVE[step].自动保存;
