/*
 * Measures what pages that stay mounted but hidden cost the page in front. Two clients share one
 * service: one opens only the image page, the other first mounts the pages of each market. Both
 * then settle on the image page, and `inTurn` runs the same step on each. A step repeats its event
 * and answers the mean for one.
 */
import { startPracticeService } from '../../scripts/practiceService.mjs';
import { drive } from '../client/drive';
import { launchClient, type TestClient } from '../client/launchClient';
import { signIn } from '../client/signIn';
import { fireTaskEvent, mountEveryPage } from '../client/taskEvents';
import { type Comparison, inTurn } from './inTurn';
import { untilQuiet } from './processes';
import { workOf } from './workOf';

const TIMES = 20;

/** A key press and a task event on the image page: with every page of both markets opened, against that page alone. */
export async function compareOpenPages(): Promise<Comparison[]> {
  const service = await startPracticeService(['--plain']);
  const [one, all] = [await launchClient({ service }), await launchClient({ service })];
  try {
    for (const client of [one, all]) await signIn(client);
    await openEveryPage(all);
    // Both clients come to rest on the same page first, so that work left over from mounting does
    // not fall into a measured round.
    for (const client of [one, all]) {
      await drive(() => client).openPage('图片生成');
      await prompt(client).waitFor();
      await untilQuiet(client.pid);
    }
    const compare = (step: (client: TestClient) => Promise<number>) =>
      inTurn(
        14,
        () => step(one),
        () => step(all),
      );
    return [
      { label: 'key press', ...(await compare(pressKeys)) },
      { label: 'task event', ...(await compare(fireTaskEvents)) },
    ];
  } finally {
    // The clients go first, since both still use the service.
    await Promise.all([one.close(), all.close()]);
    await service.stop();
  }
}

async function openEveryPage({ page }: TestClient): Promise<void> {
  const markets = await page.getByRole('navigation', { name: '业务工作区' }).getByRole('button').all();
  // The first market comes last, and stays.
  for (const market of markets.reverse()) {
    // A dispatched click skips Playwright's checks that the button is visible and uncovered.
    await market.dispatchEvent('click');
    await mountEveryPage(page);
  }
  // Too few hidden pages would make the two clients nearly alike and the result meaningless, so
  // this fails instead.
  const hidden = await page.locator('main > [hidden]').count();
  if (hidden < 30) throw new Error(`Only ${hidden} pages are open`);
}

const prompt = ({ page }: TestClient) => page.getByRole('textbox', { name: '生成提示词' });

/**
 * Resolves in the next frame's callback, which keeps successive events from being handled together
 * in one frame.
 */
const nextFrame = ({ page }: TestClient) => page.evaluate(() => new Promise(requestAnimationFrame));

/**
 * `fill` replaces the text of the round before, so each round types its letters after the same
 * short prompt.
 */
async function pressKeys(client: TestClient): Promise<number> {
  await prompt(client).fill('保温杯');
  await untilQuiet(client.pid);
  const taken = await workOf(client, async () => {
    for (let press = 0; press < TIMES; press++) {
      await client.page.keyboard.press('a');
      await nextFrame(client);
    }
  });
  await prompt(client).blur();
  return taken / TIMES;
}

async function fireTaskEvents(client: TestClient): Promise<number> {
  let sum = 0;
  for (let event = 0; event < TIMES; event++) {
    // Only what `fireTaskEvent` answers is added up; the wait for the frame is left out.
    sum += await fireTaskEvent(client.page);
    await nextFrame(client);
  }
  await untilQuiet(client.pid);
  return sum / TIMES;
}
