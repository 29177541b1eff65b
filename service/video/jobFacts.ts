import { toPoints } from '../state/points';
import type { Task } from '../state/Task';

const jobStatuses: Record<Task['status'], string> = {
  submitted: 'queued',
  running: 'processing',
  needs_review: 'manual_review',
  submission_unknown: 'submission_uncertain',
  completed: 'succeeded',
  failed: 'failed',
  timeout_refunded: 'failed',
};

/** What the jobs of the video tools and of the SKU-priced models have in common. */
export function jobFacts(task: Task) {
  const status = jobStatuses[task.status];
  return {
    job_id: task.id,
    client_request_id: task.clientRequestId,
    status,
    created_at: new Date(task.createdAt).toISOString(),
    estimated_points: toPoints(task.estimated),
    charged_points: toPoints(task.charged),
    error_code: status === 'failed' ? 'TASK_FAILED' : null,
  };
}
