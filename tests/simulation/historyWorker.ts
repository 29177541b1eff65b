import './system/lightGlobals';
import { setImmediate } from 'node:timers/promises';
import { flows } from './flows/flows';
import type { FlowReport, FlowSize, WorkerOrder } from './playHistories';
import { playHistory } from './playHistory';

// A child process of `playHistories.ts`: announces the flows, then answers each order with a report.

/** Errors that the code under test left unhandled. They fail the current history, not the process. */
const unhandled: string[] = [];
process.on('unhandledRejection', (error) => unhandled.push(`unhandled: ${stackOf(error)}`));

const stackOf = (error: unknown): string => String(error instanceof Error ? error.stack : error);

function cpuMilliseconds(): number {
  const { user, system } = process.cpuUsage();
  return (user + system) / 1_000;
}

async function play({ flow: name, first, last, withLog }: WorkerOrder): Promise<FlowReport> {
  const flow = flows.find((each) => each.name === name);
  if (!flow) throw new Error(`No flow ${name}`);
  const report: FlowReport = { flow: name, played: 0, charges: 0, cpuMilliseconds: 0, failures: [], log: [] };
  const print = withLog ? (line: string) => report.log.push(line) : undefined;
  // Most errors are injected faults. `--seed` shows the stack of any other.
  Error.stackTraceLimit = withLog ? 10 : 0;
  const start = cpuMilliseconds();
  for (let seed = first; seed <= last; seed += 1) {
    const found = await playHistory(flow, seed, print).catch((error) => ({
      violations: [stackOf(error)],
      charges: 0,
    }));
    // Unhandled rejections are reported only when the event loop turns.
    await setImmediate();
    const violations = [...found.violations, ...unhandled.splice(0)];
    report.played += 1;
    report.charges += found.charges;
    if (violations.length > 0) report.failures.push({ seed, violations });
  }
  return { ...report, cpuMilliseconds: cpuMilliseconds() - start };
}

process.on('message', async (order: WorkerOrder) => process.send?.(await play(order)));
process.on('disconnect', () => process.exit());
process.send?.(flows.map(({ name, histories, countsAs }): FlowSize => ({ name, histories, countsAs })));
