import { membersOf, textOf } from '#shared/checks.ts';
import type { ProposalDraft } from '#shared/turns/proposal.ts';
import { readJsonRequest } from '../runtime/body-readers.ts';
import type { RouteFactory, RouteReply } from '../runtime/route.ts';
import { createRouteTable } from '../runtime/route-table.ts';
import { queryOf } from '../runtime/route-target.ts';
import { sendJson } from '../runtime/send-json.ts';
import { grantApproval } from '../turns/approvals/grant-approval.ts';
import { refuseProposal } from '../turns/approvals/move-on.ts';
import { validateThreadId } from '../turns/thread/thread-id.ts';

/** The user's word on a step that waits for it: yes, no, or yes with changes. */
export const createPermissionGrantRoutes: RouteFactory = (services) => {
  /** Answers who decides too late. What has become of the step says why, and whether to ask anew. */
  async function answerDecided(reply: RouteReply, approvalToken: string): Promise<void> {
    const error = 'Approval request is invalid or expired.';
    const proposal = await services.proposals.standing(approvalToken);
    sendJson(reply, 400, { ok: false, reason: 'approval_expired', error, ...(proposal && { proposal }) });
  }

  return createRouteTable({
    async 'POST /api/permissions/revise-calendar'(request, reply) {
      const { approvalToken, inputs } = readJsonRequest(request);
      const revised = await services.googleApps
        .reviseCalendarApproval({ approvalToken: textOf(approvalToken), inputs })
        .catch(() => null);
      if (!revised) {
        const error = 'The updated invitation could not be prepared. Your changes have not been sent.';
        return sendJson(reply, 400, { ok: false, reason: 'calendar_review_revision_failed', error });
      }
      if (revised.ok) return sendJson(reply, 200, revised);
      return sendJson(reply, 422, { ok: false, reason: revised.reason, error: revised.message });
    },
    async 'POST /api/permissions/grant'(request, reply) {
      const { approvalToken, remember } = readJsonRequest(request);
      const decision = { approvalToken: textOf(approvalToken), remember: remember === true };
      const granted = await grantApproval(decision, services);
      if (granted) return sendJson(reply, 200, { ok: true, ...granted });
      return answerDecided(reply, decision.approvalToken);
    },
    async 'POST /api/permissions/refuse'(request, reply) {
      const approvalToken = textOf(readJsonRequest(request).approvalToken);
      const proposal = await refuseProposal(approvalToken, services);
      if (proposal) return sendJson(reply, 200, { ok: true, proposal });
      return answerDecided(reply, approvalToken);
    },
    'POST /api/permissions/expect-words'(request, reply) {
      const { threadId, windowId, count } = readJsonRequest(request);
      services.proposals.expectWords(
        validateThreadId(threadId),
        validateThreadId(windowId),
        Number(count) || 0,
      );
      sendJson(reply, 200, { ok: true });
    },
    async 'POST /api/permissions/hear-words'(request, reply) {
      const { threadId, windowId } = readJsonRequest(request);
      const isHeard = await services.proposals.isAllHeard(
        validateThreadId(threadId),
        validateThreadId(windowId),
      );
      sendJson(reply, 200, { ok: true, isHeard });
    },
    async 'POST /api/permissions/draft'(request, reply) {
      const { approvalToken, draft } = readJsonRequest(request);
      await services.proposals.keepDraft(textOf(approvalToken), readDraft(draft));
      sendJson(reply, 200, { ok: true });
    },
    async 'GET /api/proposals?'(request, reply) {
      const threadId = queryOf(request).get('threadId') ?? '';
      sendJson(reply, 200, { ok: true, proposals: await services.proposals.standings(threadId) });
    },
  });
};

function readDraft(sent: unknown): ProposalDraft {
  const { field, values } = membersOf(sent);
  const typed = Object.entries(membersOf(values)).filter(([, value]) => typeof value !== 'object');
  return {
    ...(textOf(field) && { field: textOf(field) }),
    values: Object.fromEntries(typed) as ProposalDraft['values'],
  };
}
