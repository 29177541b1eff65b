// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import type { ApiClient } from '../../api/ApiClient';
import { useVideoEstimate } from './useVideoEstimate';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

const estimateDigitalHumanTask = vi.fn(async () => ({ estimated_points: 12 }));
const client = { estimateDigitalHumanTask } as unknown as ApiClient;

function Price({ scripts }: { scripts: string[] }) {
  const { points, error, isAwaited } = useVideoEstimate(
    client,
    scripts.map((script) => ({ script })),
  );
  return points ?? error ?? (isAwaited && '等待');
}

test('the price of a video that could not be asked for in an outage is there after it', async () => {
  vi.useFakeTimers();
  estimateDigitalHumanTask.mockRejectedValueOnce(new Error('offline'));
  const place = document.createElement('div');
  const root = createRoot(place);
  const ask = (...scripts: string[]) => act(async () => root.render(<Price scripts={scripts} />));
  await ask();
  expect(place.textContent).toBe('');
  await ask('你好');
  expect(place.textContent).toBe('等待');
  await act(() => vi.advanceTimersByTimeAsync(1_000));
  expect(place.textContent).toContain('扣点预估失败');
  await act(() => vi.advanceTimersByTimeAsync(10_000));
  expect(place.textContent).toBe('12');
  await act(async () => root.unmount());
  vi.useRealTimers();
});
