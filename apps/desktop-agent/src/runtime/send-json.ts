import type { RouteReply } from './route.ts';

/** The JSON answer of every route. */
export function sendJson(reply: RouteReply, status: number, payload: unknown): RouteReply {
  return reply.code(status).header('cache-control', 'no-store').send(payload);
}
