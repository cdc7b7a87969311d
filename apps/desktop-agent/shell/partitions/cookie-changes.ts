import type { Cookie, CookieChange } from '../types/index.ts';

/** What happened between two looks at the cookies. */
export function cookieChanges(
  before: readonly Cookie[],
  after: readonly Cookie[],
  nowSeconds: number,
): readonly CookieChange[] {
  const old = byIdentity(before);
  const fresh = byIdentity(after);
  const gone = before
    .filter((cookie) => !fresh.has(identity(cookie)))
    .map((cookie): CookieChange => {
      const expired = cookie.expires !== undefined && cookie.expires <= nowSeconds;
      return { cookie, removed: true, cause: expired ? 'expired' : 'explicit' };
    });
  const written = after.flatMap((cookie): readonly CookieChange[] => {
    const previous = old.get(identity(cookie));
    const change: CookieChange = { cookie, removed: false, cause: 'explicit' };
    if (!previous) return [change];
    if (JSON.stringify(previous) === JSON.stringify(cookie)) return [];
    return [{ cookie: previous, removed: true, cause: 'overwrite' }, change];
  });
  return [...gone, ...written];
}

function byIdentity(cookies: readonly Cookie[]): ReadonlyMap<string, Cookie> {
  return new Map(cookies.map((cookie) => [identity(cookie), cookie]));
}

function identity({ name, domain, path, partitionKey = '' }: Cookie): string {
  return JSON.stringify([name, domain, path, partitionKey]);
}
