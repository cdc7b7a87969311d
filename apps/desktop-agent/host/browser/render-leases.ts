import { randomUUID } from 'node:crypto';

import type { Off, PageView } from '#shell/types/index.ts';

/**
 * Keeps pages painting that nobody sees, for as long as an agent watches them. A lease never shows, selects or focuses
 * anything. An owner is whoever holds it, such as one runtime.
 */
export interface RenderLeases {
  /** A token; null when the page cannot be kept painting. */
  acquire(view: PageView, owner: object, requestId: string): Promise<string | null>;
  /** Ignored for a token of somebody else. */
  release(token: string, owner: object): void;
  /** Also takes back what the request is still being granted. */
  releaseRequest(requestId: string, owner: object): void;
  releaseOwner(owner: object): void;
  isLeased(view: PageView): boolean;
}

interface Lease {
  readonly view: PageView;
  readonly owner: object;
  readonly requestId: string;
  readonly painting: Promise<Off>;
  readonly stopListening: Off;
}

export function createBrowserRenderLeases(): RenderLeases {
  const leases = new Map<string, Lease>();

  async function acquire(view: PageView, owner: object, requestId: string): Promise<string | null> {
    if (view.state.closed) return null;
    const token = randomUUID();
    const painting = view.keepRendering();
    const stopListening = view.on('closed', () => release(token, owner));
    leases.set(token, { view, owner, requestId, painting, stopListening });
    await painting.catch(() => release(token, owner));
    return leases.has(token) ? token : null;
  }

  function release(token: string, owner: object): void {
    const lease = leases.get(token);
    if (lease?.owner !== owner) return;
    leases.delete(token);
    lease.stopListening();
    lease.painting.then(
      (rest) => rest(),
      () => {},
    );
  }

  return Object.freeze({
    acquire,
    release,
    releaseRequest(requestId, owner) {
      for (const [token, lease] of leases) if (lease.requestId === requestId) release(token, owner);
    },
    releaseOwner(owner) {
      for (const token of leases.keys()) release(token, owner);
    },
    isLeased: (view) => [...leases.values()].some((lease) => lease.view === view),
  } satisfies RenderLeases);
}
