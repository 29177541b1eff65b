import type { Scenario } from './Scenario';

/** Replies that may come in an envelope do. */
export const envelope: Scenario = {
  on: 'all',
  after(answer, { form }) {
    if (form === 'wrappable') answer.body = { code: 200, data: answer.body };
  },
};
