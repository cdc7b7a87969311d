import type {
  AssistantOperations,
  BrowserTaskOperations,
} from '../../../contracts/tabs/beside-tasks/operations.ts';
import { standIn } from '../../../page/inert-api.ts';
import { feature } from '../../feature.ts';
import type { ControllerArea, PageParts } from '../../page-parts.ts';

export interface TabsBesideTasksParts {
  readonly browserTasks: BrowserTaskOperations;
  readonly assistant: AssistantOperations;
}

export const tabsBesideTasksArea: ControllerArea<TabsBesideTasksParts> = {
  parts: {
    browserTasks: (page) =>
      standIn('browser', {
        openWorkflowTeachingBrowser: () => page.browser.openNewBrowserTab({ url: 'about:blank' }),
        scheduleLoginContinuationCheck: () => undefined,
        enterCompactBrowserTaskMode: () => undefined,
        openLoginForExecution: (execution, title) => page.turns.openLoginForExecution(execution, title),
        prepareBrowserForResult: (result) => page.turns.prepareBrowserForResult(result),
        openExternalAuthorizationUrl: (url) => page.turns.openExternalAuthorizationUrl(url),
      }),
    assistant: createAbsentAssistant,
  },
  overlays: () => ({ closeToolbarPopovers: () => undefined }),
  start: hideUnansweredActions,
};

/** The conversation beside a website; what the page asks about Home is answered here all the same. */
function createAbsentAssistant(page: PageParts): AssistantOperations {
  const { task, workspace } = page.stores;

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
  });
}

/** Hides the buttons that nothing answers yet: to connect an account, record steps, control the music. */
function hideUnansweredActions(): void {
  feature('conversation').setActionVisibility(({ action, authorizationUrl, continuation }) =>
    action ? action === 'grant_permission' : !authorizationUrl && !continuation,
  );
}
