import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import type { LocalAssetRecord } from '../../contracts/bridge/assetChannels';
import { replaceFile } from '../../host/files/replaceFile';
import { startPracticeService } from '../../scripts/practiceService.mjs';
import { projectRoot } from '../../scripts/projectRoot.mjs';
import { launchClient, type TestClient } from '../client/launchClient';
import { signIn } from '../client/signIn';
import { inTurn } from './inTurn';

/** How busy the page is while the user scrolls through 100,000 assets, against 100. */
export const name = 'assets';
export const aim = { goal: 1.1, atMost: 1.5 };

export async function measure(): Promise<number> {
  const service = await startPracticeService(['--plain']);
  const [few, many] = [await launchClient({ service }), await launchClient({ service })];
  try {
    await openLibrary(few, 100);
    await openLibrary(many, 100_000);
    return await inTurn(
      () => scroll(few.page),
      () => scroll(many.page),
    );
  } finally {
    await Promise.all([few.close(), many.close()]);
    await service.stop();
  }
}

async function openLibrary(client: TestClient, count: number): Promise<void> {
  const index = join(client.userData, 'orvanta/assets/asset-index.json');
  await replaceFile(index, JSON.stringify(Array.from({ length: count }, (_, place) => asset(place))));
  await signIn(client);
  await client.page.locator('summary', { hasText: '素材管理' }).click();
  await client.page.getByRole('button', { name: '资产库', exact: true }).click();
  await client.page.getByText(`资产 · ${count} 项`).waitFor({ timeout: 120_000 });
}

const pictures = readdirSync(join(projectRoot, 'service/pictures')).filter((file) => file.endsWith('.webp'));

/** Few files under many names, so that both libraries show the same pictures. */
function asset(place: number): LocalAssetRecord {
  const path = join(projectRoot, 'service/pictures', pictures[place % pictures.length] ?? '');
  const time = new Date(2e12 - place).toISOString();
  return {
    ...{ id: `asset_${place}`, type: 'image_reference', kind: 'image', source: 'imported' },
    ...{ name: `商品图 ${place + 1}`, originalFileName: `商品图 ${place + 1}.webp`, tags: [] },
    ...{ filePath: path, thumbnailPath: path, mimeType: 'image/webp', size: 1, hash: String(place) },
    ...{ createdAt: time, updatedAt: time, lastUsedAt: time, favorite: false, usageCount: 1, metadata: {} },
  };
}

/** Down and up around the middle, never near an end of the shorter one; answers the milliseconds that the page worked. */
async function scroll(page: Page): Promise<number> {
  const session = await page.context().newCDPSession(page);
  await session.send('Performance.enable');
  const busy = async () => {
    const { metrics } = await session.send('Performance.getMetrics');
    return (metrics.find((metric) => metric.name === 'TaskDuration')?.value ?? 0) * 1000;
  };
  const before = await busy();
  await page.evaluate(async () => {
    const wall = document.querySelector('ul[aria-label="资产"]')?.parentElement;
    if (!wall) throw new Error('There is no library');
    const middle = (wall.scrollHeight - wall.clientHeight) / 2;
    for (let step = 0; step < 120; step++) {
      wall.scrollTop = middle + Math.sin((step / 60) * 2 * Math.PI) * 800;
      await new Promise(requestAnimationFrame);
    }
  });
  const taken = (await busy()) - before;
  await session.detach();
  return taken;
}
