import type {
  AddressFocus,
  AssistantOperations,
  BrowserTaskOperations,
} from '../../../contracts/tabs/beside-tasks/operations.ts';
import { standIn } from '../../../page/inert-api.ts';
import { feature } from '../../feature.ts';
import type { ControllerArea, PageParts } from '../../page-parts.ts';

export interface TabsBesideTasksParts {
  readonly browserTasks: BrowserTaskOperations;
  readonly assistant: AssistantOperations;
  readonly addressFocus: AddressFocus;
}

export const tabsBesideTasksArea: ControllerArea<TabsBesideTasksParts> = {
  parts: {
    browserTasks: (page) =>
      standIn('browser', {
        openWorkflowTeachingBrowser: () => page.browser.openNewBrowserTab({ url: 'about:blank' }),
        scheduleLoginContinuationCheck: () => undefined,
        reconcileApprovalWithAuthenticationPage: () => undefined,
        completeOAuthCallback: async () => false,
        prepareBrowserWorkspace({ taskContext = page.browser.selectedTaskOwnsSurface() } = {}) {
          page.stores.browser.beginEpoch('workspaceNavigationEpoch');
          page.navigation.closeFullPageWorkspaceSurfaces();
          page.taskView.setPrimaryNavigation('');
          if (taskContext) page.browser.enterCompactBrowserTaskMode();
          else page.browser.exitCompactBrowserTaskMode();
          return taskContext;
        },
        canSwitchDirectBrowserTabInPlace: () => false,
        closeBrowserToWorkspace: () => page.navigation.handleHomeNavigation(),
        setBrowserTaskContext(enabled) {
          page.stores.workspace.setBrowserDocumentOwner(enabled ? 'task' : 'direct');
        },
        restoreBrowserSplitPreference: () => undefined,
        syncBrowserResizeHandle: () => undefined,
        openContextLink: (link) => void page.browser.openNewBrowserTab({ ...link, taskContext: false }),
        openLoginForExecution: (execution, title) => page.turns.openLoginForExecution(execution, title),
        prepareBrowserForResult: (result) => page.turns.prepareBrowserForResult(result),
        openExternalAuthorizationUrl: (url) => page.turns.openExternalAuthorizationUrl(url),
      }),
    assistant: createAbsentAssistant,
    addressFocus: ({ stores: { view } }) =>
      standIn('addressFocus', {
        createRequest: () => ({}),
        start: () => view.browserAddress?.focus(),
        bind: async () => view.browserAddress?.focus(),
        finishCreation: () => undefined,
        release: () => view.browserAddress?.blur(),
      }),
  },
  overlays: () => ({ closeToolbarPopovers: () => undefined }),
  start: hideUnansweredActions,
};

/** The conversation beside a website; what the page asks about Home is answered here all the same. */
function createAbsentAssistant(page: PageParts): AssistantOperations {
  const { task, tabs, browser, workspace } = page.stores;
  const activate = (pageId: string | null) => void browser.patch({ activeBrowserViewId: pageId });

  function isDefaultHomeSurface(): boolean {
    const { primaryNavigation, selectedTabDocumentKind: kind } = workspace.snapshot();
    const isHome = kind === 'home' || (!kind && !task.snapshot().currentTaskId);
    return primaryNavigation === 'home' && isHome && !page.navigation.hasFullPageWorkspaceSurface();
  }

  return standIn('assistant', {
    isDefaultHomeSurface,
    isNewTaskComposerSurface: () => isDefaultHomeSurface() || task.snapshot().draftOpen,
    hasDirtySessionForHomeReturn: () => Boolean(task.snapshot().currentTaskId) || task.snapshot().draftOpen,
    currentTaskBelongsToBrowserView: () => false,
    pageChatUrl: () => '',
    showPageChat: () => undefined,
    updateAssistantDockVisibility: () => undefined,
    setBrowserComposerOpen: () => undefined,
    browserConversationOwner(pageId) {
      const taskId = tabs.resolveTaskId(pageId);
      return taskId ? { kind: 'task', id: taskId } : { kind: 'page', id: pageId };
    },
    taskConversationIsProjected: (taskId, pageId) =>
      task.snapshot().currentTaskId === taskId && browser.isPageShown(pageId),
    detachWorkspaceTaskForBrowserSwitch: () => undefined,
    activateTaskConversationView: activate,
    activateBrowserAssistantThread: activate,
    restoreWorkspaceTaskForBrowserView: async () => false,
    carryPageChatTo: () => false,
    saveBrowserAssistantThread: () => undefined,
    restoreBrowserAssistantThread: () => undefined,
    syncBrowserAssistantVisibility: () => undefined,
    watchPageChatChoice: () => () => undefined,
    releasePageChat: () => '',
    reopenPageChat: () => undefined,
    hidePageChat: () => undefined,
    askPageChat: () => undefined,
    projectTaskBrowserComposer: () => undefined,
    syncBrowserComposerOverlay: () => undefined,
    restoreBrowserAssistantWidthPreference: () => undefined,
  });
}

/** Hides the buttons that nothing answers yet: to connect an account, record steps, control the music. */
function hideUnansweredActions(): void {
  feature('conversation').setActionVisibility(({ action, authorizationUrl, continuation }) =>
    action ? action === 'grant_permission' : !authorizationUrl && !continuation,
  );
}
