import { isFilledText, isRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import { jsonText } from '#shared/contracts/routes.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { SavedMessage } from '#shared/turns/history.ts';
import type { ProposalChange } from '#shared/turns/proposal.ts';
import { type Reason, reasonFrom } from '#shared/turns/reasons.ts';
import type { ApiRequest } from '../../../../contracts/globals/api.ts';
import type { AskedStep } from '../../../../contracts/tasks/answers/chat-action-approval.ts';
import type { ConversationMessage } from '../../../../contracts/tasks/conversation/conversation.ts';
import type { TaskResult } from '../../../../contracts/tasks/task-turn.ts';

const EXPIRED = 'approval_expired';
export const UNCONFIRMED = 'approval_result_unavailable';
const UNCONFIRMED_MESSAGE =
  'The approval result could not be confirmed. Check the page or connected account before requesting a fresh review.';

export type ApprovalOutcome =
  /** It still waits, and the card says why. */
  | { readonly busy: true; readonly note?: string }
  | {
      readonly ok: false;
      readonly reason: Reason;
      readonly error: string;
      /** How it stands, if it was decided already, here or elsewhere: asking for it again is not meant. */
      readonly proposal?: ProposalChange;
    }
  | {
      readonly ok: true;
      readonly command?: string;
      readonly execution: Partial<TaskExecution>;
      /** The one that the outcome has made of the saved conversation. */
      readonly revision?: number | undefined;
      readonly serverState?: TaskResult['serverState'];
    };

const inFlight = new Set<string>();

/** Spends a one-use approval. What cannot be confirmed is never reported as done, nor as refused. */
export async function grantPendingApproval(
  apiRequest: ApiRequest,
  token: unknown,
  threadId = '',
): Promise<ApprovalOutcome> {
  if (!isFilledText(token)) return refusal(EXPIRED, 'This review is no longer valid.');
  if (inFlight.has(token)) return { busy: true };
  inFlight.add(token);
  try {
    const outcome = await grant(apiRequest, token);
    const isUnconfirmed = 'reason' in outcome && outcome.reason === UNCONFIRMED;
    const known = isUnconfirmed && threadId ? await knownOutcome(apiRequest, token, threadId) : null;
    return known ?? outcome;
  } finally {
    inFlight.delete(token);
  }
}

async function grant(apiRequest: ApiRequest, token: string): Promise<ApprovalOutcome> {
  try {
    const response = await apiRequest('/api/permissions/grant', {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: jsonText({ approvalToken: token, remember: false }),
    });
    return outcomeOf(response.status, response.ok, membersOf(await response.json()));
  } catch {
    return refusal(UNCONFIRMED, UNCONFIRMED_MESSAGE);
  }
}

/**
 * How far a step had come when the runtime ended over it. The one that takes its place knows, and says the same in the
 * saved task.
 */
async function knownOutcome(
  apiRequest: ApiRequest,
  token: string,
  threadId: string,
): Promise<ApprovalOutcome | null> {
  try {
    const response = await apiRequest(`/api/proposals?threadId=${encodeURIComponent(threadId)}`);
    const standings = listOf(membersOf(await response.json()).proposals).map(membersOf);
    const proposal = standings.find(({ approvalToken }) => approvalToken === token);
    const isUnknown = !proposal || proposal.state === 'runs' || proposal.state === 'failed';
    return isUnknown ? null : outcomeOf(response.status, false, { reason: EXPIRED, proposal });
  } catch {
    return null;
  }
}

function outcomeOf(status: number, isSuccess: boolean, reply: Record<string, unknown>): ApprovalOutcome {
  const error = textOf(reply.error);
  const isExpired =
    reply.reason === EXPIRED ||
    reply.code === 'APPROVAL_EXPIRED' ||
    (status === 400 && /approval request is invalid or expired/i.test(error));
  const proposal = membersOf(reply.proposal) as Partial<ProposalChange>;
  const { state, note } = proposal;
  if (isExpired && state === 'waits') return { busy: true, note: textOf(note) };
  if (isExpired && state && state !== 'expired')
    return refusal('approval_decided', textOf(note), proposal as ProposalChange);
  if (isExpired) return refusal(EXPIRED, error);

  if (!isSuccess || reply.ok !== true) {
    const reason = reply.ok === false && status > 0 && status < 500 ? reasonFrom(reply.reason) : null;
    return reason ? refusal(reason, error) : refusal(UNCONFIRMED, UNCONFIRMED_MESSAGE);
  }
  const { execution, command } = reply;
  if (execution && !isRecord(execution)) return refusal(UNCONFIRMED, UNCONFIRMED_MESSAGE);
  const granted = isRecord(execution) ? execution : { ok: true, message: 'Permission granted.' };
  const revision = Number(reply.revision) || undefined;
  const serverState = reply.serverState as TaskResult['serverState'];
  return {
    ok: true,
    command: textOf(command),
    execution: granted,
    revision,
    ...(serverState && { serverState }),
  };
}

/** Says no to a step, for good and wherever it is shown. Null when nobody knows whether that arrived. */
export async function refuseProposal(
  apiRequest: ApiRequest,
  approvalToken: string,
): Promise<ProposalChange | null> {
  try {
    const response = await apiRequest('/api/permissions/refuse', {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: jsonText({ approvalToken }),
    });
    // What was decided before stands as it is.
    const { proposal, reason } = membersOf(await response.json());
    if (isRecord(proposal)) return proposal as unknown as ProposalChange;
    // A token that nobody knows any more approves nothing.
    const unknown = { approvalToken, threadId: '', turnId: '', privateSession: false, note: null };
    return reason === EXPIRED ? { ...unknown, state: 'expired' } : null;
  } catch {
    return null;
  }
}

function refusal(reason: Reason, error: string, proposal?: ProposalChange): ApprovalOutcome {
  return { ok: false, reason, error, ...(proposal && { proposal }) };
}

/** The token that approves the step which an execution waits with; empty when it waits with none. */
export function reviewToken(execution: unknown): string {
  const { reason, permission } = membersOf(execution);
  return reason === 'permission_required' ? textOf(membersOf(permission).approvalToken) : '';
}

/**
 * The step that an answer asks leave for, to be kept with it: it can be decided as long as it waits, whatever
 * is said after it.
 */
export function askedStep(command: string, result: TaskResult | null): { readonly askedStep?: AskedStep } {
  const execution = result?.execution;
  return execution && reviewToken(execution) ? { askedStep: { command, execution } } : {};
}

/** What an answer on screen asks leave for. Its card holds it. */
export function askedStepOfCard(actions: ConversationMessage['actions']): AskedStep | null {
  const { command, permission, approvalPreview } =
    actions?.find(({ permission }) => isFilledText(permission?.approvalToken)) ?? {};
  if (!permission) return null;
  const execution: object = {
    reason: 'permission_required',
    needsUserInput: true,
    permission,
    approvalPreview,
  };
  return { command: textOf(command), execution: execution as AskedStep['execution'] };
}

/** The step that a saved answer asked leave for. */
export function askedStepOf({ askedStep }: SavedMessage): AskedStep | null {
  const { command, execution } = membersOf(askedStep);
  return reviewToken(execution)
    ? { command: textOf(command), execution: execution as AskedStep['execution'] }
    : null;
}

/** Trades the review of an invitation for that of the edited one, or says why that failed. */
export async function reviseCalendarInvitation(
  apiRequest: ApiRequest,
  approvalToken: string,
  inputs: object,
): Promise<{ readonly execution?: Partial<TaskExecution>; readonly error?: string }> {
  try {
    const response = await apiRequest('/api/permissions/revise-calendar', {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: jsonText({ approvalToken, inputs }),
    });
    const { ok, error, execution } = membersOf(await response.json());
    if (!response.ok || ok !== true) {
      return { error: textOf(error) || 'The updated invitation could not be prepared.' };
    }
    const revised = membersOf(execution);
    const { kind, event } = membersOf(revised.approvalPreview);
    const isNew = !['', approvalToken].includes(reviewToken(revised));
    return isNew && kind === 'calendar_invitation' && isRecord(event)
      ? { execution: { ...revised, needsUserInput: true } }
      : {
          error:
            'The updated invitation review could not be confirmed. Request a fresh review before sending.',
        };
  } catch {
    return { error: 'The updated invitation could not be prepared. Your changes are still here. Try again.' };
  }
}
