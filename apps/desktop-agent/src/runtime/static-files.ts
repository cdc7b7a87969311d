import { readFile } from 'node:fs/promises';
import { extname, isAbsolute, join, relative } from 'node:path';

import { renderBrandTemplate } from '#shared/brand-config.ts';
import type { RouteHandler, RouteReply, RouteRequest } from './route.ts';
import { sessionCookie } from './session.ts';
import type { RuntimeSettings } from './settings.ts';

const TEXT_TYPES: Readonly<Record<string, string>> = {
  '.css': 'text/css; charset=utf-8',
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.svg': 'image/svg+xml',
};

const HEADERS = {
  'cache-control': 'no-cache, no-store, must-revalidate',
  pragma: 'no-cache',
  expires: '0',
  'x-content-type-options': 'nosniff',
  'content-security-policy':
    "default-src 'self'; script-src 'self'; style-src 'self' 'unsafe-inline'; img-src 'self' data: https:; connect-src 'self'; frame-src https: http:; object-src 'none'; base-uri 'none'; frame-ancestors 'none'",
};

/** Takes every GET that no other route took. */
export function createStaticFileRoute(settings: RuntimeSettings): RouteHandler {
  return async (request, reply) => {
    if (request.method !== 'GET') return false;
    await serveStatic(settings, request, reply);
    return true;
  };
}

async function serveStatic(
  { publicDir, serverOrigin, sessionToken, assetVersion }: RuntimeSettings,
  request: RouteRequest,
  reply: RouteReply,
): Promise<void> {
  const file = containedStaticFile(publicDir, new URL(request.url, serverOrigin).pathname);
  if (!file) return sendText(reply, 403, 'Forbidden');
  const bytes = await readFile(file).catch(() => null);
  if (!bytes) return sendText(reply, 404, 'Not found');

  const textType = TEXT_TYPES[extname(file)];
  reply.headers({ ...HEADERS, 'set-cookie': sessionCookie(sessionToken) });
  if (!textType) {
    reply.type('application/octet-stream').send(bytes);
    return;
  }
  const text = renderBrandTemplate(bytes).replaceAll('{{ASSET_VERSION}}', () => assetVersion);
  reply.type(textType).send(text);
}

/** The path of a file in the folder; null when it leads out of that. */
export function containedStaticFile(publicDir: string, path: string): string | null {
  const file = join(publicDir, path === '/' ? '/index.html' : path);
  const inside = relative(publicDir, file);
  return inside.startsWith('..') || isAbsolute(inside) ? null : file;
}

export function sendText(reply: RouteReply, status: number, text: string): void {
  reply.code(status).type('text/plain; charset=utf-8').send(text);
}
