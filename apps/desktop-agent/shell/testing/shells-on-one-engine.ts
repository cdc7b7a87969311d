import { mkdtemp } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll } from 'vitest';

import type { Messages, Off, Shell } from '../types/index.ts';
import { startTestShell, type TestShell } from './test-shell.ts';

/** A shell for one test. What listens to these two hears nothing after it. */
export type ShellForTest = TestShell & Pick<Shell, 'application' | 'messages'>;

/**
 * Shells for the tests of one file, which share an engine: its start takes longer than most of them. Each test gets a
 * folder of its own, its windows are closed after it, and it should take partitions that no other has. An engine that a
 * test has ended is replaced.
 */
export function shellsOnOneEngine(): () => Promise<ShellForTest> {
  let started: TestShell | undefined;
  afterAll(() => started?.[Symbol.asyncDispose]());
  return async () => {
    if (!started?.shell.application.engine) {
      await started?.[Symbol.asyncDispose]();
      started = await startTestShell();
    }
    const { shell, openWindow, folder } = started;
    const listening = new DisposableStack();
    const untilEnd =
      <Args extends unknown[]>(listen: (...args: Args) => Off) =>
      (...args: Args): Off => {
        const off = listen(...args);
        listening.defer(off);
        return off;
      };
    const { handle, answer, on } = shell.messages;
    return {
      shell,
      openWindow,
      folder: await mkdtemp(join(folder, 'test-')),
      application: Object.create(shell.application, { on: { value: untilEnd(shell.application.on) } }),
      messages: { handle: untilEnd(handle), answer: untilEnd(answer), on: untilEnd(on) } as Messages,
      async [Symbol.asyncDispose]() {
        await Promise.all(shell.windows.all.map((window) => window.destroy()));
        listening.dispose();
      },
    };
  };
}
