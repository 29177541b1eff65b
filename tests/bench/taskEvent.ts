/*
 * Signs two clients in to one shared service, mounts every page in the second, and compares what a
 * task event costs in each. `meanCost` supplies the figure for both sides.
 */
import type { Page } from 'playwright-core';
import { startPracticeService } from '../../scripts/practiceService.mjs';
import { launchClient } from '../client/launchClient';
import { signIn } from '../client/signIn';
import { fireTaskEvent, mountEveryPage } from '../client/taskEvents';
import { inTurn } from './inTurn';

/** One task event with every page mounted, against the home page alone. */
export const name = 'taskEvent';
export const aim = { goal: 1.2, atMost: 2 };

const EVENTS = 20;

export async function measure(): Promise<number> {
  const service = await startPracticeService(['--plain']);
  const [one, all] = [await launchClient({ service }), await launchClient({ service })];
  try {
    await signIn(one);
    await signIn(all);
    // Only the second client gets the extra pages; the first stays as sign-in left it.
    await mountEveryPage(all.page);
    const ratio = await inTurn(
      () => meanCost(one.page),
      () => meanCost(all.page),
    );
    // Measured afresh, one client after the other, so these figures are not taken from the rounds
    // above.
    const costs = [await meanCost(one.page), await meanCost(all.page)].map((cost) => cost.toFixed(2));
    // Standard output belongs to the table.
    console.error(`taskEvent: ${costs[0]} ms with one page, ${costs[1]} ms with all`);
    return ratio;
  } finally {
    await Promise.all([one.close(), all.close()]);
    await service.stop();
  }
}

async function meanCost(page: Page): Promise<number> {
  let sum = 0;
  // Each event is awaited before the next is fired, so their costs do not overlap.
  for (let event = 0; event < EVENTS; event++) sum += await fireTaskEvent(page);
  return sum / EVENTS;
}
