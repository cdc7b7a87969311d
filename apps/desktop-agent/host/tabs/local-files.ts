// Local HTML and PDF files in tabs. The engine loads no `file:` address in a view, so a server of our own hands them over.
import { randomBytes } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { realpath, stat } from 'node:fs/promises';
import type { IncomingMessage, Server, ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { extname, isAbsolute, relative, sep } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { fileURLToPath, pathToFileURL } from 'node:url';

const NOT_A_PAGE = 'Only HTML and PDF files can be opened from local file URLs.';

/** Gives a local page an origin of its own, as `file:` would: it can show its neighbours but not read them. */
const SANDBOX =
  'sandbox allow-scripts allow-forms allow-modals allow-downloads allow-pointer-lock allow-popups allow-popups-to-escape-sandbox';

/** The files that are handed out at all: pages, and what pages are made of. */
const CONTENT_TYPES: Readonly<Partial<Record<string, string>>> = {
  '.html': 'text/html',
  '.htm': 'text/html',
  '.pdf': 'application/pdf',
  '.css': 'text/css',
  '.js': 'text/javascript',
  '.mjs': 'text/javascript',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.avif': 'image/avif',
  '.svg': 'image/svg+xml',
  '.ico': 'image/x-icon',
  '.mp3': 'audio/mpeg',
  '.ogg': 'audio/ogg',
  '.wav': 'audio/wav',
  '.mp4': 'video/mp4',
  '.webm': 'video/webm',
};

export interface LocalFiles {
  /** The address under which a view loads this `file:` address. Fails for a file that tabs don't show. */
  servedUrl(fileUrl: string): Promise<string>;
  /** The `file:` address behind such an address; any other address as it is. */
  shownUrl(url: string): string;
  close(): void;
}

/** The `file:` address of a local HTML or PDF file, from its path or address. The empty text for anything else. */
export function browserFileUrl(value: string): string {
  const url = isAbsolute(value) ? pathToFileURL(value) : URL.parse(value);
  if (url?.protocol !== 'file:' || url.host !== '' || value.includes('\0')) return '';
  try {
    const path = decodeURIComponent(url.pathname);
    return /\.(html?|pdf)$/i.test(path) && !path.includes('\0') ? url.href : '';
  } catch {
    return '';
  }
}

/** `ownFolder` holds the application's own pages, which never load as files. The server starts with the first file. */
export function createLocalFiles(ownFolder: string): LocalFiles {
  // The host name is the secret: other programs and websites can find the port, but not the name.
  const hostname = `${randomBytes(16).toString('hex')}.localhost`;
  let host: string | undefined;
  let listening: Promise<Server> | undefined;

  function listen(): Promise<Server> {
    const server = process.getBuiltinModule('node:http').createServer((request, response) => {
      serve(request, response).catch(() => {
        if (!response.headersSent) response.writeHead(404);
        response.end();
      });
    });
    return new Promise((resolve, reject) => {
      server.unref().once('error', reject);
      server.listen(0, '127.0.0.1', () => {
        host = `${hostname}:${(server.address() as AddressInfo).port}`;
        resolve(server);
      });
    });
  }

  async function serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (request.method !== 'GET' || request.headers.host !== host) return void response.writeHead(403).end();
    const path = fileURLToPath(`file://${request.url}`);
    const type = CONTENT_TYPES[extname(path).toLowerCase()];
    if (!type || (await isOwnFile(path))) return void response.writeHead(403).end();
    const file = await stat(path);
    if (!file.isFile()) throw new Error('Not a file.');
    response.writeHead(200, {
      'content-type': type,
      'content-length': file.size,
      'cache-control': 'no-store',
      'referrer-policy': 'no-referrer',
      'x-content-type-options': 'nosniff',
      // The engine's viewer does not run in a sandbox, and gives a PDF no script with an origin.
      ...(type !== 'application/pdf' && { 'content-security-policy': SANDBOX }),
    });
    await pipeline(createReadStream(path), response);
  }

  async function isOwnFile(path: string): Promise<boolean> {
    const canonical = (given: string) => realpath(given).catch(() => given);
    const way = relative(await canonical(ownFolder), await canonical(path));
    return way.split(sep)[0] !== '..' && !isAbsolute(way);
  }

  return Object.freeze({
    async servedUrl(fileUrl: string) {
      const url = URL.parse(browserFileUrl(fileUrl));
      if (!url || (await isOwnFile(fileURLToPath(url)))) throw new Error(NOT_A_PAGE);
      listening ??= listen();
      await listening;
      return `http://${host}${url.pathname}${url.search}${url.hash}`;
    },
    shownUrl(url: string) {
      const origin = `http://${host}`;
      return host && url.startsWith(`${origin}/`) ? `file://${url.slice(origin.length)}` : url;
    },
    close() {
      listening?.then((server) => server.close().closeAllConnections()).catch(() => {});
    },
  });
}
