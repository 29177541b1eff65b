import { startPracticeService } from '../../scripts/practiceService.mjs';
import { type Comparison, inTurn } from './inTurn';
import { bareBrowser, client, type Start, StartedWindow } from './startedWindow';

/** From the start of the program to the painted sign-in screen, against the bare browser with an empty page. */
export const compareStart = () => againstBareBrowser(35, (window) => window.timeToPaint());

/** Memory of all processes on the sign-in screen, against the same bare browser. */
export const compareMemory = () => againstBareBrowser(20, (window) => window.memory());

/** Each measurement has a start of its own. */
async function againstBareBrowser(
  seconds: number,
  measure: (window: StartedWindow) => Promise<number>,
): Promise<Comparison> {
  const run = (start: () => Start) => async () => {
    const window = await StartedWindow.open(start());
    try {
      return await measure(window);
    } finally {
      await window.close();
    }
  };
  // With a service, as users have it: the sign-in screen asks it for updates.
  const service = await startPracticeService(['--plain']);
  try {
    return await inTurn(
      seconds,
      run(bareBrowser),
      run(() => client(service.environment)),
    );
  } finally {
    await service.stop();
  }
}
