import { drive } from './drive';
import type { TestClient } from './launchClient';

const MARKETS = { domestic: '国内电商', crossBorder: '跨境电商' };

interface Visit {
  market: keyof typeof MARKETS;
  /** The entry of the navigation. */
  label: string;
}

/** Opens each entry of the side navigation in both markets, and yields once its page is there. */
export async function* everyPage(client: TestClient): AsyncGenerator<Visit> {
  const { button, inPage, openPage } = drive(() => client);
  const entries = client.page.locator('nav[aria-label="功能导航"] details button');
  for (const market of ['crossBorder', 'domestic'] as const) {
    await button(MARKETS[market]).click();
    for (const label of await entries.allTextContents()) {
      await openPage(label);
      await inPage('h1').first().waitFor({ state: 'attached' });
      yield { market, label };
    }
  }
}
