import { createApplication } from './engine/application.ts';
import type { Engine } from './engine/engine.ts';
import type { Internals } from './internals.ts';
import { createMessageHub } from './pages/messages.ts';
import type { Shell } from './types/index.ts';
import { createPageSessions } from './views/page-sessions.ts';
import { findPointer } from './views/pointer.ts';
import { createViews } from './views/views.ts';
import { createDesktop } from './windows/desktop.ts';
import { createFramePages } from './windows/frame-pages.ts';
import { createWindows } from './windows/windows.ts';
import { queryPointer, usesX11 } from './windows/x11-windows.ts';

export interface ShellCore {
  readonly parts: Pick<Shell, 'application' | 'appearance' | 'screens' | 'windows' | 'views' | 'messages'>;
  /** For the areas that stand on it. */
  readonly internals: Internals;
}

/** The engine, its windows and pages, and the messages between pages and host. */
export function createShellCore(engine: Engine): ShellCore {
  const { options } = engine;
  const { application, events } = createApplication(engine);
  const messages = createMessageHub();
  const views = createViews({
    engine,
    hub: messages,
    folder: options.folder,
    ownWindow: (window) => windows.own(window),
    windows: () => windows,
  });
  const onX11 = !options.headless && usesX11();
  const desktop = createDesktop(
    () => views.live.flatMap((live) => [...live.documents]),
    () => findPointer(views.live),
    onX11 ? queryPointer : undefined,
  );
  const windows = createWindows({
    engine,
    name: options.name,
    onX11,
    desktop,
    createPage: views.createPage,
  });

  views.sessions.prepare(async ({ session }) => void (await engine.identify(session)));
  views.sessions.prepare(({ session, kind }) =>
    kind === 'page' || kind === 'frame' ? desktop.dress(session) : undefined,
  );
  windows.on('closed', () => {
    if (windows.all.length === 0) events.emit('windows-gone', undefined);
  });

  const { appearance, screens } = desktop;
  return Object.freeze({
    parts: Object.freeze({ application, appearance, screens, windows, views, messages }),
    internals: Object.freeze({
      options,
      engine,
      sessions: createPageSessions(views, () => windows.all),
      framePages: createFramePages(windows, views.permissions),
      keys: views.keys,
    }),
  });
}
