import { runnerImport } from 'vite';
import { pageScriptPlugin } from './pageScriptPlugin.mjs';
import { projectRoot } from './projectRoot.mjs';

/**
 * Runs a TypeScript module of the project without building it first.
 * @param {string} file
 */
export async function importTypeScript(file) {
  const config = {
    root: projectRoot,
    configFile: /** @type {false} */ (false),
    plugins: [pageScriptPlugin()],
  };
  const { module } = await runnerImport(file, config);
  return /** @type {Record<string, any>} */ (module);
}
