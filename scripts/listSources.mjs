import { relative } from 'node:path';
import { normalizePath } from 'vite';
import { projectRoot } from './projectRoot.mjs';

/**
 * Writes `.modules` beside the built pages: the source files in each script, as JSON. Tests tell by it whose code a
 * page has loaded.
 * @returns {import('vite').Plugin}
 */
export const listSources = () => ({
  name: 'list-sources',
  generateBundle(_, bundle) {
    const scripts = Object.values(bundle).filter((file) => file.type === 'chunk');
    const sources = scripts.map(({ fileName, moduleIds }) => [
      `/${fileName}`,
      moduleIds.map((id) => normalizePath(relative(projectRoot, id))),
    ]);
    this.emitFile({
      type: 'asset',
      fileName: '.modules',
      source: JSON.stringify(Object.fromEntries(sources)),
    });
  },
});
