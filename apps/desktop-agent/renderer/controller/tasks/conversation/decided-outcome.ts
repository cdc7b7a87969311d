import { textOf } from '#shared/checks.ts';
import type { TaskResult } from '../../../contracts/tasks/task-turn.ts';
import type { PageParts } from '../../page-parts.ts';
import { isTurnWorking } from '../pending-turn.ts';

/**
 * The buttons under an outcome after which the task's next step waits for approval: the one that approves it, and the
 * sign-in that it may need.
 */
function nextStepActions({ resultFormat }: PageParts, { execution, executableCommand }: TaskResult) {
  if (execution?.reason !== 'permission_required') return [];
  return resultFormat
    .answerActionsForExecution({ ...execution, executableCommand })
    .filter(({ action }, index) => index === 0 || action === 'connect_google');
}

/** Tells in its task what came of a decision, wherever the user is by then and whatever they have asked since. */
export function captureOutcome(page: PageParts, taskId: string) {
  const output = page.outputs.capture(taskId);
  const isAlive = () => output.isAlive() || output.renew(page.taskLifecycle.captureTaskInteraction(taskId));
  const tell = (text: string) => void (isAlive() && output.append('assistant', text));
  return {
    output,
    isAlive,
    tell,
    commit(result: TaskResult, revision?: number): void {
      if (revision) page.conversationChanges.know(taskId, revision);
      // The result of the task is then that of the turn that runs.
      if (isTurnWorking(page, taskId)) {
        const text = page.conversation.resultConversationMessage(result);
        if (isAlive()) output.append('assistant', text, nextStepActions(page, result));
        return;
      }
      // "Retry" under the outcome means the request that was approved, whatever has been asked since.
      const command = textOf(result.executableCommand);
      if (command && output.isVisible())
        page.stores.task.patch({ currentTaskCommand: page.turns.redactSensitiveMessage(command) });
      if (isAlive()) page.outputs.commitResult(output, result);
      // The task's tab no longer says that it waits.
      page.browserChrome.renderOpenBrowserPages();
    },
  };
}
