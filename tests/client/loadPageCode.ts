import type { Page } from 'playwright-core';
import { build, type Rolldown } from 'vite';
import { projectRoot } from '../../scripts/projectRoot.mjs';

/** Puts a module of the pages into the running page, where its exports stand under the given global name. */
export async function loadPageCode(page: Page, entry: string, name: string): Promise<void> {
  const [built] = (await build({
    root: projectRoot,
    configFile: false,
    logLevel: 'warn',
    define: { 'process.env.NODE_ENV': '"production"' },
    build: { write: false, lib: { entry, formats: ['iife'], name } },
  })) as Rolldown.RolldownOutput[];
  await page.evaluate(`${built?.output[0].code}; globalThis.${name} = ${name};`);
}
