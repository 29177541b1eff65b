import { type ChildProcess, fork } from 'node:child_process';
import { rmSync } from 'node:fs';
import { availableParallelism } from 'node:os';
import { join } from 'node:path';
import { buildWorker } from './buildWorker';
import type { Flow } from './Flow';

interface Selection {
  /** All flows when absent. */
  flowNames?: string[];
  /** Replaces each flow's own number. */
  histories?: number;
  firstSeed?: number;
  /** Plays only this history, with its log. */
  seed?: number;
  cores?: number;
}

export type FlowSize = Pick<Flow, 'name' | 'histories' | 'countsAs'>;

/** A range of seeds of one flow. */
export interface WorkerOrder {
  flow: string;
  first: number;
  last: number;
  withLog: boolean;
}

export interface FlowReport {
  flow: string;
  played: number;
  /** A flow that buys nothing passes every check, so this is checked too. */
  charges: number;
  cpuMilliseconds: number;
  failures: { seed: number; violations: string[] }[];
  log: string[];
}

/** Few enough that all workers end a flow at about the same time. */
const MOST_SEEDS_PER_ORDER = 50;
/** A worker that takes longer for one order is in an endless loop. */
const ORDER_TIMEOUT_MS = 10 * 60_000;
/** Every core has a worker of its own, no object outlives its history, and the same code runs again and again. */
const NODE_FLAGS = ['--single-threaded-gc', '--no-allocation-site-pretenuring', '--no-flush-bytecode'];

/** Plays the selected histories in child processes, flow after flow, and reports each flow as it ends. */
export async function playHistories(
  selection: Selection,
  onFlowEnded: (report: FlowReport) => void,
): Promise<FlowReport[]> {
  const cores = selection.seed ? 1 : (selection.cores ?? availableParallelism());
  const folder = await buildWorker();
  const workers: ChildProcess[] = [];
  async function startWorker() {
    const worker = fork(join(folder, 'historyWorker.js'), { execArgv: NODE_FLAGS });
    workers.push(worker);
    return { worker, flows: await nextMessage<FlowSize[]>(worker) };
  }

  try {
    const started = await Promise.all(Array.from({ length: cores }, startWorker));
    const waiting = planOrders(started[0]?.flows ?? [], selection);
    const open = new Set(waiting);
    const reports = new Map<string, FlowReport>();
    await Promise.all(
      started.map(async ({ worker }) => {
        for (let order = waiting.shift(); order; order = waiting.shift()) {
          const { flow, first, last } = order;
          const report = reports.get(flow) ?? {
            flow,
            played: 0,
            charges: 0,
            cpuMilliseconds: 0,
            failures: [],
            log: [],
          };
          reports.set(flow, report);
          try {
            worker.send(order);
            addReport(report, await nextMessage<FlowReport>(worker));
          } catch (error) {
            report.failures.push({ seed: first, violations: [`${error} before the end of seed ${last}`] });
            ({ worker } = await startWorker());
          }
          open.delete(order);
          if (![...open].some((other) => other.flow === flow)) onFlowEnded(report);
        }
      }),
    );
    return [...reports.values()];
  } finally {
    for (const worker of workers) if (worker.connected) worker.disconnect();
    rmSync(folder, { recursive: true });
  }
}

function planOrders(flows: readonly FlowSize[], selection: Selection): WorkerOrder[] {
  const known = flows.map(({ name }) => name);
  const { flowNames = known, histories, seed, firstSeed = 1 } = selection;
  return flowNames.flatMap((flow): WorkerOrder[] => {
    const own = flows.find(({ name }) => name === flow);
    if (!own) throw new Error(`No flow ${flow}; there are: ${known.join(', ')}`);
    if (seed) return [{ flow, first: seed, last: seed, withLog: true }];
    const count = histories ? Math.ceil(histories / (own.countsAs ?? 1)) : own.histories;
    // Flows of which the suite plays few histories have long ones.
    const size = Math.min(MOST_SEEDS_PER_ORDER, Math.ceil(own.histories / 3));
    return Array.from({ length: Math.ceil(count / size) }, (_, index) => {
      const first = firstSeed + index * size;
      return { flow, first, last: Math.min(first + size, firstSeed + count) - 1, withLog: false };
    });
  });
}

function addReport(sum: FlowReport, part: FlowReport): void {
  sum.played += part.played;
  sum.charges += part.charges;
  sum.cpuMilliseconds += part.cpuMilliseconds;
  sum.failures = [...sum.failures, ...part.failures].sort((a, b) => a.seed - b.seed);
  sum.log = sum.log.concat(part.log);
}

function nextMessage<Message>(worker: ChildProcess): Promise<Message> {
  const timeout = setTimeout(() => worker.kill('SIGKILL'), ORDER_TIMEOUT_MS);
  return new Promise<Message>((resolve, reject) => {
    worker.once('message', (message) => resolve(message as Message));
    worker.once('exit', (code, signal) => reject(new Error(`The worker ended with ${signal ?? code}`)));
  }).finally(() => {
    clearTimeout(timeout);
    worker.removeAllListeners('exit');
  });
}

/** One line for the flow, then its first failures in full and the seeds of the others. */
export function describeReport({
  flow,
  played,
  charges,
  cpuMilliseconds,
  failures,
  log,
}: FlowReport): string {
  const time = `${(cpuMilliseconds / 1_000).toFixed(1)} s of one core (${(cpuMilliseconds / played).toFixed(1)} ms each)`;
  const others = failures.slice(5).map(({ seed }) => seed);
  return [
    ...log,
    `${flow}: ${played} histories, ${charges} charges, ${time}, ${failures.length} with violations`,
    ...failures.slice(0, 5).map(({ seed, violations }) => `  seed ${seed}: ${violations.join('; ')}`),
    ...(others.length > 0 ? [`  also seeds ${others.slice(0, 100).join(' ')}`] : []),
  ].join('\n');
}
