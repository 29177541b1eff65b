import { defineConfig } from 'vitest/config';
import { pageScriptPlugin } from './scripts/pageScriptPlugin.mjs';

// Unit tests stand beside their files. Those of `pages` that need a document say so in their first line
// (`// @vitest-environment happy-dom`). Whole flows in the real client are a project of their own.
const unit = {
  // Long enough for a busy machine: no test waits for it.
  testTimeout: 120_000,
  hookTimeout: 60_000,
  expect: { poll: { timeout: 30_000 } },
  sequence: { groupOrder: 0 },
};

export default defineConfig({
  plugins: [pageScriptPlugin()],
  test: {
    environment: 'node',
    projects: [
      {
        extends: true,
        test: {
          name: 'unit',
          include: ['{host,pages,scripts}/**/*.test.{ts,tsx}', 'tests/simulation/*.test.ts'],
          ...unit,
        },
      },
      {
        extends: true,
        test: {
          name: 'unit-together',
          include: ['{contracts,desktop,service}/**/*.test.ts'],
          // These leave nothing behind in their process, so that the next file can use what it has loaded.
          isolate: false,
          ...unit,
        },
      },
      {
        extends: true,
        test: {
          name: 'client',
          include: ['tests/{client,shell}/**/*.test.ts'],
          globalSetup: 'tests/client/prepareClients.ts',
          setupFiles: 'tests/client/ownDisplay.ts',
          testTimeout: 600_000,
          hookTimeout: 300_000,
          expect: { poll: { timeout: 60_000 } },
          maxWorkers: 4,
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
