/*
 * Runs a canvas document store against the practice service inside the test process. The stubbed
 * `orvanta.apiRequest` hands requests to the service's route handlers, which work on one shared
 * state, so `stored`, `requests` and `spent` show what the service holds after the store has
 * acted. Timers are faked before anything is built, and tests move time on with `pass`. The canvas
 * is seeded before the first store opens it.
 */
import { onTestFinished, vi } from 'vitest';
import { createApiClient } from '../pages/api/ApiClient';
import { openTestPage } from '../pages/api/testing/openTestPage';
import { beginAccountScope } from '../pages/base/accountScope';
import { createCanvasDocument } from '../pages/canvas/store/createCanvasDocument';
import { canvasesOf, entryOf } from '../service/canvas/Canvas';
import { canvasSubject } from '../service/canvas/canvasSubject';
import { seedCanvas } from '../service/canvas/seedCanvas';
import { uploadRoutes } from '../service/routes/uploads';
import type { ScenarioOrder } from '../service/scenarios/ScenarioBook';
import { createState } from '../service/state/ServiceState';
import { scenariosOf, subjects } from '../service/subjects';
import { openRoutes, type ServiceRequest } from './simulation/world/openRoutes';

const ORIGIN = 'https://service.orvanta.test';

/**
 * An open document store over the practice service's canvas routes, in one process and with fake timers. The canvas
 * has a text node and an image node.
 */
export async function openPracticeCanvas() {
  vi.useFakeTimers();
  // Needs a running test to attach to, so the helper cannot be called at the top of a file.
  onTestFinished(() => void vi.useRealTimers());
  const page = openTestPage();
  const options = { password: 'test', folder: '', origin: ORIGIN, slow: false, plain: true };
  const state = createState({ ...options, scenarios: scenariosOf(subjects) });
  const call = openRoutes(state, [...canvasSubject.routes, ...uploadRoutes]);

  async function apiRequest(request: ServiceRequest) {
    // The bytes go nowhere. A PUT marks each slot that has nothing stored yet, whatever the
    // request's address, and `??=` keeps what an earlier PUT recorded.
    if (request.method === 'PUT') {
      for (const slot of state.uploads.slots.values())
        slot.stored ??= { url: `https://photos.test/${slot.name}`, size: 1 };
      return { ok: true, status: 200 };
    }
    // A route that answers nothing comes out as status 0 with the body `{}`. Only 200 counts as
    // `ok`; a 201 would not.
    const { status = 0, text = '{}' } = (await call(request)) ?? {};
    return { ok: status === 200, status, statusText: '', body: text };
  }
  vi.stubGlobal('orvanta', { apiRequest });

  const { account, token } = state.accounts.signIn('main', 'test', 'test');
  beginAccountScope({ actor_user_id: account.id });
  const api = createApiClient({ baseUrl: ORIGIN, accessToken: token });
  const nodes = ['markdown', 'image'].map((node_type, index) => ({
    node_type,
    position_x: index * 600,
    position_y: 0,
  }));
  const { id, nodeIds } = seedCanvas(state, { nodes });
  // Relies on the ids standing in the order of the seeded nodes, text first.
  const [textId = '', imageId = ''] = nodeIds;
  const onQuotaChanged = vi.fn();
  const pass = (milliseconds = 0) => vi.advanceTimersByTimeAsync(milliseconds);

  async function open() {
    const opened = createCanvasDocument(api, id, { onQuotaChanged });
    await opened.open();
    // Zero milliseconds still run the timers that are already due.
    await pass();
    return opened;
  }

  return {
    document: await open(),
    /** Opens another editor on the same canvas. */
    open,
    pass,
    api,
    page,
    textId,
    imageId,
    onQuotaChanged,
    /** The canvas as the service holds it. */
    stored: entryOf(canvasesOf(state), id),
    journalKey: `orvx.canvas.pending.v1:${id}:account:actor-${account.id}`,
    // The wallet counts hundredths of a point: at 49,680 this gives 500 - 496.8 = 3.2.
    spent: () => 500 - account.wallets.image / 100,
    /** The requests whose path ends so. */
    requests: (ending: string) => state.log.entries.filter(({ path }) => path.endsWith(ending)),
    /** With a path, below the canvas. */
    order: (name: string, path?: string, more: Omit<ScenarioOrder, 'name'> = {}) =>
      state.scenarios.add({ name, match: path ? { path: `/client/canvas/${id}${path}` } : {}, ...more }),
  };
}
