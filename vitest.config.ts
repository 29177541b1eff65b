import { defineConfig } from 'vitest/config';
import { pageScriptPlugin } from './scripts/pageScriptPlugin.mjs';

// Unit tests stand beside their files. Those of `pages` that need a document say so in their first line
// (`// @vitest-environment happy-dom`). Whole flows in the real client are a project of their own.
export default defineConfig({
  plugins: [pageScriptPlugin()],
  test: {
    environment: 'node',
    projects: [
      {
        extends: true,
        test: {
          name: 'unit',
          include: [
            '{contracts,desktop,host,pages,service,scripts}/**/*.test.{ts,tsx}',
            'tests/simulation/*.test.ts',
          ],
          // Long enough for a busy machine: no test waits for it.
          testTimeout: 30_000,
          expect: { poll: { timeout: 10_000 } },
          sequence: { groupOrder: 0 },
        },
      },
      {
        extends: true,
        test: {
          name: 'client',
          include: ['tests/{client,shell}/**/*.test.ts'],
          globalSetup: 'tests/client/prepareClients.ts',
          setupFiles: 'tests/client/ownDisplay.ts',
          testTimeout: 120_000,
          hookTimeout: 120_000,
          expect: { poll: { timeout: 20_000 } },
          maxWorkers: 4,
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
