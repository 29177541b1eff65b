import { join } from 'node:path';
import { replaceFile } from '../../host/files/replaceFile';
import { startPracticeService } from '../../scripts/practiceService.mjs';
import { drive } from '../client/drive';
import { launchClient, type TestClient } from '../client/launchClient';
import { signIn } from '../client/signIn';
import { type Comparison, inTurn } from './inTurn';
import { untilQuiet } from './processes';

const TITLE = '大容量不锈钢真空保温杯户外便携款';

/** A filtered, sorted page with 100,000 matching products, against 2,000: the most that the page sorts. */
export async function compareCollectors(): Promise<Comparison> {
  const service = await startPracticeService(['--plain']);
  const [few, many] = [await launchClient({ service }), await launchClient({ service })];
  try {
    await openCollector(few, 2000);
    await openCollector(many, 100_000);
    return await inTurn(
      12,
      // Twice, since this client goes cold while the other one reads its choice lists.
      () => filterAndSort(few).then(() => filterAndSort(few)),
      () => filterAndSort(many),
    );
  } finally {
    await Promise.all([few.close(), many.close()]);
    await service.stop();
  }
}

async function openCollector(client: TestClient, count: number): Promise<void> {
  const created_at = new Date().toISOString();
  const products = Array.from({ length: count }, (_, index) => ({
    id: String(index + 1),
    batch_id: 'bench',
    title: `${TITLE} ${index}`,
    product_url: `https://shop.example.com/${index}`,
    gmv_range: `${(index * 37) % 997}万-1000万`,
    category: `类目 ${index % 20}`,
    captured_at: created_at,
    created_at,
  }));
  const library = JSON.stringify({ nextProductId: count + 1, products });
  await replaceFile(join(client.userData, 'hot_products_local_v1.json'), library);
  await signIn(client);
  await drive(() => client).openPage('爆款采集');
  await client.page.getByText('本地爆款库已读取').waitFor({ timeout: 120_000 });
}

const rounds = new Map<TestClient, number>();

/** Each round has another keyword, so that its match list is not cached. */
async function filterAndSort(client: TestClient): Promise<number> {
  const round = (rounds.get(client) ?? 0) + 1;
  rounds.set(client, round);
  await client.page.getByLabel('商品关键词').fill(TITLE.slice(round % 4, 6 + (round % 11)));
  const taken = await client.page
    .getByRole('button', { name: '成交金额' })
    .evaluate(async (header: HTMLElement) => {
      const firstTitle = () => document.querySelector('table[aria-label="爆款商品"] td')?.textContent;
      const before = firstTitle();
      const started = performance.now();
      header.click();
      while (firstTitle() === before) await new Promise((done) => setTimeout(done));
      await new Promise(requestAnimationFrame);
      return performance.now() - started;
    });
  // The choice lists are read afterwards, and must not slow down the other client's round.
  await untilQuiet(client.pid);
  return taken;
}
