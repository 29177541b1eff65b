/*
 * Answers quotes, submissions, task queries and lookups for the legacy route. Quote and submit
 * both price a model's order through `assess`, so the same body costs the same in either. A
 * submission is turned into a task by `acceptTask`, and its answer and later task queries share
 * the shape that `legacyTaskReply` builds. A refusal for good is kept under the client's request
 * id by `refusedSubmit`, which is how `lookup` can tell a rejected id from one it has not seen.
 */
import { randomUUID } from 'node:crypto';
import { planLegacy } from '../drawing/planLegacy';
import type { Route, SignedInCall } from '../http/Call';
import { text } from '../http/read';
import { Refusal, refusals } from '../http/refusals';
import { orderedValue } from '../scenarios/ScenarioBook';
import { checkReferences } from '../state/checkReferences';
import { toPoints } from '../state/points';
import { queryPath, resultUrls, type Task, type TaskOrder } from '../state/Task';
import { assessOmni, isOmni } from '../video/omni';
import { acceptTask } from './acceptTask';
import { queryTask } from './queryTask';
import { rememberRefusal } from './rememberRefusal';

const prefix = '/client/generation';

/** The older generation routes, which image_gpt_2_5 never uses. */
export const generationRoutes: Route[] = [
  { method: 'POST', path: `${prefix}/quote`, form: 'wrappable', kind: 'quote', handle: quote },
  ...['submit', 'white-bg/submit', 'detail/submit', 'product-main-fast/submit'].map(
    (path): Route => ({
      method: 'POST',
      path: `${prefix}/${path}`,
      form: 'wrappable',
      kind: 'submit',
      handle: submit,
      refused: refusedSubmit,
    }),
  ),
  {
    method: 'GET',
    path: `${prefix}/tasks/:taskId`,
    form: 'wrappable',
    kind: 'task',
    // A query is not a plain read: `queryTask` moves the task on first, and the reply shows the
    // state after that step.
    handle: (call) => legacyTaskReply(queryTask(call)),
  },
  {
    method: 'GET',
    path: `${prefix}/requests/:clientRequestId`,
    form: 'bare',
    kind: 'lookup',
    handle: lookup,
  },
];

/**
 * Says what an order would cost without taking it on. An obstacle to paying is answered with
 * `allowed: false` and a reason, while an unknown model or a bad reference still throws from
 * `assess`.
 */
function quote(call: SignedInCall) {
  const { state, account, body } = call;
  // A speech order is priced by the length of its script alone and skips `assess`. The wallet
  // falls back to `image` when the order names none, as picture orders do. Prices are hundredths
  // of a point: 100 characters cost 50, 101 cost 100, and an empty script still costs 50.
  const { price, wallet = 'image' }: Pick<TaskOrder, 'price' | 'wallet'> =
    body.task_type === 'digital_human_tts' ? { price: speechPrice(text(body.script_text)) } : assess(call);
  const obstacle = state.accounts.obstacle(account, wallet, price);
  return {
    allowed: obstacle === null,
    estimated_points: toPoints(price),
    billing_account_balance: toPoints(state.accounts.payer(account).wallets[wallet]),
    ...(obstacle ? { reason: refusals[obstacle].detail } : {}),
  };
}

/** Half a point for every hundred characters begun. */
export const speechPrice = (script: string) => Math.max(1, Math.ceil(script.length / 100)) * 50;

/** Runs without waiting for anything, so that of many copies sent at once the first alone is taken on. */
function submit(call: SignedInCall) {
  const { state, account, body, entry, request } = call;
  const clientRequestId = entry.clientRequestId;
  // The id is the key for finding repeats and for the later lookup, so a submission without one
  // stops here.
  if (!clientRequestId) throw new Refusal('badRequest', 'no client_request_id');
  // A known id gives back its earlier task, and since `??` then skips the right side, nothing is
  // assessed or accepted a second time.
  const task =
    state.submissions.earlierCopy(account, clientRequestId, body)?.task ??
    acceptTask(call, {
      id: `${request.headers['x-orvx-image-admission'] === '1' ? 'imageq' : 'image'}_${randomUUID()}`,
      route: 'legacy',
      clientRequestId,
      request: body,
      ...assess(call),
    });
  return { success: true, allowed: true, ...legacyTaskReply(task) };
}

/**
 * Tries omni models first, because they have their own rules and prices. For the others the model
 * is checked before the references, and planning comes last, so the first thing wrong decides the
 * refusal.
 */
function assess(call: SignedInCall) {
  const { state, account, body } = call;
  const modelId = text(body.model, body.model_id);
  if (isOmni(modelId)) {
    checkReferences(state, account, body);
    return assessOmni(call, modelId);
  }
  // The second test matters when the price list does know `image_gpt_2_5`: this route refuses it
  // all the same.
  if (!state.prices.knows(modelId) || modelId === 'image_gpt_2_5') {
    throw new Refusal('badRequest', `no model ${modelId} on this route`);
  }
  checkReferences(state, account, body);
  // One tier holds for the whole order, and the price depends on it and on the number of planned
  // pictures.
  const { pictures, tier } = planLegacy(body);
  return { modelId, pictures, price: state.prices.of(modelId, tier, pictures.length) };
}

/**
 * Gives the extra fields for a refused submission. After a 502 the outcome counts as open, so
 * nothing is remembered and `terminal` is false.
 */
export function refusedSubmit(call: SignedInCall, refusal: Refusal): Record<string, unknown> {
  if (refusal.status === 502) return { error_code: 'LEGACY_UPSTREAM_OUTCOME_UNKNOWN', terminal: false };
  // This call also stores the refusal, so it has to run before the answer is built. A 402 is
  // stored and gets the uncharged fields below; a 409 is not, and adds nothing.
  if (!rememberRefusal(call, refusal)) return {};
  const refused = {
    allowed: false,
    charged: false,
    charged_points: 0,
    task_id: null,
    reason: refusal.body.detail,
  };
  // This refusal has an exact set of keys, without `detail`.
  const isOmniRefusal = refusal.body.error_code === 'OMNI_INVALID_PARAMETERS';
  // A key set to undefined is dropped when the answer becomes JSON, which is how `detail`
  // disappears here.
  return isOmniRefusal ? { ...refused, detail: undefined, terminal: true, retryable: false } : refused;
}

/**
 * What the client is told for each task status. A progress of 100 also marks the end, because
 * `legacyTaskReply` derives `terminal` from it; a status that is still moving must stay below 100.
 */
const words: Record<Task['status'], { status: string; progress: number; message: string }> = {
  submitted: { status: 'submitted', progress: 5, message: '任务已提交' },
  running: { status: 'processing', progress: 50, message: '正在生成' },
  needs_review: { status: 'processing', progress: 50, message: '正在生成' },
  completed: { status: 'completed', progress: 100, message: '生成完成' },
  failed: { status: 'failed', progress: 100, message: '生成失败' },
  timeout_refunded: { status: 'timeout_refunded', progress: 100, message: '回执超时，预扣点数已返还' },
  submission_unknown: { status: 'submission_unknown', progress: 100, message: '结果待核查' },
};

export function legacyTaskReply(task: Task): Record<string, unknown> {
  // Ids starting with `imageq_` or `poseq_` count as queued; `submit` gives the first kind when
  // the admission header is `1`.
  const queued = /^(image|pose)q_/.test(task.id);
  // An unknown outcome is told as such for queued tasks only. For `imageq_…` the status stays
  // `submission_unknown` and the support fields follow, while `image_…` reads as `failed`.
  const { status, progress, message } =
    words[task.status === 'submission_unknown' && !queued ? 'failed' : task.status];
  const reply = {
    task_id: task.id,
    client_request_id: task.clientRequestId,
    model_id: task.modelId,
    query_path: queryPath(task),
    status,
    terminal: progress === 100,
    progress,
    message,
    charged: task.charged > 0,
    charged_points: toPoints(task.charged),
    actual_points: toPoints(task.charged),
    estimated_points: toPoints(task.estimated),
    refunded_points: toPoints(task.refunded),
    result_urls: resultUrls(task),
    ...(status === 'submission_unknown'
      ? { requires_support: true, can_resubmit: false, retry_after_seconds: 0 }
      : {}),
  };
  // A completed task may carry its own function that alters the finished reply, so it has to be
  // applied last.
  return task.status === 'completed' && task.distort ? task.distort(reply) : reply;
}

/**
 * Tells a client what became of a request id. A submission with a task was accepted, one without a
 * task was refused for good, and no submission means not found.
 */
function lookup(call: SignedInCall) {
  const { state, account, params } = call;
  const clientRequestId = params.clientRequestId ?? '';
  const submission = state.submissions.find(account, clientRequestId);
  const actual = submission?.task ? 'accepted' : submission ? 'rejected' : 'not_found';
  // An answer ordered by a scenario wins over the real one. It may claim `accepted` with no task
  // behind it, and then `task_id` and `query_path` are null.
  const answer = orderedValue(call, 'lookupAnswer') ?? actual;
  const body = submission?.body ?? {};
  const task = answer === 'accepted' ? submission?.task : null;
  // Shared by the two ordered answers that report an end without a charge; they differ in `status`
  // and in whether support is needed.
  const stopped = {
    business_mode: body.business_mode,
    workspace: body.workspace,
    terminal: true,
    charged: false,
    charged_points: 0,
    actual_points: 0,
  };
  // `failed_pre_upstream` appears as `rejected` in `recovery_state` but keeps its own name in
  // `status`. The client is asked to wait a second only while the answer is `accepting`.
  return {
    lookup_contract_version: 1,
    success: true,
    client_request_id: clientRequestId,
    generation_route: 'legacy',
    can_resubmit: false,
    recovery_state: answer === 'failed_pre_upstream' ? 'rejected' : answer,
    found: answer !== 'not_found',
    model_id: answer === 'not_found' ? null : text(body.model, body.model_id),
    task_id: task?.id ?? null,
    query_path: task ? queryPath(task) : null,
    retry_after_seconds: answer === 'accepting' ? 1 : 0,
    ...(answer === 'failed_pre_upstream' ? { status: answer, ...stopped, requires_support: false } : {}),
    ...(answer === 'outcome_unknown'
      ? { status: 'submission_unknown', ...stopped, requires_support: true }
      : {}),
  };
}
