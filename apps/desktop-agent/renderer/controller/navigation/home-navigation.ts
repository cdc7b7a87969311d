import type { HomeEntryOptions } from '../../contracts/core/operations.ts';
import { keepTypingUntilShown } from '../../page/start/early-typing.ts';
import { HOME_ADDRESS, HOME_TAB_ID } from '../../page/workspace/tab-document.ts';
import type { PageParts } from '../page-parts.ts';
import { PAGE_CLASSES } from './home-screen.ts';
import type { TaskExits } from './task-exits.ts';

export interface HomeNavigationParts {
  readonly exits: TaskExits;
  readonly enterInternalHomeBrowser: (options?: HomeEntryOptions) => Promise<boolean>;
}

/** The way Home, from wherever the user is. */
export function createHomeNavigation(
  page: PageParts,
  { exits, enterInternalHomeBrowser }: HomeNavigationParts,
) {
  const { task, browser, workspace, view } = page.stores;
  const assistantPanel = window.OrvanRenderer.surfaceState('browserAssistantPanel');

  /** Leads Home. Whoever goes on typing at once types for Home, however they went there. */
  function handleHomeNavigation(): Promise<boolean> {
    const field = page.keyboard.isInAddress(HOME_ADDRESS) ? view.browserAddress : view.startInput;
    return keepTypingUntilShown(HOME_TAB_ID, leaveForHome(), (shown) => shown === field);
  }

  async function leaveForHome(): Promise<boolean> {
    const isCollapsedForAssistant = page.sidebar.hasAutoCollapseReason('browser-assistant');
    clearTheWay();
    if (page.sidebar.isCollapsed() && !isCollapsedForAssistant) page.sidebar.keepCollapsed();
    page.navigation.closeFullPageWorkspaceSurfaces();
    return goHome();
  }

  function clearTheWay(): void {
    page.addressFocus.release();
    // A task that is still being opened must not take the user away again.
    task.patch({ taskRestoreEpoch: task.snapshot().taskRestoreEpoch + 1 });
    workspace.cancelTaskRestores();
    view.app?.classList.remove(...PAGE_CLASSES, 'is-browser-assistant-open');
    const { workspaceNavigationEpoch, browserOverlayEpoch } = browser.snapshot();
    browser.patch({
      workspaceNavigationEpoch: workspaceNavigationEpoch + 1,
      browserOverlayEpoch: browserOverlayEpoch + 1,
      browserViewSuspendedForOverlay: false,
    });
    page.browserSurface.invalidate();
    workspace.setTaskSwitcherCollapsed(true);
    page.assistant.hidePageChat();
    assistantPanel.patch('browser-assistant-panel', { hidden: true });
    page.sidebar.releaseFromAssistant();
  }

  async function goHome(): Promise<boolean> {
    if (page.assistant.isDefaultHomeSurface()) return enterInternalHomeBrowser();
    if (task.snapshot().draftOpen) return exits.returnDraftToHome();
    if (currentTaskOwnsSurface()) return exits.returnTaskToHome();

    // From a page of the browser, Home is another tab: only a task that is held must be let go.
    const isBrowsing = browser.isBrowserPanelVisible();
    const mustReset = !isBrowsing || page.assistant.hasDirtySessionForHomeReturn();
    // Going Home ends no task: what it waits for and what was attached to it stay.
    const reset = { preserveConversation: true, skipBrowserClose: isBrowsing };
    const leftTabId = workspace.snapshot().selectedTabId;
    if (mustReset && !(await page.turns.resetSession(reset))) return false;
    // The user may have chosen another tab meanwhile.
    const { selectedTabId } = workspace.snapshot();
    const hasMoved = ![leftTabId, '', 'workspace'].includes(selectedTabId);
    return !hasMoved && !page.browserSurface.isPending() && enterInternalHomeBrowser();
  }

  function currentTaskOwnsSurface(): boolean {
    const isTaskShown = workspace.snapshot().selectedTabDocumentKind === 'task';
    const { taskOwnsBrowserDocument } = workspace.presentation();
    return Boolean(task.snapshot().currentTaskId) && (isTaskShown || taskOwnsBrowserDocument);
  }

  return Object.freeze({
    handleHomeNavigation,
    handleHeaderBack() {
      const { personalAgentDraftId: id, agentName: name } = task.snapshot().currentExecution ?? {};
      if (id) return void page.documents.openNativeAgentBuilderDocument({ id, profile: { name } });
      const target = page.browserNavigation.headerBack();
      if (target === 'page') void page.browserNavigation.navigateBrowserPage('back');
      else void keepTypingUntilShown(HOME_TAB_ID, exits.returnTaskToHome());
    },
  });
}
