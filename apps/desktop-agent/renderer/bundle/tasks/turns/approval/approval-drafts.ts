import { jsonText } from '#shared/contracts/routes.ts';
import type { ProposalDraft } from '#shared/turns/proposal.ts';
import type {
  ApprovalField,
  ApprovalValues,
} from '../../../../contracts/tasks/conversation/task-inline-approval.ts';

const TIME_FIELDS: readonly string[] = ['startsAt', 'timeZone'];

/** What the user is changing in a proposal, by its token or id: a card goes whenever another tab is looked at. */
export const approvalDrafts = new Map<string, ProposalDraft>();

/** Keeps what is changed in a step that the runtime knows, for the next message, other windows and the next start. */
export function keepProposalDraft(approvalToken: string, draft: ProposalDraft = { values: {} }): void {
  const wasKept = approvalDrafts.has(approvalToken);
  hearProposalDraft(approvalToken, draft);
  if (!wasKept && !approvalDrafts.has(approvalToken)) return;
  const body = jsonText({ approvalToken, draft });
  const headers = { 'content-type': 'application/json' };
  // It is still in this window.
  window.OrvanApi.request('/api/permissions/draft', { method: 'POST', headers, body }).catch(() => undefined);
}

export function hearProposalDraft(approvalToken: string, draft: ProposalDraft): void {
  if (Object.keys(draft.values).length > 0) approvalDrafts.set(approvalToken, draft);
  else approvalDrafts.delete(approvalToken);
}

/**
 * The values that the person has changed. What was only shown must not count as their own choice. A time is
 * told with its zone.
 */
export function changedValues(fields: readonly ApprovalField[], values: ApprovalValues): ApprovalValues {
  const shown = new Map(fields.map(({ name, value = '' }) => [name, String(value)]));
  const isChanged = (name: string) => name in values && String(values[name]) !== shown.get(name);
  const isTimeChanged = TIME_FIELDS.some(isChanged);
  const isKept = ([name]: [string, unknown]) =>
    isChanged(name) || (isTimeChanged && TIME_FIELDS.includes(name));
  return Object.fromEntries(Object.entries(values).filter(isKept));
}
