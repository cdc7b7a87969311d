import { isRecord, textOf } from '#shared/checks.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import { NOT_CONFIRMED } from '#shared/turns/proposal.ts';
import type { Reason } from '#shared/turns/reasons.ts';
import type { ApprovalSources } from '../../../../contracts/tasks/answers/chat-action-approval.ts';
import type { ActionButton } from '../../../../contracts/tasks/conversation/conversation.ts';
import type { TaskResult } from '../../../../contracts/tasks/task-turn.ts';
import { grantPendingApproval, reviseCalendarInvitation, UNCONFIRMED } from './pending-approval.ts';
import { proposals } from './proposals.ts';

const LOST = 'I could not recover the approved task. Please start the task again.';
const UNREADABLE = 'This review could not be read. Request a fresh review.';
const EXPIRED = 'That approval expired. Please request it again.';
const REBUILDING =
  'That review is no longer valid. I’m rebuilding it so you can review the current plan before approving.';

/** Lets an approved step happen, and shows what came of it in the task that asked. */
export function createGrantPermissionAndRetry(sources: ApprovalSources) {
  const { apiRequest, runAgentTurn } = sources;

  return async function grantPermissionAndRetry(button: ActionButton): Promise<boolean | undefined> {
    if (button.dataset.reviewOperation === 'revise_calendar') return revise(button);
    await approve(button);
    return undefined;
  };

  /** Puts the review of the edited invitation in the place of the old one. */
  async function revise(button: ActionButton): Promise<boolean> {
    const { permission = '', calendarRevision = '{}', command = '' } = button.dataset;
    const task = sources.captureTask();
    const token = approvalToken(permission);
    if (!token) button.reviewError = UNREADABLE;
    if (!task || !token) return false;
    const { execution, error } = await reviseCalendarInvitation(
      apiRequest,
      token,
      JSON.parse(calendarRevision),
    );
    button.reviewError = error;
    if (!execution || !task.isAlive()) return false;
    task.retireActions(token);
    task.commit(approvedResult(execution, command));
    return true;
  }

  async function approve(button: ActionButton): Promise<void> {
    const task = button.disabled ? null : sources.captureTask();
    if (!task) return;
    const command = button.dataset.command || sources.outputCommandFromDetails();
    if (!button.dataset.permission || !command) return void task.tell(LOST);
    const token = approvalToken(button.dataset.permission);
    if (token === null) return void task.tell(UNREADABLE);

    const label = button.textContent;
    button.disabled = true;
    button.textContent = 'Approving…';
    const restore = () => {
      button.disabled = false;
      button.textContent = label;
    };

    const { threadId } = proposals.get(token) ?? {};
    const granted = await grantPendingApproval(apiRequest, token, threadId).finally(task.beginStep(token));
    if ('busy' in granted) return restore();
    if (!task.isAlive()) return;
    if (granted.ok) {
      task.retireActions(token);
      const { execution, revision, serverState } = granted;
      const result = approvedResult(execution, granted.command || command);
      // A sign-in that it asks for is offered as long as the runtime waits for it.
      task.commit({ ...result, ...(serverState && { serverState }) }, revision);
    } else if (granted.proposal) {
      // The news of it may still be on its way to this window, and must not be told twice.
      proposals.hear(granted.proposal);
      task.retireActions(token);
      // A step that still runs says so on its card, and how it ended is told by whoever approved it.
      const isTold = task.settle(granted.proposal) || ['refused', 'runs'].includes(granted.proposal.state);
      if (!isTold) task.tell(granted.error);
    } else if (granted.reason === UNCONFIRMED) {
      // A runtime that has ended can't tell it any more, and the card would go on saying that it was done.
      const standing = proposals.get(token);
      if (standing?.state === 'runs') proposals.hear({ ...standing, state: 'unknown' });
      task.retireActions(token);
      task.commit(unconfirmedResult(granted.reason, granted.error));
      button.textContent = NOT_CONFIRMED;
    } else if (granted.reason === 'approval_expired') {
      task.retireActions(token);
      task.tell(REBUILDING);
      if (task.isVisible()) await runAgentTurn(command, { suppressInitialUserMessage: true });
    } else {
      restore();
      task.tell(granted.error || EXPIRED);
    }
  }
}

/** Null when the button's permission cannot be read. */
function approvalToken(permission: string): string | null {
  try {
    const parsed: unknown = JSON.parse(decodeURIComponent(permission));
    return isRecord(parsed) ? textOf(parsed.approvalToken) : null;
  } catch {
    return null;
  }
}

function approvedResult(execution: Partial<TaskExecution>, executableCommand: string): TaskResult {
  const isDone = execution.ok === true;
  const fallback = isDone
    ? 'The approved browser work is ready for review.'
    : 'The approved browser work could not be completed.';
  return {
    ok: execution.ok !== false,
    mode: 'agent_turn',
    status: execution.needsUserInput ? 'needs_input' : isDone ? 'completed' : 'blocked',
    assistantMessage: execution.message || fallback,
    executableCommand,
    execution,
  };
}

function unconfirmedResult(reason: Reason, message: string): TaskResult {
  return {
    ok: false,
    mode: 'agent_turn',
    status: 'blocked',
    assistantMessage: message,
    execution: { ok: false, reason, message },
  };
}
