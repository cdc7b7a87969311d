// Brings an invitation before the user: the first time, and again after they have edited it.

import { logFailure } from '#common/storage/storage-trouble.ts';
import { listOf, membersOf, pick, textOf } from '#shared/checks.ts';
import type { InvitationPlan } from '#shared/integrations/contract.ts';
import { systemCalendarTimeZone } from '#shared/local-time.ts';
import type { PendingTask, TaskExecution } from '#shared/turns/execution.ts';
import type { Reason } from '#shared/turns/reasons.ts';
import type { HostedAI } from '../../hosted/ai/hosted-ai.ts';
import type { RuntimeServices } from '../../runtime/services.ts';
import { attachApprovalChallenge } from '../../turns/approvals/approval-challenge.ts';
import { editedInvitation, taskOfInvitation } from '../../turns/approvals/edited-invitation.ts';
import { moveOn } from '../../turns/approvals/move-on.ts';
import { withRevisedProposal } from '../../turns/approvals/settled-result.ts';
import { canStillRun } from '../approval.ts';
import { otherAccountNote } from '../google/account.ts';
import type { GoogleApps } from '../google-apps.ts';
import type { ApiInvites } from './api-invites.ts';
import { calendarInviteDraftFields, SEND_INVITE } from './invite-fields.ts';
import {
  googleCalendarInvitationReview,
  googleCalendarInvitePlan,
  invitationApprovalRequest,
} from './invite-plan.ts';
import { wallTimeAt } from './zoned-time.ts';

export interface InviteReviewTools {
  readonly invites: ApiInvites;
  readonly ai: Pick<HostedAI, 'normalizeCalendarInviteWithBackend'>;
  readonly services: () => Pick<
    RuntimeServices,
    'proposals' | 'threadStates' | 'privateThreadStates' | 'taskHistory'
  >;
}

const refusal = (reason: Reason, message: string) => ({ ok: false, reason, message }) as const;
const invalid = (message: string) => refusal('calendar_invite_details_invalid', message);
const EXPIRED = refusal(
  'approval_expired',
  'This review is no longer valid. Request a fresh invitation review.',
);

/** Checks a prepared plan's time, and asks for leave with the overlaps that were found. */
export async function reviewInvitation(
  invites: ApiInvites,
  plan: InvitationPlan,
  request: string,
): Promise<TaskExecution> {
  const availability = await invites.checkGoogleCalendarInviteAvailability(plan, { preferMcp: true });
  if (!availability.ok) return availability;
  const reviewed = { reviewedConflicts: availability.conflicts ?? [], preparedAt: Date.now() };
  const calendarApiPlan = { ...plan, ...reviewed };
  const event = googleCalendarInvitationReview(calendarApiPlan);
  if (!event) return { ...invalid('The invitation details could not be validated.'), action: SEND_INVITE };
  const message = [availability.warning, request].filter(Boolean).join('\n\n');
  return { ...invitationApprovalRequest(calendarApiPlan, event, message), calendarApiPlan };
}

/** The task as its card shows it: what the next message changes, and which other meetings it may speak of. */
export function taskUnderReview(
  task: PendingTask,
  { draft, reviewedConflicts }: InvitationPlan,
): PendingTask {
  const zone = textOf(membersOf(draft).timeZone) || systemCalendarTimeZone();
  const clock = (time: unknown) =>
    new Date(wallTimeAt(Date.parse(textOf(time)), zone)).toISOString().slice(0, 16);
  const overlaps = listOf(reviewedConflicts)
    .map(membersOf)
    .map(({ startsAt, endsAt }) => ({ startsAt: clock(startsAt), endsAt: clock(endsAt) }));
  return taskOfInvitation(task, {
    ...membersOf(draft),
    // These take the place of what an earlier review has left in the task.
    overlaps,
    isReadAnew: false,
  });
}

/**
 * Sends what was approved. When its time has been taken since, it is shown once more, with the new overlap, and so it is
 * when another account would send it. When it could not be sent for now, it is shown as it was: asking for it anew would
 * lose what the person changed in it.
 */
export async function sendReviewedInvitation(
  invites: ApiInvites,
  plan: InvitationPlan,
  accountEmail: () => Promise<string | null>,
): Promise<TaskExecution> {
  const execution = await invites.runGoogleCalendarInvitePlan(plan);
  if (execution.reason === 'calendar_conflicts_changed')
    return reviewInvitation(invites, plan, textOf(execution.message));
  if (execution.reason !== 'google_workspace_account_changed') return askedAgain(execution, plan);
  const email = await accountEmail();
  const draft = { ...membersOf(plan.draft), conflictPolicy: plan.conflictPolicy };
  const ofAccount = googleCalendarInvitePlan(draft, email);
  return askedAgain(await reviewInvitation(invites, ofAccount, otherAccountNote(email)), ofAccount);
}

/**
 * The result with the plan as it is, to be approved again, if nothing but a sign-in or a moment's trouble has
 * kept it from being sent.
 */
function askedAgain(execution: TaskExecution, plan: InvitationPlan): TaskExecution {
  const event = canStillRun(execution) && googleCalendarInvitationReview(plan);
  if (!event) return execution;
  const { loginService, requiredPermissions } = execution;
  const signIn = { loginService, requiredPermissions };
  const message = textOf(execution.message);
  return { ...invitationApprovalRequest(plan, event, message), ...signIn, calendarApiPlan: plan };
}

/**
 * Has a changed invitation reviewed anew. The old token is spent only once the new review stands, so that exactly one
 * is valid however it ends.
 */
export function createInvitationRevision({
  invites,
  ai,
  services,
}: InviteReviewTools): GoogleApps['reviseCalendarApproval'] {
  return async ({ approvalToken, inputs }) => {
    const { proposals } = services();
    const approval = await proposals.peek(approvalToken);
    const earlier = approval?.plans.calendarApiPlan;
    if (!approval || !earlier) return EXPIRED;
    const draft = editedInvitation(earlier.draft, inputs);
    const isWhole = typeof draft.description === 'string' && typeof draft.addGoogleMeet === 'boolean';
    if (!isWhole || !calendarInviteDraftFields(draft)) {
      return invalid('Check the meeting title, guests, date, and duration before reviewing again.');
    }

    const settled = await ai.normalizeCalendarInviteWithBackend({ ...draft, action: SEND_INVITE });
    const { plan, message: lack } = await invites.prepareGoogleCalendarInvite(settled);
    if (!plan) return invalid(lack || 'Reconnect Google Calendar to review these changes.');
    if (plan.accountEmail !== earlier.accountEmail) {
      const message =
        'Your Google account changed. Request a new invitation review for the selected account.';
      return refusal('google_workspace_account_changed', message);
    }
    const { calendarApiPlan, permission, ...shown } = await reviewInvitation(
      invites,
      plan,
      'Review your updated invitation. Nothing has been saved or sent.',
    );
    if (!permission) return refusal(shown.reason ?? 'calendar_availability_unavailable', shown.message ?? '');

    if (!(await proposals.withdraw(approvalToken, 'replaced'))) return EXPIRED;
    const pendingTask =
      approval.pendingTask && taskUnderReview(approval.pendingTask, calendarApiPlan ?? plan);
    const { taskPlanContinuation } = approval.plans;
    const rest = taskPlanContinuation && {
      ...taskPlanContinuation,
      ...(pendingTask && pick(pendingTask, ['taskPlan', 'pendingStep'])),
    };
    const { command } = approval;
    const execution = await attachApprovalChallenge(
      { ...shown, permission, calendarApiPlan, ...(rest && { taskPlanContinuation: rest }) },
      { ...approval, pendingTask, assistantMessage: shown.message },
      proposals,
    );
    await moveOn(approval, pendingTask, services());
    // A page cannot change a task's saved result, which would go on asking about the old one.
    await services()
      .taskHistory.changeTaskHistory(approval.threadId, (entry) =>
        withRevisedProposal(entry, approvalToken, execution),
      )
      .catch(logFailure);
    return { ok: true, command, execution };
  };
}
