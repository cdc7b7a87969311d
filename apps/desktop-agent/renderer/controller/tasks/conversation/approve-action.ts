import type { ApprovedTask } from '../../../contracts/tasks/answers/chat-action-approval.ts';
import type { ActionButton } from '../../../contracts/tasks/conversation/conversation.ts';
import { feature } from '../../feature.ts';
import type { PageParts } from '../../page-parts.ts';
import { askNext } from '../follow-ups.ts';
import { showApprovedWork } from './approved-work.ts';
import { captureOutcome } from './decided-outcome.ts';
import { settleTask, showDecision, withSavedDecision } from './decided-proposals.ts';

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
      beginStep: (approvalToken) => beginStep(taskId, approvalToken),
    };
  }

  /** Shows an approved step as the work of the turn that asked for it, so that it can be stopped like it. */
  function beginStep(taskId: string, approvalToken: string): () => void {
    const { turnId } = feature('proposals').get(approvalToken) ?? {};
    return turnId ? showApprovedWork(page, taskId, turnId) : () => undefined;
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
