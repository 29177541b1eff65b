/** With Control: reloading, printing, zooming, saving, searching, opening files and further windows. */
const browserKeys = new Set([
  ...['KeyR', 'KeyP', 'KeyS', 'KeyF', 'KeyG', 'KeyO', 'KeyU', 'KeyN', 'KeyT', 'KeyJ', 'KeyH', 'KeyD'],
  ...['Equal', 'Minus', 'Digit0', 'NumpadAdd', 'NumpadSubtract', 'Numpad0'],
]);
const bareBrowserKeys = new Set(['F3', 'F5', 'F7', 'BrowserRefresh']);

function isBrowserKey({ code, key, ctrlKey, metaKey }: KeyboardEvent): boolean {
  return bareBrowserKeys.has(key) || ((ctrlKey || metaKey) && browserKeys.has(code));
}

/** Disables the browser's default shortcuts and gestures. The page's own handlers run first. */
export function disableBrowserDefaults(): void {
  addEventListener('keydown', (event) => {
    if (isBrowserKey(event)) event.preventDefault();
    watchWheel(event);
  });
  addEventListener('mousemove', watchWheel);
  addEventListener('keyup', forgetZoom);
  addEventListener('blur', forgetZoom);
  addEventListener('contextmenu', (event) => event.preventDefault());

  // A file dropped outside a drop area would replace the page.
  addEventListener('dragover', (event) => {
    if (event.defaultPrevented || !event.dataTransfer) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = 'none';
  });
  addEventListener('drop', (event) => event.preventDefault());
}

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
