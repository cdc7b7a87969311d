import { spawnSync } from 'node:child_process';
import { defineConfig } from 'vitest/config';
import { BaseSequencer, type TestSpecification } from 'vitest/node';

const pageTests = ['**/*.page.test.{ts,tsx}'];
const engineTests = ['**/*.engine.test.{ts,tsx}'];
const applicationTests = ['tests/**/*.test.ts'];
const canPackage = spawnSync('dpkg-deb', ['--version']).status === 0;
/** These run a second time with what people install. */
const installedTests = [
  'tests/installation/offered-actions.test.ts',
  'tests/integrations/calendar.test.ts',
  'tests/skills/agents.test.ts',
  'tests/workflows/automations.test.ts',
];
const patience = 'scripts/testing/patience.ts';
const sharedWorker = 'scripts/testing/shared-worker.ts';
const aside = ['**/node_modules/**', '**/dist/**'];

// Preact's own runtime for components, in every project that may meet one.
const jsx = { oxc: { jsx: { runtime: 'automatic', importSource: 'preact' } } } as const;

// What people install is tested first. These files are few and long and wait for the package to be built: at the
// end, where the runner would put them, most of the machine would wait with them.
class InstalledFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const turn = ({ project }: TestSpecification) =>
      project.config.sequence.groupOrder - (project.name === 'installed' ? 0.5 : 0);
    return (await super.sort(files)).sort((one, other) => turn(one) - turn(other));
  }
}

export default defineConfig({
  test: {
    sequence: { sequencer: InstalledFirst },
    // Failures and the sum. `--reporter=default` names every file with its time.
    reporters: ['minimal'],
    projects: [
      {
        ...jsx,
        test: {
          name: 'code',
          include: ['**/*.test.{ts,tsx}'],
          exclude: [...aside, ...pageTests, ...engineTests, ...applicationTests],
          environment: 'node',
          isolate: false,
          setupFiles: [patience, sharedWorker],
          expect: { poll: { timeout: 45_000 } },
          // Some start processes, which takes its time on a busy machine.
          testTimeout: 90_000,
          hookTimeout: 90_000,
        },
      },
      {
        ...jsx,
        test: {
          name: 'page',
          include: pageTests,
          exclude: aside,
          environment: 'jsdom',
          expect: { poll: { timeout: 45_000 } },
          // A page is slow to parse on a busy machine.
          testTimeout: 90_000,
          hookTimeout: 90_000,
          setupFiles: [patience, 'apps/desktop-agent/renderer/testing/settle-page.ts'],
        },
      },
      engineProject('engine', { include: [...engineTests, ...applicationTests], isInstalled: false }),
      ...(canPackage ? [engineProject('installed', { include: installedTests, isInstalled: true })] : []),
    ],
  },
});

/** Real pages and the whole application start browsers: fewer at once, after the quick tests. */
function engineProject(name: string, { include, isInstalled }: { include: string[]; isInstalled: boolean }) {
  return {
    ...jsx,
    test: {
      name,
      include,
      exclude: aside,
      environment: 'node' as const,
      isolate: false,
      provide: { isInstalled },
      globalSetup: 'scripts/testing/engine-run.ts',
      setupFiles: [patience, sharedWorker, 'scripts/testing/engine-file.ts'],
      // Only for tests that hang: on a busy machine a page may take seconds to open.
      testTimeout: 300_000,
      hookTimeout: 300_000,
      expect: { poll: { timeout: 60_000 } },
      // Keys and clicks of two hands that meet within milliseconds depend on the moment. What fails each time is a fault.
      retry: 3,
      maxWorkers: 5,
      sequence: { groupOrder: 1 },
    },
  };
}
