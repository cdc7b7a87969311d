import type { TaskSwitcherController } from '../../contracts/features/task-switcher.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';

const COLLAPSED_KEY = 'orvan.taskSwitcherCollapsed';

/** The list of recent tasks beside the workspace. */
export function createRecentTasks(page: PageParts): TaskSwitcherController {
  const { task, tabs, scopes, workspace, privacy } = page.stores;
  const header = window.OrvanRenderer.surfaceState('taskHeader');
  const list = feature('taskSwitcher');
  const chrome = feature('taskSwitcherChrome');

  function setCollapsed(isCollapsed: boolean): void {
    const { taskSwitcherCollapsed } = workspace.setTaskSwitcherCollapsed(isCollapsed);
    localStorage.setItem(COLLAPSED_KEY, String(taskSwitcherCollapsed));
  }

  function closeTaskHistory(): void {
    workspace.setTaskHistoryOpen(false);
    chrome.resetSearch();
  }

  function toggleSearch(): void {
    if (workspace.snapshot().taskHistoryOpen) closeTaskHistory();
    else workspace.setTaskHistoryOpen(true);
    void recent.refreshTaskSwitcher();
  }

  const recent = feature('taskSwitcherFeature').init({
    task: {
      getStatus: () => header.get('task-state'),
      getTitle: () => header.get('task-title').children ?? '',
      getCurrentId: () => task.snapshot().currentTaskId,
      getDraftOpen: () => task.snapshot().draftOpen,
      getInitialCommand: () => task.snapshot().currentTaskInitialCommand,
      getCommand: () => task.snapshot().currentTaskCommand,
      getStartedAt: () => task.snapshot().clientTaskStartedAt,
      getActionCommands: () => task.snapshot().actionCommands,
      getPhaseSnapshot: (taskId) =>
        feature('taskExecution').taskPhaseSnapshot(taskId, {
          tabs,
          executionScopes: scopes,
          workspaceTurns: task.resources.workspaceTurns,
        }),
      privacy,
    },
    shell: { state: workspace },
    history: {
      getQuery: () => chrome.getQuery(),
      request: window.OrvanApi.request,
      close: closeTaskHistory,
    },
    view: {
      render: list.render,
      updateCurrent: list.updateCurrent,
      setVisible: (isVisible) => page.taskView.setTaskSwitcherVisible(isVisible),
      setCollapsed,
      isDefaultHome: () => page.assistant.isDefaultHomeSurface(),
      resetDetailScroll: () => page.taskView.resetViewportPosition(),
    },
    format: {
      redact: page.conversation.redactSensitiveTaskText,
      authenticationService: () => '',
      failureStatus: (result) => page.resultFormat.taskFailureStatus(result as object),
      historyTime: window.OrvanTextUtils.formatHistoryTime,
      titleFromCommand: page.history.titleFromCommand,
    },
  });

  chrome.configureState(workspace);
  chrome.configure({
    onExpand: () => setCollapsed(false),
    onCollapse: () => setCollapsed(true),
    onToggleSearch: toggleSearch,
    onSearch: () => recent.renderFilteredTaskHistory(),
    onNewTask: () => void page.navigation.handleHomeNavigation(),
  });
  list.configure({ onSelect: (taskId) => void page.browser.openTaskDocument(taskId) });
  page.lifetime.add(() => recent.dispose());
  setCollapsed(localStorage.getItem(COLLAPSED_KEY) === 'true');
  return recent;
}
