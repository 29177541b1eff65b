import { ACCOUNTS, type Flow } from './Flow';
import { injectFault } from './faults';
import { findViolations } from './findViolations';
import { SimulatedClient } from './SimulatedClient';
import { makeWorld } from './world/World';

/** Long enough for a request that never arrived to be given up, and for a few slow pictures to be made one after the other. */
const SETTLING_MS = 5 * 3_600_000;

/** Plays some minutes of a flow with faults, then lets it settle without any. */
export async function playHistory(
  flow: Flow,
  seed: number,
  print: (line: string) => void = () => {},
): Promise<{ violations: string[]; charges: number }> {
  const world = makeWorld(flow, seed, print);
  const { chance, time } = world;
  const history = flow.start(world);
  const client = new SimulatedClient(world, history);
  let isSettling = false;
  let unfinished: string[] = [];

  const act = () => {
    client.pages.act();
    if (isSettling) unfinished = client.pages.unfinished();
    time.after(chance.between(500, 20_000), act);
  };
  const nextFault = () => {
    if (isSettling) return;
    client.pages.look?.();
    injectFault(world, client);
    time.after(chance.between(100, 60_000), nextFault);
  };
  time.after(0, act);
  time.after(chance.between(0, 30_000), nextFault);
  time.after(chance.between(30_000, 400_000), () => {
    world.log('— no more faults');
    isSettling = true;
    world.stopFaults();
  });
  await time.pass(Infinity, () => isSettling);

  const unsettled: string[] = [];
  for (const account of ACCOUNTS) {
    if (account !== client.account) client.signIn(account);
    unfinished = client.pages.unfinished();
    await time.pass(SETTLING_MS, () => unfinished.length === 0);
    unsettled.push(...unfinished);
  }
  return { violations: [...unsettled, ...findViolations(world, history)], charges: history.charged().length };
}
