/*
 * Serves two kinds of task under one prefix, the analysis of a set and the making of its images: a
 * POST submits and a GET with the task id polls. Both submissions pass through acceptOnce, which
 * returns the earlier task for a repeated request, or else checks the body, builds the order and
 * hands it to acceptTask. One reply function per kind answers the submission and the later polls,
 * so both have the same shape, worked out afresh from the task.
 */
import { randomUUID } from 'node:crypto';
import { planLegacy } from '../drawing/planLegacy';
import type { Route, SignedInCall } from '../http/Call';
import { text } from '../http/read';
import { Refusal } from '../http/refusals';
import { acceptTask } from '../routes/acceptTask';
import { queryTask } from '../routes/queryTask';
import type { Subject } from '../Subject';
import { checkReferences } from '../state/checkReferences';
import { toPoints } from '../state/points';
import { isOpen, type Task, type TaskOrder } from '../state/Task';
import { analysisBroken } from './analysisBroken';
import { recordsOf, writePrompts } from './writePrompts';

const prefix = '/client/ecommerce-set';

/** In hundredths of a point, whatever the number of images. */
const ANALYSIS_PRICE = 50;

/**
 * acceptOnce checks against this same list of counts, 1 to 12, so what is advertised and what is
 * accepted change together.
 */
const offer = {
  available: true,
  allowed_counts: Array.from({ length: 12 }, (_, place) => place + 1),
  allowed_ratios: ['1:1', '4:3', '3:4', '4:5', '9:16', '16:9'],
};

type Order = Pick<TaskOrder, 'id' | 'modelId' | 'pictures' | 'price' | 'queryPrefix'>;

/**
 * The order comes as a callback so that its own checks, ids and price are worked out only for a
 * new request that has passed the shared checks.
 */
function acceptOnce(call: SignedInCall, count: unknown, order: () => Order): Task {
  const { state, account, body } = call;
  const { clientRequestId } = call.entry;
  if (!clientRequestId) throw new Refusal('badRequest', 'no client_request_id');
  // This lookup stays ahead of the checks below: a repeat gets its first task back without being
  // validated or ordered again.
  const earlier = state.submissions.earlierCopy(account, clientRequestId, body);
  if (earlier) return earlier.task;
  if (body.mode !== 'main_image_set' && body.mode !== 'detail_page_set')
    throw new Refusal('badRequest', 'mode');
  // Number lets the string "3" pass as 3. A missing count becomes NaN, which is not in the list,
  // and neither are 0, 2.5 or 13.
  if (!offer.allowed_counts.includes(Number(count))) throw new Refusal('badRequest', 'number of images');
  checkReferences(state, account, body);
  const request = { ...body, task_type: 'ecommerce_set' };
  return acceptTask(call, { route: 'legacy', clientRequestId, request, ...order() });
}

function statusOf(task: Task): string {
  // An open task is either queued or running; a closed one that did not complete is reported as
  // failed, whatever its own status says.
  if (isOpen(task)) return task.status === 'submitted' ? 'queued' : 'running';
  return task.status === 'completed' ? 'completed' : 'failed';
}

const taskFacts = (task: Task) => ({
  task_id: task.id,
  client_request_id: task.clientRequestId,
  status: statusOf(task),
  charged_points: toPoints(task.charged),
});

function analysisReply(task: Task): Record<string, unknown> {
  const facts = taskFacts(task);
  if (facts.status === 'failed') return { ...facts, error_message: '分析失败，点数已返还' };
  if (facts.status !== 'completed') return facts;
  // replace takes out the first "set" only, so the task setanalysis_X gives the analysis id
  // analysis_X.
  const reply = { ...facts, analysis_id: task.id.replace('set', ''), items: writePrompts(task.request) };
  // A scenario may have put a distort function on the task; it reaches completed replies only,
  // since the other states have returned above.
  return task.distort?.(reply) ?? reply;
}

function analyze(call: SignedInCall) {
  const task = acceptOnce(call, call.body.image_count, () => {
    const hasProduct = recordsOf(call.body.assets).some(({ role }) => role === 'product');
    if (!hasProduct) throw new Refusal('badRequest', 'no product image');
    return {
      id: `setanalysis_${randomUUID()}`,
      modelId: 'ecommerce_set_analysis',
      pictures: [],
      price: ANALYSIS_PRICE,
      queryPrefix: `${prefix}/analysis/tasks`,
    };
  });
  return analysisReply(task);
}

function wholeSetReply(task: Task) {
  const facts = taskFacts(task);
  const items = task.outputs.map(({ failed, url }, place) => {
    const index = place + 1;
    // One output can fail while its task completes, but a failed task marks each of its outputs as
    // failed.
    if (failed || facts.status === 'failed')
      return { index, status: 'failed', error_message: '图片生成失败' };
    return facts.status === 'completed'
      ? { index, status: 'completed', image_url: url }
      : { index, status: facts.status };
  });
  return { ...facts, items };
}

/** The retired route: one task makes all images of a set. */
function generate(call: SignedInCall) {
  const { state, body } = call;
  const items = recordsOf(body.items);
  const task = acceptOnce(call, items.length, () => {
    const modelId = text(body.model_id);
    if (!state.prices.knows(modelId)) throw new Refusal('badRequest', `no model ${modelId}`);
    // Each item becomes a body of its own for planLegacy, with the shared fields kept and its
    // prompt and aspect_ratio laid over them. planLegacy numbers from 1 in each call, so the
    // pictures are renumbered below by the item's place: the third item's picture gets 3.
    const plans = items.map(({ prompt, ratio }) => planLegacy({ ...body, prompt, aspect_ratio: ratio }));
    return {
      id: `set_${randomUUID()}`,
      modelId,
      pictures: plans.flatMap(({ pictures }, place) =>
        pictures.map((plan) => ({ ...plan, number: place + 1 })),
      ),
      price: state.prices.of(modelId, plans[0]?.tier ?? '1K', items.length),
      queryPrefix: `${prefix}/tasks`,
    };
  });
  return wholeSetReply(task);
}

/**
 * The paths passed in repeat the queryPrefix values in analyze and generate, so change them
 * together.
 */
const taskRoute = (path: string, reply: (task: Task) => unknown): Route => ({
  method: 'GET',
  path: `${prefix}/${path}/:taskId`,
  form: 'wrappable',
  kind: 'task',
  handle: (call) => reply(queryTask(call)),
});

export const ecommerceSetSubject: Subject = {
  routes: [
    {
      method: 'GET',
      path: `${prefix}/capabilities`,
      form: 'bare',
      handle: () => ({ models: { image_gpt: offer, image_nanoBanana2: offer } }),
    },
    { method: 'POST', path: `${prefix}/analyze`, form: 'wrappable', kind: 'submit', handle: analyze },
    taskRoute('analysis/tasks', analysisReply),
    { method: 'POST', path: `${prefix}/generate`, form: 'wrappable', kind: 'submit', handle: generate },
    taskRoute('tasks', wholeSetReply),
  ],
  scenarios: { analysisBroken },
};
