import { launchClient, type TestClient } from '../client/launchClient';
import { signIn } from '../client/signIn';
import { fillProfile } from './fillProfile';
import { type Comparison, inTurn } from './inTurn';

/** From the start of the program to the whole workbench, with years of work on this computer, against a new client. */
export async function compareFullStart(): Promise<Comparison> {
  // A service each, since it would pass the templates on.
  const options = { serviceOptions: ['--plain'] };
  const [empty, full] = [await launchClient(options), await launchClient(options)];
  try {
    for (const client of [empty, full]) await signIn(client);
    await fillProfile(full);
    for (const client of [empty, full]) await client.quit();
    return await inTurn(
      30,
      () => timeToWorkbench(empty),
      () => timeToWorkbench(full),
    );
  } finally {
    await Promise.all([empty.close(), full.close()]);
  }
}

async function timeToWorkbench(client: TestClient): Promise<number> {
  const started = performance.now();
  await client.start();
  // The account is filled in already. All in one script, since each call from here takes its time.
  await client.page.evaluate(async () => {
    const frame = () => new Promise(requestAnimationFrame);
    document.querySelector<HTMLFormElement>('#auth-login')?.requestSubmit();
    while (!document.querySelector('nav')?.checkVisibility() || document.querySelector('#auth-login'))
      await frame();
    while ([...document.images].some(({ complete }) => !complete)) await frame();
    // Whatever work is left would keep the user waiting too.
    await new Promise((resolve) => requestIdleCallback(resolve, { timeout: 10_000 }));
  });
  const taken = performance.now() - started;
  await client.quit();
  return taken;
}
