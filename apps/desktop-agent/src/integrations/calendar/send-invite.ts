// The action `send_calendar_invite`: with the Google grant where this build can ask for one, else in Calendar's form.
import type { PendingTask, TaskExecution } from '#shared/turns/execution.ts';
import type { PlannedTask } from '#shared/turns/plan.ts';
import type { HostedAI } from '../../hosted/ai/hosted-ai.ts';
import { textForOthers } from '../../planner/text-for-others.ts';
import { editedInvitation, taskOfInvitation } from '../../turns/approvals/edited-invitation.ts';
import type { ExecuteAction } from '../../turns/executors/action-executor.ts';
import type { GoogleAccount } from '../google/account.ts';
import type { ApiInvites } from './api-invites.ts';
import {
  type ApprovableDraft,
  createInviteByForm,
  type InviteByFormTools,
  REVIEW,
} from './invite-by-form.ts';
import { SEND_INVITE } from './invite-fields.ts';
import type { InviteInputs } from './invite-inputs.ts';
import { reviewInvitation, taskUnderReview } from './invite-review.ts';

export interface SendInviteTools extends InviteByFormTools {
  readonly account: GoogleAccount;
  readonly invites: ApiInvites;
  readonly inputs: InviteInputs;
  readonly ai: Pick<HostedAI, 'normalizeCalendarInviteWithBackend'>;
}

export function createSendInvite(tools: SendInviteTools): ExecuteAction {
  const { account, invites, inputs, ai } = tools;
  const inviteByForm = createInviteByForm(tools);

  return async function sendInvite(request) {
    const { parameters, turn } = request;
    const prepared = await inputs.prepareCalendarInviteTask(parameters, turn);
    if (!prepared.ok) {
      const { partialInputs, ...failure } = prepared;
      return {
        ...failure,
        action: SEND_INVITE,
        pendingTask: { ...(parameters as PlannedTask), ...partialInputs },
      };
    }
    const task = { ...prepared.inputs, action: SEND_INVITE, description: textForOthers(prepared.inputs) };
    const draft = await ai.normalizeCalendarInviteWithBackend(task);
    const { configured } = await account.googleCalendarApiStatus();
    const waiting: PendingTask = { ...(parameters as PlannedTask), action: SEND_INVITE };
    if (!configured) {
      // What the next message changes is what the review shows, also what was only read for it.
      const shown = { ...editedInvitation({}, task), isReadAnew: false };
      return inviteByForm(draft, request, taskOfInvitation(waiting, shown));
    }
    const { calendarApiPlan, ...shown } = await withGrant(draft);
    if (!calendarApiPlan) return shown;
    return { ...shown, calendarApiPlan, pendingTask: taskUnderReview(waiting, calendarApiPlan) };
  };

  async function withGrant(draft: ApprovableDraft): Promise<TaskExecution> {
    const {
      plan,
      needsLogin,
      authorizationUrl: url,
      reason,
      message,
    } = await invites.prepareGoogleCalendarInvite(draft);
    const stop = { ok: false, action: SEND_INVITE, needsUserInput: true, message } as const;
    if (needsLogin) {
      const signIn = { needsLogin, externalLogin: true, url, loginService: 'Google Calendar' };
      return {
        ...stop,
        ...signIn,
        reason: 'google_calendar_login_required',
        requiredPermissions: ['calendar'],
      };
    }
    if (!plan) return { ...stop, reason: reason ?? 'calendar_invite_details_invalid' };
    return draft.approvedStateChange === true
      ? invites.runGoogleCalendarInvitePlan(plan, { preferMcp: true })
      : reviewInvitation(invites, plan, REVIEW);
  }
}
