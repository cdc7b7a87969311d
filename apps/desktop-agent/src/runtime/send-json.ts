import type { RouteReply } from './route.ts';

/** The JSON answer of every route. */
export function sendJson<Payload>(
  reply: RouteReply<Payload>,
  status: number,
  payload: NoInfer<Payload>,
): RouteReply<Payload> {
  return reply.code(status).header('cache-control', 'no-store').send(payload);
}
