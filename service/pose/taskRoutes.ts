/*
 * Answers the pose requests of a client: what can be ordered, at what price, the order itself, and
 * how its task stands. A quoted order passes through assess twice, in quote and again in generate,
 * and the two pricing keys must agree; the direct model goes without a quote. generate turns the
 * body into one picture and hands it to acceptTask. Afterwards the task is found by request id
 * through lookup, or by task id and in the list through nativeTask. Request ids carry the prefix
 * "pose:" in submissions, but not in the pose state.
 */
import { randomUUID } from 'node:crypto';
import { canvasFor } from '../drawing/canvasFor';
import type { Route, SignedInCall } from '../http/Call';
import { isRecord, text } from '../http/read';
import { Refusal } from '../http/refusals';
import { acceptTask } from '../routes/acceptTask';
import { queryTask } from '../routes/queryTask';
import type { Tier } from '../state/Prices';
import { toPoints } from '../state/points';
import { queryPath, resultUrls, type Task } from '../state/Task';
import { figureOfDigest, figureOfTemplate, figureOfText, templateIndex } from './poseFigures';
import { digestOf, pageOf, poseState } from './poseState';

const prefix = '/client/pose';
const directModel = 'image_gpt_2_5';
const modes = ['smart', 'text', 'image'];
const aspectRatios = ['3:4', '1:1', '9:16', '2:3', '4:3'];
const allTiers: Tier[] = ['1K', '2K', '4K'];

const models = [
  { modelId: directModel, displayName: 'Vessa 3.5', modelRevision: 2, tiers: allTiers },
  { modelId: 'image_nanoBanana2', displayName: 'Vessa2.0', tiers: allTiers },
  { modelId: 'image_nanoBanana2_1', displayName: 'Vessa2.1', tiers: allTiers },
  { modelId: 'image_vessa2_5', displayName: 'Vessa2.5', tiers: allTiers },
  { modelId: 'image_gpt', displayName: 'Vessa3.0', tiers: allTiers.slice(0, 1) },
];

export const taskRoutes: Route[] = [
  { method: 'GET', path: `${prefix}/capabilities`, form: 'wrappable', handle: capabilities },
  { method: 'POST', path: `${prefix}/quote`, form: 'wrappable', kind: 'quote', handle: quote },
  {
    method: 'POST',
    path: `${prefix}/generate`,
    form: 'bare',
    kind: 'submit',
    handle: generate,
    // Only 422 refuses a pose request for good, so a lack of points is answered with it.
    refusalStatus: (status) => (status === 402 ? 422 : status),
    // Names the request here as well, for a refusal that comes before generate has run. Doing it
    // twice changes nothing, since both derive the id from the same call.
    refused(call, { body }) {
      wireRequestId(call);
      return { code: body.error_code };
    },
  },
  {
    method: 'GET',
    path: `${prefix}/tasks/by-request/:id`,
    form: 'bare',
    kind: 'lookup',
    handle: lookup,
    refused: (_call, { body }) => ({ code: body.error_code }),
  },
  {
    method: 'GET',
    path: `${prefix}/tasks`,
    form: 'wrappable',
    handle({ state, account, query }) {
      // Seeing a task is not enough to list it: it must belong to this account and have a quoted
      // order's id. Direct orders get ids that start with "v2_" and so stay out of this list.
      const own = state.tasks
        .seenBy(account)
        .filter(({ owner, id }) => owner === account && id.startsWith('poseq_'));
      return pageOf(own.map(nativeTask), query, 20);
    },
  },
  {
    method: 'GET',
    path: `${prefix}/tasks/:taskId`,
    form: 'wrappable',
    kind: 'task',
    handle: (call) => nativeTask(queryTask(call)),
  },
  {
    method: 'GET',
    path: `${prefix}/tasks/:taskId/results/:subTaskId/access`,
    form: 'wrappable',
    handle({ state, account, params }) {
      // generate orders a single picture for each task, so the first address is the result. A task
      // that has none yet is refused instead of answered with an undefined url.
      const [url] = resultUrls(state.tasks.find(account, params.taskId ?? ''));
      if (!url) throw new Refusal('unknownRecord', 'no result');
      return { url, expiresInSeconds: 300 };
    },
  },
];

/**
 * Turns each model's tiers into options, one for each size. A model with three tiers gets three
 * options, while image_gpt gets just the 1K one. A missing mode counts as an empty string and is
 * refused like an unknown one.
 */
function capabilities({ query }: SignedInCall) {
  if (!modes.includes(query.mode ?? '')) throw new Refusal('badRequest', 'unknown mode');
  return {
    mode: query.mode,
    models: models.map(({ tiers, ...model }) => ({
      ...model,
      options: tiers.map((sizeTier) => ({
        generationMode: 'standard',
        sizeTier,
        aspectRatios,
        countValues: [1],
      })),
    })),
    mannequinPreparation: { enabled: true },
  };
}

/** Checks the fields that quote and submission share, and prices them. */
function assess({ state, account, body }: SignedInCall) {
  const { mode, modelId, sizeTier, aspectRatio } = body;
  // The size is sought among the tiers of the chosen model, so 4K with image_gpt leaves tier
  // undefined just as an unknown model does, and both end in the refusal below.
  const tier = models.find((model) => model.modelId === modelId)?.tiers.find((each) => each === sizeTier);
  // The count has to be the number 1; the string "1" is refused.
  const isOffered =
    modes.includes(text(mode)) && aspectRatios.includes(text(aspectRatio)) && body.count === 1;
  if (!tier || !isOffered) throw new Refusal('badRequest', 'not among the pose capabilities');
  const price = state.prices.of(text(modelId), tier, 1);
  // The key follows from the account, the choices and the price, so it changes when one of them
  // does. Prompt and photo are no part of it and may change after the quote.
  return { tier, price, pricingKey: digestOf(account.id, mode, modelId, tier, aspectRatio, price) };
}

/**
 * Stores nothing: generate works out the key again from its own body and compares. The direct
 * model is refused here because generate asks no pricing key of it.
 */
function quote(call: SignedInCall) {
  if (call.body.modelId === directModel) throw new Refusal('badRequest', 'this model has no quote');
  const { price, pricingKey } = assess(call);
  return {
    modelId: call.body.modelId,
    pricingKey,
    expiresAt: new Date(call.state.clock.now() + 5 * 60_000).toISOString(),
    estimatedGenerationPoints: toPoints(price).toFixed(2),
    depthPointsDue: '0',
  };
}

/** Also names the request in the log, as tasks and the ledger know it. */
function wireRequestId({ body, params, entry }: SignedInCall): string {
  // A submission has its id in the body, a lookup in the path. Both must give the same result:
  // "abc" becomes "pose:abc" either way, and that is how lookup finds what generate admitted.
  entry.clientRequestId = `pose:${text(body.clientRequestId, params.id)}`;
  return entry.clientRequestId;
}

/**
 * Picks the figure to draw. Text that matches no figure falls back to "stand", whereas an image
 * source that can't be resolved is refused. Of several sources the first record counts, and its
 * template id goes before its receipt.
 */
function figureOf(call: SignedInCall): string {
  const { mode, textPrompt, poseSources } = call.body;
  if (mode === 'text') return figureOfText(text(textPrompt)) ?? 'stand';
  const [source] = Array.isArray(poseSources) ? poseSources.filter(isRecord) : [];
  const index = templateIndex(text(source?.templateId));
  if (index !== null) return figureOfTemplate(index);
  const receiptId = text(source?.conditionReceiptId);
  // Searches this account's assets alone. An asset without a confirmed mannequin has an undefined
  // receipt, which equals no string, so it can't be picked by leaving the receipt out.
  const own = [...poseState(call).assets.values()].find((asset) => asset.conditionReceiptId === receiptId);
  if (!own) throw new Refusal('badRequest', 'unknown pose source');
  return figureOfDigest(own.sha256);
}

/** Runs without waiting for anything, so that of many copies sent at once only the first is admitted. */
function generate(call: SignedInCall) {
  const { state, account, body, request } = call;
  const clientRequestId = wireRequestId(call);
  // Comes before the checks and the pricing, so that a repeated order gets the receipt of its
  // first task even if the price has changed in between.
  const earlier = state.submissions.earlierCopy(account, clientRequestId, body);
  if (earlier) return receipt(earlier.task);
  const { tier, price, pricingKey } = assess(call);
  const isDirect = body.modelId === directModel;
  const hasAdmissionHeader = request.headers['x-pose-durable-admission'] === 'v1';
  const hasPhoto = poseState(call).assets.get(text(body.customerAssetId))?.kind === 'customer';
  if (!hasPhoto) throw new Refusal('assetUnknown', 'no such model photo');
  // The header must be present for quoted models and absent for the direct one. The two flags are
  // therefore equal in both wrong cases: direct with the header, and quoted without it.
  if (!text(body.clientRequestId) || hasAdmissionHeader === isDirect)
    throw new Refusal('badRequest', 'request id or admission header');
  if (!isDirect && body.pricingKey !== pricingKey) throw new Refusal('quoteChanged');
  // Built before acceptTask, since figureOf may still refuse the pose source; at this point no
  // task has been made.
  const picture = {
    ...canvasFor(text(body.aspectRatio), tier),
    format: 'jpeg' as const,
    prompt: text(body.textPrompt, '模特换姿'),
    number: 1,
    workflow: 'pose',
    grid: null,
    scene: `poses/model-${figureOf(call)}`,
  };
  // The id prefix matters later: the task list keeps ids that start with "poseq_".
  const task = acceptTask(call, {
    id: `${isDirect ? 'v2' : 'poseq'}_${randomUUID()}`,
    route: isDirect ? 'v2' : 'legacy',
    clientRequestId,
    modelId: text(body.modelId),
    request: body,
    pictures: [picture],
    price,
    historyFields: { task_kind: 'pose', pose_mode: body.mode, task_name: '模特换姿' },
  });
  return receipt(task);
}

/**
 * Shared by a new order, its repeats and lookup, so that a client reads the same fields whichever
 * way it learns of the task. Points are numbers here, but strings with two decimals in nativeTask.
 */
const receipt = (task: Task) => ({
  success: true,
  task_id: task.id,
  client_request_id: task.clientRequestId,
  model_id: task.modelId,
  query_path: queryPath(task),
  status: task.status,
  charged_points: toPoints(task.charged),
});

function lookup(call: SignedInCall) {
  const task = call.state.submissions.find(call.account, wireRequestId(call))?.task;
  if (task) return receipt(task);
  // Rejected ids are kept as the client sent them, without "pose:", so the bare path parameter is
  // used here and not the id from wireRequestId. A rejected request gets a refusal that differs
  // from that of an id never seen.
  const wasRejected = poseState(call).precheckRejected.has(call.params.id ?? '');
  throw new Refusal(wasRejected ? 'posePrecheckRejected' : 'noSuchRoute', 'not admitted');
}

/**
 * The Record type makes the compiler ask for an entry here when a task status is added.
 */
const nativeStatuses: Record<Task['status'], string> = {
  submitted: 'queued',
  running: 'processing',
  needs_review: 'quality_pending',
  completed: 'completed',
  failed: 'failed',
  timeout_refunded: 'timeout_refunded',
  submission_unknown: 'needs_reconcile',
};

function nativeTask(task: Task) {
  const { mode, textPrompt } = task.request;
  const points = (hundredths: number) => toPoints(hundredths).toFixed(2);
  // Spread into both the task and its one subtask, so their status and points can't differ.
  const outcome = {
    status: nativeStatuses[task.status],
    chargedPoints: points(task.charged),
    refundedPoints: points(task.refunded),
  };
  // The subtask is not stored; its id is the task's id with "_1" added. The access path built from
  // it is given out once the task has a result.
  const subTaskId = `${task.id}_1`;
  const resultAccessPath = `${prefix}/tasks/${task.id}/results/${subTaskId}/access`;
  return {
    mainTaskId: task.id,
    clientRequestId: task.clientRequestId,
    mode,
    count: 1,
    ...outcome,
    estimatedGenerationPoints: points(task.estimated),
    canResubmit: false,
    requiresSupport: task.status === 'submission_unknown',
    createdAt: new Date(task.createdAt).toISOString(),
    subTasks: [
      {
        subTaskId,
        ...outcome,
        attemptCount: 1,
        ...(resultUrls(task).length > 0 && { resultAccessPath }),
        ...(mode === 'text' && { poseMatchStatus: figureOfText(text(textPrompt)) ? 'matched' : 'unmatched' }),
      },
    ],
  };
}
