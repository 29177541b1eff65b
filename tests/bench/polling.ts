import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { projectRoot } from '../../scripts/projectRoot.mjs';
import { launchClient, type TestClient } from '../client/launchClient';
import { signIn } from '../client/signIn';
import type { Comparison } from './inTurn';
import { memoryOf, processTree } from './processes';

const minutes = Number(process.env.BENCH_MINUTES ?? 60);
const firstMinutes = Math.min(5, minutes / 3);

/** What host and page hold after an hour with a task that never ends, against what it was after the first minutes. */
export async function comparePolling(): Promise<Comparison[]> {
  const collector = join(projectRoot, 'tests/bench/collectOnSignal.mjs');
  const client = await launchClient({ environment: { NODE_OPTIONS: `--import=${collector}` } });
  try {
    await signIn(client);
    await orderEndlessPicture(client);
    await wait(firstMinutes * 60_000);
    const before = await weigh(client);
    await wait((minutes - firstMinutes) * 60_000);
    const after = await weigh(client);
    return ['host', 'page', 'objects'].map((label, index) => ({
      label,
      floors: before.slice(index, index + 1),
      clients: after.slice(index, index + 1),
    }));
  } finally {
    await client.close();
  }
}

async function orderEndlessPicture(client: TestClient): Promise<void> {
  const { page } = client;
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  await client.control('POST', '/scenarios', { name: 'finishAfter', value: Number.MAX_SAFE_INTEGER });
  await button('图片生成').first().click();
  await page.getByRole('textbox', { name: '生成提示词' }).fill('保温杯');
  await button('立即生成图片').click();
  await page.getByRole('article', { name: '图片生成' }).waitFor();
}

/**
 * The host, the page's process, and the page's own objects, in megabytes: the least within a minute, in which both
 * let go of what they need no more.
 */
async function weigh({ page, pid }: TestClient): Promise<number[]> {
  const isPage = (id: number) => readFileSync(`/proc/${id}/cmdline`, 'utf8').includes('--type=renderer');
  const pageProcess = processTree(pid).find(isPage) ?? 0;
  const session = await page.context().newCDPSession(page);
  const samples: number[][] = [];
  for (let second = 0; second < 60; second += 5) {
    process.kill(pid, 'SIGUSR2');
    await session.send('HeapProfiler.collectGarbage');
    const { usedSize } = await session.send('Runtime.getHeapUsage');
    samples.push([memoryOf([pid]), memoryOf([pageProcess]), usedSize / 2 ** 20]);
    await wait(5_000);
  }
  await session.detach();
  return [0, 1, 2].map((index) => Math.min(...samples.map((sample) => sample[index] ?? 0)));
}
