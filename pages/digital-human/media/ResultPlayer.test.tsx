// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { ResultPlayer } from './ResultPlayer';

// Lets React treat the `act` calls below as supported; without it React warns about the
// environment.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

test('a voice that could not be loaded in an outage is there after it', async () => {
  vi.useFakeTimers();
  const inView = [{ isIntersecting: true }];
  // Reports an element in view as soon as it is observed. Reporting from the constructor would be
  // too early, because the player's callback uses `observer`, which is assigned after the
  // constructor returns.
  class Observer {
    observe: () => void;
    disconnect = () => {};
    constructor(report: (entries: object[]) => void) {
      this.observe = () => report(inView);
    }
  }
  vi.stubGlobal('IntersectionObserver', Observer);
  const downloadBinary = vi.fn(async () => ({ ok: true, contentType: 'audio/mpeg', bytes: [1] }));
  // Applies to the first call alone; the next one gets the good reply above.
  downloadBinary.mockRejectedValueOnce(new Error('offline'));
  vi.stubGlobal('orvanta', { downloadBinary });
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  await act(async () => root.render(<ResultPlayer kind="audio" url="https://cdn.test/a.mp3" />));
  expect(document.body.textContent).toContain('本地播放器加载失败');
  // The retry has to come within these ten seconds of fake time.
  await act(() => vi.advanceTimersByTimeAsync(10_000));
  expect(document.querySelector('audio')).toBeTruthy();
  await act(async () => root.unmount());
  vi.useRealTimers();
});
