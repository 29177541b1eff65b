/**
 * Focuses the page's heading, once its code has loaded and unless the user has gone on by then. Returns the function
 * that gives up.
 */
export function focusHeading(page: HTMLElement): () => void {
  const observer = new MutationObserver(() => focus());
  function stop(): void {
    observer.disconnect();
    removeEventListener('keydown', stop);
    removeEventListener('pointerdown', stop);
  }
  function focus(): void {
    const heading = page.querySelector<HTMLElement>('h1');
    if (!heading) return;
    stop();
    heading.tabIndex = -1;
    heading.focus({ preventScroll: true });
  }
  observer.observe(page, { childList: true, subtree: true });
  addEventListener('keydown', stop);
  addEventListener('pointerdown', stop);
  focus();
  return stop;
}
