import type { RouteFactory } from '../runtime/route.ts';
import { createRouteTable } from '../runtime/route-table.ts';
import { sendJson } from '../runtime/send-json.ts';
import { validateThreadId } from '../turns/thread/thread-id.ts';
import { readTargetRest } from './target-rest.ts';

/** Lets a page that missed the pushed pieces of an answer read it as far as it is written. */
export const createAgentTurnStreamRoute: RouteFactory = ({ agentTurnResponseStreams }) =>
  createRouteTable([
    {
      method: 'GET',
      prefix: '/api/agent-turn-stream/',
      answer(_request, reply, rest) {
        const { segments, query } = readTargetRest(rest);
        const threadId = validateThreadId(segments.join('/'));
        const turnId = query.get('streamTurnId');
        const stream = agentTurnResponseStreams.get(threadId, turnId && validateThreadId(turnId));
        sendJson(reply, 200, { ok: true, ...(stream ?? { text: '', done: false }) });
      },
    },
  ]);
