import { inTurn } from './inTurn';
import { bareBrowser, client, StartedWindow } from './startedWindow';

/** Memory of all processes, against the bare browser with an empty page. */
export const name = 'memory';
export const aim = { goal: 1.25, atMost: 1.5 };

export function measure(): Promise<number> {
  const weigh = async (start: ReturnType<typeof client>) => {
    const window = await StartedWindow.open(start);
    const held = await window.memory();
    await window.close();
    return held;
  };
  return inTurn(
    () => weigh(bareBrowser()),
    () => weigh(client()),
  );
}
