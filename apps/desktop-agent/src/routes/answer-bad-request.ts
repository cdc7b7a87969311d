import { errorMessage } from '#shared/coded-error.ts';
import type { RouteReply, RouteRequest } from '../runtime/route.ts';
import type { Route } from '../runtime/route-table.ts';
import { sendJson } from '../runtime/send-json.ts';

/** For routes whose callers show why a call failed: every failure is answered with its own words. */
export function answerBadRequest(fallback: string, answer: Route['answer']): Route['answer'] {
  return async (request: RouteRequest, reply: RouteReply, rest: string) => {
    try {
      await answer(request, reply, rest);
    } catch (error) {
      sendJson(reply, 400, { ok: false, error: errorMessage(error) || fallback });
    }
  };
}
