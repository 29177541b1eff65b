// Checks types and lint, and runs all tests, those in the real client included.
// Usage: npm test [-- FILTER …] where filters are parts of test files' paths
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { installMissing } from './installMissing.mjs';
import { projectRoot } from './projectRoot.mjs';

await installMissing({ display: true, tests: true });
const { check } = await import('./check.mjs');
const results = await Promise.all([check(), runTests(process.argv.slice(2))]);

const sum = (/** @type {'passed' | 'failed'} */ key) =>
  results.reduce((total, result) => total + result[key], 0);
console.log(`\n${sum('passed')} passed, ${sum('failed')} failed`);
process.exitCode = sum('failed') > 0 ? 1 : 0;

/**
 * @param {string[]} filters
 * @returns {Promise<{ passed: number, failed: number }>}
 */
async function runTests(filters) {
  const folder = mkdtempSync(join(tmpdir(), 'orvanta-results-'));
  const report = join(folder, 'report.json');
  const vitest = join(projectRoot, 'node_modules/vitest/vitest.mjs');
  const reporters = ['--reporter=default', '--reporter=json', `--outputFile.json=${report}`];
  try {
    const run = spawn(process.execPath, [vitest, 'run', ...reporters, ...filters], {
      cwd: projectRoot,
      stdio: 'inherit',
    });
    const [code] = await once(run, 'exit');
    const { numPassedTests, numFailedTests, testResults } = JSON.parse(readFileSync(report, 'utf8'));
    // A file that could not even be loaded has no failed test to count.
    const unloaded = testResults.filter(
      (/** @type {{ status: string, assertionResults: { status: string }[] }} */ file) =>
        file.status === 'failed' && !file.assertionResults.some((test) => test.status === 'failed'),
    ).length;
    const failed = numFailedTests + unloaded;
    return { passed: numPassedTests, failed: code !== 0 && failed === 0 ? 1 : failed };
  } catch (error) {
    console.error('The tests did not run to their end.', error);
    return { passed: 0, failed: 1 };
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}
