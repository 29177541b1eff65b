import { bothCases, recordText } from '../../../contracts/values/fieldText';
import { asPlainObject, type PlainRecord, recordsIn } from '../../../contracts/values/records';
import type { Tone } from '../../ui/Tone';
import { laidOver, readReplyText } from '../replyReaders';

export type TaskKind = 'tts' | 'video';

function snapshotOf(value: unknown): PlainRecord {
  try {
    return asPlainObject(typeof value === 'string' ? JSON.parse(value) : value);
  } catch {
    return {};
  }
}

/** Reads a submit, query or list record. Whatever it lacks is an empty text. */
export function readTask(kind: TaskKind, reply: unknown) {
  const view = laidOver(reply);
  const snapshot = {
    ...snapshotOf(view.request_snapshot_json ?? view.requestSnapshotJson),
    ...snapshotOf(view.request_snapshot ?? view.requestSnapshot),
  };
  const text = (...names: string[]) => readReplyText(reply, bothCases(...names));
  const sent = (...names: string[]) => text(...names) || recordText(snapshot, bothCases(...names));
  const result = (...names: string[]) => recordText(view.result, bothCases(...names)) || text(...names);
  return {
    kind,
    id: text('task_id', 'id'),
    requestId: text('client_request_id', 'request_id'),
    statusWord: text('status', 'state', 'task_status').toLowerCase(),
    progress: text('progress'),
    step: text('current_step', 'message'),
    failure: text('failure_reason', 'error_message', 'reason', 'detail', 'message', 'error'),
    estimatedPoints: text('estimated_points'),
    chargedPoints: text('charged_points'),
    title: text('title', 'name', 'script_summary'),
    time: text('created_at', 'updated_at'),
    script: sent('script', 'script_text', 'content', 'text'),
    voiceId: sent('voice_id'),
    emotionId: sent('emotion_id', 'emotion'),
    speed: sent('speed'),
    volume: sent('volume'),
    photoUrl: sent('avatar_image_url', 'image_url'),
    ratio: sent('aspect_ratio'),
    subtitleStyle: sent('subtitle_style'),
    subtitlesOff: (view.subtitle_enabled ?? view.subtitleEnabled) === false,
    videoUrl: result('video_url', 'video', 'url', 'result_url', 'download_url', 'output_url', 'file_url'),
    audioUrl: result('audio_url'),
    subtitleUrl: result('subtitle_url'),
    coverUrl: result('cover_url'),
  };
}

export type DigitalHumanTask = Readonly<ReturnType<typeof readTask>>;

function listsIn(reply: unknown): unknown[] {
  const view = laidOver(reply);
  return [view.items, view.history, view.records, asPlainObject(view.data).items];
}

/** False for a failure that came with status 200: what it doesn't list may exist all the same. */
export const isTaskList = (reply: unknown): boolean => listsIn(reply).some((list) => list !== undefined);

export function historyItemsOf(kind: TaskKind, reply: unknown): DigitalHumanTask[] {
  const filled = listsIn(reply)
    .map(recordsIn)
    .find((list) => list.length > 0);
  return (filled ?? []).map((item) => readTask(kind, item));
}

/** A newer reply never wipes a value with an empty one. */
export const mergeTaskRecords = (older: DigitalHumanTask, newer: DigitalHumanTask): DigitalHumanTask => ({
  ...older,
  ...Object.fromEntries(Object.entries(newer).filter(([, value]) => value)),
});

/** A failed task that delivered its result counts as done. For a video, only the video is that result. */
export function taskOutcome(task: DigitalHumanTask): 'done' | 'failed' | 'unfinished' {
  if (/^(?:succeeded|success|completed|done)$/.test(task.statusWord)) return 'done';
  if (!/^(?:failed|error|cancell?ed|rejected)$/.test(task.statusWord)) return 'unfinished';
  return task.videoUrl || (task.kind === 'tts' && task.audioUrl) ? 'done' : 'failed';
}

export function taskStatusChip(task: DigitalHumanTask): { label: string; tone: Tone } {
  const outcome = taskOutcome(task);
  if (outcome === 'done') return { label: '已完成', tone: 'success' };
  if (outcome === 'failed') return { label: '失败', tone: 'error' };
  if (/^(?:running|processing)$/.test(task.statusWord)) return { label: '生成中', tone: 'working' };
  return {
    label: /^(?:queued|pending|)$/.test(task.statusWord) ? '排队中' : task.statusWord,
    tone: 'working',
  };
}

export const isReadyAudio = (task: DigitalHumanTask): boolean =>
  taskOutcome(task) === 'done' && Boolean(task.audioUrl && task.script && task.voiceId);

/** No match when the records name different tasks for the request. */
export function findTaskByClientRequestId(
  tasks: readonly DigitalHumanTask[],
  requestId: string,
): DigitalHumanTask | undefined {
  const found = tasks.filter((task) => task.id && task.requestId === requestId);
  return new Set(found.map(({ id }) => id)).size === 1 ? found[0] : undefined;
}
