import type { ApprovalValues } from '../../../../contracts/tasks/conversation/task-inline-approval.ts';

export interface ApprovalDraft {
  /** The one detail that is changed; all of them without it. */
  readonly field?: string;
  readonly values: ApprovalValues;
}

/** What the user is changing in a proposal, by its token or id: a card goes whenever another tab is looked at. */
export const approvalDrafts = new Map<string, ApprovalDraft>();
