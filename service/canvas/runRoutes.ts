import type { Route, SignedInCall } from '../http/Call';
import { text } from '../http/read';
import { Refusal } from '../http/refusals';
import { acceptTask } from '../routes/acceptTask';
import { isOpen } from '../state/Task';
import { type Canvas, type CanvasRun, entryOf, newId } from './Canvas';
import { canvasRoute, changeRoute } from './canvasRoute';
import { RUN_FAILED_MESSAGE, runStatus } from './commitEndedRuns';
import { planRun } from './planRun';

function runReply(canvas: Canvas, run: CanvasRun) {
  const status = runStatus(run);
  return {
    run_id: run.id,
    node_id: run.nodeId,
    canvas_id: canvas.id,
    status,
    error_message: status === 'failed' ? RUN_FAILED_MESSAGE : '',
    run_kind: 'generation',
    result: status === 'succeeded' ? run.result : null,
  };
}

function startRun(canvas: Canvas, call: SignedInCall) {
  const { state, account, params, body } = call;
  const node = entryOf(canvas.nodes, params.nodeId);
  if (node.active_run) throw new Refusal('badRequest', 'the node is running');
  const { order, prompt, media } = planRun(canvas, node, call);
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
  const url = task.outputs[0]?.url ?? '';
  // A result counts as this account's upload, so that it can be the reference of another node.
  const { type } = node;
  const file = { url, name: media.file_name, type: media.mime_type, size: 0 };
  const asset = state.uploads.addAsset({ owner: account, kind: type, ...file });
  const addresses = { url, preview_url: url, download_url: url };
  const result = { type, asset_type: type, media_type: type, ...addresses, asset_id: asset.id, ...media };
  const run: CanvasRun = { id: newId('run'), nodeId: node.id, task, isCancelled: false, result };
  canvas.runs.set(run.id, run);
  Object.assign(node, { status: 'running', active_run: run.id, last_run_error: null });
  return { run: runReply(canvas, run), replayed: false };
}

function refreshRun(canvas: Canvas, { state, params, entry }: SignedInCall) {
  const run = entryOf(canvas.runs, params.runId);
  entry.clientRequestId = run.task.clientRequestId;
  state.tasks.query(run.task);
  return runReply(canvas, run);
}

function cancelRun(canvas: Canvas, { state, params }: SignedInCall) {
  const run = entryOf(canvas.runs, params.runId);
  if (isOpen(run.task)) {
    run.isCancelled = true;
    state.tasks.finish(run.task, 'failed');
  }
  return runReply(canvas, run);
}

export const runRoutes: Route[] = [
  changeRoute('POST', '/nodes/:nodeId/run', startRun, 'submit'),
  canvasRoute('GET', '/runs/:runId', (canvas, { params }) =>
    runReply(canvas, entryOf(canvas.runs, params.runId)),
  ),
  canvasRoute('POST', '/runs/:runId/refresh', refreshRun, 'task'),
  canvasRoute('POST', '/runs/:runId/cancel', cancelRun),
];
