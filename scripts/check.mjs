// Types, lint, format, the direction of imports and what the documentation names, side by side. Usage: npm run check
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { projectRoot } from './projectRoot.mjs';

const tool = (/** @type {string} */ name) => join(projectRoot, 'node_modules/.bin', name);

const checks = [
  { name: 'types of the host, the service and the scripts', command: [tool('tsc'), '-p', 'tsconfig.json'] },
  { name: 'types of the contracts', command: [tool('tsc'), '-p', 'contracts'] },
  { name: 'types of the pages', command: [tool('tsc'), '-p', 'pages'] },
  { name: 'types of the tests', command: [tool('tsc'), '-p', 'tests'] },
  { name: 'lint and format', command: [tool('biome'), 'check', '--error-on-warnings', '.'] },
  { name: 'direction of imports', command: [process.execPath, 'scripts/checkImports.mjs'] },
  { name: 'files named in the documentation', command: [process.execPath, 'scripts/checkDocs.mjs'] },
];

/**
 * Prints each result as it comes; what failed says why.
 * @returns {Promise<{ passed: number, failed: number }>}
 */
export async function check() {
  const results = await Promise.all(
    checks.map(async ({ name, command: [program = '', ...argv] }) => {
      const { ok, output } = await run(program, argv);
      console.log(ok ? `✓ ${name}` : `✗ ${name}\n\n${output}`);
      return ok;
    }),
  );
  const passed = results.filter(Boolean).length;
  return { passed, failed: results.length - passed };
}

/**
 * @param {string} program
 * @param {string[]} argv
 * @returns {Promise<{ ok: boolean, output: string }>}
 */
function run(program, argv) {
  return new Promise((resolve) => {
    const child = spawn(program, argv, { cwd: projectRoot, shell: process.platform === 'win32' });
    let output = '';
    for (const stream of [child.stdout, child.stderr]) {
      stream.on('data', (text) => {
        output += text;
      });
    }
    child.on('error', (error) => resolve({ ok: false, output: error.message }));
    child.on('close', (code) => resolve({ ok: code === 0, output }));
  });
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const { failed } = await check();
  process.exitCode = failed > 0 ? 1 : 0;
}
