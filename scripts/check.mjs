// Checks types, lint, format, imports, unused code, the file names in the documentation and the versions.
// Usage: npm run check
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { projectRoot } from './projectRoot.mjs';

// Node.js runs the packages' entry scripts directly: the wrappers in `.bin` need a shell on Windows.
const tsc = join(projectRoot, 'node_modules/typescript/bin/tsc');
const biome = join(projectRoot, 'node_modules/@biomejs/biome/bin/biome');
const knip = join(projectRoot, 'node_modules/knip/bin/knip.js');

const checks = [
  { name: 'types of the host, the service and the scripts', command: [tsc, '-p', 'tsconfig.json'] },
  { name: 'types of the contracts', command: [tsc, '-p', 'contracts'] },
  { name: 'types of the pages', command: [tsc, '-p', 'pages'] },
  { name: 'types of the tests', command: [tsc, '-p', 'tests'] },
  { name: 'lint and format', command: [biome, 'check', '--error-on-warnings', '.'] },
  { name: 'direction of imports', command: ['scripts/checkImports.mjs'] },
  { name: 'unused files, exports and packages', command: [knip] },
  { name: 'code that only tests use', command: [knip, '--production'] },
  { name: 'paths that differ only in case', command: ['scripts/checkCase.mjs'] },
  { name: 'files named in the documentation', command: ['scripts/checkDocs.mjs'] },
  { name: 'versions in package.json', command: ['scripts/checkVersion.mjs'] },
];

/**
 * Prints each result as it comes; what failed says why.
 * @returns {Promise<{ passed: number, failed: number }>}
 */
export async function check() {
  const results = await Promise.all(
    checks.map(async ({ name, command }) => {
      const { ok, output } = await run(command);
      console.log(ok ? `✓ ${name}` : `✗ ${name}\n\n${output}`);
      return ok;
    }),
  );
  const passed = results.filter(Boolean).length;
  return { passed, failed: results.length - passed };
}

/**
 * @param {string[]} argv
 * @returns {Promise<{ ok: boolean, output: string }>}
 */
function run(argv) {
  return new Promise((resolve) => {
    const child = spawn(process.execPath, argv, { cwd: projectRoot });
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
