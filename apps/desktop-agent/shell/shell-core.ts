import { createApplication } from './engine/application.ts';
import type { Engine } from './engine/engine.ts';
import { ignoreGone } from './engine/errors.ts';
import type { Internals } from './internals.ts';
import { createMessageHub } from './pages/messages.ts';
import type { Shell } from './types/index.ts';
import { createPageSessions } from './views/page-sessions.ts';
import { findPointer } from './views/pointer.ts';
import { createViews } from './views/views.ts';
import { createDesktop } from './windows/desktop.ts';
import { createFramePages } from './windows/frame-pages.ts';
import { createWindows } from './windows/windows.ts';
import { usesX11 } from './x11/client.ts';
import { captureScreen, queryMainScreen, queryPointer } from './x11/screen.ts';

export interface ShellCore {
  readonly parts: Pick<Shell, 'application' | 'appearance' | 'screens' | 'windows' | 'views' | 'messages'>;
  /** What only the areas of the shell may use. */
  readonly internals: Internals;
}

/** The engine, its windows and pages, and the messages between pages and host. */
export function createShellCore(engine: Engine): ShellCore {
  const { options } = engine;
  const { application, events } = createApplication(engine, () => desktop.screensFound);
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
    onX11 ? { queryPointer, queryMainScreen, captureScreen } : undefined,
  );
  const windows = createWindows({
    engine,
    name: options.name,
    onX11,
    folder: options.folder,
    desktop,
    createPage: views.createPage,
  });

  views.sessions.prepare(async ({ session }) => void (await engine.identify(session)));
  views.sessions.prepare(({ session, view, kind }) => {
    if (kind !== 'page' && kind !== 'frame') return;
    // What a dead page is told never reaches it.
    if (kind === 'page') {
      view.on('crashed', () => {
        const off = view.on('committed', () => {
          off();
          desktop.dress(session).catch(ignoreGone);
        });
      });
    }
    return desktop.dress(session);
  });
  windows.on('closed', () => {
    // A floating one only helps those that the person knows of.
    if (windows.all.every((other) => windows.own(other).isFloating)) events.emit('windows-gone', undefined);
  });

  const { appearance, screens } = desktop;
  return Object.freeze({
    parts: Object.freeze({ application, appearance, screens, windows, views, messages }),
    internals: Object.freeze({
      options,
      engine,
      sessions: createPageSessions(views, windows),
      framePages: createFramePages(windows, views),
      keys: views.keys,
      takeQuestion: messages.takeQuestion,
    }),
  });
}
