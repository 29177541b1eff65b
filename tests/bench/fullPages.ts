import { launchClient, type TestClient } from '../client/launchClient';
import { signIn, signInAgain } from '../client/signIn';
import { FULL, fillProfile } from './fillProfile';
import { type Comparison, inTurn } from './inTurn';
import { untilQuiet } from './processes';

/** Each page with the text that it has once it shows its list, and where it differs, that of a full profile. */
const PAGES: { label: string; text: string; fullText?: string }[] = [
  { label: '统一任务队列', text: '任务队列已刷新' },
  { label: '历史记录', text: '已刷新：' },
  { label: '资产库', text: '资产 · 0 项', fullText: `资产 · ${FULL.assets + FULL.tasks} 项` },
  { label: '模板库', text: '保存时间' },
];

/** Opening the pages that list the user's work, with years of it on this computer, against a new client. */
export async function compareFullPages(): Promise<Comparison[]> {
  // A service each, since it would pass the templates on.
  const options = { serviceOptions: ['--plain'] };
  const [empty, full] = [await launchClient(options), await launchClient(options)];
  try {
    for (const client of [empty, full]) await signIn(client);
    await fillProfile(full);
    const comparisons: Comparison[] = [];
    for (const { label, text, fullText = text } of PAGES) {
      const compared = await inTurn(
        40,
        () => timeToOpen(empty, label, text),
        () => timeToOpen(full, label, fullText),
      );
      comparisons.push({ label, ...compared });
    }
    return comparisons;
  } finally {
    await Promise.all([empty.close(), full.close()]);
  }
}

async function timeToOpen(client: TestClient, label: string, text: string): Promise<number> {
  // An opened page stays mounted; only a reload lets it open again.
  await client.page.reload();
  await signInAgain(client);
  await untilQuiet(client.pid);
  const taken = await client.page
    .getByTitle(label, { exact: true })
    .first()
    .evaluate(async (entry: HTMLElement, text) => {
      const started = performance.now();
      entry.click();
      // Once a frame, since a full page takes longer to search than an empty one.
      do {
        if (performance.now() - started > 60_000) throw new Error(`No page says ${text}`);
        await new Promise(requestAnimationFrame);
      } while (!document.querySelector('main > :not([hidden])')?.textContent?.includes(text));
      await new Promise(requestAnimationFrame);
      return performance.now() - started;
    }, text);
  await untilQuiet(client.pid);
  return taken;
}
