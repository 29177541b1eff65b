import { afterEach, expect, test, vi } from 'vitest';
import { runLayoutEngine } from './runLayoutEngine';

let finish = () => {};
vi.mock('elkjs/lib/elk-api', () => ({
  default: class {
    layout = (root: object) => new Promise((done) => (finish = () => done(root)));
  },
}));
vi.mock('elkjs/lib/elk-worker.min.js?url', () => ({ default: '' }));

afterEach(() => vi.unstubAllGlobals());

test('a worker that could not be loaded is replaced at the next call', async () => {
  const workers: EventTarget[] = [];
  class TestWorker extends EventTarget {
    terminate = () => {};
    constructor() {
      super();
      workers.push(this);
    }
  }
  vi.stubGlobal('Worker', TestWorker);
  const failing = runLayoutEngine({ id: 'a' });
  await vi.waitFor(() => expect(workers).toHaveLength(1));
  workers[0]?.dispatchEvent(new Event('error'));
  await expect(failing).rejects.toThrow();
  const layout = runLayoutEngine({ id: 'b' });
  await vi.waitFor(() => expect(workers).toHaveLength(2));
  finish();
  expect(await layout).toEqual({ id: 'b' });
});
