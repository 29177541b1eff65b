import type { Line } from './openHostChannel';

/** The nearest element that says whether it moves the window; buttons in a title bar say no. */
function isTitleBar(target: EventTarget | null): boolean {
  for (let element = target; element instanceof Element; element = element.parentElement) {
    const region = getComputedStyle(element).getPropertyValue('app-region');
    if (region === 'drag' || region === 'no-drag') return region === 'drag';
  }
  return false;
}

/** By its inside, which has no frame around it; the browser learns the outer size only later. */
const fillsScreen = () => innerWidth >= screen.availWidth && innerHeight >= screen.availHeight;

/** Moves the window while the mouse holds its title bar, which the browser does for its own frames only. */
export function moveWindow(line: Line): void {
  addEventListener('mousedown', (press) => {
    if (press.button !== 0 || press.defaultPrevented || !isTitleBar(press.target)) return;
    // No text is marked on the way.
    press.preventDefault();
    const grip = { x: press.clientX, y: press.clientY };
    const share = grip.x / innerWidth;
    let hand = press;
    let restoring = false;

    const follow = () => moveTo(hand.screenX - grip.x, hand.screenY - grip.y);
    const move = (event: MouseEvent) => {
      hand = event;
      if (!fillsScreen()) {
        follow();
        return;
      }
      // A hand that only clicks trembles; a maximised window comes along when it really pulls.
      if (restoring || Math.hypot(hand.screenX - press.screenX, hand.screenY - press.screenY) < 8) return;
      restoring = true;
      addEventListener('resize', takeHoldAgain, { once: true });
      line.tell({ kind: 'restore' });
    };
    /** Smaller by now, the window hangs at the same part of its title bar. */
    const takeHoldAgain = () => {
      grip.x = share * innerWidth;
      follow();
    };
    addEventListener('mousemove', move);
    addEventListener('mouseup', () => removeEventListener('mousemove', move), { once: true });
  });
}
