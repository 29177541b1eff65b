import type { Page } from 'playwright-core';

/** Waits until the visible page has stopped changing and its pictures are there, or for ten seconds. */
export const settle = (page: Page): Promise<void> =>
  page.evaluate(async () => {
    let changedAt = performance.now();
    const observer = new MutationObserver(() => {
      changedAt = performance.now();
    });
    observer.observe(document.body, { childList: true, subtree: true });
    const isLoading = (image: HTMLImageElement) =>
      !image.complete && image.checkVisibility() && image.getBoundingClientRect().top < innerHeight;
    const deadline = changedAt + 10_000;
    do await new Promise((done) => setTimeout(done, 50));
    while (
      performance.now() < deadline &&
      (performance.now() - changedAt < 300 || [...document.images].some(isLoading))
    );
    observer.disconnect();
  });
