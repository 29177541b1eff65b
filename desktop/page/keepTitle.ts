/** Keeps the program's title on the window. A document may only put the name of its page in front. */
export function keepTitle(title: string): void {
  const write = () => {
    if (!document.title.endsWith(title)) document.title = title;
  };
  addEventListener('DOMContentLoaded', () => {
    // Pictures and the like have no title.
    if (!document.head) return;
    write();
    new MutationObserver(write).observe(document.head, {
      childList: true,
      characterData: true,
      subtree: true,
    });
  });
}
