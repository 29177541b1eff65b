/*
 * Gathers the benchmarks in one table, each with its unit, its goal, its limit and the function
 * that measures it. Importing the table starts nothing, because `measure` holds a function and not
 * a result. That is why the board entries wrap `compareBoards` in an arrow: called directly, it
 * would launch two clients at import. In each entry the limit lies above the goal, as with 1.05
 * and 1.2 for `assets`.
 */
import { compareOpenPages } from './allPages';
import { compareCalls } from './call';
import { compareCollectors } from './collector';
import { compareBoards } from './compareBoards';
import { compareLibraryOpening, compareLibraryScrolling } from './compareLibraries';
import { compareFullPages } from './fullPages';
import { compareFullStart } from './fullStart';
import type { Comparison } from './inTurn';
import { comparePolling } from './polling';
import type { Aim } from './report';
import { compareMemory, compareStart } from './start';
import { compareTiles } from './tiles';
import { compareTransfer } from './transfer';

/**
 * `measure` may answer one comparison or a list: `compareOpenPages` gives two, for a key press and
 * a task event. `onDemand` is either `true` or left out, so an entry without it belongs to the
 * ordinary run.
 */
interface Bench extends Aim {
  /** Of several cases, each has to meet goal and limit. */
  measure(): Promise<Comparison | Comparison[]>;
  /** Runs only when it is named. */
  onDemand?: true;
}

/** Each `measure` says in its own file what it compares with which floor. */
export const benches: Bench[] = [
  { name: 'start', unit: 'ms', goal: 1.3, limit: 1.6, measure: compareStart },
  { name: 'memory', unit: 'MB', goal: 1.25, limit: 1.5, measure: compareMemory },
  { name: 'tiles', unit: 'ms', goal: 1.2, limit: 1.6, measure: compareTiles },
  { name: 'assets', unit: 'ms', goal: 1.05, limit: 1.2, measure: compareLibraryScrolling },
  { name: 'assetsOpen', unit: 'ms', goal: 1.2, limit: 2, measure: compareLibraryOpening },
  { name: 'allPages', unit: 'ms', goal: 1.1, limit: 1.5, measure: compareOpenPages },
  { name: 'call', unit: 'ms', goal: 1.15, limit: 2, measure: compareCalls },
  { name: 'transfer', unit: 'ms', goal: 1.1, limit: 2, measure: compareTransfer },
  { name: 'fullStart', unit: 'ms', goal: 1.05, limit: 1.2, measure: compareFullStart },
  { name: 'fullPages', unit: 'ms', goal: 1.2, limit: 1.5, measure: compareFullPages },
  { name: 'board', unit: 'ms', goal: 1.2, limit: 1.5, measure: () => compareBoards(1) },
  // A thousand cards are in view at this zoom.
  { name: 'boardFar', unit: 'ms', goal: 1.5, limit: 2, measure: () => compareBoards(0.1) },
  { name: 'collector', unit: 'ms', goal: 2, limit: 10, measure: compareCollectors },
  { name: 'polling', unit: 'MB', goal: 1, limit: 1.1, measure: comparePolling, onDemand: true },
];
