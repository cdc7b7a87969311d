import { errorMessage } from '#shared/coded-error.ts';
import type { RouteReply } from '../runtime/route.ts';
import type { Answer } from '../runtime/route-table.ts';
import { sendJson } from '../runtime/send-json.ts';

/** For routes whose callers show why a call failed: every failure is answered with its own words. */
export function answerBadRequest<Request, Reply extends RouteReply>(
  fallback: string,
  answer: NoInfer<Answer<Request, Reply>>,
): Answer<Request, Reply> {
  return async (request, reply, rest) => {
    try {
      await answer(request, reply, rest);
    } catch (error) {
      sendJson(reply, 400, { ok: false, error: errorMessage(error) || fallback });
    }
  };
}
