import { timingSafeEqual } from 'node:crypto';

import type { RouteRequest } from './route.ts';

const SESSION_COOKIE_NAME = 'orvan_session';
const WRITING_METHODS = new Set(['POST', 'PUT', 'PATCH', 'DELETE']);

/** The `set-cookie` value that lets pages served by the runtime call it. */
export function sessionCookie(token: string): string {
  return `${SESSION_COOKIE_NAME}=${encodeURIComponent(token)}; HttpOnly; SameSite=Strict; Path=/`;
}

/** Whether a plain HTTP request may reach the API: it knows the session and, to change something, is no other page's. */
export function isAuthorizedApiRequest(
  { method, headers }: RouteRequest,
  { sessionToken, serverOrigin }: { sessionToken: string; serverOrigin: string },
): boolean {
  if (!safeEqual(readCookie(headers.cookie ?? '', SESSION_COOKIE_NAME), sessionToken)) return false;
  return !WRITING_METHODS.has(method) || headers.origin === serverOrigin;
}

function readCookie(header: string, name: string): string {
  const start = `${name}=`;
  const pair = header
    .split(';')
    .map((piece) => piece.trim())
    .find((piece) => piece.startsWith(start));
  return pair ? decodeURIComponent(pair.slice(start.length)) : '';
}

function safeEqual(one: string, other: string): boolean {
  const [left, right] = [Buffer.from(one), Buffer.from(other)];
  return left.length === right.length && timingSafeEqual(left, right);
}
