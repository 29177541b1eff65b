import type { SimulatedDisk } from '../world/SimulatedDisk';
import type { Download } from '../world/SimulatedNetwork';

/**
 * In the simulation's bundle, the files of this folder replace the modules through which `host/` reaches the disk,
 * the network and the clock (see `buildWorker.ts`). They all use the machine of the current history.
 */
export interface Machine {
  disk: SimulatedDisk;
  download(url: URL, signal: AbortSignal): Promise<Download>;
  /** Never finishes if the host ends meanwhile. */
  wait(milliseconds: number): Promise<void>;
  /** Goes on whatever happens to the client's computer. */
  waitAtService(milliseconds: number): Promise<void>;
}

export let machine: Machine;

export function enterMachine(next: Machine): void {
  machine = next;
}
