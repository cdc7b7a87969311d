import { spaceOfPage } from '#shared/tabs/pages.ts';
import { HOME_TAB_ID } from '../../page/workspace/tab-document.ts';
import type { PageParts } from '../page-parts.ts';
import { focusOnceUsable } from './focus-once-usable.ts';
import { createTypingPlace } from './typing-place.ts';

/**
 * The mark that the page's storage has while the Tasks page is open. The host knows only that the UI draws
 * the area, as it also does for a moment elsewhere.
 */
const TASKS_OPEN = 'orvanta.tasksOpen';

const TAB_COMES_WITHIN_MS = 10_000;

/** What the page does once it is complete: read how the runtime stands, then show the first screen. */
export function startPage(page: PageParts): void {
  const { view } = page.stores;
  void page.turns.loadActionConfig();
  if (view.app) view.app.dataset.rendererReady = 'true';
  page.turns.refreshStatus().catch((failure: unknown) => {
    window.OrvanRenderer.surfaceState('taskHeader').patch('runtime-state', { children: 'Unavailable' });
    view.statusEl.textContent = failure instanceof Error ? failure.message : String(failure);
  });
  const hadTasksOpen = sessionStorage.getItem(TASKS_OPEN) !== null;
  page.lifetime.add(
    page.stores.workspace.subscribe(({ todoQueueCollapsed }) => {
      if (todoQueueCollapsed) sessionStorage.removeItem(TASKS_OPEN);
      else sessionStorage.setItem(TASKS_OPEN, 'true');
    }),
  );
  page.schedulePageTimeout(() => void showFirstScreen(page, hadTasksOpen), 0);
}

async function showFirstScreen(page: PageParts, hadTasksOpen: boolean): Promise<void> {
  if (page.document.isInternal) return void page.documents.showFirstRoute();
  const { browser, workspace, view } = page.stores;
  const { workspaceNavigationEpoch: epoch } = browser.snapshot();
  const composer = document.querySelector<HTMLTextAreaElement>('#command');
  const taskPlace = composer && createTypingPlace(page, composer);
  let awaitsTab = false;
  try {
    // Their places are among the pages.
    await page.browser.refreshOpenBrowserPages();
    await page.tabStrip.restoreTaskTabs();
    // The Space that was used last may be that of another window.
    const left = await findSelectedPage(page);
    if (left?.taskOwnerId) await taskPlace?.keepFromPage(left.id, { isFirst: true });
    else if (left) await page.askComposer.keepFromPage(left.id);
    if (left && !left.incognito) await page.spaces.beginIn(spaceOfPage(left));
    if (hadTasksOpen && (await returnToTasks(page))) return;
    // The host is about to bring what such a window was made for, unless this page was loaded again.
    if (document.documentElement.dataset.orvantaTabWindow) {
      awaitsTab = !(await showSelectedPage(page));
      return;
    }
    // What is restored, and what the user opens first, belongs to the active Space.
    await page.spaces.whenLoaded();
    // The task shown last may have been that of another window.
    const selected = await findSelectedPage(page);
    if (!selected || selected.taskOwnerId) await page.history.restoreLastWorkspaceSession();
    // A task that was interrupted has not noted yet which page it works on.
    if (selected?.taskOwnerId && isConversationAlone(page, selected.taskOwnerId))
      await page.browser.openExistingBrowserPage(selected.id);
    const isOvertaken = browser.snapshot().workspaceNavigationEpoch !== epoch;
    // Whoever has pressed Home meanwhile is there, and wants to stay.
    const hasChosenHome = workspace.snapshot().selectedTabId === HOME_TAB_ID;
    const isHome = !isOvertaken && !hasChosenHome && page.assistant.isDefaultHomeSurface();
    if (isHome && !(await showSelectedPage(page))) await page.navigation.enterInternalHomeBrowser();
  } finally {
    await page.addressBox.returnToTyping();
    await page.askComposer.returnToTyping();
    // A window that can't show its first screen must not stay hidden for it.
    focusOnceUsable(view.app, page.lifetime);
    await window.OrvanShellPresentation.finish();
    if (awaitsTab) await firstTabIsShown(page);
    void window.OrvanStartup?.navigationReady?.();
  }
}

/** Waits until the first tab is on screen. What was typed for that comes before a new task. */
function firstTabIsShown({ lifetime, stores: { workspace } }: PageParts): Promise<void> {
  return new Promise((resolve) => {
    const look = ({ selectedTabId, pendingTabId } = workspace.snapshot()) => {
      if (selectedTabId && !pendingTabId) resolve();
    };
    setTimeout(resolve, TAB_COMES_WITHIN_MS);
    lifetime.add(workspace.subscribe(look));
    look();
  });
}

/** What the host shows, still that of the page before when this one was loaded again. */
const shownSurface = async () => window.orvanBrowser?.getSurfacePresentation?.().catch(() => null);

/**
 * Brings the tasks back. They lie over the tab, which must not get the keyboard first. No other screen of the workspace
 * stays.
 */
async function returnToTasks({ stores: { workspace }, todos }: PageParts): Promise<boolean> {
  const surface = await shownSurface();
  if (surface?.documentKind !== 'workspace') return false;
  workspace.commitSurfacePresentation(surface);
  await todos.openTasksPage();
  return true;
}

function isConversationAlone({ stores: { task, taskTabs, workspace } }: PageParts, taskId: string): boolean {
  const { selectedTabId, selectedTabDocumentKind: kind } = workspace.snapshot();
  return task.snapshot().currentTaskId === taskId && selectedTabId === taskTabs.url(taskId) && kind !== 'web';
}

/**
 * Returns to the tab that was on screen when the application was left, or until this page was loaded again. False
 * without one, or when it cannot be shown.
 */
async function showSelectedPage(page: PageParts): Promise<boolean> {
  const selected = (await findSelectedPage(page)) ?? (await findSelectedTask(page));
  if (!selected) return false;
  page.stores.workspace.setTaskSwitcherCollapsed(true);
  return page.browser.openExistingBrowserPage(selected.id).then(
    () => true,
    () => false,
  );
}

async function findSelectedPage({ stores: { browser } }: PageParts) {
  const surface = await shownSurface();
  // Of an empty tab, or one behind the tasks, the host shows no page.
  const shownId = surface?.nativePageId || surface?.committedTabId;
  return browser
    .snapshot()
    .openBrowserPageState.find(({ id, active }) => (shownId ? id === shownId : active));
}

async function findSelectedTask({ stores: { taskTabs } }: PageParts) {
  return taskTabs.get(taskTabs.taskId((await shownSurface())?.committedTabId));
}
