import type { Page } from 'playwright-core';
import { compareLibraries } from './compareLibraries';

/** How busy the page is while the user scrolls through 100,000 assets, against 100. */
export const name = 'assets';
export const aim = { goal: 1.1, atMost: 1.5 };

export const measure = (): Promise<number> => compareLibraries(({ page }) => scroll(page));

/** Down and up around the middle, never near an end of the shorter one; answers the milliseconds that the page worked. */
async function scroll(page: Page): Promise<number> {
  const session = await page.context().newCDPSession(page);
  await session.send('Performance.enable');
  const busy = async () => {
    const { metrics } = await session.send('Performance.getMetrics');
    return (metrics.find((metric) => metric.name === 'TaskDuration')?.value ?? 0) * 1000;
  };
  const before = await busy();
  await page.evaluate(async () => {
    const wall = document.querySelector('ul[aria-label="资产"]')?.parentElement;
    if (!wall) throw new Error('There is no library');
    const middle = (wall.scrollHeight - wall.clientHeight) / 2;
    for (let step = 0; step < 120; step++) {
      wall.scrollTop = middle + Math.sin((step / 60) * 2 * Math.PI) * 800;
      await new Promise(requestAnimationFrame);
    }
  });
  const taken = (await busy()) - before;
  await session.detach();
  return taken;
}
