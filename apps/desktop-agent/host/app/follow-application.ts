import type { Application } from '#shell/types/index.ts';
import type { QuitSignals } from './quit-signals.ts';

/** Ends the application in order, whoever asks for it: the person, the system, or the terminal it was started from. */
export function followApplication(options: {
  readonly application: Application;
  readonly quitSignals: QuitSignals;
  /** Settles when everything has stopped. */
  readonly shutDown: () => Promise<void>;
  readonly engineLost: () => unknown;
  /** For developers, who send a signal when they have changed the pages. */
  readonly reload: (() => void) | undefined;
}): void {
  const { application, quitSignals, shutDown, engineLost, reload } = options;
  const quit = () => void application.quit();

  application.guardQuit(() => shutDown().then(() => 'quit'));
  application.on('quit', () => process.exit());
  application.on('engine-lost', engineLost);
  application.on('windows-gone', () => {
    // Without an engine they were not closed but lost. On macOS an application lives on without windows.
    if (application.engine && process.platform !== 'darwin') quit();
  });

  quitSignals.answer(quit);
  if (reload && process.platform !== 'win32') process.on('SIGUSR2', reload);
}
