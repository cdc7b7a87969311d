import { readFile, stat } from 'node:fs/promises';
import type { IncomingMessage, Server, ServerResponse } from 'node:http';
import { extname, isAbsolute, join, relative } from 'node:path';
import { isForOwnListener } from '#shared/processes/own-listener.ts';

// An import would load the whole HTTP client with it, and whoever starts the application would wait for that.
const { createServer } = process.getBuiltinModule('node:http');

const CONTENT_TYPES: Readonly<Record<string, string>> = Object.freeze({
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.map': 'application/json; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.ico': 'image/x-icon',
  '.webp': 'image/webp',
  '.webm': 'video/webm',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
  '.txt': 'text/plain; charset=utf-8',
});

/** The UI's pages run scripts from files of their own origin only, and nobody may frame them. */
const RENDERER_CONTENT_SECURITY_POLICY = [
  "default-src 'self'",
  "script-src 'self'",
  "style-src 'self' 'unsafe-inline'",
  "img-src 'self' data: https:",
  "connect-src 'self'",
  'frame-src https: http:',
  "object-src 'none'",
  "base-uri 'none'",
  "frame-ancestors 'none'",
].join('; ');

/** Serves the files of one folder, and nothing else. */
export function createPageServer(folder: string, reportFailure: (failure: unknown) => void): Server {
  return createServer((request, response) => {
    answer(folder, request, response).catch((failure) => {
      // Such an address has a broken escape, which is the caller's fault.
      if (!(failure instanceof URIError)) reportFailure(failure);
      refuse(response, 500, 'Internal server error');
    });
  });
}

async function answer(folder: string, request: IncomingMessage, response: ServerResponse): Promise<void> {
  if (!isForOwnListener(request)) return refuse(response, 403, 'Forbidden');
  if (request.method !== 'GET' && request.method !== 'HEAD')
    return refuse(response, 405, 'Method not allowed');
  const address = URL.parse(request.url ?? '/', 'http://127.0.0.1');
  const file =
    address && (await findFile(folder, address.pathname === '/' ? '/index.html' : address.pathname));
  if (!file) return refuse(response, 404, 'Not found');

  const body = await readFile(file);
  response.writeHead(200, {
    'content-type': CONTENT_TYPES[extname(file).toLowerCase()] ?? 'application/octet-stream',
    'content-length': body.length,
    'cache-control': 'no-cache, no-store, must-revalidate',
    'x-content-type-options': 'nosniff',
    'content-security-policy': RENDERER_CONTENT_SECURITY_POLICY,
  });
  response.end(request.method === 'HEAD' ? undefined : body);
}

/** The file a request path names; a folder stands for its index page. */
async function findFile(folder: string, pathname: string): Promise<string | null> {
  const file = join(folder, decodeURIComponent(pathname));
  const inside = relative(folder, file);
  if (inside.startsWith('..') || isAbsolute(inside)) return null;
  const found = await stat(file).catch(() => null);
  if (!found) return null;
  return found.isDirectory() ? findFile(folder, `${pathname}/index.html`) : file;
}

function refuse(response: ServerResponse, status: number, text: string): void {
  response.writeHead(status, { 'content-type': 'text/plain; charset=utf-8' });
  response.end(text);
}
