import type { PageSession } from '../../internals.ts';

/** How a download came about, which the engine tells only of the request. */
export interface Trail {
  readonly urls: readonly string[];
  readonly mimeType: string;
  /** The address that gets the same file again; undefined for the answer to a form. */
  readonly repeatUrl: string | undefined;
}

export interface Trails {
  follow(page: PageSession): void;
  of(url: string): Trail;
}

const MOST_KNOWN = 200;

export function createTrails(): Trails {
  /** By the engine's id of the request, the newest last. */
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
          repeatUrl: request.method === 'GET' ? (before?.repeatUrl ?? request.url) : undefined,
        });
      });
      session.on('Network.responseReceived', ({ requestId, response }) => {
        const trail = trails.get(requestId);
        if (trail) keep(requestId, { ...trail, mimeType: response.mimeType });
      });
    },
    of(url: string) {
      const found = [...trails.values()].findLast(({ urls }) => urls.at(-1) === url);
      return found ?? { urls: [url], mimeType: '', repeatUrl: /^https?:/.test(url) ? url : undefined };
    },
  });
}
