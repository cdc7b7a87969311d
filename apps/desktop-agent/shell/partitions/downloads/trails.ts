import type { PageSession } from '../../internals.ts';

/** How a download came about, which the engine tells only of the request. */
export interface Trail {
  readonly urls: readonly string[];
  readonly mimeType: string;
  /** What the server calls the file, with the letters that the engine's own proposal may lack. */
  readonly givenName: string;
  /** The address that gets the same file again; undefined for the answer to a form. */
  readonly repeatUrl: string | undefined;
}

export interface Trails {
  follow(page: PageSession): void;
  of(url: string): Trail;
}

const MOST_KNOWN = 200;

export function createTrails(): Trails {
  /** What is known of each request, by the engine's id of it, the newest last. */
  const trails = new Map<string, Trail>();

  function keep(requestId: string, trail: Trail): void {
    trails.delete(requestId);
    trails.set(requestId, trail);
    const [oldest] = trails.keys();
    if (trails.size > MOST_KNOWN && oldest !== undefined) trails.delete(oldest);
  }

  return Object.freeze({
    follow({ session }: PageSession) {
      session.on('Network.requestWillBeSent', ({ requestId, type, request, redirectResponse }) => {
        if (type !== 'Document') return;
        const before = redirectResponse && trails.get(requestId);
        keep(requestId, {
          urls: [...(before?.urls ?? []), request.url],
          mimeType: '',
          givenName: '',
          repeatUrl: request.method === 'GET' ? (before?.repeatUrl ?? request.url) : undefined,
        });
      });
      // Only here are the letters whole when a server doesn't say how they are written.
      session.on('Network.responseReceivedExtraInfo', ({ requestId, headers }) => {
        const trail = trails.get(requestId);
        if (trail) keep(requestId, { ...trail, givenName: nameIn(headers) });
      });
      session.on('Network.responseReceived', ({ requestId, response }) => {
        const trail = trails.get(requestId);
        if (trail) keep(requestId, { ...trail, mimeType: response.mimeType });
      });
    },
    of(url: string) {
      const found = [...trails.values()].findLast(({ urls }) => urls.at(-1) === url);
      return (
        found ?? {
          urls: [url],
          mimeType: '',
          givenName: '',
          repeatUrl: /^https?:/.test(url) ? url : undefined,
        }
      );
    },
  });
}

/**
 * The name of a downloaded file: the engine's proposal, unless it has lost letters of the name that an old server gave.
 */
export function wholeName(proposed: string, givenName: string): string {
  const isLost = (letter: string) => letter > '\x7f' && !proposed.includes(letter);
  if (![...givenName].some(isLost)) return proposed;
  return givenName.replaceAll(/[\p{Cc}<>:"/\\|?*]|^\.+|[. ]+$/gu, '_');
}

function nameIn(headers: Readonly<Record<string, string>>): string {
  const [, disposition = ''] =
    Object.entries(headers).find(([name]) => name.toLowerCase() === 'content-disposition') ?? [];
  // Whoever names the letters' form is understood by the engine.
  if (/;\s*filename\*\s*=/i.test(disposition)) return '';
  return /;\s*filename\s*=\s*(?:"([^"]*)"|([^;"]+))/i.exec(disposition)?.slice(1).join('') ?? '';
}
