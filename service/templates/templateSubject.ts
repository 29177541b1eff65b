/*
 * Serves the template routes from a store that belongs to the service state. The first call to one
 * of them creates the store and fills it with the seeds for the main account; each handler then
 * works on the signed-in account's own templates.
 */
import type { Route, SignedInCall } from '../http/Call';
import type { Subject } from '../Subject';
import { subjectState } from '../state/subjectState';
import { seedTemplates } from './seedTemplates';
import { Templates } from './Templates';

const MAIN_ACCOUNT_ID = 1001;
/**
 * 29 hours, 7 minutes and 17 seconds; the third seed is thus dated 87 hours, 21 minutes and 51
 * seconds back.
 */
const SEED_INTERVAL_MS = 29 * 3_600_000 + 437_000;

const templatesOf = subjectState(({ clock }) => {
  const templates = new Templates(clock);
  seedTemplates.forEach((seed, index) => {
    templates.create(
      MAIN_ACCOUNT_ID,
      seed,
      new Date(clock.now() - (index + 1) * SEED_INTERVAL_MS).toISOString(),
    );
  });
  return templates;
});

const route = (
  method: Route['method'],
  path: string,
  handle: (templates: Templates, call: SignedInCall) => unknown,
): Route => ({
  method,
  path: `/client/templates${path}`,
  form: 'wrappable',
  // The store is looked up at each call, not when the route is built, so a new state gets freshly
  // seeded templates.
  handle: (call: SignedInCall) => handle(templatesOf(call.state), call),
});

const list = (templates: Templates, { state, account }: SignedInCall) => ({
  templates: templates.list(account.id),
  server_time: state.clock.stamp(),
});

export const templateSubject: Subject = {
  routes: [
    route('GET', '', list),
    route('POST', '/sync', list),
    route('POST', '', (templates, { account, body }) => ({ template: templates.create(account.id, body) })),
    route('PATCH', '/:id', (templates, { account, params, body }) => ({
      template: templates.update(account.id, params.id ?? '', body),
    })),
    route('DELETE', '/:id', (templates, { account, params }) => {
      templates.delete(account.id, params.id ?? '');
      return { success: true };
    }),
  ],
};
