// Takes a tab to another window. Its page loads again there, so the person is asked before anything is lost.
import { BLANK_URL, isWebUrl } from '#shared/tabs/addresses.ts';
import type { Dialogs, Point, Screens, ShellWindow } from '#shell/types/index.ts';
import type { HostEvents } from '../../bridge/host-events.ts';
import {
  browserPageDestination,
  browserPageDetachDisposition,
  browserPageTitle,
  confirmClosing,
  holdsTypedText,
  isSavedAppPage,
  type Tab,
  type Tabs,
} from '../../tabs/contract.ts';
import type { WorkspaceWindows } from '../workspace-windows.ts';
import type { DraggedOutWindows } from './dragged-out-windows.ts';
import { GRAB_OFFSET, workspaceWindowBounds } from './geometry.ts';

type MoveResult =
  { readonly ok: true; readonly windowId: number } | { readonly ok: false; readonly reason: string };

export interface TabMoves {
  /** Why the tab cannot leave this window; the empty text when it can. */
  refusalFor(tab: Tab | undefined, source: ShellWindow): string;
  /** False when the page holds something that loading again would lose, and the person wants to keep it. */
  mayReload(tab: Tab): Promise<boolean>;
  /** Moves the tab and has that window select it. `x` is where on the screen it was dropped on the strip. */
  moveInto(tab: Tab, window: ShellWindow, x?: number): Promise<boolean>;
  /** A window without a tab, at the pointer unless told otherwise. */
  openWindow(at?: Point, grab?: Point): Promise<ShellWindow | undefined>;
  moveBrowserPageToNewWindow(tab: Tab, point?: Point, grab?: Point): Promise<MoveResult>;
}

export function createTabMoves(parts: {
  readonly tabs: Tabs;
  readonly workspace: Pick<WorkspaceWindows, 'contextOf'>;
  readonly draggedOut: DraggedOutWindows;
  readonly events: Pick<HostEvents, 'pushToPage'>;
  readonly screens: Screens;
  readonly dialogs: Pick<Dialogs, 'message'>;
  /** The window that shows the task next runs it. */
  readonly releaseTask: (taskId: string) => void;
  readonly warn: (failure: unknown) => void;
}): TabMoves {
  const { tabs, draggedOut, events, screens } = parts;

  function refusalFor(tab: Tab | undefined, source: ShellWindow): string {
    if (!tab || !tabs.isLive(tab) || tabs.windowOf(tab) !== source) return 'unavailable';
    const disposition = browserPageDetachDisposition(tab);
    return disposition === 'detach' ? '' : disposition;
  }

  async function mayReload(tab: Tab): Promise<boolean> {
    const { view, answersForm } = tab;
    if (tab.discardedPage || tab.currentUrl === BLANK_URL) return true;
    if (!answersForm && !(await wouldLose(tab))) return true;
    // The drop may have brought the other window in front of it.
    await draggedOut.bringToFront(view.window);
    const { button } = await parts.dialogs.message({
      window: view.window,
      kind: 'question',
      message: `Move “${browserPageTitle(tab)}” to another window?`,
      detail: answersForm
        ? 'This page answers a form that you sent. It loads again there without the form, and may show something else.'
        : 'The page loads again there, and what you typed into it may be lost.',
      buttons: ['Move tab', 'Keep it here'],
      defaultButton: 1,
      cancelButton: 1,
    });
    return button === 0;
  }

  async function moveInto(tab: Tab, window: ShellWindow, x?: number): Promise<boolean> {
    if (!tabs.isLive(tab) || window.state.closed) return false;
    if (x !== undefined)
      events.pushToPage(window.page, 'tabDrop', { pageId: tab.id, x: x - window.state.contentBounds.x });
    if (tabs.windowOf(tab) === window) return true;

    // Dropped between tabs, it is one of them from now on. An app's stays with its app.
    const { activeSpaceId } = parts.workspace.contextOf(window);
    if (x !== undefined && activeSpaceId !== undefined && !isSavedAppPage(tab))
      tabs.setPageSpace(tab.id, activeSpaceId);
    if (tab.taskOwnerId) parts.releaseTask(tab.taskOwnerId);
    await bringTab(tab, window, tabs).catch(parts.warn);
    if (!tabs.isLive(tab)) return false;
    // The page must know the tab before it is asked to select it.
    events.pushToPage(window.page, 'pages', tabs.listOpenBrowserPages(window));
    events.pushToPage(window.page, 'activatePage', tab.id);
    return true;
  }

  async function openWindow(at?: Point, grab = GRAB_OFFSET): Promise<ShellWindow | undefined> {
    const point = at ?? (await screens.pointer());
    return draggedOut.open(workspaceWindowBounds(point, screens.displayAt(point).workArea, grab));
  }

  async function moveBrowserPageToNewWindow(tab: Tab, at?: Point, grab?: Point): Promise<MoveResult> {
    const reason = refusalFor(tab, tab.view.window);
    if (reason) return { ok: false, reason };
    const window = await openWindow(at, grab);
    if (!window) return { ok: false, reason: 'window-unavailable' };
    if (!(await moveInto(tab, window))) {
      await window.destroy();
      return { ok: false, reason: 'window-closed' };
    }
    await draggedOut.bringToFront(window);
    return { ok: true, windowId: window.id };
  }

  return Object.freeze({ refusalFor, mayReload, moveInto, openWindow, moveBrowserPageToNewWindow });
}

/** Settles when the view is there: a slow site is watched loading in its new window. */
export async function bringTab(
  tab: Tab,
  window: ShellWindow,
  tabs: Pick<Tabs, 'moveToWindow' | 'isLive' | 'startBrowserViewNavigation'>,
): Promise<void> {
  const { promise: isLoading, resolve } = Promise.withResolvers<void>();
  const stop = tab.view.on('navigation-started', () => tab.view.window === window && resolve());
  const stillAwaited = tab.discardedPage || tab.currentUrl !== BLANK_URL ? '' : browserPageDestination(tab);
  const moved = tabs.moveToWindow(tab, window).then(() => {
    if (isWebUrl(stillAwaited) && tabs.isLive(tab)) tabs.startBrowserViewNavigation(tab, stillAwaited, {});
  });
  await Promise.race([moved, isLoading]).finally(stop);
}

/**
 * Asks before the tabs of a closing window go to another one, where their pages load again, if that would lose what the
 * person typed or the answer to a form. False when the window is to stay.
 */
export async function mayMoveAll(
  tabs: readonly Tab[],
  window: ShellWindow,
  dialogs: Pick<Dialogs, 'message'>,
): Promise<boolean> {
  const shown = tabs.filter((tab) => tab.userVisible && !tab.discardedPage);
  const isLost = await Promise.all(shown.map(async (tab) => tab.answersForm || (await wouldLose(tab))));
  const losing = shown.filter((_, index) => isLost[index]);
  return confirmClosing(losing, 'window', {
    window,
    dialogs,
    detail: (titles) =>
      `Its tabs move to another window, and their pages load again there. What you typed or sent in ${titles} may be lost.`,
  });
}

/**
 * Whether a move would lose something of a page. It is not left but loaded again, so one that objects is not asked
 * itself.
 */
async function wouldLose(tab: Tab): Promise<boolean> {
  return (await holdsTypedText(tab, 'moved')) || tab.view.objectsToLeaving({ toPerson: true });
}
