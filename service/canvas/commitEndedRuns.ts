import type { ServiceState } from '../state/ServiceState';
import { isOpen } from '../state/Task';
import type { Canvas, CanvasRun } from './Canvas';

export const RUN_FAILED_MESSAGE = '生成失败，已退还点数';

export function runStatus({ task, isCancelled }: CanvasRun) {
  if (isOpen(task)) return task.status === 'submitted' ? 'pending' : 'running';
  if (isCancelled) return 'cancelled';
  return task.status === 'completed' ? 'succeeded' : 'failed';
}

/** Writes the outcome of each ended run to its node. The revision stays. */
export function commitEndedRuns(canvas: Canvas, { clock }: ServiceState): void {
  for (const run of canvas.runs.values()) {
    const node = canvas.nodes.get(run.nodeId);
    if (node?.active_run !== run.id || isOpen(run.task)) continue;
    const status = runStatus(run);
    node.active_run = null;
    node.status = status === 'succeeded' || status === 'failed' ? status : 'idle';
    node.last_run_error = status === 'failed' ? RUN_FAILED_MESSAGE : null;
    node.updated_at = clock.stamp();
    if (status !== 'succeeded') continue;
    node.current_version += 1;
    node.current_payload = run.result;
    node.last_output_payload = run.result;
  }
}
