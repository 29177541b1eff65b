import type { DesktopWindow } from '../../Desktop';
import type { ChromiumWindow } from '../../windows/ChromiumWindow';

/**
 * Runs a dialog of another program as if the owner had opened it: the owner takes no clicks or keys until the
 * user has answered. `ask` is given the window's number on an X11 display, or null elsewhere.
 */
export async function withOwnerBlocked<Answer>(
  owner: DesktopWindow | null | undefined,
  ask: (window: number | null) => Promise<Answer>,
): Promise<Answer> {
  const window = owner as ChromiumWindow | null | undefined;
  if (!window || window.closed) return ask(null);
  await window.ignoreInput(true);
  try {
    return await ask(await window.x11Id());
  } finally {
    if (!window.closed) await window.ignoreInput(false);
  }
}
