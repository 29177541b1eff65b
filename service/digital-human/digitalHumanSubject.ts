/*
 * Serves the digital human's scripts, voices and videos under one base path. A submission is
 * checked, priced and handed to `accept`, which stores a task whose id prefix tells its kind;
 * `taskRecord` later turns that task into the client's fields. Scripts are finished within the
 * request, while voices and videos are followed through their list and single-task routes. Prices
 * are added up in hundredths and turned into points only for an answer.
 */
import { randomUUID } from 'node:crypto';
import type { Route, SignedInCall } from '../http/Call';
import { text, whole } from '../http/read';
import { Refusal } from '../http/refusals';
import { acceptTask } from '../routes/acceptTask';
import { speechPrice } from '../routes/generation';
import { queryTask } from '../routes/queryTask';
import type { Subject } from '../Subject';
import { toHundredths, toPoints } from '../state/points';
import { isOpen, resultUrls, type Task, type TaskOrder } from '../state/Task';
import { digitalHumanOptions } from './digitalHumanOptions';
import { speechFile, spokenSeconds, talkingFiles } from './talkingFiles';

const BASE = '/client/digital-human';
/**
 * The prefix is the only mark by which `taskRecord` and the lists tell kinds apart, so a changed
 * one would misplace tasks already stored. Scripts share the video path, but their prefix keeps
 * them out of the video list.
 */
const KINDS = {
  tts: { prefix: 'dhtts_', path: '/tts/tasks', label: '数字人配音' },
  video: { prefix: 'dhv_', path: '/tasks', label: '数字人视频' },
  script: { prefix: 'dhs_', path: '/tasks', label: '数字人文案' },
};
type Kind = keyof typeof KINDS;

/** Charges once for each client request id; a later copy gets the first task. */
function accept(call: SignedInCall, kind: Kind, order: Pick<TaskOrder, 'price' | 'files' | 'wallet'>): Task {
  const { state, account, body } = call;
  const clientRequestId = text(body.client_request_id);
  if (!clientRequestId) throw new Refusal('badRequest', 'no client_request_id');
  const { prefix, path, label } = KINDS[kind];
  // The right side runs only when no earlier copy is found, so a repeat makes neither a new id nor
  // a new task.
  return (
    state.submissions.earlierCopy(account, clientRequestId, body)?.task ??
    acceptTask(call, {
      ...order,
      id: prefix + randomUUID().slice(0, 8),
      route: 'legacy',
      queryPrefix: BASE + path,
      clientRequestId,
      modelId: `digital_human_${kind}`,
      request: body,
      historyFields: { workspace: label, task_name: label, output_count: 1 },
      pictures: [],
    })
  );
}

function statusOf(task: Task): string {
  // An open task in any state but `submitted` counts as processing; a closed one in any state but
  // `completed` counts as failed.
  if (isOpen(task)) return task.status === 'submitted' ? 'queued' : 'processing';
  return task.status === 'completed' ? 'succeeded' : 'failed';
}

function taskRecord(task: Task) {
  const isVoice = task.id.startsWith(KINDS.tts.prefix);
  // The names rely on the order of the files in `talkingFiles`: video, sound, subtitles, cover. A
  // voice task owes one file, so its sound comes first.
  const [first, audio_url, subtitle_url, cover_url] = resultUrls(task);
  const status = statusOf(task);
  // The request is spread first, so that a field such as `status` sent by the client can't replace
  // the real one. Progress goes 10, 50, 90 with the count of queries and stays at 90 until the
  // task closes.
  return {
    ...task.request,
    task_id: task.id,
    task_type: isVoice ? 'tts' : 'video',
    status,
    progress: isOpen(task) ? Math.min(90, 10 + 40 * task.queries) : 100,
    failure_reason: status === 'failed' ? '合成没有完成，点数已退回' : '',
    estimated_points: toPoints(task.estimated),
    charged_points: toPoints(task.charged),
    created_at: new Date(task.createdAt).toISOString(),
    ...(isVoice ? { audio_url: first } : { video_url: first, audio_url, cover_url }),
    ...(task.request.subtitle_enabled === true && { subtitle_url }),
  };
}

function spokenScript({ body }: SignedInCall): string {
  const isKnownVoice = digitalHumanOptions.voice_list.some(({ voice_id }) => voice_id === body.voice_id);
  if (!text(body.script_text) || !isKnownVoice) throw new Refusal('badRequest', 'script_text or voice_id');
  return text(body.script_text);
}

/**
 * The address must equal that of an image this account uploaded. The avatar check and
 * `submitVideo` both ask here, so they agree.
 */
const isOwnPhoto = ({ state, account }: SignedInCall, address: unknown): boolean =>
  [...state.uploads.assets.values()].some(
    ({ owner, url, type }) => owner === account && url === address && type.startsWith('image/'),
  );

/**
 * In hundredths: a point for each second plus the speech. A script of 23 characters lasts 5
 * seconds, so it costs 5 points and its speech price.
 */
const videoPrice = (script: string) => toHundredths(spokenSeconds(script)) + speechPrice(script);

function submitVoice(call: SignedInCall) {
  const script = spokenScript(call);
  return taskRecord(accept(call, 'tts', { price: speechPrice(script), files: [speechFile(script)] }));
}

function submitVideo(call: SignedInCall) {
  const { state, body } = call;
  const script = spokenScript(call);
  // Only a real `true` counts as consent. This and the photo check come before `accept`, so a
  // refused video leaves no task.
  if (body.authorization_confirmed !== true) throw new Refusal('badRequest', 'authorization_confirmed');
  if (!isOwnPhoto(call, body.avatar_image_url)) throw new Refusal('assetUnknown');
  // The photo's path is passed as a function, so it is looked up when a file is written, not on
  // submission.
  const files = talkingFiles(script, text(body.aspect_ratio), () =>
    state.files.pathOf(text(body.avatar_image_url)),
  );
  return taskRecord(accept(call, 'video', { price: videoPrice(script), wallet: 'video', files }));
}

function writeScript(call: SignedInCall, script: string) {
  const task = accept(call, 'script', {
    price: toHundredths(digitalHumanOptions.billing_rules.script_generate_points),
  });
  // The text is already made, so the task exists for its charge and history and closes at once. A
  // repeated request reaches this line with its first task again.
  call.state.tasks.finish(task, 'completed');
  return { script, charged_points: toPoints(task.charged) };
}

function generateScript(call: SignedInCall) {
  const { product_name, selling_points, user_requirement } = call.body;
  const openings = ['最近后台问得最多的', '今天认真介绍一下', '用了一个月才敢推荐'];
  // The number asked for picks the opening, in turn: without one it is 1, and 4 comes back to the
  // first of the three.
  const number = Number(/第 (\d+) 条/.exec(text(user_requirement))?.[1] ?? 1);
  // Takes one string or a list; a missing or empty value gives the stock phrase.
  const points = [selling_points ?? []].flat().join('，') || '细节都经得起看';
  return writeScript(
    call,
    `${openings[(number - 1) % openings.length]}：${text(product_name, '这件好物')}。${points}。第 ${number} 个理由，等你来试。`,
  );
}

/**
 * Uses the same `videoPrice` as `submitVideo`, so the quote matches the price for the same script.
 * Even an empty script counts as two seconds.
 */
function estimate({ body }: SignedInCall) {
  const script = text(body.script);
  return {
    estimated_points: toPoints(videoPrice(script)),
    video_points: spokenSeconds(script),
    audio_points: toPoints(speechPrice(script)),
    billable_seconds: spokenSeconds(script),
  };
}

const route = (
  method: Route['method'],
  path: string,
  handle: (call: SignedInCall) => unknown,
  kind?: 'submit' | 'task',
): Route => ({
  method,
  path: BASE + path,
  form: 'wrappable',
  kind,
  handle,
  // A 402 reaches the client as 400; other statuses pass unchanged.
  refusalStatus: (status) => (status === 402 ? 400 : status),
});

function taskRoutes(kind: Kind, submit: (call: SignedInCall) => unknown): Route[] {
  const { prefix, path } = KINDS[kind];
  const list = ({ state, account, query }: SignedInCall) => {
    const offset = whole(query.offset, 0, 0, Number.MAX_SAFE_INTEGER);
    // Filtered by owner and kind before the slice, so that offset and limit count only the tasks
    // this list can show.
    const tasks = state.tasks
      .seenBy(account)
      .filter(({ id, owner }) => owner === account && id.startsWith(prefix));
    return { items: tasks.slice(offset, offset + whole(query.limit, 20, 1, 50)).map(taskRecord) };
  };
  return [
    route('POST', path, submit, 'submit'),
    route('GET', path, list),
    route('GET', `${path}/:taskId`, (call) => taskRecord(queryTask(call)), 'task'),
  ];
}

export const digitalHumanSubject: Subject = {
  routes: [
    route('GET', '/options', () => digitalHumanOptions),
    route('POST', '/scripts/generate', generateScript, 'submit'),
    route(
      'POST',
      '/scripts/rewrite',
      (call) => writeScript(call, `先别划走！${text(call.body.current_script)}`),
      'submit',
    ),
    route('POST', '/avatar/check', (call) => ({ passed: isOwnPhoto(call, call.body.image_url) })),
    route('POST', '/estimate', estimate),
    route('POST', '/tts/preview', () => ({ success: true })),
    ...taskRoutes('tts', submitVoice),
    ...taskRoutes('video', submitVideo),
  ],
};
