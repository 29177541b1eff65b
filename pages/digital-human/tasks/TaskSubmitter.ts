import { failureMessage } from '../../../contracts/errors/failureMessage';
import { isForOtherRequest } from '../../../contracts/errors/unknownOutcome';
import type { PlainRecord } from '../../../contracts/values/records';
import { makeClientRequestId } from '../../base/requestIds';
import { surroundings } from '../../base/surroundings';
import type { Message } from '../../ui/Tone';
import { digitalHumanFailure, isDefiniteRejection, isTimeoutError } from '../digitalHumanErrors';
import {
  type DigitalHumanTask,
  findTaskByClientRequestId,
  mergeTaskRecords,
  readTask,
  type TaskKind,
  taskOutcome,
} from './DigitalHumanTask';
import {
  type DigitalHumanPendingEntry,
  digitalHumanRequestSignature,
  pendingJournal,
} from './pendingJournal';
import type { TaskTracker } from './TaskTracker';
import { callsOf } from './taskCalls';

export interface TaskRequest {
  /** Without its client request id. */
  body: PlainRecord;
  /** The voice task that drives a video. */
  audioTaskId?: string;
  /** Identifies the file of the photo, which gets another address with each upload. */
  photoFile?: string;
}

const TEXTS = {
  tts: {
    tasks: '个音频生成任务',
    open: '音频任务正在后台确认',
    next: '其他文案仍可继续提交。',
    rejected: 'TTS 音频生成通道暂未开通，请联系管理员处理。',
  },
  video: {
    tasks: '个视频合成任务',
    open: '任务正在后台确认',
    next: '其他内容仍可继续提交。',
    rejected: '数字人视频合成通道暂未开通，请联系管理员处理。',
  },
};

/** Sends voice and video requests one after another, each journalled first and never twice. */
export class TaskSubmitter {
  private readonly tracker: TaskTracker;

  constructor(tracker: TaskTracker) {
    this.tracker = tracker;
  }

  /** Stops at the first error. Answers the status line. */
  async submit(
    kind: TaskKind,
    requests: readonly TaskRequest[],
    onAccepted: (task: DigitalHumanTask, request: TaskRequest) => void = () => {},
  ): Promise<Message> {
    const { scope } = this.tracker;
    // As the press found them: the task of one that is found while others are being sent isn't paid for again.
    let before: DigitalHumanPendingEntry[] | undefined;
    let skipped = 0;
    for (const request of requests) {
      const { audioTaskId, photoFile } = request;
      const signature = digitalHumanRequestSignature(kind, request.body, audioTaskId);
      const fileSignature = photoFile
        ? digitalHumanRequestSignature(kind, { ...request.body, avatar_image_url: photoFile }, audioTaskId)
        : signature;
      const clientRequestId = makeClientRequestId(`dh-${kind}`);
      const body = { client_request_id: clientRequestId, ...request.body };
      const createdAt = surroundings.now();
      const entry = { kind, clientRequestId, signature, fileSignature, body, createdAt, audioTaskId };
      const isSame = (open: DigitalHumanPendingEntry) =>
        open.signature === signature || open.fileSignature === fileSignature;
      try {
        before ??= pendingJournal.read(scope);
        if (before.some(isSame)) {
          skipped += 1;
          continue;
        }
        pendingJournal.put(entry, scope);
      } catch (error) {
        return failureMessage(error);
      }
      try {
        onAccepted(await this.send(entry), request);
      } catch (error) {
        return isDefiniteRejection(error, clientRequestId)
          ? this.reject(entry, error)
          : this.lookUp(entry, error);
      }
    }
    const open = skipped > 0 ? `，${skipped} 个原任务仍在查询` : '';
    const submitted = requests.length - skipped;
    return {
      text: `已提交 ${submitted} ${TEXTS[kind].tasks}${open}。`,
      tone: submitted > 0 ? 'success' : 'warning',
    };
  }

  private async send(entry: DigitalHumanPendingEntry): Promise<DigitalHumanTask> {
    const { kind, body } = entry;
    const { client } = this.tracker;
    const asSent = readTask(kind, body);
    if (kind === 'video') this.tracker.upsertTask({ ...asSent, progress: '2', step: '等待服务端接收' });
    const reply = await callsOf(client)[kind].submit(body);
    if (isForOtherRequest(reply, entry.clientRequestId)) throw new Error('The reply is for another request');
    const task = { ...mergeTaskRecords(asSent, readTask(kind, reply)), requestId: entry.clientRequestId };
    if (!task.id) throw new Error('The reply names no task');
    this.tracker.upsertTask(task);
    this.close(entry, 'accepted');
    return task;
  }

  private reject(entry: DigitalHumanPendingEntry, error: unknown): Message {
    const { kind, body } = entry;
    const said = digitalHumanFailure(error, TEXTS[kind].rejected);
    this.close(entry, 'refused');
    if (kind === 'video')
      this.tracker.upsertTask({
        ...readTask(kind, body),
        statusWord: 'failed',
        step: '提交失败',
        failure: said.text,
      });
    return said;
  }

  /** The tracker takes a `working` message back. */
  private async lookUp(
    { kind, clientRequestId }: DigitalHumanPendingEntry,
    error: unknown,
  ): Promise<Message> {
    await this.tracker.reconcilePendingJournal();
    // An earlier pass may have found it while its own reply was awaited.
    const task = findTaskByClientRequestId(this.tracker.getState()[kind], clientRequestId);
    const { open, next } = TEXTS[kind];
    const hasEnded = task && taskOutcome(task) !== 'unfinished';
    if (kind === 'video' && isTimeoutError(error) && !hasEnded) {
      const text = task
        ? '视频提交响应超时，已找回 1 个任务并继续查询结果。'
        : '视频仍在处理中，请稍后刷新结果。';
      return { text, tone: 'working' };
    }
    return task
      ? { text: `已找回 1 个任务，${next}`, tone: 'neutral' }
      : { text: `${open}，${next}`, tone: 'working' };
  }

  private close({ clientRequestId }: DigitalHumanPendingEntry, how: 'accepted' | 'refused'): void {
    const { scope } = this.tracker;
    try {
      if (how === 'refused') pendingJournal.endRefused(clientRequestId, scope);
      else pendingJournal.remove([clientRequestId], scope);
    } catch {
      // The entry stays open, which only blocks an equal request; reconciliation reports a damaged journal.
    }
  }
}
