import { execFileSync } from 'node:child_process';

const xdotool = (...command: (string | number)[]) =>
  execFileSync('xdotool', command.map(String), { encoding: 'utf8', timeout: 30_000 });

/** The user's real mouse and keyboard, as the window manager and the browser meet them. */
export const hands = {
  /** Holds the left button from one place of the screen to another. */
  drag(from: [number, number], to: [number, number]): void {
    xdotool('mousemove', ...from, 'mousedown', 1);
    const steps = 5;
    for (let step = 1; step <= steps; step++) {
      const at = from.map((start, axis) => Math.round(start + (((to[axis] ?? 0) - start) * step) / steps));
      xdotool('mousemove', ...at, 'sleep', 0.03);
    }
    xdotool('mouseup', 1);
  },
  click(at: [number, number], button = 1): void {
    xdotool('mousemove', ...at, 'click', button);
  },
  zoomWithWheel(at: [number, number]): void {
    xdotool('mousemove', ...at, 'keydown', 'ctrl', 'sleep', 0.3, 'click', 4, 'click', 4, 'keyup', 'ctrl');
  },
  /** Keys as "ctrl+p". */
  press(...keys: string[]): void {
    xdotool('key', '--delay', 30, ...keys);
  },
  type(text: string): void {
    xdotool('type', '--delay', 10, text);
  },
  /** Waits for a window with this title and gives it the keyboard. */
  turnTo(title: string): void {
    xdotool('search', '--sync', '--onlyvisible', '--name', title, 'windowfocus', '--sync');
  },
};

/** One of a window's properties, as the window manager reads it. Waits for the window to have its title. */
export function windowProperty(title: string, property: string): string {
  const [id = ''] = xdotool('search', '--sync', '--name', title).trim().split('\n');
  return execFileSync('xprop', ['-id', id, property], { encoding: 'utf8' }).trim();
}

/** Numbers of all windows on the screen, menus and bubbles too. */
export function visibleWindows(): string[] {
  return xdotool('search', '--onlyvisible', '--name', '').trim().split('\n').sort();
}
