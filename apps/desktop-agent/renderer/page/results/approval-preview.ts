import { listOf, membersOf, textOf } from '#shared/checks.ts';
import type { ProposalSubject } from '#shared/turns/proposal.ts';
import type { MessageAction } from '../../contracts/tasks/conversation/conversation.ts';

export const UNAVAILABLE_PROPOSAL_NOTE =
  'The complete proposal is not available in saved history. Request a fresh review before approving.';

/** Whether a proposal can no longer be shown, so that nobody must approve it. */
export function approvalPreviewUnavailable(preview: unknown): boolean {
  const { unavailable, kind, dataUrl } = membersOf(preview);
  return Boolean(unavailable) || (kind === 'generated_image' && !dataUrl);
}

/** The line of our own above whatever a model says. Absent in results that earlier versions saved. */
export function subjectOf(permission: MessageAction['permission']): ProposalSubject | undefined {
  const { what, where, toWhom } = membersOf(permission?.subject);
  if (!textOf(what)) return undefined;
  return { what: textOf(what), where: textOf(where), toWhom: listOf(toWhom).map(textOf) };
}
