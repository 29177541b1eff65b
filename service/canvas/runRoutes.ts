/*
 * Starts, reads, refreshes and cancels the runs of canvas nodes. A start first plans any
 * derivative outside the change, then startRun accepts a task, prepares the result payloads and
 * marks the node as running. The run holds its task and its payloads from the start, and runReply
 * shows the result only once the status is succeeded. A node has one active run at a time.
 */
import type { Route, SignedInCall } from '../http/Call';
import { isRecord, text } from '../http/read';
import { Refusal } from '../http/refusals';
import { acceptTask } from '../routes/acceptTask';
import { isOpen } from '../state/Task';
import { type Canvas, type CanvasRun, canvasOf, entryOf, type Fields, newId } from './Canvas';
import { canvasRoute, changeRoute } from './canvasRoute';
import { RUN_FAILED_MESSAGE, runStatus } from './commitEndedRuns';
import { planDerivative } from './planDerivative';
import { planRun, type RunPlan } from './planRun';

function runReply(canvas: Canvas, run: CanvasRun) {
  // The status is worked out from the run at each reply, so error and result follow the same
  // reading.
  const status = runStatus(run);
  return {
    run_id: run.id,
    node_id: run.nodeId,
    canvas_id: canvas.id,
    status,
    error_message: status === 'failed' ? RUN_FAILED_MESSAGE : '',
    run_kind: run.kind,
    result: status === 'succeeded' ? run.result : null,
  };
}

function startRun(canvas: Canvas, call: SignedInCall, derivative?: RunPlan | Error) {
  const { state, account, params, body } = call;
  const node = entryOf(canvas.nodes, params.nodeId);
  if (node.active_run) throw new Refusal('badRequest', 'the node is running');
  // A failed plan arrives as a value and is thrown only here, so the route wrapper and the running
  // check come first.
  if (derivative instanceof Error) throw derivative;
  const { order, prompt, media, furtherCards = [] } = derivative ?? planRun(canvas, node, call);
  // The task is accepted before the canvas is touched; if this throws, no run is recorded and the
  // node keeps its status.
  const task = acceptTask(call, {
    ...order,
    id: newId('canvastask'),
    route: 'legacy',
    clientRequestId: text(body.client_op_id),
    request: {
      business_mode: node.editor_state.business_mode,
      workspace: 'canvas',
      task_type: 'canvas',
      prompt,
    },
  });
  const { type } = node;
  // The addresses are known as soon as the task is accepted, so the payloads can be built before
  // the run ends.
  const images = task.outputs.map(({ url }) => ({ url }));
  // A result counts as this account's upload, so that it can be the reference of another node.
  function payloadOf(facts: RunPlan['media'], index: number): Fields {
    const url = images[index]?.url;
    // Without an address, as for a script, the facts are the whole payload.
    if (!url) return { type, ...facts };
    const file = { url, name: facts.file_name, type: facts.mime_type, size: 0 };
    const asset = state.uploads.addAsset({ owner: account, kind: type, ...file });
    const addresses = { url, preview_url: url, download_url: url };
    // The facts come last so that they can override: separated sound on a video node gets
    // media_type 'audio'.
    return { type, asset_type: type, media_type: type, ...addresses, asset_id: asset.id, ...facts };
  }
  // Payload and output are matched by position, so media must describe the first output.
  const [first, ...furtherResults] = [media, ...furtherCards].map(payloadOf);
  // An image node's derivative also lists all its pictures; in other cases the spread adds
  // nothing.
  const result = { ...first, ...(derivative && type === 'image' && { derivative: { images } }) };
  const kind = derivative ? 'derivative' : 'generation';
  const run: CanvasRun = {
    id: newId('run'),
    nodeId: node.id,
    task,
    isCancelled: false,
    result,
    furtherResults,
    kind,
  };
  canvas.runs.set(run.id, run);
  // The run's id on the node is what blocks a second start.
  Object.assign(node, { status: 'running', active_run: run.id, last_run_error: null });
  return { run: runReply(canvas, run), replayed: false };
}

function refreshRun(canvas: Canvas, { state, params, entry }: SignedInCall) {
  const run = entryOf(canvas.runs, params.runId);
  // Ties the call's entry to the request that started the task, since a refresh names only the
  // run.
  entry.clientRequestId = run.task.clientRequestId;
  // Comes before the reply, so that the reply reads the task as the query leaves it.
  state.tasks.query(run.task);
  return runReply(canvas, run);
}

function cancelRun(canvas: Canvas, { state, params }: SignedInCall) {
  const run = entryOf(canvas.runs, params.runId);
  // A run whose task has already ended is left alone, and the reply tells how it ended.
  if (isOpen(run.task)) {
    // Set before finish, so code reached from there already sees the flag.
    run.isCancelled = true;
    state.tasks.finish(run.task, 'failed');
  }
  return runReply(canvas, run);
}

/**
 * Made per request, because the handler closes over that request's plan.
 */
const runRoute = (derivative?: RunPlan | Error) =>
  changeRoute('POST', '/nodes/:nodeId/run', (canvas, call) => startRun(canvas, call, derivative), 'submit');

/** A derived node's videos are probed first, so that the change itself stays one step. A repeat is never refused. */
async function handleRun(call: SignedInCall) {
  const canvas = canvasOf(call);
  // An unknown node gives no spec here; startRun looks it up again and deals with it.
  const spec = canvas.nodes.get(call.params.nodeId ?? '')?.editor_state.canvas_derivative_spec;
  const derivative = isRecord(spec)
    ? await planDerivative(canvas, spec, call).catch((error: Error) => error)
    : undefined;
  return runRoute(derivative).handle(call);
}

/**
 * Keeps the method and path of the plain route but puts handleRun in front, so that planning
 * happens before the change.
 */
export const runRoutes: Route[] = [
  { ...runRoute(), open: false, handle: handleRun },
  canvasRoute('GET', '/runs/:runId', (canvas, { params }) =>
    runReply(canvas, entryOf(canvas.runs, params.runId)),
  ),
  canvasRoute('POST', '/runs/:runId/refresh', refreshRun, 'task'),
  canvasRoute('POST', '/runs/:runId/cancel', cancelRun),
];
