import type { Line } from './openLine';

/** The nearest element that says whether it moves the window; buttons in a title bar say no. */
function isTitleBar(target: EventTarget | null): boolean {
  for (let element = target; element instanceof Element; element = element.parentElement) {
    const region = getComputedStyle(element).getPropertyValue('app-region');
    if (region === 'drag' || region === 'no-drag') return region === 'drag';
  }
  return false;
}

const fillsScreen = () => outerWidth >= screen.availWidth && outerHeight >= screen.availHeight;

/** Moves the window while the mouse holds its title bar, which the browser does for its own frames only. */
export function moveWindow(line: Line): void {
  addEventListener('mousedown', (press) => {
    if (press.button !== 0 || press.defaultPrevented || !isTitleBar(press.target)) return;
    // No text is marked on the way.
    press.preventDefault();
    const grip = { x: press.clientX, y: press.clientY };
    const share = grip.x / outerWidth;
    let restoring = false;

    const move = (event: MouseEvent) => {
      if (!fillsScreen()) {
        moveTo(event.screenX - grip.x, event.screenY - grip.y);
        return;
      }
      // A hand that only clicks trembles; a maximised window comes along when it really pulls.
      if (restoring || Math.hypot(event.clientX - press.clientX, event.clientY - press.clientY) < 8) return;
      restoring = true;
      addEventListener('resize', keepGrip, { once: true });
      line.tell({ kind: 'restore' });
    };
    const keepGrip = () => {
      grip.x = share * outerWidth;
    };
    addEventListener('mousemove', move);
    addEventListener('mouseup', () => removeEventListener('mousemove', move), { once: true });
  });
}
