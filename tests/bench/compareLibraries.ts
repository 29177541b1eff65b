/*
 * Compares a small asset library with one of 100,000, for scrolling and for opening with a search.
 * Both clients share one service, and each gets a generated index in its own profile before its
 * library page is opened. The chosen step then runs on both through `inTurn` and answers the cost
 * of one round. Steps bring the page back to a known state themselves, so they can be repeated.
 */
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import type { LocalAssetRecord } from '../../contracts/bridge/assetChannels';
import { jsonListPieces } from '../../host/files/jsonListPieces';
import { replaceFile } from '../../host/files/replaceFile';
import { startPracticeService } from '../../scripts/practiceService.mjs';
import { projectRoot } from '../../scripts/projectRoot.mjs';
import { drive } from '../client/drive';
import { launchClient, type TestClient } from '../client/launchClient';
import { signIn, signInAgain } from '../client/signIn';
import { type Comparison, inTurn } from './inTurn';
import { untilQuiet } from './processes';
import { workOf } from './workOf';

/**
 * The count is the size of the client's library; steps wait for it in the page's text to know that
 * the full list is shown.
 */
type Step = (client: TestClient, count: number) => Promise<number>;

const MANY = 100_000;
/** Scrolling ends at this card, in the third page that the host hands out. */
const LAST_CARD = 300;

/** Scrolling through the same cards of 100,000 assets, against the smallest library whose pages are the same. */
export const compareLibraryScrolling = () => compareLibraries(360, 25, scrollDown);

/** Opening and searching 100,000 assets, against 100, once the host has read the index. */
export const compareLibraryOpening = () => compareLibraries(100, 18, openAndSearch);

/** A step starts with the library page open. */
async function compareLibraries(few: number, seconds: number, step: Step): Promise<Comparison> {
  const service = await startPracticeService(['--plain']);
  const [small, large] = [await launchClient({ service }), await launchClient({ service })];
  try {
    // One after the other, so that reading the large index does not compete with the small
    // client's start.
    await openLibrary(small, few);
    await openLibrary(large, MANY);
    return await inTurn(
      seconds,
      () => step(small, few),
      () => step(large, MANY),
    );
  } finally {
    await Promise.all([small.close(), large.close()]);
    await service.stop();
  }
}

/**
 * Searches and clears again to reset the list, then measures the work of scrolling to the last
 * card. The small library's 360 assets are enough to reach card 300, so both clients pass equally
 * many cards.
 */
async function scrollDown(client: TestClient, count: number): Promise<number> {
  const { page } = client;
  // A new search starts at the top again, with only the first page loaded.
  await page.getByLabel('搜索资产').fill('商品图 77.webp');
  // Exactly one asset fits: place 76 is named 77, and 177 does not match because the search text
  // has a space before its number.
  await page.getByText('资产 · 1 项').waitFor();
  await page.getByLabel('搜索资产').fill('');
  await page.getByText(`资产 · ${count} 项`).waitFor();
  await page.getByLabel('搜索资产').blur();
  // Loading the list again is not part of scrolling, so it has to settle before the measurement.
  await untilQuiet(client.pid);
  return workOf(client, () =>
    page.evaluate(async (lastCard) => {
      const wall = document.querySelector('ul[aria-label="资产"]')?.parentElement;
      if (!wall) throw new Error('There is no library');
      // Looks for the card by its position in the whole list, so it is found only once its page is
      // loaded and drawn.
      for (let frame = 0; !wall.querySelector(`[aria-posinset="${lastCard}"]`); frame++) {
        // Ends a list that is stuck after about 200,000 pixels, instead of waiting for ever.
        if (frame > 1000) throw new Error('The library does not scroll');
        wall.scrollTop += 200;
        // One step a frame lets the page load and draw more cards before the next look.
        await new Promise(requestAnimationFrame);
      }
    }, LAST_CARD),
  );
}

/**
 * Measures elapsed time rather than work: from the click to the full list, then to the single hit
 * of the search.
 */
async function openAndSearch(client: TestClient, count: number): Promise<number> {
  // An opened page stays mounted; only a reload lets it open again.
  await client.page.reload();
  await signInAgain(client);
  await client.page.locator('summary', { hasText: '素材管理' }).click();
  // The start of the reloaded page must be over, or it would be counted as opening the library.
  await untilQuiet(client.pid);
  const taken = await drive(() => client)
    .button('资产库')
    .evaluate(async (entry: HTMLElement, total) => {
      const listed = async (assets: number) => {
        const isThere = () =>
          document.querySelector('ul[aria-label="资产"] li') &&
          document.querySelector('main')?.textContent?.includes(`资产 · ${assets} 项`);
        // A timer without delay polls faster than a frame and still lets the page work in between.
        while (!isThere()) await new Promise((done) => setTimeout(done));
        await new Promise(requestAnimationFrame);
      };
      const started = performance.now();
      entry.click();
      await listed(total);
      document.querySelector<HTMLElement>('[aria-label="搜索资产"]')?.focus();
      document.execCommand('insertText', false, '商品图 77.webp');
      await listed(1);
      return performance.now() - started;
    }, count);
  // Work that follows the search ends here, outside the measured time and before the other
  // client's round.
  await untilQuiet(client.pid);
  return taken;
}

async function openLibrary(client: TestClient, count: number): Promise<void> {
  const index = join(client.userData, 'orvanta/assets/asset-index.json');
  // Written in pieces, so the 100,000 records need not become one huge string here.
  await replaceFile(index, jsonListPieces(Array.from({ length: count }, (_, place) => asset(place))));
  await signIn(client);
  await drive(() => client).openPage('资产库');
  // The first reading of the large index may take long, hence two minutes; the measured rounds
  // come after it.
  await client.page.getByText(`资产 · ${count} 项`).waitFor({ timeout: 120_000 });
}

/**
 * Only WebP files are taken, since each record states `image/webp` as its type.
 */
const pictures = readdirSync(join(projectRoot, 'service/pictures')).filter((file) => file.endsWith('.webp'));

/** Few files under many names, so that both libraries show the same pictures. */
function asset(place: number): LocalAssetRecord {
  // The remainder walks round the folder: with 4 pictures, places 1, 5 and 9 would share one file.
  const path = join(projectRoot, 'service/pictures', pictures[place % pictures.length] ?? '');
  // Each place is a millisecond older than the one before, so no two times are equal and newest
  // first is the order of places.
  const time = new Date(2e12 - place).toISOString();
  return {
    ...{ id: `asset_${place}`, type: 'image_reference', kind: 'image', source: 'imported' },
    ...{ name: `商品图 ${place + 1}`, originalFileName: `商品图 ${place + 1}.webp`, tags: [] },
    ...{ filePath: path, thumbnailPath: path, mimeType: 'image/webp', size: 1, hash: String(place) },
    ...{ createdAt: time, updatedAt: time, lastUsedAt: time, favorite: false, usageCount: 1, metadata: {} },
  };
}
