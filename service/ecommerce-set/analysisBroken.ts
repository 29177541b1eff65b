import { isRecord } from '../http/read';
import type { Scenario } from '../scenarios/Scenario';
import { recordsOf } from './writePrompts';

/** More than the client makes during one foreground wait of five minutes. */
const SLOW_QUERIES = 160;

const DISTORTIONS: Record<string, (items: Record<string, unknown>[]) => unknown[]> = {
  wrongCount: (items) => items.slice(0, -1),
  templateText: (items) => items.map((item) => ({ ...item, prompt: 'Asset type: poster' })),
};

/** The analysis ends as `value` says: wrongCount, templateText, failed or slow. */
export const analysisBroken: Scenario = {
  on: ['submit'],
  accepted(task, value) {
    if (!isRecord(task.request.analysis_profile)) return;
    if (value === 'failed') task.end.status = 'failed';
    if (value === 'slow') task.end.afterQueries = SLOW_QUERIES;
    const distort = DISTORTIONS[String(value)];
    if (distort) task.distort = (reply) => ({ ...reply, items: distort(recordsOf(reply.items)) });
  },
};
