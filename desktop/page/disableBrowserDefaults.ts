import type { PageSetup } from '../calls/messages';
import { isBrowserKey } from './isBrowserKey';
import { isMac } from './reportKeys';

/** Listens first, since a page may keep a key press from listeners further up. The page still receives the key. */
export function disableBrowserKeys({ developerTools }: Pick<PageSetup, 'developerTools'>): void {
  addEventListener(
    'keydown',
    (event) => {
      if (developerTools && event.key === 'F12') return;
      if (isBrowserKey(event, isMac)) event.preventDefault();
    },
    true,
  );
}

/** Disables the browser's default gestures. The page's own handlers run first. */
export function disableBrowserGestures(): void {
  for (const type of ['keydown', 'mousemove'] as const) addEventListener(type, watchWheel);
  addEventListener('keyup', forgetZoom);
  addEventListener('blur', forgetZoom);
  addEventListener('contextmenu', (event) => event.preventDefault());

  // A file or link dropped outside a drop area would replace the page.
  addEventListener('dragover', (event) => {
    if (event.defaultPrevented || !event.dataTransfer || isTextForField(event)) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = 'none';
  });
  addEventListener('drop', (event) => isTextForField(event) || event.preventDefault());
}

const isTextForField = ({ target, dataTransfer }: DragEvent): boolean =>
  target instanceof Element &&
  target.matches(':read-write:not([type=date])') &&
  dataTransfer?.types.includes('Files') === false;

/** Listen only while a zoom modifier is held: a permanent wheel listener would slow all scrolling. */
function watchWheel({ ctrlKey, metaKey }: KeyboardEvent | MouseEvent): void {
  if (ctrlKey || metaKey) addEventListener('wheel', keepZoom, { passive: false });
}

function keepZoom(event: WheelEvent): void {
  if (event.ctrlKey || event.metaKey) event.preventDefault();
}

function forgetZoom(): void {
  removeEventListener('wheel', keepZoom);
}
