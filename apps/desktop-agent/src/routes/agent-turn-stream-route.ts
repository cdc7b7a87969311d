import type { RouteHandler } from '../runtime/route.ts';
import { createRouteTable } from '../runtime/route-table.ts';
import { decodeTarget, queryOf } from '../runtime/route-target.ts';
import { sendJson } from '../runtime/send-json.ts';
import type { RuntimeServices } from '../runtime/services.ts';
import { validateThreadId } from '../turns/thread/thread-id.ts';

/** Lets a page that missed the pushed pieces of an answer read it as far as it is written. */
export function createAgentTurnStreamRoute({
  agentTurnResponseStreams,
}: Pick<RuntimeServices, 'agentTurnResponseStreams'>): RouteHandler {
  return createRouteTable({
    'GET /api/agent-turn-stream/*'(request, reply, rest) {
      const [path = ''] = rest.split('?', 1);
      const threadId = validateThreadId(decodeTarget(path));
      const turnId = queryOf(request).get('streamTurnId');
      const stream = agentTurnResponseStreams.get(threadId, turnId && validateThreadId(turnId));
      sendJson(reply, 200, { ok: true, ...(stream ?? { text: '', done: false }) });
    },
  });
}
