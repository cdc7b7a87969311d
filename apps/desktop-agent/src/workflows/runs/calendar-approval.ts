// A run shows the exact invitation before it sends one, and then sends exactly that.

import { wordsWithin } from '#shared/ai/told-words.ts';
import { isOneOf, type JsonRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import { wholeDaysInWords } from '#shared/integrations/calendar.ts';
import type { InvitationReview } from '#shared/integrations/contract.ts';
import type { ReviewRow, WorkflowDefinition } from '#shared/workflows/contract.ts';
import { externalOperationKey } from '../../execution/operation-key.ts';
import type { HostedAI } from '../../hosted/ai/hosted-ai.ts';
import type { CalendarInvites, GoogleApps, PreparedInputs } from '../../integrations/contract.ts';
import type { SkillExecutionResult } from '../../skills/contract.ts';
import type { PreflightResult } from './continue-run.ts';
import type { StepCall } from './execute-step.ts';
import { stepRunOf } from './run-record.ts';

const ACTION = 'send_calendar_invite';
const SIGN_IN = { reason: 'google_calendar_login_required', integration: 'google_workspace' } as const;
const WITH_MCP = { preferMcp: true };
const RECONNECT = 'Reconnect Google Calendar to continue. Your meeting details are kept; nothing was sent.';

export interface CalendarApprovalTools {
  readonly ai: Pick<HostedAI, 'normalizeCalendarInviteWithBackend'>;
  readonly googleApps: Pick<GoogleApps, 'calendarInvites' | 'runGoogleCalendarInvitePlan'>;
}

export const workflowApprovalInputsHash = (inputs: JsonRecord) => externalOperationKey(inputs);

/** Prepares the approval of an invitation. Null where there is nothing to prepare: the step then goes its usual way. */
export async function prepareWorkflowCalendarApproval(
  tools: CalendarApprovalTools,
  { skill, inputs }: StepCall,
): Promise<PreflightResult | null> {
  const invites = tools.googleApps.calendarInvites;
  if (skill.action !== ACTION || (await invites.googleWorkspaceApisDisabled())) return null;
  const told = await detailsOf(inputs, invites);
  if (!told) return null;
  const stop = { ok: false, needsUserInput: true };
  const refused = { ...stop, reason: 'calendar_invite_details_invalid', integration: null } as const;
  if (!told.ok) return { ...refused, message: told.message };

  const invitation = await tools.ai.normalizeCalendarInviteWithBackend({ ...told.inputs, action: ACTION });
  const { available, valid, needsLogin, reason, message, plan } =
    await invites.prepareGoogleCalendarInvite(invitation);
  const invalid = { ...refused, message };
  // Without Google's interface, it is sent on Google's own page.
  if (!available || reason === 'google_calendar_oauth_not_configured') return null;
  if (needsLogin) return { ...stop, ...SIGN_IN, message };
  if (!valid || !plan) return invalid;

  const check = await invites.checkGoogleCalendarInviteAvailability(plan, WITH_MCP);
  if (!check.ok)
    return {
      ...check,
      ...stop,
      integration: null,
      ...(check.needsLogin && { ...SIGN_IN, message: check.message || RECONNECT }),
    };

  const calendarApiPlan = { ...plan, reviewedConflicts: check.conflicts ?? [] };
  const review = invites.googleCalendarInvitationReview(calendarApiPlan);
  if (!review) return invalid;
  const approvalPreparation = {
    inputsHash: workflowApprovalInputsHash(inputs),
    calendarApiPlan,
    message: check.warning || 'Review the exact invitation before it is created and sent.',
    review: reviewRows(review),
  };
  return { ok: true, approvalPreparation };
}

/**
 * The details of an invitation. Null while an earlier step has yet to tell some. "Friday at nine" becomes the
 * day that is meant, to be seen first.
 */
async function detailsOf(inputs: JsonRecord, invites: CalendarInvites): Promise<PreparedInputs | null> {
  if (invites.calendarInviteDraftFields(inputs)) return { ok: true, inputs };
  if (!['title', 'attendees', 'startsAt'].every((field) => textOf(inputs[field]).trim())) return null;
  const request = JSON.stringify(inputs);
  return invites.extractCalendarInviteWorkflowInputs({ ...inputs, request }, { context: {} });
}

function reviewRows(invitation: InvitationReview): ReviewRow[] {
  const { timeZone, description, conflicts = [] } = invitation;
  const format = new Intl.DateTimeFormat('en', { dateStyle: 'medium', timeStyle: 'short', timeZone });
  const times = (...all: string[]) =>
    `${all.map((time) => format.format(new Date(time))).join(' – ')} (${timeZone})`;
  return [
    { label: 'Meeting', value: invitation.title },
    { label: 'Guests', value: invitation.attendees.join(', ') },
    { label: 'Start', value: times(invitation.startsAt) },
    { label: 'Duration', value: `${invitation.durationMinutes} minutes` },
    { label: 'From', value: invitation.accountEmail },
    { label: 'Calendar', value: 'Primary calendar' },
    ...(description ? [{ label: 'Description', value: description }] : []),
    { label: 'Google Meet', value: invitation.addGoogleMeet ? 'Add a meeting link' : 'No meeting link' },
    ...conflicts.map((busy) => ({
      label: 'Overlapping meeting',
      value: wholeDaysInWords(busy, timeZone, 'en') || times(busy.startsAt, busy.endsAt),
    })),
  ];
}

/** Sends the invitation that was prepared and approved. Null for a step that has none. */
export async function executeWorkflowCalendarApproval(
  tools: CalendarApprovalTools,
  { skill, inputs, run, step }: StepCall,
): Promise<(SkillExecutionResult & { readonly route?: 'api' }) | null> {
  const prepared = stepRunOf(run, step.id).approvalPreparation;
  if (skill.action !== ACTION || !prepared || !run.approvedStepIds.includes(step.id)) return null;
  if (prepared.inputsHash !== workflowApprovalInputsHash(inputs)) {
    const message = 'The invitation details changed. Review the invitation again before sending.';
    return { ok: false, needsUserInput: true, reason: 'approval_required', message };
  }
  const sent = await tools.googleApps.runGoogleCalendarInvitePlan(prepared.calendarApiPlan, WITH_MCP);
  return { ...sent, route: 'api' };
}

/** The inputs of a run. A workflow that asks for an invitation in the user's own words has them made of those. */
export async function prepareWorkflowInputs(
  workflow: WorkflowDefinition,
  inputs: JsonRecord,
  invites: Pick<CalendarInvites, 'extractCalendarInviteWorkflowInputs'>,
): Promise<PreparedInputs> {
  if (workflow.inputCollection?.prepare !== 'calendar_invite') return { ok: true, inputs };
  const conversationMessages = listOf(inputs.preparationConversation)
    .map(membersOf)
    .filter(({ role, content }) => isOneOf(role, ['user', 'assistant']) && typeof content === 'string')
    .slice(-12)
    .map(({ role, content }) => ({ role, content: wordsWithin(textOf(content), 4000) }));
  const originalRequest = wordsWithin(textOf(inputs.originalRequest), 16_000);
  const context = {
    ...(originalRequest && { originalRequest }),
    ...(conversationMessages.length > 0 && { conversationMessages }),
  };
  return invites.extractCalendarInviteWorkflowInputs(inputs, { context });
}
