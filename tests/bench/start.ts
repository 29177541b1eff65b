import { inTurn } from './inTurn';
import { bareBrowser, client, StartedWindow } from './startedWindow';

/** To the first painted page, against the bare browser with an empty one. */
export const name = 'start';
export const aim = { goal: 1.1, atMost: 1.5 };

export function measure(): Promise<number> {
  const time = async (start: ReturnType<typeof client>) => {
    const window = await StartedWindow.open(start);
    const painted = await window.timeToPaint();
    await window.close();
    return painted;
  };
  return inTurn(
    () => time(bareBrowser()),
    () => time(client()),
  );
}
