/*
 * Answers capabilities, quotes, submissions, task queries and lookups for the v2 route. Quote and
 * submit both go through `assess`, which checks the body and builds a key from the account and the
 * body. The quoted price is stored under that key, and a later submission of the same body is held
 * to it. Accepted tasks are answered through `taskReply`, at once and on each later query.
 */
import { createHash, randomUUID } from 'node:crypto';
import { checkBody } from '../capabilities/checkBody';
import { readCapabilities } from '../capabilities/readCapabilities';
import { planGenerationV2, tierOfBody } from '../drawing/planGenerationV2';
import type { Route, SignedInCall } from '../http/Call';
import { text } from '../http/read';
import { Refusal } from '../http/refusals';
import { orderedValue } from '../scenarios/ScenarioBook';
import { checkReferences } from '../state/checkReferences';
import { type Hundredths, toPoints } from '../state/points';
import { bodyKey } from '../state/Submissions';
import { isOpen, queryPath, resultUrls, type Task } from '../state/Task';
import { checkH3Body, H3_MODEL, h3Order } from '../video/minimaxH3';
import { acceptTask } from './acceptTask';
import { queryTask } from './queryTask';
import { rememberRefusal } from './rememberRefusal';

const prefix = '/client/generation-v2';

export const generationV2Routes: Route[] = [
  {
    method: 'GET',
    path: `${prefix}/capabilities`,
    form: 'bare',
    kind: 'capabilities',
    handle: () => readCapabilities(),
  },
  { method: 'POST', path: `${prefix}/quote`, form: 'bare', kind: 'quote', handle: quote },
  {
    method: 'POST',
    path: `${prefix}/submit`,
    form: 'bare',
    kind: 'submit',
    handle: submit,
    // Keeps the refusal for the lookup but adds no fields to the answer, unlike the legacy route.
    refused(call, refusal) {
      rememberRefusal(call, refusal);
      return {};
    },
  },
  {
    method: 'GET',
    path: `${prefix}/tasks/:taskId`,
    form: 'bare',
    kind: 'task',
    handle: (call) => taskReply(queryTask(call)),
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
 * Prices a body and remembers the price without charging anything. A body that breaks the schema
 * throws in `assess`, so no quote is stored for it.
 */
function quote(call: SignedInCall) {
  const { state, body } = call;
  const { quoteKey, price, pictures } = assess(call);
  // A new quote for the same account and body replaces the older price, and `submit` compares
  // against the latest.
  state.quotes.set(quoteKey, price);
  const { resolution, aspect_ratio, aspectRatio, duration } = body;
  // A video is one output billed by the second, so it reports its duration and rate. Other models
  // report their number of pictures and their size settings.
  const isVideo = body.model === H3_MODEL;
  return {
    success: true,
    model_id: body.model,
    output_count: isVideo ? 1 : pictures.length,
    estimated_points: toPoints(price),
    quote_fingerprint: fingerprint(quoteKey, price),
    currency: 'points',
    price_source: 'server',
    ...(isVideo
      ? { billable_seconds: duration, points_per_second: toPoints(state.prices.perSecond(H3_MODEL)) }
      : { normalized_parameters: { resolution, aspect_ratio, aspectRatio } }),
  };
}

/**
 * Depends on account, body and price together, so a change in any of them gives another
 * fingerprint. `submit` computes it afresh instead of storing it. A video can match only if
 * `bodyKey` gives the same key with and without `quote_fingerprint` in the body.
 */
const fingerprint = (quoteKey: string, price: Hundredths): string =>
  createHash('sha256').update(`${quoteKey} ${price}`).digest('hex');

/** Runs without waiting for anything, so that of many copies sent at once the first alone is taken on. */
function submit(call: SignedInCall) {
  const { state, account, body, entry } = call;
  const clientRequestId = entry.clientRequestId;
  if (!clientRequestId) throw new Refusal('badRequest', 'no client_request_id');
  // Repeats are settled before `assess`, so a resent submission gets its task back even when the
  // price has changed since. The same id with a different body is refused.
  const earlier = state.submissions.earlierCopy(account, clientRequestId, body);
  if (earlier?.differs) throw new Refusal('requestIdTaken');
  if (earlier) return taskReply(earlier.task);
  // The key is taken out here because the rest is spread into the order for `acceptTask`.
  const { quoteKey, ...order } = assess(call);
  const { price } = order;
  // A video is only accepted with the fingerprint of its quote.
  const isQuoted = body.model !== H3_MODEL || body.quote_fingerprint === fingerprint(quoteKey, price);
  // Without a stored quote the price is compared with itself and passes, so pictures may be
  // submitted unquoted. If 200 was quoted and the price is now 250, the submission is refused.
  if (!isQuoted || (state.quotes.get(quoteKey) ?? price) !== price) throw new Refusal('quoteChanged');
  const task = acceptTask(call, {
    id: `v2_${randomUUID()}`,
    route: 'v2',
    clientRequestId,
    request: body,
    ...order,
  });
  return taskReply(task);
}

/** Checks a body and says what it asks for and costs. */
function assess(call: SignedInCall) {
  const { state, account, body, entry } = call;
  const modelId = text(body.model);
  // The errors are put on the entry before the throw, so they stay readable there after the
  // refusal.
  entry.schemaErrors = modelId === H3_MODEL ? checkH3Body(body) : checkBody(body);
  if (entry.schemaErrors.length > 0) throw new Refusal('badRequest', 'breaks the published schema');
  checkReferences(state, account, body);
  // With the account id in the key, one account's quote does not bind another that sends the same
  // body.
  const quoteKey = `${account.id} ${bodyKey(body)}`;
  if (modelId === H3_MODEL) return { ...h3Order(call), quoteKey };
  const pictures = planGenerationV2(body);
  return {
    modelId,
    pictures,
    price: state.prices.of(modelId, tierOfBody(body), pictures.length),
    quoteKey,
  };
}

/**
 * Folds the task's status into the few that v2 clients are told. `data.status` is 0 for submitted,
 * 1 for other open states, 2 for completed and 3 for failed.
 */
function taskReply(task: Task): Record<string, unknown> {
  const done = task.status === 'completed';
  // Whatever is closed but not completed counts as failed; the finer cause survives in
  // `error_code`, such as `TIMEOUT_REFUNDED`.
  const failed = !done && !isOpen(task);
  const errorCode = errorCodes[task.status];
  const reply = {
    success: true,
    model_id: task.modelId,
    client_request_id: task.clientRequestId,
    task_id: task.id,
    query_path: queryPath(task),
    output_count: task.outputs.length,
    charged_points: toPoints(task.charged),
    status: failed ? 'failed' : task.status,
    terminal: done || failed,
    ...(errorCode ? { error_code: errorCode } : {}),
    ...(done && task.outputs.some((output) => output.failed) ? { partial_success: true } : {}),
    data: done
      ? { status: 2, ...results(task) }
      : { status: failed ? 3 : task.status === 'submitted' ? 0 : 1 },
  };
  // Applied last, to completed tasks only, so that it can alter the reply as a whole.
  return done && task.distort ? task.distort(reply) : reply;
}

/**
 * A status missing from this table adds no `error_code` to the reply.
 */
const errorCodes: Partial<Record<Task['status'], string>> = {
  needs_review: 'SUBMIT_OUTCOME_UNKNOWN',
  failed: 'TASK_FAILED',
  timeout_refunded: 'TIMEOUT_REFUNDED',
};

/**
 * A failed output keeps its place in the list. If the second of three fails, index 1 carries
 * `OUTPUT_FAILED` and no link, and the third is still index 2.
 */
const results = (task: Task) => ({
  result_urls: resultUrls(task),
  outputs: task.outputs.map(({ failed, url }, index) =>
    failed
      ? { index, status: 'failed', error_code: 'OUTPUT_FAILED' }
      : { index, status: 'completed', result_url: url },
  ),
});

/**
 * Derives the real answer from the stored submission: with a task it is accepted, without one
 * rejected. A scenario may order another answer, which then wins.
 */
function lookup(call: SignedInCall) {
  const { state, account, params } = call;
  const clientRequestId = params.clientRequestId ?? '';
  const submission = state.submissions.find(account, clientRequestId);
  const actual = submission?.task ? 'accepted' : submission ? 'rejected' : 'not_found';
  const answer = orderedValue(call, 'lookupAnswer') ?? actual;
  const found = answer !== 'not_found';
  const task = answer === 'accepted' ? submission?.task : null;
  // An ordered answer can claim a request that was not stored, and `image_gpt_2_5` then serves as
  // its model. For `not_found` the model and route keys are left out altogether.
  return {
    lookup_contract_version: 1,
    success: true,
    client_request_id: clientRequestId,
    can_resubmit: false,
    recovery_state: answer,
    found,
    ...(found ? { model_id: submission?.body.model ?? 'image_gpt_2_5', generation_route: 'v2' } : {}),
    task_id: task?.id ?? null,
    query_path: task ? queryPath(task) : null,
  };
}
