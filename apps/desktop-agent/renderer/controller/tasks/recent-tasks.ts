import type { TaskSwitcherController } from '../../contracts/tasks/composer/task-switcher.ts';
import { resultAuthenticationService } from '../../page/results/normalize-result.ts';
import { formatHistoryTime } from '../../page/utilities/text-utils.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';
import { turnSources } from './pending-turn.ts';

const COLLAPSED_KEY = 'orvan.taskSwitcherCollapsed';

export interface RecentTasks extends TaskSwitcherController {
  /** Opens the list of all saved tasks, or leaves it open. False when the screen could not be left for it. */
  showTaskHistory(): Promise<boolean>;
}

/** The list of recent tasks beside the workspace. */
export function createRecentTasks(page: PageParts): RecentTasks {
  const { task, workspace, privacy } = page.stores;
  const header = window.OrvanRenderer.surfaceState('taskHeader');
  const list = feature('taskSwitcher');
  const chrome = feature('taskSwitcherChrome');

  function setCollapsed(isCollapsed: boolean): void {
    const { taskSwitcherCollapsed } = workspace.setTaskSwitcherCollapsed(isCollapsed);
    localStorage.setItem(COLLAPSED_KEY, String(taskSwitcherCollapsed));
  }

  const closeTaskHistory = () => page.overlays.closeTaskHistory();

  async function showTaskHistory(): Promise<boolean> {
    if (isShown()) return true;
    const staysHere = page.assistant.isDefaultHomeSurface() || isNewTaskOnHome() || isTaskWithoutPage();
    if (!staysHere && !(await page.navigation.enterExclusiveWorkspaceSurface(null))) return false;
    workspace.setTaskHistoryOpen(true);
    chrome.resetSearch();
    setCollapsed(false);
    page.assistant.updateAssistantDockVisibility();
    await feature('taskHistoryMenu').migrateLegacyTaskHistory(window.OrvanApi.request);
    await recent.refreshTaskSwitcher();
    return true;
  }

  const toggleTaskHistory = () => (isShown() ? hide() : void showTaskHistory());

  function isShown(): boolean {
    const { taskHistoryOpen, taskSwitcherCollapsed } = workspace.snapshot();
    return taskHistoryOpen && !taskSwitcherCollapsed;
  }

  function hide(): void {
    closeTaskHistory();
    setCollapsed(true);
    workspace.setPrimaryNavigation(page.assistant.isDefaultHomeSurface() ? 'home' : '');
  }

  /** Whether Home is as after the key for a new task. The person may have gone to a tab since. */
  function isNewTaskOnHome(): boolean {
    return task.snapshot().draftOpen && workspace.snapshot().selectedTabDocumentKind === 'home';
  }

  function isTaskWithoutPage(): boolean {
    const { selectedTabDocumentKind, browserDocumentOwner } = workspace.snapshot();
    const isTask = selectedTabDocumentKind === 'task' && browserDocumentOwner === 'none';
    return isTask && task.snapshot().currentTaskId !== null;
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
        feature('taskExecution').taskPhaseSnapshot(taskId, turnSources(page.stores)),
      hasFollowUp: (taskId) => page.followUps.waiting(taskId).length > 0,
      hasProposal: (taskId) => feature('proposals').isWaiting(taskId),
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
    },
    format: {
      redact: page.conversation.redactSensitiveTaskText,
      authenticationService: (result) => resultAuthenticationService(result as object),
      failureStatus: (result) => page.resultFormat.taskFailureStatus(result as object),
      historyTime: formatHistoryTime,
      titleFromCommand: page.history.titleFromCommand,
    },
  });

  chrome.configureState(workspace);
  chrome.configure({
    onExpand: toggleTaskHistory,
    onCollapse: () => setCollapsed(true),
    onToggleSearch: toggleTaskHistory,
    onSearch: () => recent.renderFilteredTaskHistory(),
    onNewTask: () => void page.navigation.handleHomeNavigation(),
  });
  list.configure({ onSelect: (taskId) => void page.browser.openTaskDocument(taskId) });
  page.lifetime.add(() => recent.dispose());
  // What opens above the list has taken the key by then.
  page.lifetime.listen(document, 'keydown', (event) => {
    if (event.key !== 'Escape' || event.defaultPrevented || !isShown()) return;
    event.preventDefault();
    hide();
  });
  setCollapsed(localStorage.getItem(COLLAPSED_KEY) === 'true');
  return Object.freeze({ ...recent, showTaskHistory });
}
