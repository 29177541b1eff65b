// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openTestEditor } from './testing/openTestEditor';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

test('a canvas title typed without a network outlives a restart and is sent until it arrives', async () => {
  const offline = async () => Promise.reject(new TypeError('Failed to fetch'));
  const first = await openTestEditor({ nodes: [] });
  Object.assign(first.api, { renameCanvas: offline });
  expect(await first.texts.saveCanvasTitle('秋季上新')).toBe(false);

  const { api, drafts, document } = await openTestEditor({ nodes: [] });
  expect(drafts.getState()).toEqual({ canvas: { title: '秋季上新' } });
  const renameCanvas = vi.fn(async (_: string, title: string) => ({ revision: 1, title }));
  renameCanvas.mockImplementationOnce(offline);
  Object.assign(api, { renameCanvas });
  await vi.advanceTimersByTimeAsync(30_000);
  expect(renameCanvas).toHaveBeenCalledTimes(2);
  expect(document.getState().workspace?.title).toBe('秋季上新');
  expect(drafts.getState()).toEqual({});
});
