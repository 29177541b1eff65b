/*
 * Picks one misfortune by weight and lets it strike the client, its storage, its network or the
 * service. Those that last, such as a full disk or a lost network, schedule their own end in
 * simulated time, so the caller has nothing to undo. Random choices all come from `chance`, which
 * keeps a history repeatable from its seed.
 */
import type { SimulatedClient } from './SimulatedClient';
import type { World } from './World';

/** What a misfortune can do. */
export interface Reach extends World {
  client: SimulatedClient;
  /** Ends the client, or its page alone, without a word, and starts it again. */
  restart(what: Parameters<SimulatedClient['end']>[0]): void;
}

/**
 * With no forms the range is 0 to -1, for which `between` gives 0, so the result is undefined and
 * callers need `?.`.
 */
const someForm = ({ chance, client: { signedIn } }: Reach) =>
  signedIn?.forms[chance.between(0, signedIn.forms.length - 1)];

/** For a while. */
function fill(what: 'storage' | 'disk', { storage, time, chance }: Reach): void {
  storage.fill(what);
  time.after(chance.between(1_000, 60_000), () => storage.empty());
}

/** Whatever can happen at any moment, and how often in a hundred times. */
const misfortunes: readonly [share: number, name: string, happen: (reach: Reach) => void][] = [
  [6, 'the page crashes', ({ restart }) => restart('page')],
  [12, 'the client is killed', ({ restart }) => restart('client')],
  [8, 'the client is killed at its next write', killDuringWrite],
  [10, 'the power fails', ({ restart }) => restart('computer')],
  [10, 'page storage is full', (reach) => fill('storage', reach)],
  [4, 'the disk is full', (reach) => fill('disk', reach)],
  [8, 'the network is down', loseNetwork],
  [8, 'prices rise', ({ service }) => service.raisePrices()],
  [8, 'another account signs in', ({ client }) => client.signIn(otherThan(client.account))],
  [4, 'the same account signs in again', ({ client }) => client.signIn(client.account)],
  [8, 'the user changes a form', (reach) => someForm(reach)?.edit()],
  [6, 'the user cancels', (reach) => someForm(reach)?.cancel()],
  [4, 'the user leaves a page', leavePage],
  [4, 'the computer sleeps', ({ time, chance }) => time.sleep(chance.between(60_000, 60 * 3_600_000))],
];

const otherThan = (account: string): string => (account === 'main' ? 'other' : 'main');

function killDuringWrite({ storage, restart }: Reach): void {
  storage.killDuringWrite(() => restart('client'));
}

function loseNetwork({ network, time, chance }: Reach): void {
  network.isDown = true;
  time.after(chance.between(1_000, 120_000), () => {
    network.isDown = false;
  });
}

function leavePage(reach: Reach): void {
  const { client, time, chance } = reach;
  const { signedIn } = client;
  const page = someForm(reach);
  page?.close();
  // Another sign-in may have replaced `signedIn` during the wait; a page of the old one then stays
  // closed.
  time.after(chance.between(0, 5_000), () => client.signedIn === signedIn && page?.open());
}

export function haveMisfortune(reach: Reach): void {
  // The shares add up to 100, so every draw ends at some row. A draw of 20 leaves 14, then 2, then
  // -6, which kills the client at its next write. Whoever changes one share must balance it with
  // another.
  let left = reach.chance.between(1, 100);
  for (const [share, name, happen] of misfortunes) {
    left -= share;
    if (left > 0) continue;
    reach.tell(`— ${name}`);
    happen(reach);
    return;
  }
}
