import { parentPort, workerData } from 'node:worker_threads';
import { flows } from './flows/flows';
import type { FlowReport, WorkerOrder } from './playHistories';
import { playHistory } from './playHistory';

const { flowNames, histories, seed: onlySeed, place, workers }: WorkerOrder = workerData;

for (const flow of flows.filter(({ name }) => flowNames?.includes(name) ?? true)) {
  const report: FlowReport = { flow: flow.name, played: 0, milliseconds: 0, failures: [] };
  const start = performance.now();
  const last = onlySeed ?? histories ?? flow.histories;
  for (let seed = (onlySeed ?? 1) + place; seed <= last; seed += workers) {
    const violations = await playHistory(flow, seed).catch((error: Error) => [String(error.stack)]);
    report.played += 1;
    if (violations.length === 0 && !onlySeed) continue;
    // Only the first failure is printed, so only it is played again for its log.
    const log: string[] = [];
    if (report.failures.length === 0) await playHistory(flow, seed, (line) => log.push(line)).catch(() => {});
    report.failures.push({ seed, violations, log });
  }
  parentPort?.postMessage({ ...report, milliseconds: performance.now() - start } satisfies FlowReport);
}
