// Tells active time from time in which a page merely stood there.

import { GENERAL_SPACE_KEY } from '#shared/home/contract.ts';
import { webHost } from '#shared/web/web-url.ts';
import type { ActiveTime } from './activity-store.ts';

/** What the person is looking at, at one moment. */
export interface BrowsingActivitySnapshot {
  readonly windowFocused: boolean;
  readonly windowMinimized: boolean;
  readonly viewVisible: boolean;
  readonly url: string;
  readonly iconUrl: string;
  readonly spaceId: string | null;
  readonly incognito: boolean;
  readonly internalDocument: boolean;
  readonly audible: boolean;
  /** For how long nobody has touched the machine. */
  readonly idleSeconds: number;
}

type Sample = Pick<ActiveTime, 'siteKey' | 'spaceKey' | 'iconUrl'>;

/** Measures browsing time: that between two samples in a row which show the same site in the same Space. */
export function createBrowsingActivityTracker(options: {
  readonly record: (time: ActiveTime) => unknown;
  readonly idleSeconds?: number;
  /** After a longer gap the machine has slept. */
  readonly maxTickGapMs?: number;
}) {
  const { record, idleSeconds = 60, maxTickGapMs = 15_000 } = options;
  let previous: (Sample & { readonly at: number }) | undefined;

  function countable(seen: BrowsingActivitySnapshot): Sample | undefined {
    const isInFront = seen.windowFocused && !seen.windowMinimized && seen.viewVisible;
    const isAttended = seen.audible || seen.idleSeconds < idleSeconds;
    const siteKey = webHost(seen.url);
    if (!isInFront || !isAttended || seen.incognito || seen.internalDocument || !siteKey) return undefined;
    return { siteKey, spaceKey: seen.spaceId ?? GENERAL_SPACE_KEY, iconUrl: seen.iconUrl };
  }

  return Object.freeze({
    tick(snapshot: BrowsingActivitySnapshot, now: number): void {
      const sample = countable(snapshot);
      const gap = previous ? now - previous.at : 0;
      if (
        previous &&
        previous.siteKey === sample?.siteKey &&
        previous.spaceKey === sample.spaceKey &&
        gap > 0 &&
        gap <= maxTickGapMs
      ) {
        record({ ...sample, startedAt: previous.at, endedAt: now });
      }
      previous = sample && { ...sample, at: now };
    },
    reset(): void {
      previous = undefined;
    },
  });
}
