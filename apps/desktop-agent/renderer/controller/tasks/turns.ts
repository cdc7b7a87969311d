import type { TaskExecutionController } from '../../contracts/tasks/task-execution-controller.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';

/** The one controller of turns, with everything of the page that it works on. */
export function createTurns(
  page: PageParts,
  openCommand: (target: string) => string,
): TaskExecutionController {
  const { stores } = page;
  return feature('taskExecution').createController({
    apiRequest: window.OrvanApi.request,
    bridge: window.orvanBrowser,
    view: stores.view,
    formatClockTime: window.OrvanFormatUtils.formatClockTime,
    activeNativeSpaceId: () => stores.workspace.snapshot().activeSpaceId,
    hasComposerContent,
    onPendingTurnChanged: () => undefined,
    openCommand,

    taskSessionState: stores.task,
    taskRuntime: stores.task.resources,
    browserSessionState: stores.browser,
    workspaceState: stores.workspace,
    taskTabs: stores.tabs,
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
    recording: page.recording,
    widgets: page.widgets,
    localAgents: page.localAgents,
  });
}

function hasComposerContent(): boolean {
  const field = document.querySelector<HTMLTextAreaElement>('#command');
  return Boolean(field?.value.trim()) || feature('chatAttachments').hasAttachments();
}
