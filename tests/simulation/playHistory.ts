import { brokenPromises } from './brokenPromises';
import { haveMisfortune, type Reach } from './misfortunes';
import { SimulatedClient } from './SimulatedClient';
import { SimulatedUser } from './SimulatedUser';
import { makeWorld } from './World';

/** Long enough for a request that never arrived to be given up, and for its picture to be made after all. */
const QUIET_MS = 2 * 3_600_000;

/**
 * Some minutes in the life of a client, its user and the service, in which anything can go wrong, and then as much
 * quiet time as they need. Answers which promises to the user were broken.
 */
export async function playHistory(seed: number, print: (line: string) => void = () => {}): Promise<string[]> {
  const world = makeWorld(seed, print);
  const { chance, time } = world;
  const user = new SimulatedUser(world);
  let client = new SimulatedClient(world);
  client.signIn('main');
  let isQuiet = false;
  let complaints: string[] = [];

  const restart: Reach['restart'] = (what) => {
    const { account } = client;
    client.end(what);
    client = new SimulatedClient(world);
    client.signIn(account);
  };
  const act = () => {
    user.act(client);
    if (isQuiet) complaints = user.complaints(client);
    time.after(chance.between(500, 20_000), act);
  };
  const suffer = () => {
    if (isQuiet) return;
    // Until the last moment people see what is on screen.
    user.look(client);
    haveMisfortune({ ...world, client, restart });
    time.after(chance.between(100, 60_000), suffer);
  };
  time.after(0, act);
  time.after(chance.between(0, 30_000), suffer);
  const calmDown = () => {
    world.tell('— from now on all goes well');
    isQuiet = true;
    world.calmDown();
  };
  time.after(chance.between(30_000, 400_000), calmDown);
  await time.pass(Infinity, () => isQuiet);

  const unsettled: string[] = [];
  for (const account of ['main', 'other']) {
    if (account !== client.account) client.signIn(account);
    complaints = user.complaints(client);
    await time.pass(QUIET_MS, () => complaints.length === 0);
    unsettled.push(...complaints);
  }
  return [...unsettled, ...brokenPromises(world, user.wishes)];
}
