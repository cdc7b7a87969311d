/*
 * Lets a page look up, hold or cancel one turn of a thread. The handlers take the thread id from
 * the path and the turn id from the query or the JSON body, and pass both through the same check
 * before they reach the shared agentTurnExecutions. Whatever throws on the way ends in
 * answerBadRequest, which replies with 400.
 */
import { readJsonRequest } from '../runtime/body-readers.ts';
import type { RouteHandler } from '../runtime/route.ts';
import { createRouteTable } from '../runtime/route-table.ts';
import { decodeTarget, queryOf } from '../runtime/route-target.ts';
import { sendJson } from '../runtime/send-json.ts';
import type { RuntimeServices } from '../runtime/services.ts';
import { validateThreadId } from '../turns/thread/thread-id.ts';
import { answerBadRequest } from './answer-bad-request.ts';

const INVALID = 'Invalid execution request.';

/** How a turn stands, also for pages that did not begin it, and the way to stop it. */
export function createAgentExecutionRouteHandler({
  agentTurnExecutions,
}: Pick<RuntimeServices, 'agentTurnExecutions'>): RouteHandler {
  return createRouteTable({
    'GET /api/agent-executions/:threadId': answerBadRequest(INVALID, (request, reply, thread) => {
      const threadId = validateThreadId(decodeTarget(thread));
      const turnId = queryOf(request).get('turnId');
      // A query without turnId gives null, which is handed on unchecked so that a page can ask by
      // thread alone. An id that is there has to pass the check first.
      const execution = agentTurnExecutions.snapshot(threadId, turnId && validateThreadId(turnId));
      sendJson(reply, 200, { ok: true, execution });
    }),
    'POST /api/agent-executions/:threadId/hold': answerBadRequest(INVALID, (request, reply, thread) => {
      const turnId = validateThreadId(readJsonRequest(request).turnId);
      agentTurnExecutions.expect(validateThreadId(decodeTarget(thread)), turnId);
      sendJson(reply, 200, { ok: true });
    }),
    'POST /api/agent-executions/:threadId/cancel': answerBadRequest(INVALID, (request, reply, thread) => {
      const threadId = validateThreadId(decodeTarget(thread));
      const turnId = validateThreadId(readJsonRequest(request).turnId);
      const cancelled = agentTurnExecutions.cancel(threadId, turnId);
      // Taken after the cancel, so both the 200 and the 409 carry the state that the cancel left
      // behind.
      const execution = agentTurnExecutions.snapshot(threadId, turnId);
      if (cancelled) return sendJson(reply, 200, { ok: true, cancelled, execution });
      const error = 'This execution is no longer running.';
      return sendJson(reply, 409, { ok: false, cancelled, execution, error });
    }),
  });
}
