import type { Line } from './openHostChannel';

/** The nearest element with an `app-region` decides; buttons in a title bar opt out. */
function isTitleBar(target: EventTarget | null): boolean {
  for (let element = target; element instanceof Element; element = element.parentElement) {
    const region = getComputedStyle(element).getPropertyValue('app-region');
    if (region === 'drag' || region === 'no-drag') return region === 'drag';
  }
  return false;
}

/** Use the inner size: there is no frame, and the browser updates the outer size late. */
const fillsScreen = (zoom: number) =>
  Math.ceil(innerWidth * zoom) >= screen.availWidth && Math.ceil(innerHeight * zoom) >= screen.availHeight;

/** Moves the window while its title bar is dragged; the browser does this only for its own frames. */
export function moveWindow(line: Line): void {
  addEventListener('mousedown', (press) => {
    if (press.button !== 0 || press.defaultPrevented || !isTitleBar(press.target)) return;
    // Prevents text selection during the drag.
    press.preventDefault();
    // Zoom enlarges the page's pixels, but not the screen's.
    const zoom = outerWidth / innerWidth;
    const grip = { x: press.clientX * zoom, y: press.clientY * zoom };
    const share = press.clientX / innerWidth;
    let hand = press;
    let restoring = false;

    const follow = () => moveTo(hand.screenX - grip.x, hand.screenY - grip.y);
    const move = (event: MouseEvent) => {
      hand = event;
      if (!fillsScreen(zoom)) {
        follow();
        return;
      }
      // Ignore the jitter of a click; a maximised window is restored only by a real drag.
      if (restoring || Math.hypot(hand.screenX - press.screenX, hand.screenY - press.screenY) < 8) return;
      restoring = true;
      addEventListener('resize', takeHoldAgain, { once: true });
      line.tell({ kind: 'restore' });
    };
    /** Keep the pointer at the same relative position on the restored window's title bar. */
    const takeHoldAgain = () => {
      grip.x = share * innerWidth * zoom;
      follow();
    };
    addEventListener('mousemove', move);
    addEventListener('mouseup', () => removeEventListener('mousemove', move), { once: true });
  });
}
