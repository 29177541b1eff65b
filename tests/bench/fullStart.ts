import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { localPreviewUrl } from '../../host/results/assetSource';
import { startPracticeService } from '../../scripts/practiceService.mjs';
import { projectRoot } from '../../scripts/projectRoot.mjs';
import { launchClient, type TestClient } from '../client/launchClient';
import { loadPageCode } from '../client/loadPageCode';
import { signIn } from '../client/signIn';
import { type Comparison, inTurn } from './inTurn';

declare const bench: typeof import('./storeTasks');

const [tasks, assets] = [120, 2000];

/** From the start of the program to the whole workbench, with years of work on this computer, against a new client. */
export async function compareFullStart(): Promise<Comparison> {
  const service = await startPracticeService(['--plain']);
  const [empty, full] = [await launchClient({ service }), await launchClient({ service })];
  try {
    for (const client of [empty, full]) await signIn(client);
    await fill(full);
    for (const client of [empty, full]) await client.quit();
    return await inTurn(
      30,
      () => timeToWorkbench(empty),
      () => timeToWorkbench(full),
    );
  } finally {
    await Promise.all([empty.close(), full.close()]);
    await service.stop();
  }
}

async function timeToWorkbench(client: TestClient): Promise<number> {
  const started = performance.now();
  await client.start();
  // The account is filled in already. All in one script, since each call from here takes its time.
  await client.page.evaluate(async () => {
    const frame = () => new Promise(requestAnimationFrame);
    document.querySelector<HTMLFormElement>('#auth-login')?.requestSubmit();
    while (!document.querySelector('nav')?.checkVisibility() || document.querySelector('#auth-login'))
      await frame();
    while ([...document.images].some(({ complete }) => !complete)) await frame();
    // Whatever work is left would keep the user waiting too.
    await new Promise((resolve) => requestIdleCallback(resolve, { timeout: 10_000 }));
  });
  const taken = performance.now() - started;
  await client.quit();
  return taken;
}

async function fill({ page, home, service }: TestClient): Promise<void> {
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

  const previews = write(results, result, tasks, 'png').map(localPreviewUrl);
  await loadPageCode(page, 'tests/bench/storeTasks.ts', 'bench');
  await page.evaluate(([login, pictures]) => bench.storeTasks(login, pictures), [
    service.login,
    previews,
  ] as const);
  const imported = await page.evaluate(
    (paths) => orvanta.importLocalAssets({ paths }),
    write(materials, material, assets, 'jpg'),
  );
  if (imported.items.length !== assets)
    throw new Error(`Only ${imported.items.length} pictures are in the library`);
}
