import { errorMessage } from '#shared/coded-error.ts';
import { readJsonRequest, type Unchecked } from '../runtime/body-readers.ts';
import type { RouteReply, RouteRequest } from '../runtime/route.ts';
import type { Answer } from '../runtime/route-table.ts';
import { sendJson } from '../runtime/send-json.ts';

interface Refused {
  readonly ok: false;
  readonly error: string;
}

/** Answers every failure of a route with its own words, for callers that show why a call failed. */
export function answerBadRequest<Request, Reply extends RouteReply>(
  fallback: string,
  answer: NoInfer<Answer<Request, Reply>>,
): Answer<Request, Reply> {
  return async (request, reply, rest) => {
    try {
      await answer(request, reply, rest);
    } catch (error) {
      sendJson<Refused>(reply as RouteReply, 400, { ok: false, error: errorMessage(error) || fallback });
    }
  };
}

type Members<Payload> = Payload extends { ok: true } ? Omit<Payload, 'ok'> : never;

/** A route that answers `ok` with what the work gives, and any failure with its own words. */
export function answerWith<Body, Payload>(
  fallback: string,
  work: (
    body: NoInfer<Unchecked<Body>>,
    rest: string,
    signal: AbortSignal,
  ) => Promise<NoInfer<Members<Payload>>>,
): Answer<RouteRequest<Body, never>, RouteReply<Payload>> {
  return answerBadRequest(fallback, async (request, reply, rest) => {
    const payload = await work(readJsonRequest(request), rest, request.signal);
    sendJson(reply as RouteReply, 200, { ok: true, ...payload });
  });
}
