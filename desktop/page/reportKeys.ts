import type { PageSetup } from '../calls/messages';
import type { Line } from './openHostChannel';

export const isMac = navigator.platform.startsWith('Mac');

/** Whether a key event is the one written as, for example, "CommandOrControl+Shift+E". */
function matches(accelerator: string, event: KeyboardEvent): boolean {
  const parts = accelerator.split('+');
  const wants = (...names: string[]) => names.some((name) => parts.includes(name));
  const eitherKey = wants('CommandOrControl');
  return (
    event.key.toUpperCase() === parts.at(-1)?.toUpperCase() &&
    event.ctrlKey === (wants('Control') || (eitherKey && !isMac)) &&
    event.metaKey === (wants('Command') || (eitherKey && isMac)) &&
    event.altKey === wants('Alt') &&
    event.shiftKey === wants('Shift')
  );
}

/** Reports the program's shortcuts to the shell, wherever the focus is. */
export function reportKeys({ keys }: PageSetup, line: Line): void {
  if (keys.length === 0) return;
  addEventListener(
    'keydown',
    (event) => {
      const index = keys.findIndex((key) => matches(key, event));
      if (index < 0) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      line.tell({ kind: 'key', index });
    },
    true,
  );
}
