import { join } from 'node:path';
import { createApplication } from './engine/application.ts';
import { createEngine } from './engine/engine.ts';
import { createMessageHub } from './pages/messages.ts';
import { runProgram } from './system/run-program.ts';
import { createKeyFile } from './system/secrets/key-file.ts';
import { createSecretService } from './system/secrets/secret-service.ts';
import { createSecrets } from './system/secrets/secrets.ts';
import type { Secrets, Shell, ShellOptions } from './types/index.ts';
import { createViews } from './views/views.ts';
import { createDesktop } from './windows/desktop.ts';
import { createWindows } from './windows/windows.ts';

/** What stands of the shell so far. */
export type ShellCore = Pick<
  Shell,
  'application' | 'appearance' | 'screens' | 'windows' | 'views' | 'messages' | 'secrets'
>;

export function createShell(options: ShellOptions): ShellCore {
  const engine = createEngine(options);
  const { application, events } = createApplication(engine);
  const hub = createMessageHub();
  const views = createViews({
    engine,
    hub,
    folder: options.folder,
    ownWindow: (window) => windows.own(window),
    windows: () => windows,
  });
  const desktop = createDesktop(() => views.live.flatMap((live) => [...live.documents]));
  const windows = createWindows({ engine, name: options.name, desktop, createPage: views.createPage });

  views.sessions.prepare(({ session, kind }) =>
    kind === 'page' || kind === 'frame' ? desktop.dress(session) : undefined,
  );
  windows.on('closed', () => {
    if (windows.all.length === 0) events.emit('windows-gone', undefined);
  });

  const { appearance, screens } = desktop;
  const secrets = placesForSecrets(options);
  return Object.freeze({ application, appearance, screens, windows, views, messages: hub, secrets });
}

function placesForSecrets({ name, folder, headless }: ShellOptions): Secrets {
  const keyFile = createKeyFile(join(folder, 'secrets.key'));
  // Without a display nobody could unlock a keyring.
  const hasKeyring = process.platform === 'linux' && !headless;
  return createSecrets(hasKeyring ? [createSecretService(name, runProgram), keyFile] : [keyFile]);
}
