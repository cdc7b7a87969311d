/*
 * Answers the pages' calls for putting tabs away and getting closed ones back. What a page sends
 * is narrowed by the shared checks or `Number` before it reaches `tabs`, which does the work; the
 * handlers only shape the answer around `ok`.
 */
import { listOf, membersOf, textOf } from '#shared/checks.ts';
import type { MainIpc } from '../../bridge/main-ipc.ts';
import type { WorkspaceWindows } from '../../windows/contract.ts';
import type { PageList } from '../page-list.ts';
import type { TabSession } from '../session/tab-session.ts';
import type { TabStore } from '../tab-store.ts';
import type { TabClosing } from './closing.ts';
import type { TabMinimizing } from './minimizing.ts';

/** The methods through which pages put tabs away and get closed ones back. */
export function answerClosingMethods(
  ipc: MainIpc,
  tabs: TabClosing & TabMinimizing & PageList & Pick<TabStore, 'get'> & Pick<TabSession, 'otherWindowKeys'>,
  workspace: Pick<WorkspaceWindows, 'current' | 'contextOf'>,
): void {
  ipc.handle('orvan-browser:ask-to-leave-pages', async (_, ids) => {
    // Ids without a tab drop out, so two known ids and an unknown one are asked about as 'tabs',
    // and unknown ids alone give `ok: true`.
    const closing = listOf(ids).flatMap((id) => tabs.get(textOf(id)) ?? []);
    return { ok: await tabs.askToLeave(closing, closing.length > 1 ? 'tabs' : 'tab') };
  });
  ipc.handle('orvan-browser:minimize-page', async (_, id) => {
    // Read before the await, as another window may be current once the page is minimized.
    const window = workspace.current;
    return { ok: await tabs.minimizeBrowserPage(textOf(id)), pages: tabs.listOpenBrowserPages(window) };
  });
  ipc.handle('orvan-browser:window-keys', () => {
    const own = workspace.current ? workspace.contextOf(workspace.current).key : '';
    return { ok: true, own, others: tabs.otherWindowKeys(own) };
  });
  ipc.handle('orvan-browser:recently-closed', () => ({ ok: true, entries: tabs.recentlyClosed() }));
  ipc.handle('orvan-browser:recently-closed-reopen', async (_, given, options) => {
    // `Number(null)` is 0, which would reopen the newest entry; NaN matches none.
    const index = Number(given ?? Number.NaN);
    const reopened = membersOf(options).withWindow === true && (await tabs.reopenClosedWindow(index));
    return { ok: reopened || tabs.reopenRecentlyClosed(workspace.current, index) };
  });
}
