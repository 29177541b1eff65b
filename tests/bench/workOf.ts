import type { TestClient } from '../client/launchClient';
import { untilQuiet, workTime } from './processes';

/** The milliseconds that the main threads of page and host work for a step, and for whatever follows from it. */
export async function workOf({ page, pid }: TestClient, step: () => Promise<unknown>): Promise<number> {
  const session = await page.context().newCDPSession(page);
  await session.send('Performance.enable');
  const worked = async () => {
    const { metrics } = await session.send('Performance.getMetrics');
    const seconds = metrics.find(({ name }) => name === 'ThreadTime')?.value ?? Number.NaN;
    return seconds * 1000 + workTime(pid);
  };
  const before = await worked();
  await step();
  await untilQuiet(pid);
  const taken = (await worked()) - before;
  await session.detach();
  return taken;
}
