/** Focuses the page's heading, once its code has loaded. Returns the function that gives up. */
export function focusHeading(page: HTMLElement): () => void {
  const observer = new MutationObserver(() => focus());
  function focus(): void {
    const heading = page.querySelector<HTMLElement>('h1');
    if (!heading) return;
    observer.disconnect();
    heading.tabIndex = -1;
    heading.focus({ preventScroll: true });
  }
  observer.observe(page, { childList: true, subtree: true });
  focus();
  return () => observer.disconnect();
}
