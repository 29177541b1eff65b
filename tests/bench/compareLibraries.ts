import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import type { LocalAssetRecord } from '../../contracts/bridge/assetChannels';
import { replaceFile } from '../../host/files/replaceFile';
import { startPracticeService } from '../../scripts/practiceService.mjs';
import { projectRoot } from '../../scripts/projectRoot.mjs';
import { drive } from '../client/drive';
import { launchClient, type TestClient } from '../client/launchClient';
import { signIn } from '../client/signIn';
import { inTurn } from './inTurn';

/** What a step costs with 100,000 assets, against 100. It starts with the library page open. */
export async function compareLibraries(
  step: (client: TestClient, count: number) => Promise<number>,
): Promise<number> {
  const service = await startPracticeService(['--plain']);
  const [few, many] = [await launchClient({ service }), await launchClient({ service })];
  try {
    await openLibrary(few, 100);
    await openLibrary(many, 100_000);
    return await inTurn(
      () => step(few, 100),
      () => step(many, 100_000),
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
  await drive(() => client).openPage('资产库');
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
