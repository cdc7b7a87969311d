import { isNumberWithin, membersOf } from '#shared/checks.ts';
import { registrableSite } from '#shared/web/registrable-site.ts';
import type { ProfileFile } from '../profile-file.ts';

const HOUR_MS = 3_600_000;

/** Remembers when each site was first asked about: what it stores is announced in its first hour only. */
export interface SiteInsightWindow {
  /** In milliseconds since the epoch; 0 when the hour is over. */
  expiresAt(host: string): number;
}

export function createSiteInsightWindow(
  { load, save }: ProfileFile,
  now: () => number = Date.now,
): SiteInsightWindow {
  const firstSeen = new Map(
    Object.entries(membersOf(load())).filter(
      (entry): entry is [string, number] => entry[0] !== '' && isNumberWithin(entry[1], 0, Number.MAX_VALUE),
    ),
  );
  return Object.freeze({
    expiresAt(host) {
      const site = registrableSite(host);
      if (!site) return 0;
      if (!firstSeen.has(site)) save(Object.fromEntries(firstSeen.set(site, now())));
      const end = (firstSeen.get(site) ?? 0) + HOUR_MS;
      return now() < end ? end : 0;
    },
  } satisfies SiteInsightWindow);
}
