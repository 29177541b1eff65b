import { DIALOGS } from '../../ui/isDialogOpen';
import { tabStops } from '../../ui/tabStops';

// Short ways for the keyboard. Elements take part by an attribute, so that a wall of cards needs no listener for each:
// - `data-area`: F6 leads from the navigation to the page's form, its results and round again. Shift+F6 leads back.
// - `data-one-stop`: the Tab key stops once in the element, and the arrow keys move between its buttons.

const AREAS = ['navigation', 'form', 'results'];
const STEPS: { readonly [key: string]: number } = { ArrowDown: 1, ArrowRight: 1, ArrowUp: -1, ArrowLeft: -1 };

/** Where the focus last was in each area. */
const places = new WeakMap<Element, HTMLElement>();
let isInUse = false;

/** The last press was one of the keyboard. */
export const isKeyboardInUse = (): boolean => isInUse;

/** A page without areas of its own is one. */
function shownAreas(): HTMLElement[] {
  const marked = [...document.querySelectorAll<HTMLElement>('[data-area]')]
    .filter((area) => area.checkVisibility() && tabStops(area).length > 0)
    .sort((a, b) => AREAS.indexOf(a.dataset.area ?? '') - AREAS.indexOf(b.dataset.area ?? ''));
  const page = document.querySelector<HTMLElement>('main > :not([hidden])');
  return page && !marked.some((area) => page.contains(area)) ? [...marked, page] : marked;
}

function moveToArea(step: number): void {
  const areas = shownAreas();
  // The heading has the focus when a page was just opened: the form comes next.
  const focused = document.activeElement;
  const here = focused?.matches('h1') ? 0 : areas.findIndex((area) => area.contains(focused));
  const area = areas[(Math.max(here, 0) + step + areas.length) % areas.length];
  if (!area) return;
  const stops = tabStops(area);
  const place = places.get(area);
  const current = stops.find((stop) => stop.matches('[data-area=navigation] [aria-current=page]'));
  (current ?? (place && stops.includes(place) ? place : stops[0]))?.focus();
}

/** The browser moves on after this event, and passes over what can't be focused at that moment. */
function leaveGroup(group: HTMLElement, from: Element): void {
  const others = tabStops(group).filter((stop) => stop !== from);
  const before = others.map((stop) => stop.getAttribute('tabindex'));
  for (const stop of others) stop.tabIndex = -1;
  setTimeout(() => {
    for (const [index, stop] of others.entries()) {
      const tabIndex = before[index];
      if (tabIndex) stop.setAttribute('tabindex', tabIndex);
      else stop.removeAttribute('tabindex');
    }
  });
}

function onKeyDown(event: KeyboardEvent): void {
  isInUse = true;
  const { target, key, altKey, ctrlKey, metaKey, shiftKey } = event;
  // A key that is held would also press the next row's delete button, once that has the focus.
  if (event.repeat && key === 'Enter' && target instanceof HTMLButtonElement) event.preventDefault();
  if (altKey || ctrlKey || metaKey || !(target instanceof HTMLElement)) return;
  const isInDialog = target.closest(DIALOGS) !== null;
  if (key === 'F6' && !isInDialog) moveToArea(shiftKey ? -1 : 1);
  const group = target.closest<HTMLElement>('[data-one-stop]');
  if (!group || event.defaultPrevented || !target.matches('button, summary, a')) return;
  if (key === 'Tab') leaveGroup(group, target);
  const step = STEPS[key];
  if (!step || shiftKey) return;
  event.preventDefault();
  const stops = tabStops(group);
  stops[stops.indexOf(target) + step]?.focus();
}

function onPointerDown(): void {
  isInUse = false;
}

/** The browser would change the number in a field that has the focus, where the user only wants to scroll. */
function onWheel({ target }: WheelEvent): void {
  if (!(target instanceof HTMLInputElement) || target.type !== 'number') return;
  isInUse = false;
  target.blur();
}

function onFocusIn({ target }: FocusEvent): void {
  const area = target instanceof HTMLElement && target.closest('[data-area]');
  if (area) places.set(area, target);
}

/** Returns the function that ends it. */
export function openKeyboardWays(): () => void {
  addEventListener('keydown', onKeyDown);
  addEventListener('pointerdown', onPointerDown, true);
  addEventListener('wheel', onWheel, { passive: true });
  addEventListener('focusin', onFocusIn);
  return () => {
    removeEventListener('keydown', onKeyDown);
    removeEventListener('pointerdown', onPointerDown, true);
    removeEventListener('wheel', onWheel);
    removeEventListener('focusin', onFocusIn);
  };
}
