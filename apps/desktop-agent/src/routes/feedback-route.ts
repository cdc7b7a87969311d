import { membersOf } from '#shared/checks.ts';
import { ensureHostedAccess } from '../hosted/access/ensure-hosted-access.ts';
import type { SupportFeedbackError } from '../hosted/support-feedback.ts';
import { FEEDBACK_BODY_LIMIT } from '../runtime/body-limits.ts';
import { type BodyOf, readJsonRequest } from '../runtime/body-readers.ts';
import type { RouteHandler } from '../runtime/route.ts';
import { createRouteTable } from '../runtime/route-table.ts';
import { sendJson } from '../runtime/send-json.ts';
import type { RuntimeServices } from '../runtime/services.ts';

export function createFeedbackRoute({
  hostedServices,
  submitSupportFeedback,
}: Pick<RuntimeServices, 'hostedServices' | 'submitSupportFeedback'>): RouteHandler {
  return createRouteTable({
    async 'POST /api/feedback'(request, reply) {
      await ensureHostedAccess(hostedServices, { interactive: true });
      const payload = readJsonRequest(request, FEEDBACK_BODY_LIMIT);
      await submitSupportFeedback(withEncodedFiles(payload)).then(
        (receipt) => sendJson(reply, 202, receipt),
        ({ message, status, code, retryable, authRequired }: SupportFeedbackError) =>
          sendJson(reply, status, { ok: false, error: message, code, retryable, authRequired }),
      );
    },
  });
}

/** The message with its files in base64, as support takes them. They cross the bridge as bytes. */
function withEncodedFiles(payload: BodyOf<'POST /api/feedback'>): BodyOf<'POST /api/feedback'> {
  if (!Array.isArray(payload.attachments)) return payload;
  const attachments = payload.attachments.map((file) => {
    const { content } = membersOf(file);
    return content instanceof Uint8Array
      ? { ...file, content: Buffer.from(content).toString('base64') }
      : file;
  });
  return { ...payload, attachments };
}
