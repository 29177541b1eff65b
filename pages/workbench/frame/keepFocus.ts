import { DIALOGS, isDialogOpen } from '../../ui/isDialogOpen';
import { tabStops } from '../../ui/tabStops';
import { isKeyboardInUse } from './keyboardWays';

/** Dialogs return the focus themselves, a little after they have gone. */
const SETTLE_MS = 100;

/** Where a removed element was. */
type Gap = Pick<MutationRecord, 'target' | 'previousSibling' | 'nextSibling'>;

const firstStop = (node: Node | null | undefined): HTMLElement | undefined => {
  if (!(node instanceof HTMLElement) || !node.isConnected) return undefined;
  const [inside] = tabStops(node);
  return node.matches('button, summary, a, input, textarea, select') ? node : inside;
};

/** What took the removed element's place, else its neighbour, else whatever is nearest around them. */
function nearestStop({ target, previousSibling, nextSibling }: Gap): HTMLElement | undefined {
  const { firstChild } = target;
  const successor = previousSibling?.isConnected ? previousSibling.nextSibling : firstChild;
  for (const node of [successor, nextSibling, previousSibling]) {
    const stop = firstStop(node);
    if (stop) return stop;
  }
  for (let around = target.parentElement; around && !around.matches('body'); around = around.parentElement) {
    const stop = firstStop(around);
    if (stop) return stop;
  }
  return undefined;
}

/**
 * The browser drops the focus when its element is removed, and the Tab key or a screen reader then starts at the top
 * of the window. Moves it to the nearest control instead. Returns the function that ends it.
 */
export function keepFocus(): () => void {
  let place: Element | null = null;
  let gap: Gap | undefined;
  let timer = 0;

  function noteFocus({ target }: FocusEvent): void {
    if (!(target instanceof Element) || target.closest(DIALOGS)) return;
    place = target;
    gap = undefined;
  }

  function restore(): void {
    if (document.activeElement !== document.body || isDialogOpen()) return;
    const isThere = place instanceof HTMLElement && place.isConnected && place.checkVisibility();
    const next = isThere ? (place as HTMLElement) : gap && nearestStop(gap);
    next?.focus();
  }

  const observer = new MutationObserver((changes) => {
    // A click beside the controls drops the focus on purpose.
    if (document.activeElement !== document.body || !isKeyboardInUse()) return;
    for (const change of changes) {
      if (!gap && place && [...change.removedNodes].some((node) => node.contains(place))) gap = change;
    }
    clearTimeout(timer);
    timer = window.setTimeout(restore, SETTLE_MS);
  });
  observer.observe(document.body, { childList: true, subtree: true });
  addEventListener('focusin', noteFocus);
  return () => {
    observer.disconnect();
    clearTimeout(timer);
    removeEventListener('focusin', noteFocus);
  };
}
