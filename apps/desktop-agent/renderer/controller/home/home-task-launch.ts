import type { LaunchLease } from '../../contracts/tasks/task-session.ts';
import type { TaskResult, TaskTurnOptions } from '../../contracts/tasks/task-turn.ts';
import { directBrowserUrl } from '../../page/utilities/url-utils.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';

export interface HomeTaskOptions
  extends Pick<
    TaskTurnOptions,
    | 'taskTitle'
    | 'privateSession'
    | 'attachments'
    | 'userMessageId'
    | 'suppressUserMessageCount'
    | 'displayMessage'
    | 'suppressInitialUserMessage'
    | 'goalEffect'
    | 'launchContext'
    | 'launchedId'
    | 'pendingExecution'
    | 'presentation'
    | 'execute'
    | 'onTaskCreated'
  > {
  /** A page to open for the task first. */
  readonly contextUrl?: string;
  readonly resetSession?: boolean;
  readonly speakResult?: boolean;
}

/** Makes a command the first turn of a new task. A newer launch takes the place of one that still waits. */
export function createHomeTaskLaunch(page: PageParts) {
  const { task, workspace, view } = page.stores;
  const launches = feature('taskExecution');
  const header = window.OrvanRenderer.surfaceState('taskHeader');
  const isCurrent = (lease: LaunchLease) => launches.isCurrentPreTaskLaunch(task, lease);

  async function runHomeTask(message: string, options: HomeTaskOptions = {}): Promise<TaskResult | null> {
    const command = message.trim();
    if (!command || !page.assistant.isNewTaskComposerSurface()) return null;
    const lease = launches.claimPreTaskLaunch(task);
    let phase = 0;
    try {
      // Home in a new tab still holds the task of the tab before, which would take the command for a follow-up.
      const holdsTask = Boolean(task.snapshot().currentTaskId);
      if ((options.resetSession || holdsTask) && !(await resetFor(lease))) return null;
      phase = workspace.beginShellPhase('task_launch');
      showLaunch(options.taskTitle || command);
      return await launch(command, options, lease);
    } catch (failure) {
      return page.turns.workspaceTurnFailure(failure);
    } finally {
      workspace.finishShellPhase(phase);
      launches.finishPreTaskLaunch(task, lease);
    }
  }

  async function resetFor(lease: LaunchLease): Promise<boolean> {
    const isReset = await page.turns.resetSession({
      skipBrowserClose: true,
      preserveConversation: true,
      preserveTaskInteractions: true,
      preTaskLaunchLease: lease,
    });
    return isReset && page.assistant.isNewTaskComposerSurface() && isCurrent(lease);
  }

  function showLaunch(title: string): void {
    header.patch('task-title', { children: page.history.titleFromCommand(title) });
    view.app?.classList.add('is-home-transitioning', 'is-task-transitioning');
  }

  async function launch(
    command: string,
    { contextUrl, resetSession: _reset, speakResult, ...options }: HomeTaskOptions,
    lease: LaunchLease,
  ): Promise<TaskResult | null> {
    const context = directBrowserUrl(contextUrl);
    if (context) {
      await page.browser.openShortcutUrl(context, { taskContext: true, forceTaskChatOpen: true });
      if (!isCurrent(lease)) return null;
    }
    const result = await page.turns.runAgentTurn(command, {
      ...options,
      fromHome: true,
      preTaskLaunchLease: lease,
      preserveBrowser: context !== '',
      activePageContext: context !== '',
    });
    if (speakResult && result) page.turns.runUiRecoverySteps(() => page.voice.speakResult(result));
    return result ?? null;
  }

  return Object.freeze({ runHomeTask });
}
