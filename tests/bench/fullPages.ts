import { startPracticeService } from '../../scripts/practiceService.mjs';
import { launchClient, type TestClient } from '../client/launchClient';
import { signIn, signInAgain } from '../client/signIn';
import { FULL, fillProfile } from './fillProfile';
import { type Comparison, inTurn } from './inTurn';
import { untilQuiet } from './processes';

/** Each page with what it says once it shows its list. */
const PAGES = [
  { label: '统一任务队列', ready: () => '任务队列已刷新' },
  { label: '历史记录', ready: () => '已刷新：' },
  { label: '资产库', ready: (isFull: boolean) => `资产 · ${isFull ? FULL.assets : 0} 项` },
  { label: '模板库', ready: (isFull: boolean) => `${isFull ? FULL.templates : 0} 个模板` },
];

/** Opening the pages that list the user's work, with years of it on this computer, against a new client. */
export async function compareFullPages(): Promise<Comparison[]> {
  const service = await startPracticeService(['--plain']);
  const [empty, full] = [await launchClient({ service }), await launchClient({ service })];
  try {
    for (const client of [empty, full]) await signIn(client);
    await fillProfile(full);
    const comparisons: Comparison[] = [];
    for (const { label, ready } of PAGES) {
      const compared = await inTurn(
        12,
        () => timeToOpen(empty, label, ready(false)),
        () => timeToOpen(full, label, ready(true)),
      );
      comparisons.push({ label, ...compared });
    }
    return comparisons;
  } finally {
    await Promise.all([empty.close(), full.close()]);
    await service.stop();
  }
}

async function timeToOpen(client: TestClient, label: string, ready: string): Promise<number> {
  // An opened page stays mounted; only a reload lets it open again.
  await client.page.reload();
  await signInAgain(client);
  await untilQuiet(client.pid);
  const taken = await client.page
    .getByTitle(label, { exact: true })
    .first()
    .evaluate(async (entry: HTMLElement, ready) => {
      const started = performance.now();
      entry.click();
      while (!document.querySelector('main > :not([hidden])')?.textContent?.includes(ready))
        await new Promise((done) => setTimeout(done));
      await new Promise(requestAnimationFrame);
      return performance.now() - started;
    }, ready);
  await untilQuiet(client.pid);
  return taken;
}
