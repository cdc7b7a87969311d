import { membersOf, textOf } from '#shared/checks.ts';
import type { ApprovedTask } from '../../../contracts/tasks/answers/chat-action-approval.ts';
import type { ActionButton } from '../../../contracts/tasks/conversation/conversation.ts';
import { feature } from '../../feature.ts';
import type { PageParts } from '../../page-parts.ts';
import { askNext } from '../follow-ups.ts';
import { hasPendingTurn } from '../pending-turn.ts';
import { captureOutcome } from './decided-outcome.ts';
import { settleTask, showDecision, withSavedDecision } from './decided-proposals.ts';

const TURN_CHECK_MS = 50;

/** Makes what the approve buttons of the conversation do. */
export function createApproval(page: PageParts, outputCommandFromDetails: () => string) {
  function captureTask(): ApprovedTask | null {
    const taskId = page.stores.task.snapshot().currentTaskId;
    if (!taskId) return null;
    const { output, isAlive, tell, commit } = captureOutcome(page, taskId);
    return {
      isAlive,
      isVisible: output.isVisible,
      tell,
      retireActions(approvalToken) {
        if (output.isVisible()) return retireShownActions(page, approvalToken);
        output.store((snapshot) => withSavedDecision(snapshot, approvalToken));
      },
      settle: (change) => settleTask(page, change),
      commit,
      beginStep: (approvalToken) => beginStep(taskId, approvalToken, output.isProjected),
    };
  }

  /** Shows the task at work, as soon as no turn does that: the last answer may still be written or saved. */
  function beginStep(taskId: string, approvalToken: string, isShown: () => boolean): () => void {
    let end: (() => void) | undefined;
    let isOver = false;

    function show(): void {
      if (isOver) return;
      if (hasPendingTurn(page, taskId)) page.schedulePageTimeout(show, TURN_CHECK_MS);
      else end = showStep(taskId, approvalToken, isShown);
    }

    show();
    return () => {
      isOver = true;
      end?.();
    };
  }

  /** The step runs under the name of the turn that asked for it, and can be stopped like it. */
  function showStep(taskId: string, approvalToken: string, isShown: () => boolean): (() => void) | undefined {
    const { scopes, tabs, task } = page.stores;
    const { turnId } = feature('proposals').get(approvalToken) ?? {};
    if (!turnId) return undefined;

    const { agentName } = membersOf(tabs.get(taskId)?.snapshot?.result?.execution);
    const execution = scopes.start(taskId, 'workspace', { turnId });
    const turn = { execution, cancelled: false, stopResponse: () => false };
    task.resources.workspaceTurns.set(taskId, turn);
    page.turns.syncWorkspaceGenerationControl();
    if (isShown()) {
      page.taskView.setTaskState('Working', 'is-working');
      page.conversation.appendRespondingMessage(textOf(agentName));
    }
    return () => {
      if (task.resources.workspaceTurns.get(taskId) === turn) task.resources.workspaceTurns.delete(taskId);
      scopes.finish(execution);
      page.turns.syncWorkspaceGenerationControl();
      if (!isShown()) return;
      page.taskView.setTaskState('');
      page.conversation.removeTransientWorkingMessage();
    };
  }

  const grant = feature('chatActionApproval').createGrantPermissionAndRetry({
    captureTask,
    outputCommandFromDetails,
    apiRequest: window.OrvanApi.request,
    runAgentTurn: (command, options) => askNext(page, command, options),
  });
  // What was asked while the step ran.
  return (button: ActionButton) => grant(button).finally(() => page.followUps.drain());
}

function retireShownActions(page: PageParts, approvalToken: string): void {
  showDecision(page, approvalToken);
}
