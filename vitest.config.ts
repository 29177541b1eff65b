import { defineConfig } from 'vitest/config';

// Unit tests stand beside their files. Those of `pages` that need a document say so in their first line
// (`// @vitest-environment happy-dom`). Whole roads in the real client are a project of their own.
export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: 'unit',
          include: ['{contracts,desktop,host,pages,service,scripts}/**/*.test.{ts,tsx}'],
          environment: 'node',
        },
      },
      {
        test: {
          name: 'client',
          include: ['tests/**/*.test.ts'],
          environment: 'node',
          testTimeout: 120_000,
          hookTimeout: 120_000,
          maxWorkers: 3,
        },
      },
    ],
  },
});
