import { build } from 'vite';

const suffix = '?page-script';

/**
 * `import text from './page/main?page-script'` gives the module and all it imports as one script's text:
 * code of our own that Node.js hands to a page instead of running it.
 * @returns {import('vite').Plugin}
 */
export function pageScriptPlugin() {
  return {
    name: 'page-script',
    enforce: 'pre',
    async resolveId(source, importer) {
      if (!source.endsWith(suffix)) return null;
      const file = await this.resolve(source.slice(0, -suffix.length), importer);
      return file && `${file.id}${suffix}`;
    },
    async load(id) {
      if (!id.endsWith(suffix)) return null;
      const entry = id.slice(0, -suffix.length);
      const bundles = await build({
        configFile: false,
        logLevel: 'warn',
        build: { write: false, target: 'chrome140', lib: { entry, formats: ['iife'], name: 'pageScript' } },
      });
      const [bundle] = /** @type {import('vite').Rollup.RollupOutput[]} */ (bundles);
      const script = bundle?.output[0];
      if (!script) throw new Error(`${entry} gave no script.`);
      for (const file of script.moduleIds) this.addWatchFile(file);
      return `export default ${JSON.stringify(script.code)};`;
    },
  };
}
