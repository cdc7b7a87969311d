import { validWritingRewriteFacts } from '#shared/writing/rewrite-facts.ts';
import type { RuntimeArea } from '../area.ts';
import { withRequestCancellation } from '../execution/request-cancellation.ts';
import { ensureHostedAccess } from '../hosted/access/ensure-hosted-access.ts';
import { writingFailure } from '../hosted/ai/operations/writing.ts';
import { readJsonRequest } from '../runtime/body-readers.ts';
import type { RouteFactory } from '../runtime/route.ts';
import { createRouteTable } from '../runtime/route-table.ts';
import { sendJson } from '../runtime/send-json.ts';

export const WRITING_BODY_LIMIT_BYTES = 64 * 1024;

/** The route that rewrites a text. The host asks it, for the panel that it draws over pages. */
export const createWritingRouteHandler: RouteFactory = ({ ai, hostedServices }) =>
  createRouteTable({
    async 'POST /api/writing/rewrite'(request, reply) {
      const facts: unknown = readJsonRequest(request, WRITING_BODY_LIMIT_BYTES);
      if (!validWritingRewriteFacts(facts)) {
        sendJson(reply, 400, { ok: false, error: 'Invalid writing request.' });
        return;
      }
      // The person has just pressed the button, perhaps before anything else ever needed the service.
      const result = await ensureHostedAccess(hostedServices, { interactive: true }).then(
        () => withRequestCancellation(request.signal, () => ai.rewriteWritingWithAI(facts)),
        (error) => ({ ok: false, failure: writingFailure(error) }) as const,
      );
      sendJson(reply, 200, { ok: true, result });
    },
  });

export function create(): RuntimeArea {
  return { routes: [{ step: 18, name: 'writing', create: createWritingRouteHandler }] };
}
