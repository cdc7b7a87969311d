import { isDeepStrictEqual } from 'node:util';

import { BRAND_NAME } from '#shared/brand-config.ts';
import { STUB_CALL } from '#shared/bridge/stub-call.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { createSingleFlight } from '#shared/single-flight.ts';
import type { Bounds, PageScript, ShellWindow, Windows } from '#shell/types/index.ts';
import { hostLog } from '../app/host-log.ts';
import type { Theme } from '../app/theme.ts';
import { type MainWindowGeometry, mainWindowGeometry } from './window-geometry.ts';
import type { WorkspaceWindows } from './workspace-windows.ts';

/** Where the UI's pages keep their storage, apart from everything that web pages keep. */
export const UI_PARTITION = 'persist:orvan-ui';

export interface ShellWindows {
  /** A new primary window. It is there at once, in its colour, and its page fills it when it can. */
  createWindow(): Promise<ShellWindow>;
  /** The window, in front; a new one when there is none. Undefined while quitting. */
  ensureOrvanWindow(): Promise<ShellWindow | undefined>;
  /** The same for the person's own wish: they are told when it fails. */
  reopenOrvanWindow(): Promise<void>;
  focusOrvanWindow(options?: { readonly inactive?: boolean }): Promise<void>;
  /** For developers who have changed the pages. */
  reloadShellWindows(): void;
}

export function createShellWindows(options: {
  readonly windows: Pick<Windows, 'open'>;
  /** Of the primary display. */
  readonly workArea: () => Bounds;
  readonly workspace: WorkspaceWindows;
  readonly title: string;
  readonly theme: Pick<Theme, 'appWindowBackground' | 'newWindowBackground'>;
  /** Run before the UI's own scripts. */
  readonly pageScripts: () => readonly PageScript[];
  /** Brings the UI and the saved tabs into a window that replaces the last one. */
  readonly fill: (window: ShellWindow) => Promise<void>;
  /** A new window is ready for tabs. */
  readonly opened: (window: ShellWindow) => void;
  /** The tabs that went with a window. */
  readonly pagesClosed: (pageIds: readonly string[]) => void;
  readonly quitting: () => boolean;
  readonly showError: (title: string, message: string) => Promise<void>;
  /** Never shows or focuses a window. */
  readonly inBackground: boolean;
}): ShellWindows {
  const { workspace, quitting } = options;

  async function createWindow(): Promise<ShellWindow> {
    const geometry = mainWindowGeometry(options.workArea());
    const window = await options.windows.open({
      title: options.title,
      ...options.theme.newWindowBackground(),
      ...geometry,
      show: options.inBackground ? 'hidden' : 'focused',
      // Until the page has painted, the window's own colour shows through.
      page: {
        partition: UI_PARTITION,
        local: true,
        scripts: options.pageScripts(),
        background: 'transparent',
      },
    });
    // The system's choice of colours and its display are only known once a first window is there.
    window.setBackground(options.theme.appWindowBackground()).catch(() => {});
    fitDisplay(window, geometry).catch(() => {});
    workspace.registry.register(window);
    workspace.activateWorkspaceWindow(window);
    options.opened(window);
    window.on('focus', () => workspace.activateWorkspaceWindow(window));
    window.on('closed', () => options.pagesClosed(workspace.windowClosed(window)));
    window.page.on('console', ({ message }) => {
      if (message.startsWith(STUB_CALL)) hostLog.detail(message);
    });
    return window;
  }

  async function fitDisplay(window: ShellWindow, given: MainWindowGeometry): Promise<void> {
    const { bounds, minSize } = mainWindowGeometry(options.workArea());
    if (isDeepStrictEqual(bounds, given.bounds)) return;
    await window.setMinSize(minSize);
    const { visible, maximized } = window.state;
    if (visible && !maximized) await window.setBounds(bounds);
  }

  const recreateWindow = createSingleFlight(async () => {
    const window = await createWindow();
    await options.fill(window);
    return window;
  });

  async function ensureOrvanWindow(): Promise<ShellWindow | undefined> {
    if (quitting()) return undefined;
    if (!workspace.current) return recreateWindow();
    await focusOrvanWindow();
    return workspace.current;
  }

  async function reopenOrvanWindow(): Promise<void> {
    try {
      await ensureOrvanWindow();
    } catch (error) {
      if (!quitting()) await options.showError(`${BRAND_NAME} could not reopen`, errorMessage(error));
    }
  }

  async function focusOrvanWindow({ inactive = false } = {}): Promise<void> {
    const window = workspace.current;
    if (!window || window.state.closed || options.inBackground) return;
    if (window.state.minimized) await window.restore();
    await window.show({ focus: !inactive });
  }

  function reloadShellWindows(): void {
    for (const { page } of workspace.registry.windows) page.reload({ ignoreCache: true }).catch(() => {});
  }

  return Object.freeze({
    createWindow,
    ensureOrvanWindow,
    reopenOrvanWindow,
    focusOrvanWindow,
    reloadShellWindows,
  });
}
