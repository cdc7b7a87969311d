import { membersOf } from '#shared/checks.ts';

export const UNAVAILABLE_PROPOSAL_NOTE =
  'The complete proposal is not available in saved history. Request a fresh review before approving.';

/** Whether a proposal can no longer be shown, so that nobody must approve it. */
export function approvalPreviewUnavailable(preview: unknown): boolean {
  const { unavailable, kind, dataUrl } = membersOf(preview);
  return Boolean(unavailable) || (kind === 'generated_image' && !dataUrl);
}
