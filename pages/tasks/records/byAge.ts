import type { GenerationTask } from './GenerationTask';

export const byNumber = new Intl.Collator('en', { numeric: true }).compare;

/**
 * The store leads with what changed last; cards keep their places while their tasks go on, the newest first. Pictures
 * of one request stay in their order.
 */
export const byAge = (a: GenerationTask, b: GenerationTask): number =>
  Date.parse(b.createdAt ?? '') - Date.parse(a.createdAt ?? '') || byNumber(a.id, b.id);
