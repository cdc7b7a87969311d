import { pick, withoutAbsent } from '#shared/checks.ts';
import type { TaskExecutionController } from '../../contracts/tasks/task-execution-controller.ts';
import type { TaskLaunchOptions } from '../../contracts/tasks/task-turn.ts';
import { formatClockTime } from '../../page/utilities/format-utils.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';

const RELAYED_OPTIONS: readonly (keyof TaskLaunchOptions)[] = [
  'entrySurface',
  'forceTaskChatOpen',
  'personalAgentId',
  'personalAgentRevision',
  'personalAgentDraftId',
  'agentName',
  'agentBrief',
  'displayMessage',
  'taskTitle',
  'initialAssistantMessage',
  'pendingExecution',
];

/** The one controller of turns, with everything of the page that it works on. */
export function createTurns(
  page: PageParts,
  openCommand: (target: string) => string,
): TaskExecutionController {
  const { stores } = page;
  const turns = feature('taskExecution').createController({
    apiRequest: window.OrvanApi.request,
    bridge: window.orvanBrowser,
    view: stores.view,
    formatClockTime,
    activeNativeSpaceId: () => stores.workspace.snapshot().activeSpaceId,
    hasComposerContent,
    onPendingTurnChanged() {
      // Has the addresses fetched that buttons under the result may lead to.
      openCommand('atlassianHome');
      page.chatMenu.render();
      page.conversationChanges.turnEnded();
      feature('settingsAsk').refresh();
    },
    openCommand,
    continueWorkflowRun(result, taskId) {
      void page.taskWorkflowRecovery.restorePendingWorkflowApproval(result, taskId);
      void page.taskWorkflowRecovery.restoreJiraWorkflowRun(result, taskId);
    },

    taskSessionState: stores.task,
    taskRuntime: stores.task.resources,
    browserSessionState: stores.browser,
    workspaceState: stores.workspace,
    taskTabs: stores.taskTabs,
    taskExecutionScopes: stores.scopes,
    taskPrivacy: stores.privacy,
    presentation: window.OrvanTaskPresentation,

    conversation: page.conversation,
    taskView: page.taskView,
    taskLifecycle: page.taskLifecycle,
    history: page.history,
    streaming: page.streaming,
    resultFormat: page.resultFormat,
    billing: page.billing,
    preferences: window.OrvanPreferenceStorage,
    browserNavigationActions: page.browser,
    assistantActions: page.assistant,
    overlays: page.overlays,
    workspaceNavigation: page.navigation,
    todos: page.todos,
    refreshHomeSuggestions: () => void page.homeSuggestions.refresh({ preserveVisible: true }),
    recording: page.recording,
    widgets: page.widgets,
    localAgents: page.localAgents,
  });
  return page.document.isInternal ? Object.freeze({ ...turns, startNewTask: relayNewTask }) : turns;
}

/** Has the window start a task, for an internal document has none of its own. */
async function relayNewTask(command: string, contextUrl = '', launch: TaskLaunchOptions = {}): Promise<null> {
  const options = withoutAbsent(pick({ ...launch }, RELAYED_OPTIONS));
  await window.orvanBrowser?.internalAction?.({ type: 'start-task', command, contextUrl, options });
  return null;
}

function hasComposerContent(): boolean {
  const field = document.querySelector<HTMLTextAreaElement>('#command');
  return Boolean(field?.value.trim()) || feature('chatAttachments').hasAttachments();
}
