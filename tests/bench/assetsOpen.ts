/*
 * Times a freshly reloaded client from the click on the library entry until the whole library is
 * listed, and on until a search has narrowed it to one asset. `compareLibraries` hands in each
 * client with its asset count, which the page must show before the search begins.
 */
import { drive } from '../client/drive';
import type { TestClient } from '../client/launchClient';
import { signInAgain } from '../client/signIn';
import { compareLibraries } from './compareLibraries';

/** Opening and searching 100,000 assets, against 100, once the host has read the index. */
export const name = 'assetsOpen';
export const aim = { goal: 1.2, atMost: 2 };

export const measure = (): Promise<number> => compareLibraries(openAndSearch);

async function openAndSearch(client: TestClient, count: number): Promise<number> {
  // An opened page stays mounted; only a reload lets it open again.
  await client.page.reload();
  // The reload also ends the signed-in view, so this has to come before the menu is used.
  await signInAgain(client);
  await client.page.locator('summary', { hasText: '素材管理' }).click();
  return drive(() => client)
    .button('资产库')
    .evaluate(async (entry: HTMLElement, total) => {
      // Waits for a list item as well as the exact total, then for one more frame.
      const listed = async (assets: number) => {
        const isThere = () =>
          document.querySelector('ul[aria-label="资产"] li') &&
          document.querySelector('main')?.textContent?.includes(`资产 · ${assets} 项`);
        while (!isThere()) await new Promise((done) => setTimeout(done));
        await new Promise(requestAnimationFrame);
      };
      // The clock starts and stops inside the page, so the round trip to the test process is not
      // counted.
      const started = performance.now();
      entry.click();
      await listed(total);
      document.querySelector<HTMLElement>('[aria-label="搜索资产"]')?.focus();
      // Inserts at the focused field and fires an input event as typing does, which is why the
      // focus comes first.
      document.execCommand('insertText', false, '商品图 77.webp');
      await listed(1);
      return performance.now() - started;
    }, count);
}
