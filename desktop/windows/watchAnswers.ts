/** A page that answers within this time is alive, however busy. */
const patience = 10_000;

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
    // A refusal is an answer too.
    ask().then(answered, answered);
  }, patience);
  timer.unref();
  return () => clearInterval(timer);
}
