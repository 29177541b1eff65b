import type { PageStorage as SafeStorage } from '../../../desktop/Desktop';
import { RESERVE_KEYS } from '../../../pages/base/storageReserve';
import type { PageStorage } from '../../../pages/base/surroundings';
import { GENERATION_TASK_STORAGE_KEY } from '../../../pages/tasks/records/generationTaskStore';
import type { Chance } from './Chance';
import type { SimulatedTime } from './SimulatedTime';

type Write = [key: string, value: string | null];

/** How long after a write the shell syncs its journal. */
const IDLE_MS = 1_000;

/**
 * Page storage with the shell's journal behind it. Pages see their writes at once. The journal takes them in their
 * order: what it has taken survives the client's end, and what it has synced also a power cut.
 */
export class SimulatedStorage implements PageStorage, SafeStorage {
  isDiskFull = false;
  /** When a write was last refused for lack of space. */
  refusedAt = 0;
  private readonly time: SimulatedTime;
  private readonly chance: Chance;
  private values = new Map<string, string>();
  /** Synced to disk. */
  private safe = new Map<string, string>();
  /** Written, but not synced yet. */
  private written: Write[] = [];
  /** Refused by a full disk so far, and kept in the client's memory. */
  private refused: Write[] = [];
  private isSyncPlanned = false;
  /** The quota, in characters. */
  private room = Infinity;
  /** Kills the client during one of its next writes. */
  private kill: (() => void) | undefined;
  private isDying = false;

  constructor(time: SimulatedTime, chance: Chance) {
    this.time = time;
    this.chance = chance;
  }

  getItem = (key: string): string | null => this.values.get(key) ?? null;

  key = (index: number): string | null => [...this.values.keys()][index] ?? null;

  setItem = (key: string, value: string): void => {
    const growth = value.length - (this.values.get(key)?.length ?? 0);
    if (this.isFull && growth > 0 && this.used + growth > this.room) {
      this.refusedAt = this.time.now();
      throw new Error('QuotaExceededError');
    }
    this.values.set(key, value);
    this.record([key, value]);
  };

  removeItem = (key: string): void => {
    this.values.delete(key);
    this.record([key, null]);
  };

  /** All current values, joined. */
  get text(): string {
    return [...this.values.values()].filter((value) => !value.startsWith(' ')).join('\n');
  }

  get isFull(): boolean {
    return this.room < Infinity;
  }

  private get used(): number {
    return [...this.values.values()].reduce((sum, value) => sum + value.length, 0);
  }

  /** Only a little more fits; or the whole disk is full, and page writes stay in memory. */
  fill(what: 'storage' | 'disk'): void {
    if (what === 'disk') {
      this.isDiskFull = true;
      return;
    }
    // With the reserve in place, writes for sent requests would never fail.
    if (this.chance.happens(0.5)) RESERVE_KEYS.forEach(this.removeItem);
    this.room = this.used + this.chance.between(0, this.chance.pick([0, 100, 3_000]));
  }

  empty(): void {
    this.room = Infinity;
    this.isDiskFull = false;
  }

  /** Finishes once every write so far has reached the disk; fails when that has no room. */
  async saved(): Promise<void> {
    if (this.isDiskFull && this.refused.length > 0) throw new Error('ENOSPC');
    this.written.push(...this.refused.splice(0));
    const latest = this.written.at(-1);
    await this.time.wait(this.chance.between(1, 30));
    // Another call, or the client's end, may have dealt with them meanwhile.
    const place = latest ? this.written.indexOf(latest) : -1;
    keep(this.safe, this.written.splice(0, place + 1));
  }

  killDuringWrite(kill: () => void): void {
    this.kill = kill;
  }

  /** The client was killed: written values survive, refused ones don't. */
  loseMemory(): void {
    keep(this.safe, this.written);
    this.restart();
  }

  /** Keeps what was synced, and a random prefix of the later writes. */
  losePower(): void {
    keep(this.safe, this.written.slice(0, this.chance.between(0, this.written.length)));
    this.restart();
  }

  /** Between two runs: the stored task lists lose their closing bracket. */
  cutTaskLists(): void {
    for (const [key, text] of this.safe) {
      if (!key.startsWith(GENERATION_TASK_STORAGE_KEY) || !text.endsWith(']')) continue;
      for (const copy of [this.safe, this.values]) copy.set(key, text.slice(0, -1));
    }
  }

  private record(write: Write): void {
    if (this.isDying) return;
    if (this.isDiskFull) {
      this.refusedAt = this.time.now();
      this.refused.push(write);
    } else this.written.push(...this.refused.splice(0), write);
    if (this.kill && this.chance.happens(0.5)) {
      this.isDying = true;
      this.time.after(0, this.kill);
    }
    if (this.isSyncPlanned) return;
    this.isSyncPlanned = true;
    this.time.after(IDLE_MS, () => {
      this.isSyncPlanned = false;
      this.saved().catch(() => {});
    });
  }

  private restart(): void {
    this.written = [];
    this.refused = [];
    this.kill = undefined;
    this.isDying = false;
    this.values = new Map(this.safe);
  }
}

function keep(values: Map<string, string>, writes: readonly Write[]): void {
  for (const [key, value] of writes) {
    if (value === null) values.delete(key);
    else values.set(key, value);
  }
}
