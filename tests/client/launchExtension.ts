import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { chromium } from 'playwright-core';
import { findChromium } from '../../desktop/chromium/findChromium';

/** Runs in the browser. Status 0 means that the browser withheld the reply. */
async function request({ url, body }: { url: string; body?: unknown }) {
  const post = {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(body),
  };
  const reply = await fetch(url, body ? post : {}).catch(() => null);
  return { status: reply?.status ?? 0, body: await reply?.json() };
}

/** A browser with an empty extension. It has no host permissions, so origin and preflight are the browser's own. */
export async function launchExtension(root: string) {
  const folder = join(root, 'extension');
  mkdirSync(folder);
  const manifest = {
    manifest_version: 3,
    name: 'Test collector',
    version: '1',
    background: { service_worker: 'worker.js' },
  };
  writeFileSync(join(folder, 'manifest.json'), JSON.stringify(manifest));
  writeFileSync(join(folder, 'worker.js'), '');
  writeFileSync(join(folder, 'page.html'), '');
  const browser = await chromium.launchPersistentContext(join(root, 'extension-profile'), {
    executablePath: findChromium(),
    headless: false,
    args: ['--headless=new', `--disable-extensions-except=${folder}`, `--load-extension=${folder}`],
  });
  const worker = browser.serviceWorkers()[0] ?? (await browser.waitForEvent('serviceworker'));
  const origin = `chrome-extension://${new URL(worker.url()).host}`;
  // Unlike the worker, a page is not stopped when idle.
  const page = await browser.newPage();
  await page.goto(`${origin}/page.html`);
  return {
    origin,
    send: (url: string, body?: unknown) => page.evaluate(request, { url, body }),
    /** The same from an ordinary page at another address. */
    async sendFromPage(address: string, url: string, body?: unknown) {
      const other = await browser.newPage();
      await other.goto(address);
      return other.evaluate(request, { url, body }).finally(() => other.close());
    },
    close: () => browser.close(),
  };
}
