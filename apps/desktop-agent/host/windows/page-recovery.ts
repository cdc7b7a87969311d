import { errorMessage } from '#shared/coded-error.ts';
import type { Dialogs, ShellWindow } from '#shell/types/index.ts';
import { hostLog } from '../app/host-log.ts';
import type { LifecycleDiagnostics } from '../app/lifecycle-diagnostics.ts';
import { createCrashLimit } from '../processes/crash-limit.ts';

/**
 * Brings the UI back into a window whose own page has died, as the first one does that a system short of memory ends.
 * The window's tabs are pages of their own and stay. A page that goes on dying waits for the person.
 */
export function createPageRecovery(parts: {
  readonly fill: (window: ShellWindow) => Promise<void>;
  readonly dialogs: Pick<Dialogs, 'message'>;
  readonly diagnostics: Pick<LifecycleDiagnostics, 'captureBrowserLifecycleFailure'>;
  readonly quitting: () => boolean;
}): (window: ShellWindow) => void {
  const { fill, dialogs, diagnostics, quitting } = parts;
  const asked = new WeakSet<ShellWindow>();
  const isOver = (window: ShellWindow) => quitting() || window.state.closed;

  async function bringBack(window: ShellWindow): Promise<void> {
    try {
      await fill(window);
    } catch (error) {
      if (isOver(window)) return;
      hostLog.error(`A window’s page could not be loaded again: ${errorMessage(error)}`);
      await bringBackWhenAsked(window);
    }
  }

  async function bringBackWhenAsked(window: ShellWindow): Promise<void> {
    if (asked.has(window)) return;
    asked.add(window);
    const question = dialogs.message({
      window,
      kind: 'error',
      message: 'This window keeps failing',
      detail: 'Its tabs are still open. Closing other programs may help, if the computer is short of memory.',
      buttons: ['Try again'],
    });
    await question.finally(() => asked.delete(window));
    if (!isOver(window)) await bringBack(window);
  }

  return (window) => {
    const goesOnDying = createCrashLimit();
    window.page.on('crashed', ({ reason, exitCode }) => {
      if (isOver(window)) return;
      hostLog.warn('The page that draws a window’s tabs and menus ended; loading it again.');
      diagnostics.captureBrowserLifecycleFailure('renderer_exit', { code: exitCode, reason });
      // What dies under the question comes back with its answer.
      if (asked.has(window)) return;
      const back = goesOnDying() ? bringBackWhenAsked(window) : bringBack(window);
      // The window may close meanwhile.
      back.catch((error: unknown) => isOver(window) || hostLog.error(errorMessage(error)));
    });
  };
}
