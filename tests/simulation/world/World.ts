/*
 * Builds the surroundings of one simulated run and wires them together: a single random source and
 * a single virtual clock go to the storage, the service and the network, and the host gets them
 * all. The network also holds the service, since it passes requests on to it.
 */
import type { Flow } from '../Flow';
import { Chance } from './Chance';
import { SimulatedHost } from './SimulatedHost';
import { SimulatedNetwork } from './SimulatedNetwork';
import { SimulatedService } from './SimulatedService';
import { SimulatedStorage } from './SimulatedStorage';
import { SimulatedTime } from './SimulatedTime';

/** Everything around the client that outlives it. */
export function makeWorld(flow: Flow, seed: number, print: (line: string) => void) {
  const chance = new Chance(seed);
  // Code that calls `Math.random` draws from the seeded sequence too, so an extra draw anywhere
  // shifts all later choices.
  Math.random = () => chance.next();
  const time = new SimulatedTime();
  const log = (text: string) =>
    print(`${((time.now() - time.start) / 1_000).toFixed(3).padStart(10)} s  ${text}`);
  const storage = new SimulatedStorage(time, chance);
  const service = new SimulatedService(flow, time, chance, log);
  const network = new SimulatedNetwork(time, chance, service);
  const around = { chance, time, log, storage, service, network };
  const host = new SimulatedHost(around);
  return {
    ...around,
    host,
    /** The request id of every press of 重新保存 on the history page. */
    resaved: [] as string[],
    // `isReliable` alone isn't enough: the network checks `isDown` and `refusal` apart from it.
    stopFaults(): void {
      for (const part of [service, network, host]) part.isReliable = true;
      network.isDown = false;
      network.refusal = 0;
      storage.empty();
    },
  };
}

export type World = ReturnType<typeof makeWorld>;
