import { isDeepStrictEqual } from 'node:util';

import { BRAND_NAME } from '#shared/brand-config.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { createSequence } from '#shared/sequence.ts';
import { createSingleFlight } from '#shared/single-flight.ts';
import type { Bounds, Dialogs, PageScript, Screens, ShellWindow, Size, Windows } from '#shell/types/index.ts';
import { hostLog } from '../app/host-log.ts';
import type { Theme } from '../app/theme.ts';
import type { Tabs } from '../tabs/contract.ts';
import type { FirstWindowPlace } from './first-window-place.ts';
import type { OnboardingWindowPresentation } from './onboarding-window.ts';
import { bringTab, mayMoveAll } from './tear-off/tab-moves.ts';
import {
  atMost,
  FULL_WINDOW_MIN_SIZE,
  geometryIn,
  keepWindowOnDisplay,
  mainWindowGeometry,
  onboardingWindowGeometry,
  type WindowGeometry,
  workAreaMatching,
} from './window-geometry.ts';
import type { WindowListeners } from './window-listeners.ts';
import type { WorkspaceWindows } from './workspace-windows.ts';

/** Where the UI's pages keep their storage, apart from everything that web pages keep. */
export const UI_PARTITION = 'persist:orvan-ui';

export interface SecondaryWindowOptions {
  readonly primary: false;
  readonly bounds: Bounds;
  readonly minSize?: Size;
  readonly skipTaskbar?: boolean;
  /** Hidden unless told otherwise. */
  readonly shown?: boolean;
  /** Shown without taking the keyboard. */
  readonly inactive?: boolean;
}

export interface ShellWindows {
  /**
   * A new window for tabs; the caller loads its page, with which it is shown. The primary one becomes the current
   * one at once, any other when it gets the focus.
   */
  createWindow(options?: SecondaryWindowOptions): Promise<ShellWindow>;
  /** Lets a window that shows the UI without tabs, such as a task window, use the bridge until it closes. */
  registerWorkspaceWindow(window: ShellWindow): void;
  /** The window, in front; a new one when there is none. Undefined while quitting. */
  ensureOrvanWindow(): Promise<ShellWindow | undefined>;
  /** Opens a window or brings it to the front because the person wants that: they are told when it fails. */
  reopenOrvanWindow(): Promise<void>;
  focusOrvanWindow(options?: { readonly inactive?: boolean }): Promise<void>;
  /** Whether all windows are about to close, and nobody is being asked about it. */
  areClosing(): boolean;
  /** For developers who have changed the pages. */
  reloadShellWindows(): void;
}

/** How long a window counts as closing. One that takes longer is waiting for an answer of the person. */
const CLOSING_MS = 2000;

/** What the life of a window means for its tabs. */
export interface WindowTabs {
  /** A new window is ready for tabs. */
  opened(window: ShellWindow): void;
  /** False when the person wants to keep what a page of the window would lose. */
  askToLeave(window: ShellWindow): Promise<boolean>;
  /** Asks before the tabs of a window move, for what their pages would lose by it. */
  askToMove(window: ShellWindow): Promise<boolean>;
  /** Moves the tabs of a window that is about to close into another one. Never fails. */
  handOver(from: ShellWindow, to: ShellWindow): Promise<void>;
  /** A window has closed, and these tabs with it. Those of the primary one are in its heir. */
  closed(pageIds: readonly string[], window: ShellWindow, heir?: ShellWindow): void;
}

export function createShellWindows(parts: {
  readonly windows: Pick<Windows, 'open'>;
  readonly screens: Screens;
  readonly workspace: WorkspaceWindows;
  readonly listeners: Pick<WindowListeners, 'tell' | 'ask'>;
  readonly tabs: WindowTabs;
  /** Whether nothing else but its tabs is lost with the window, or the person wants to lose it. */
  readonly mayClose: (window: ShellWindow) => Promise<boolean>;
  readonly onboarding: OnboardingWindowPresentation;
  readonly firstPlace: FirstWindowPlace;
  readonly title: string;
  readonly theme: Pick<Theme, 'appWindowBackground' | 'newWindowBackground'>;
  /** Run before the UI's own scripts. */
  readonly pageScripts: () => readonly PageScript[];
  /** Brings the UI into a window that replaces the last one. */
  readonly fill: (window: ShellWindow) => Promise<void>;
  readonly showInDock: () => Promise<unknown>;
  readonly quitting: () => boolean;
  readonly showError: (title: string, message: string) => Promise<void>;
  /** Never shows or focuses a window. */
  readonly inBackground: boolean;
}): ShellWindows {
  const { workspace, screens, listeners, tabs, quitting } = parts;
  const { registry } = workspace;
  const inTurn = createSequence();
  /** The window that is closing, perhaps with a question that nobody has answered yet. */
  let asking: ShellWindow | undefined;
  const leavingSince = new WeakMap<ShellWindow, number>();

  async function createWindow(options?: SecondaryWindowOptions): Promise<ShellWindow> {
    const window = await (options ? openSecondary(options) : openPrimary());
    registry.register(window);
    parts.firstPlace.follow(window);
    if (!options) workspace.activateWorkspaceWindow(window);
    tabs.opened(window);
    // Whoever presses again meanwhile gets no second question.
    window.guardClose(createSingleFlight(() => leaveInTurn(window)));
    window.on('closed', () => {
      listeners.tell('leaving', window);
      const wasPrimary = window === registry.primary;
      const pageIds = workspace.windowClosed(window);
      tabs.closed(pageIds, window, wasPrimary ? registry.primary : undefined);
    });
    registerWorkspaceWindow(window);
    return window;
  }

  async function openPrimary(): Promise<ShellWindow> {
    const asCard = listeners.ask('showsOnboarding');
    const left = asCard ? undefined : parts.firstPlace.read();
    const usualOn = asCard ? onboardingWindowGeometry : mainWindowGeometry;
    const assumed = left ? geometryIn(left.bounds, left.bounds) : usualOn(screens.primary.workArea);
    const window = await open(assumed, parts.inBackground ? 'hidden' : 'focused');

    // The displays are only known once a first window is there.
    const { workArea } = screens.primary;
    const geometry = left
      ? geometryIn(left.bounds, workAreaMatching(screens, left.bounds))
      : usualOn(workArea);
    if (left || !isDeepStrictEqual(geometry, assumed))
      correctGeometry(window, geometry, left?.maximized).catch(() => {});
    if (asCard) parts.onboarding.openedAsCard(window, mainWindowGeometry(workArea));
    keepWindowOnDisplay(window, screens);
    return window;
  }

  async function openSecondary({ bounds, minSize, skipTaskbar, shown, inactive }: SecondaryWindowOptions) {
    const window = await open(
      { bounds, minSize: minSize ?? atMost(FULL_WINDOW_MIN_SIZE, bounds) },
      shown && !parts.inBackground ? (inactive ? 'inactive' : 'focused') : 'hidden',
    );
    if (skipTaskbar) await window.setInTaskbar(false);
    return window;
  }

  async function open(
    geometry: WindowGeometry,
    show: 'focused' | 'inactive' | 'hidden',
  ): Promise<ShellWindow> {
    const window = await parts.windows.open({
      title: parts.title,
      ...parts.theme.newWindowBackground(),
      ...geometry,
      show,
      awaitsPage: show === 'focused',
      // Until the page has painted, the window's own colour shows through.
      page: { partition: UI_PARTITION, local: true, scripts: parts.pageScripts(), background: 'transparent' },
    });
    // The system's choice of colours is only known once a first window is there.
    window.setBackground(parts.theme.appWindowBackground()).catch(() => {});
    return window;
  }

  function registerWorkspaceWindow(window: ShellWindow): void {
    function handleWorkspaceWindowFocus(): void {
      workspace.windowFocused(window);
      listeners.tell('focused', window);
    }

    workspace.add(window);
    window.on('focus', handleWorkspaceWindowFocus);
    window.on('closed', () => listeners.tell('closed', window));
    listeners.tell('opened', window);
    if (window.state.focused) handleWorkspaceWindowFocus();
  }

  /**
   * Lets windows close one after the other: tabs on their way into one that closes meanwhile would go with
   * it.
   */
  function leaveInTurn(window: ShellWindow): Promise<'close' | 'stay'> {
    if (quitting()) return Promise.resolve('close');
    leavingSince.set(window, Date.now());
    // Whoever waits must see what for.
    asking?.show().catch(() => {});
    const { promise, resolve, reject } = Promise.withResolvers<'close' | 'stay'>();
    inTurn(async () => {
      const answer = await handTabsOver(window);
      if (answer === 'stay') leavingSince.delete(window);
      resolve(answer);
      if (answer === 'close' && !window.state.closed)
        await new Promise<void>((closed) => window.on('closed', closed));
    }).catch(reject);
    return promise;
  }

  /**
   * Moves the primary window's tabs to the oldest window left, where they outlive it. Views die with their
   * window, so they move now.
   */
  async function handTabsOver(window: ShellWindow): Promise<'close' | 'stay'> {
    if (quitting()) return 'close';
    const heir = registry.windows.find((other) => other !== window && !other.state.closed);
    const moves = heir !== undefined && window === registry.primary;
    asking = window;
    const ask = async () =>
      (await parts.mayClose(window)) && (moves ? tabs.askToMove(window) : tabs.askToLeave(window));
    const mayClose = await ask().finally(() => (asking = undefined));
    if (!mayClose) return 'stay';
    if (moves && !heir.state.closed) await tabs.handOver(window, heir);
    return 'close';
  }

  const recreateWindow = createSingleFlight(async () => {
    await parts.showInDock();
    const window = await createWindow();
    await parts.fill(window);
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
      if (!quitting()) await parts.showError(`${BRAND_NAME} could not reopen`, errorMessage(error));
    }
  }

  async function focusOrvanWindow({ inactive = false } = {}): Promise<void> {
    const window = workspace.current;
    if (!window || window.state.closed || parts.inBackground) return;
    await parts
      .showInDock()
      .catch((error) => hostLog.warn(`Could not restore macOS Dock visibility: ${errorMessage(error)}`));
    await window.show({ focus: !inactive });
  }

  function areClosing(): boolean {
    const since = Date.now() - CLOSING_MS;
    const isClosing = (window: ShellWindow) => window.closing || (leavingSince.get(window) ?? 0) > since;
    return workspace.workspaceWindows.length > 0 && workspace.workspaceWindows.every(isClosing);
  }

  function reloadShellWindows(): void {
    for (const { page } of workspace.workspaceWindows) page.reload({ ignoreCache: true }).catch(() => {});
  }

  return Object.freeze({
    createWindow,
    registerWorkspaceWindow,
    ensureOrvanWindow,
    reopenOrvanWindow,
    areClosing,
    focusOrvanWindow,
    reloadShellWindows,
  });
}

export function tabsOfWindows(tabs: () => Tabs, dialogs: Pick<Dialogs, 'message'>): WindowTabs {
  return {
    opened: (window) => tabs().attachWindow(window),
    askToLeave: (window) => tabs().askToLeave(tabs().inWindow(window), 'window'),
    askToMove: (window) => mayMoveAll(tabs().inWindow(window), window, dialogs),
    // A site that never answers must not hold the window open.
    handOver: (from, to) => tabs().moveAllToWindow(from, to, (tab) => bringTab(tab, to, tabs())),
    closed(pageIds, window, heir) {
      tabs().pagesClosed(pageIds, window, heir);
      tabs().emitOpenBrowserPages();
    },
  };
}

async function correctGeometry(
  window: ShellWindow,
  { bounds, minSize }: WindowGeometry,
  maximized: boolean | undefined,
): Promise<void> {
  await window.setMinSize(minSize);
  if (!window.state.visible) await new Promise((resolve) => window.on('shown', resolve));
  // The engine has opened it as the last window of all was left, which may have been another.
  if (window.state.maximized && maximized === false) await window.restore();
  if (window.state.maximized) return;
  if (!isDeepStrictEqual(window.state.bounds, bounds)) await window.setBounds(bounds);
  if (maximized) await window.maximize();
}
