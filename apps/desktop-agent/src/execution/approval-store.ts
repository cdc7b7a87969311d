import { randomBytes } from 'node:crypto';

/** A plan that waits for the user, with whatever its issuer needs to carry it out. */
export interface ApprovalRequest {
  threadId: string;
  turnId?: string;
  command?: string;
  privateSession?: boolean;
  sandboxPlan?: ({ engine?: string; expiresAt?: unknown } & Record<string, unknown>) | null;
  [extra: string]: unknown;
}

/** The deadline is in milliseconds since the epoch; without one the user may take any time. */
export type PendingApproval = ApprovalRequest & { expiresAt: number | null };

export interface ApprovalStore {
  issue(request: ApprovalRequest): { approvalToken: string; expiresAt: string | null };
  peek(token: string | undefined): PendingApproval | null;
  /** A token is good for one use, also when it comes too late. */
  consume(token: string | undefined): PendingApproval | null;
  clearThread(threadId: string): void;
}

export function createApprovalStore(
  options: { now?: () => number; createToken?: () => string } = {},
): ApprovalStore {
  const { now = Date.now, createToken = () => randomBytes(24).toString('base64url') } = options;
  const approvals = new Map<string, PendingApproval>();

  function issue(request: ApprovalRequest) {
    removeExpired();
    const approvalToken = createToken();
    const expiresAt = deadlineOf(request, now());
    approvals.set(approvalToken, { ...request, expiresAt });
    return { approvalToken, expiresAt: expiresAt === null ? null : new Date(expiresAt).toISOString() };
  }

  function peek(token = '') {
    removeExpired();
    return approvals.get(token) ?? null;
  }

  function consume(token = '') {
    const approval = approvals.get(token);
    approvals.delete(token);
    return approval && !isExpired(approval) ? approval : null;
  }

  function clearThread(threadId: string) {
    removeWhere((approval) => approval.threadId === threadId);
  }

  const isExpired = ({ expiresAt }: PendingApproval) => expiresAt !== null && expiresAt < now();
  const removeExpired = () => removeWhere(isExpired);

  function removeWhere(matches: (approval: PendingApproval) => boolean) {
    for (const [token, approval] of approvals) if (matches(approval)) approvals.delete(token);
  }

  return Object.freeze({ issue, peek, consume, clearThread });
}

/** Only a prepared browser plan grows stale, because its page moves on. */
function deadlineOf({ sandboxPlan }: ApprovalRequest, now: number): number | null {
  if (sandboxPlan?.engine !== 'playwright_mcp') return null;
  const deadline = Number(sandboxPlan.expiresAt);
  return Number.isFinite(deadline) ? deadline : now - 1;
}
