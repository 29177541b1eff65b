import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { build, type Rolldown } from 'vite';
import { projectRoot } from '../../scripts/projectRoot.mjs';

const assets = join(projectRoot, 'dist/pages/assets');

/** Puts a module of the pages into the running page, where its exports stand under the given global name. Workers are the client's own. */
export async function loadPageCode(page: Page, entry: string, name: string): Promise<void> {
  const [built] = (await build({
    root: projectRoot,
    configFile: false,
    logLevel: 'warn',
    define: { 'process.env.NODE_ENV': '"production"' },
    build: { write: false, lib: { entry, formats: ['iife'], name } },
  })) as Rolldown.RolldownOutput[];
  const code = built?.output[0].code.replace(/[`"']\/assets\/([^`"'-]+)-[^`"']+[`"']/g, (_, asset) => {
    const own = readdirSync(assets).find((file) => file.startsWith(`${asset}-`));
    return `new URL("assets/${own}", document.baseURI)`;
  });
  await page.evaluate(`${code}; globalThis.${name} = ${name};`);
}
