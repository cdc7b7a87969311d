import { parseWebUrl } from '#shared/web/web-url.ts';
import type { TaskExecutionCollaborators } from '../../../contracts/tasks/task-execution-collaborators.ts';
import type { TaskExecutionController } from '../../../contracts/tasks/task-execution-controller.ts';
import type { LaunchLease } from '../../../contracts/tasks/task-session.ts';
import type { TaskLaunchOptions, TaskResult } from '../../../contracts/tasks/task-turn.ts';
import {
  claimPreTaskLaunch,
  finishPreTaskLaunch,
  isCurrentPreTaskLaunch,
} from '../session/pre-task-launch.ts';
import { watchTabOnScreen } from './tab-on-screen.ts';

/** What a turn needs to be about the page that was opened for it. */
const ON_PAGE = { preserveBrowser: true, activePageContext: true } as const;

/** Starts tasks from anywhere in the workspace. The newest start is the one that runs. */
export function createTaskLaunch(
  {
    taskSessionState: session,
    browserSessionState,
    workspaceState,
    browserNavigationActions: browser,
    workspaceNavigation,
  }: TaskExecutionCollaborators,
  { resetSession, runAgentTurn }: Pick<TaskExecutionController, 'resetSession' | 'runAgentTurn'>,
): Pick<TaskExecutionController, 'startNewTask'> {
  async function startNewTask(command: string, contextUrl = '', options: TaskLaunchOptions = {}) {
    const pageUrl = parseWebUrl(contextUrl) ? contextUrl : '';
    if (options.taskId) return continueTask(command, pageUrl, options);
    const lease = claimPreTaskLaunch(session);
    try {
      return await launch(command, pageUrl, options, lease);
    } finally {
      finishPreTaskLaunch(session, lease);
    }
  }

  async function continueTask(command: string, pageUrl: string, options: TaskLaunchOptions) {
    if (!pageUrl) return runAgentTurn(command, options);
    await browser.openShortcutUrl(pageUrl, { taskContext: true, taskOwnerId: options.taskId });
    return runAgentTurn(command, { ...options, ...ON_PAGE });
  }

  async function launch(command: string, pageUrl: string, options: TaskLaunchOptions, lease: LaunchLease) {
    const preTaskLaunchLease = lease;
    const isCurrent = () => isCurrentPreTaskLaunch(session, lease);
    if (workspaceNavigation.hasFullPageWorkspaceSurface()) {
      const isTaken = await workspaceNavigation.enterExclusiveWorkspaceSurface();
      if (!isTaken || !isCurrent()) return null;
    }
    const hasTurnedAway = watchTabOnScreen({ browserSessionState, workspaceState });
    const isReset = await resetSession({ preserveConversation: true, preTaskLaunchLease });
    if (!isReset || !isCurrent()) return null;
    if (pageUrl) {
      const { sessionEpoch } = session.snapshot();
      const { forceTaskChatOpen } = options;
      await browser.openShortcutUrl(pageUrl, { taskContext: true, forceTaskChatOpen });
      if (session.snapshot().sessionEpoch !== sessionEpoch || !isCurrent()) return null;
      return runAgentTurn(command, { ...options, ...ON_PAGE, preTaskLaunchLease });
    }
    const startsUnseen = hasTurnedAway();
    return runAgentTurn(command, { ...options, ...openingOf(options), preTaskLaunchLease, startsUnseen });
  }

  return Object.freeze({ startNewTask });
}

/** What a personal agent says first, as the beginning of its task; nothing for any other. */
function openingOf({
  initialAssistantMessage,
  pendingExecution,
  personalAgentId,
  personalAgentDraftId,
}: TaskLaunchOptions): TaskLaunchOptions {
  const speaksFirst = initialAssistantMessage && pendingExecution?.presentation === 'conversation';
  if (!speaksFirst || !(personalAgentId || personalAgentDraftId)) return {};
  const opening: TaskResult = {
    ok: false,
    status: 'needs_input',
    assistantMessage: initialAssistantMessage,
    execution: {
      ...pendingExecution,
      ok: false,
      action: 'personal_agent',
      needsUserInput: true,
      initialMessageRole: 'assistant',
    },
  };
  return { suppressInitialUserMessage: true, execute: () => opening };
}
