/** Also the time allowed for a reply. Long, because a busy page on a loaded machine must not be reloaded as hung. */
export const PING_INTERVAL_MS = 60_000;

/** Pings a page and reports once each time it stops responding. */
export function watchAnswers(ask: () => Promise<unknown>, silent: () => void): () => void {
  let waiting = false;
  let told = false;
  const timer = setInterval(() => {
    if (waiting) {
      if (!told) silent();
      told = true;
      return;
    }
    waiting = true;
    const answered = () => {
      waiting = false;
      told = false;
    };
    // An error reply also shows that the page is alive.
    ask().then(answered, answered);
  }, PING_INTERVAL_MS);
  timer.unref();
  return () => clearInterval(timer);
}
