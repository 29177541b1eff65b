/*
 * Builds the simulated surroundings in the order their parts need one another, with one seeded
 * source of chance and one clock shared by all of them.
 */
import { Chance } from './Chance';
import { SimulatedHost } from './SimulatedHost';
import { SimulatedNetwork } from './SimulatedNetwork';
import { SimulatedService } from './SimulatedService';
import { SimulatedStorage } from './SimulatedStorage';
import { SimulatedTime } from './SimulatedTime';

/** Everything around the client that outlives it. */
export function makeWorld(seed: number, tell: (text: string) => void) {
  const chance = new Chance(seed);
  const time = new SimulatedTime();
  const storage = new SimulatedStorage(time, chance);
  // Prefixes each text with the simulated seconds since the start, so 1,500 ms reads `1.500 s`.
  const tellAll = (text: string) =>
    tell(`${((time.now() - time.start) / 1_000).toFixed(3).padStart(10)} s  ${text}`);
  const service = new SimulatedService(time, chance, tellAll);
  const network = new SimulatedNetwork(time, chance, service);
  const around = {
    chance,
    time,
    storage,
    service,
    network,
    tell: tellAll,
  };
  const host = new SimulatedHost(around);
  return {
    ...around,
    host,
    calmDown(): void {
      for (const part of [service, network, host]) part.isCalm = true;
      // An outage or a full storage may still be waiting for its timer; both end here at once.
      network.isDown = false;
      storage.empty();
    },
  };
}

export type World = ReturnType<typeof makeWorld>;
