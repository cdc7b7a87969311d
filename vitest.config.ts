import { defineConfig } from 'vitest/config';

const pageTests = ['**/*.page.test.{ts,tsx}'];
const engineTests = ['**/*.engine.test.{ts,tsx}'];
const applicationTests = ['tests/**/*.test.ts'];
const aside = ['**/node_modules/**', '**/dist/**'];

// Preact's own runtime for components, in every project that may meet one.
const jsx = { oxc: { jsx: { runtime: 'automatic', importSource: 'preact' } } } as const;

export default defineConfig({
  test: {
    reporters: ['default'],
    projects: [
      {
        ...jsx,
        test: {
          name: 'code',
          include: ['**/*.test.{ts,tsx}'],
          exclude: [...aside, ...pageTests, ...engineTests, ...applicationTests],
          environment: 'node',
          // Some start processes, which takes its time on a busy machine.
          testTimeout: 20_000,
        },
      },
      {
        ...jsx,
        test: {
          name: 'page',
          include: pageTests,
          exclude: aside,
          environment: 'jsdom',
          // A page is slow to parse on a busy machine.
          testTimeout: 20_000,
          setupFiles: 'apps/desktop-agent/renderer/testing/settle-page.ts',
        },
      },
      {
        ...jsx,
        // Real pages and the whole application start browsers: fewer at once, after the quick tests.
        test: {
          name: 'engine',
          include: [...engineTests, ...applicationTests],
          exclude: aside,
          environment: 'node',
          globalSetup: 'scripts/test-setup.ts',
          // Only for tests that hang: on a busy machine a page may take seconds to open.
          testTimeout: 180_000,
          hookTimeout: 180_000,
          expect: { poll: { timeout: 60_000 } },
          maxWorkers: 4,
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
