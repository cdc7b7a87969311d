// Local HTML and PDF files in tabs. The engine loads no `file:` address in a view, so a server of our own hands them over.
import { createHmac, randomBytes } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { open, readFile, realpath, stat } from 'node:fs/promises';
import type { IncomingMessage, Server, ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { homedir } from 'node:os';
import { basename, extname, isAbsolute, relative, sep } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { fileURLToPath, pathToFileURL } from 'node:url';

import { atomicWrite } from '#common/storage/atomic-write.ts';
import { shownPageUrl } from '#shared/web/page-context-url.ts';
import type { Frame, OutgoingRequest, Partition, RequestChange } from '#shell/types/index.ts';

const NOT_A_PAGE = 'Only HTML and PDF files can be opened from local file URLs.';
const GONE = 'This file isn’t there. It may have been moved, renamed or deleted.';
const NOT_READABLE = 'This file belongs to somebody else, and you aren’t allowed to read it.';
const PLAIN_TEXT = { 'content-type': 'text/plain; charset=utf-8' };

/**
 * The policy under which a local page runs. A link in one frame can lead the whole page on, but not the frame
 * beside it. Nothing stays behind to work for a page.
 */
const SANDBOX =
  'worker-src blob: data:; sandbox allow-scripts allow-forms allow-modals allow-downloads allow-pointer-lock allow-popups allow-popups-to-escape-sandbox allow-top-navigation-by-user-activation';
const OWN_ORIGIN = `${SANDBOX} allow-same-origin`;
/** Keeps local pages from passkeys, which the engine would offer to keep for the made-up host. */
const NO_PASSKEYS = 'publickey-credentials-create=(), publickey-credentials-get=()';

/** The files that are handed out at all: pages, and what pages are made of. */
const CONTENT_TYPES: Readonly<Partial<Record<string, string>>> = {
  '.html': 'text/html',
  '.htm': 'text/html',
  '.xhtml': 'application/xhtml+xml',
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
  '.bmp': 'image/bmp',
  '.svg': 'image/svg+xml',
  '.ico': 'image/x-icon',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
  '.ttf': 'font/ttf',
  '.otf': 'font/otf',
  '.mp3': 'audio/mpeg',
  '.ogg': 'audio/ogg',
  '.wav': 'audio/wav',
  '.mp4': 'video/mp4',
  '.webm': 'video/webm',
};

/** What pictures begin with. In saved pages many have names without an ending. */
const PICTURES: readonly (readonly [start: RegExp, type: string])[] = [
  [/^\x89PNG/, 'image/png'],
  [/^\xff\xd8\xff/, 'image/jpeg'],
  [/^GIF8/, 'image/gif'],
  [/^RIFF.{4}WEBP/s, 'image/webp'],
  [/^.{4}ftypavif/s, 'image/avif'],
  [/^BM/, 'image/bmp'],
];

/** How much of a page is read to find out how it is written. */
const CHARSET_BYTES = 65_536;

const KEY_HEADER = 'x-local-files';
const NEWS_LIMIT_MS = 5_000;

export interface LocalFiles {
  /**
   * The address under which a view of this partition loads this `file:` address. Fails for a file that tabs don't show.
   */
  servedUrl(fileUrl: string, partition?: Pick<Partition, 'requests'>): Promise<string>;
  /** The `file:` address behind such an address; any other address as it is. */
  shownUrl(url: string): string;
  close(): void;
}

/** The part of a film or sound that the engine goes on from. Undefined for all of a file. */
function rangeOf(header: string | undefined, size: number) {
  const [, from = '', to = ''] = /^bytes=(\d*)-(\d*)$/.exec(header ?? '') ?? [];
  const start = from ? Number(from) : Math.max(0, size - Number(to));
  const end = from && to ? Math.min(Number(to), size - 1) : size - 1;
  return (from || to) && start <= end ? { start, end } : undefined;
}

/** The `file:` address of a local HTML or PDF file, from its path or address. The empty text for anything else. */
export function browserFileUrl(value: string): string {
  return fileUrlOf(value, (path) => /\.(html?|xhtml|pdf)$/i.test(path));
}

/** The address of a file that a tab has come to, also by a local page's links to pictures, sound and film. */
export function reachedFileUrl(value: string): string {
  return fileUrlOf(value, (path) => extname(path).toLowerCase() in CONTENT_TYPES);
}

function fileUrlOf(value: string, isWanted: (path: string) => boolean): string {
  // "~/notes.html" comes from the address box like this.
  const address = value.replace(/^file:\/\/\/~(?=\/)/i, () => pathToFileURL(homedir()).href);
  const url = isAbsolute(address) ? pathToFileURL(address) : URL.parse(address);
  if (url?.protocol !== 'file:' || url.host !== '' || value.includes('\0')) return '';
  try {
    const path = decodeURIComponent(url.pathname);
    return isWanted(path) && !path.includes('\0') ? url.href : '';
  } catch {
    return '';
  }
}

/** The name of the file at such an address, else the empty text. */
export function localFileName(address: string): string {
  const url = URL.parse(reachedFileUrl(address));
  return url ? basename(decodeURIComponent(url.pathname)) : '';
}

/** Serves local files to tabs. The server starts with the first file. */
export function createLocalFiles({
  ownFolder,
  secretFile,
}: {
  /** Holds the application's own pages, which never load as files. */
  readonly ownFolder: string;
  /** Without what is in it nobody can tell a page's host from its path, or the path from the host. */
  readonly secretFile: string;
}): LocalFiles {
  let secret = '';
  // A local page can read its own address and tell it. This key is added to its requests on their way, and it never sees it.
  const key = randomBytes(32).toString('hex');
  const partitions = new WeakSet<object>();
  /** The hosts that pages have been given since the start. An address with another one is made up. */
  const hosts = new Set<string>();
  let port = 0;
  let listening: Promise<Server> | undefined;

  async function listen(): Promise<Server> {
    secret = await readSecret(secretFile);
    const server = process.getBuiltinModule('node:http').createServer((request, response) => {
      serve(request, response).catch((error) => {
        if (response.headersSent) response.end();
        else response.writeHead(404, PLAIN_TEXT).end(error?.code === 'EACCES' ? NOT_READABLE : GONE);
      });
    });
    return new Promise((resolve, reject) => {
      server.unref().once('error', reject);
      server.listen(0, '127.0.0.1', () => {
        ({ port } = server.address() as AddressInfo);
        resolve(server);
      });
    });
  }

  async function serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (request.method !== 'GET' || request.headers[KEY_HEADER] !== key)
      return void response.writeHead(403).end();
    const file = new URL(`file://${request.url}`);
    const path = fileURLToPath(file);
    const type = (await isOwnFile(path)) ? undefined : await typeOf(path);
    // Whoever follows a link to such a file reads this in place of it.
    if (!type) return void response.writeHead(403, PLAIN_TEXT).end(NOT_A_PAGE);
    const info = await stat(path);
    if (!info.isFile()) throw new Error('Not a file.');
    const range = rangeOf(request.headers.range, info.size);
    const { start, end } = range ?? { start: 0, end: info.size - 1 };
    const isAtHome = request.headers.host === `${hostOf(file)}:${port}`;
    response.writeHead(range ? 206 : 200, {
      'accept-ranges': 'bytes',
      ...(range && { 'content-range': `bytes ${start}-${end}/${info.size}` }),
      'content-type': type === 'text/html' ? `${type}${await charsetOf(path)}` : type,
      'content-length': end - start + 1,
      'cache-control': 'no-store',
      'referrer-policy': 'no-referrer',
      'permissions-policy': NO_PASSKEYS,
      'x-content-type-options': 'nosniff',
      // The engine asks for fonts as if to read them.
      ...(type.startsWith('font/') && { 'access-control-allow-origin': '*' }),
      // The engine's viewer does not run in a sandbox, and gives a PDF no script with an origin.
      ...(type !== 'application/pdf' && { 'content-security-policy': isAtHome ? OWN_ORIGIN : SANDBOX }),
    });
    await pipeline(createReadStream(path, { start, end: Math.max(start, end) }), response);
  }

  /** Lets tabs go to local pages, which is judged before, and local pages load what they are made of. */
  async function giveKey({ url, type, frame, headers }: OutgoingRequest): Promise<RequestChange> {
    if (!isServed(url)) return undefined;
    const asked = new URL(url);
    if (!hosts.has(asked.host)) return { cancel: true };
    const asking = type === 'sub-frame' ? frame?.parent : frame;
    const mayAsk = () => type === 'main-frame' || isServed(addressOf(asking));
    // On a busy machine a page's first requests come before the news that it is there, and its answer after that.
    if (!mayAsk()) await asking?.evaluate('0', { timeoutMs: NEWS_LIMIT_MS }).catch(() => {});
    if (!mayAsk()) return { cancel: true };
    const home = homeOf(asked, type === 'main-frame' || type === 'sub-frame');
    const at = (place: string) => `${place}${url.slice(asked.origin.length)}`;
    if (asked.origin !== home) return { redirectTo: at(home) };
    const server = home.startsWith('https:') ? 'http://127.0.0.1' : home;
    return { headers: [...headers, [KEY_HEADER, key]], answeredBy: at(`${server}:${port}`) };
  }

  /** The host of a local page. Each has one of its own, the same at every start, where it finds what it has kept. */
  function hostOf({ pathname }: URL): string {
    let path = pathname;
    try {
      path = decodeURIComponent(pathname);
    } catch {
      // No file has such a name.
    }
    const host = `file-${createHmac('sha256', secret).update(path).digest('hex').slice(0, 32)}.localhost`;
    hosts.add(host);
    return host;
  }

  /**
   * Where a local file is at home. Pages are on their own host. All that they are made of comes from the secure side of
   * theirs: they can show it but not read it, and one that allows only its own site's content allows this.
   */
  function homeOf(url: URL, isPage: boolean): string {
    const own = `http://${hostOf(url)}`;
    return isPage || url.origin === own ? own : `https://${url.host}`;
  }

  async function isOwnFile(path: string): Promise<boolean> {
    const canonical = (given: string) => realpath(given).catch(() => given);
    const way = relative(await canonical(ownFolder), await canonical(path));
    return way.split(sep)[0] !== '..' && !isAbsolute(way);
  }

  return Object.freeze({
    async servedUrl(fileUrl: string, partition?: Pick<Partition, 'requests'>) {
      const url = URL.parse(reachedFileUrl(fileUrl));
      if (!url || (await isOwnFile(fileURLToPath(url)))) throw new Error(NOT_A_PAGE);
      listening ??= listen();
      await listening;
      if (partition && !partitions.has(partition)) {
        partition.requests.beforeSend(giveKey);
        partitions.add(partition);
      }
      return `http://${hostOf(url)}${url.pathname}${url.search}${url.hash}`;
    },
    shownUrl: shownPageUrl,
    close() {
      listening?.then((server) => server.close().closeAllConnections()).catch(() => {});
    },
  });
}

const isServed = (url: string) => shownPageUrl(url) !== url;

async function readSecret(file: string): Promise<string> {
  const kept = await readFile(file, 'utf8').catch(() => '');
  if (kept) return kept;
  const secret = randomBytes(32).toString('hex');
  // Without it pages open as well, and only don't find at the next start what they have stored.
  await atomicWrite(file, secret).catch(() => {});
  return secret;
}

async function typeOf(path: string): Promise<string | undefined> {
  const ending = extname(path).toLowerCase();
  if (ending || !(await stat(path)).isFile()) return CONTENT_TYPES[ending];
  await using file = await open(path);
  const { buffer } = await file.read(Buffer.alloc(16), 0, 16, 0);
  return PICTURES.find(([start]) => start.test(buffer.toString('latin1')))?.[1];
}

/**
 * The character code of a file, as the engine would find it out for itself: an old page in another code stays
 * readable, and so does one that says nothing. Its own word counts.
 */
async function charsetOf(path: string): Promise<string> {
  await using file = await open(path);
  const { buffer, bytesRead } = await file.read(Buffer.alloc(CHARSET_BYTES), 0, CHARSET_BYTES, 0);
  const start = buffer.subarray(0, bytesRead);
  if (/<meta[^>]+charset/i.test(start.toString('latin1', 0, 1024))) return '';
  try {
    // A sign may be cut off at the end.
    new TextDecoder('utf-8', { fatal: true }).decode(start, { stream: true });
    return '; charset=utf-8';
  } catch {
    return '';
  }
}

/**
 * The address of a frame's document. An empty frame, or one with a document of its maker's, belongs to the page around
 * it.
 */
function addressOf(frame: Frame | undefined): string {
  if (!frame) return '';
  return /^(?:about:|$)/.test(frame.url) && frame.parent ? addressOf(frame.parent) : frame.url;
}
