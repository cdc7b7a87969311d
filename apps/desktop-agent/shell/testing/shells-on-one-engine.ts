import { mkdtemp } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { afterAll } from 'vitest';

import type { Messages, Off, Shell } from '../types/index.ts';
import { startTestShell, type TestShell } from './test-shell.ts';

/** A shell for one test. What listens to its own `application` and `messages` hears nothing after the test. */
export interface ShellForTest extends TestShell, Pick<Shell, 'application' | 'messages'> {
  /** For its pages: what another test's pages have stored is not there. */
  readonly partition: string;
}

/**
 * Shells for the tests of one file, which share an engine: its start takes longer than most of them. Each test gets a
 * folder of its own, and its windows are closed after it. With `oneWindow` the tests also share a window, and only the
 * views that a test has opened in it are closed. An engine that a test has ended is replaced.
 */
export function shellsOnOneEngine({ oneWindow = false, switches = {} } = {}): () => Promise<ShellForTest> {
  let started: TestShell | undefined;
  afterAll(() => started?.[Symbol.asyncDispose]());
  return async () => {
    if (!started?.shell.application.engine) {
      await started?.[Symbol.asyncDispose]();
      started = await startTestShell({}, switches);
    }
    const { shell, openWindow, folder } = started;
    const { windows, views } = shell;
    const listening = new DisposableStack();
    const untilEnd =
      <Args extends unknown[]>(listen: (...args: Args) => Off) =>
      (...args: Args): Off => {
        const off = listen(...args);
        listening.defer(off);
        return off;
      };
    const { handle, answer, on } = shell.messages;
    const ownFolder = await mkdtemp(join(folder, 'test-'));
    return {
      shell,
      openWindow: async (options) => (oneWindow && windows.all[0]) || openWindow(options),
      folder: ownFolder,
      partition: basename(ownFolder),
      application: Object.create(shell.application, { on: { value: untilEnd(shell.application.on) } }),
      messages: { handle: untilEnd(handle), answer: untilEnd(answer), on: untilEnd(on) } as Messages,
      async [Symbol.asyncDispose]() {
        const ended = oneWindow
          ? views.all.filter((view) => view !== view.window.page).map((view) => view.close())
          : windows.all.map((window) => window.destroy());
        await Promise.all<unknown>(ended);
        listening.dispose();
      },
    };
  };
}
