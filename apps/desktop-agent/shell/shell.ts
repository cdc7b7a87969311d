import { createApplication } from './engine/application.ts';
import { createEngine } from './engine/engine.ts';
import { createMessageHub } from './pages/messages.ts';
import type { Shell, ShellOptions } from './types/index.ts';
import { createViews } from './views/views.ts';
import { createDesktop } from './windows/desktop.ts';
import { createWindows } from './windows/windows.ts';

/** What stands of the shell so far. */
export type ShellCore = Pick<
  Shell,
  'application' | 'appearance' | 'screens' | 'windows' | 'views' | 'messages'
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
  return Object.freeze({ application, appearance, screens, windows, views, messages: hub });
}
