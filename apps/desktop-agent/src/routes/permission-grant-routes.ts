import { textOf } from '#shared/checks.ts';
import { readJsonRequest } from '../runtime/body-readers.ts';
import type { RouteFactory } from '../runtime/route.ts';
import { createRouteTable } from '../runtime/route-table.ts';
import { sendJson } from '../runtime/send-json.ts';
import type { RuntimeServices } from '../runtime/services.ts';
import type { StepApproval } from '../turns/approvals/approval-challenge.ts';
import { grantApproval } from '../turns/approvals/grant-approval.ts';

/** The user's word on a step that waits for it: yes, or yes with changes. */
export const createPermissionGrantRoutes: RouteFactory = (services) =>
  createRouteTable({
    async 'POST /api/permissions/revise-calendar'(request, reply) {
      const { approvalToken, inputs } = readJsonRequest(request);
      const revised = await reviseInvitation(textOf(approvalToken), inputs, services);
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
      const error = 'Approval request is invalid or expired.';
      return sendJson(reply, 400, { ok: false, reason: 'approval_expired', error });
    },
  });

function reviseInvitation(approvalToken: string, inputs: unknown, services: RuntimeServices) {
  const { googleApps, threadStates, privateThreadStates } = services;
  const isCurrent = ({ threadId, turnId, privateSession }: StepApproval) =>
    (privateSession ? privateThreadStates : threadStates).captureTurn(threadId, turnId).isCurrent();
  return googleApps
    .reviseCalendarApproval({
      approvalToken,
      inputs,
      isCurrent,
    })
    .catch(() => null);
}
