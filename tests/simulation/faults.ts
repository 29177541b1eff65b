/*
 * Draws one mishap by weight and brings it about. Some strike once, such as a crash; others set a
 * condition at once and leave a timer on simulated time to lift it, so several can overlap. The
 * flow's own faults join the shared ones in the same draw.
 */
import type { Fault } from './Flow';
import type { SimulatedClient } from './SimulatedClient';
import type { World } from './world/World';

/** What can happen at any moment, in every flow. */
function sharedFaults(world: World, client: SimulatedClient): Fault[] {
  const { time, chance, storage, network, service, host } = world;
  const fill = (what: 'storage' | 'disk') => {
    storage.fill(what);
    time.after(chance.between(1_000, 60_000), () => storage.empty());
  };
  const loseNetwork = () => {
    network.isDown = true;
    time.after(chance.between(1_000, 120_000), () => {
      network.isDown = false;
    });
  };
  const refuseAll = () => {
    network.refusal = chance.pick([403, 404, 500]);
    time.after(chance.between(5_000, 200_000), () => {
      network.refusal = 0;
    });
  };
  const sleep = () => {
    // The service has recovered before the computer wakes up.
    network.refusal = 0;
    time.sleep(chance.between(60_000, 60 * 3_600_000));
  };
  // Points are added back, not reset, so what changes meanwhile is kept: with 500 taken and 20
  // refunded, the wallet ends at 520. Each account has its own delay.
  const runOutOfPoints = () => {
    for (const { wallets } of service.state.accounts.all) {
      const { image, video } = wallets;
      Object.assign(wallets, { image: 0, video: 0 });
      time.after(chance.between(5_000, 300_000), () => {
        wallets.image += image;
        wallets.video += video;
      });
    }
  };
  // Otherwise a request that is still on its way would look like one that has been lost for hours.
  const setForward = () => {
    if (!network.isCarrying) time.setClock(chance.pick([60_000, 8 * 3_600_000]));
  };
  // The client signs out by itself, and its user signs in again.
  const endLogin = () => {
    service.endLogin(chance.pick(['expired', 'replaced']));
    // If a restart or another sign-in has replaced these pages by then, the sign-out is skipped,
    // as it would close the new ones.
    const { pages } = client;
    time.after(chance.between(0, 1_000), () => client.pages === pages && client.signOut());
    time.after(chance.between(1_000, 60_000), () => client.signIn(client.account));
  };
  // Weights are relative, not percentages. These add up to 110, so the client is killed in 12 of
  // 110 draws if the flow adds no faults.
  return [
    [6, 'the page crashes', () => client.restart('page')],
    [12, 'the client is killed', () => client.restart('client')],
    [
      8,
      'the client is killed at its next write',
      () => storage.killDuringWrite(() => client.restart('client')),
    ],
    [10, 'the power fails', () => client.restart('computer')],
    [
      4,
      'the client is killed and its task list damaged',
      () => client.restart('client', () => storage.cutTaskLists()),
    ],
    [4, 'the clock is set back', () => time.setClock(-chance.pick([60_000, 8 * 3_600_000]))],
    [4, 'the clock is set forward', setForward],
    [10, 'page storage is full', () => fill('storage')],
    [4, 'the disk is full', () => fill('disk')],
    [8, 'the network is down', loseNetwork],
    [4, 'the service refuses everything', refuseAll],
    [4, 'the points run out', runOutOfPoints],
    [8, 'prices rise', () => service.raisePrices()],
    [8, 'another account signs in', () => client.signIn(client.account === 'main' ? 'other' : 'main')],
    [4, 'the same account signs in again', () => client.signIn(client.account)],
    [4, 'the login ends', endLogin],
    [4, 'the user moves the saved files', () => host.moveSaved()],
    [4, 'the computer sleeps', sleep],
  ];
}

/** Draws one of the shared faults or of the flow's own, by weight. */
export function injectFault(world: World, client: SimulatedClient): void {
  const faults = [...sharedFaults(world, client), ...(client.pages.faults ?? [])];
  // Each weight is subtracted until the rest turns negative. With a total of 110 and a draw of
  // 0.1, 11 is left: the page crash leaves 5, then the killed client gives -7 and is chosen.
  let left = world.chance.next() * faults.reduce((total, [weight]) => total + weight, 0);
  for (const [weight, name, inject] of faults) {
    left -= weight;
    if (left >= 0) continue;
    // Logged first, so that whatever the fault itself logs comes after its name.
    world.log(`— ${name}`);
    inject();
    return;
  }
}
