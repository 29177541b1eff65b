import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { localPreviewUrl } from '../../host/results/assetSource';
import { projectRoot } from '../../scripts/projectRoot.mjs';
import type { TestClient } from '../client/launchClient';
import { loadPageCode } from '../client/loadPageCode';

declare const bench: typeof import('./storeWork');

/** What years of work leave on a computer. */
export const FULL = { tasks: 120, assets: 3000, templates: 300 };

/** Fills the profile of a client that is signed in, with a file for each task and asset. */
export async function fillProfile({ page, home, service }: TestClient): Promise<void> {
  const results = join(home, 'Pictures/domestic/multi_image');
  const materials = join(home, 'materials');
  for (const folder of [results, materials]) mkdirSync(folder, { recursive: true });

  const photo = sharp(join(projectRoot, 'service/pictures/coast.webp'));
  const result = await photo.clone().resize(2048, 2048).png({ compressionLevel: 1 }).toBuffer();
  const material = await photo.resize(400, 400).jpeg().toBuffer();
  const write = (folder: string, content: Buffer, count: number, extension: string) =>
    Array.from({ length: count }, (_, index) => {
      const path = join(folder, `图片 ${index + 1}.${extension}`);
      // The library keeps the same content only once; what follows a picture's end is not looked at.
      writeFileSync(path, Buffer.concat([content, Buffer.from(String(index))]));
      return path;
    });

  const previews = write(results, result, FULL.tasks, 'png').map(localPreviewUrl);
  await loadPageCode(page, 'tests/bench/storeWork.ts', 'bench');
  await page.evaluate(([login, pictures, templates]) => bench.storeWork(login, pictures, templates), [
    service.login,
    previews,
    FULL.templates,
  ] as const);
  const imported = await page.evaluate(
    (paths) => orvanta.importLocalAssets({ paths }),
    write(materials, material, FULL.assets, 'jpg'),
  );
  if (imported.items.length !== FULL.assets)
    throw new Error(`Only ${imported.items.length} pictures are in the library`);
}
