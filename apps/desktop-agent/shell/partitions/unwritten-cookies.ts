import type { EngineSession, Params } from '../engine/connection.ts';
import type { UnwrittenCookie } from '../types/index.ts';
import { type EngineCookie, readAll } from './engine-cookies.ts';

/**
 * When a new cookie is certain to be on the disk. The engine writes new cookies to the disk every half
 * minute, and not even when it ends.
 */
const WRITTEN_AFTER_MS = 40_000;

export interface UnwrittenCookies {
  unwritten(): Promise<readonly UnwrittenCookie[]>;
  putBack(cookies: readonly UnwrittenCookie[]): Promise<void>;
}

export function createUnwrittenCookies(
  inPage: <Result>(work: (page: EngineSession) => Promise<Result>) => Promise<Result>,
): UnwrittenCookies {
  /** When each cookie was first seen as it is. */
  let seen: ReadonlyMap<string, number> = new Map();

  async function look(now: number): Promise<readonly EngineCookie[]> {
    const cookies = await inPage(readAll);
    seen = new Map(cookies.map((cookie) => [contentOf(cookie), seen.get(contentOf(cookie)) ?? now]));
    return cookies;
  }

  return {
    async unwritten() {
      const now = Date.now();
      const isUnwritten = (cookie: EngineCookie) =>
        cookie.session || now - (seen.get(contentOf(cookie)) ?? now) < WRITTEN_AFTER_MS;
      return (await look(now)).filter(isUnwritten).map((cookie) => ({ ...cookie }));
    },
    async putBack(cookies) {
      // What is there already came from the disk.
      await look(0);
      const returning = cookies.map((cookie) => asItWas(cookie as unknown as EngineCookie));
      // One that the engine refuses keeps none of the others away.
      await inPage((page) =>
        Promise.allSettled(returning.map((cookie) => page.send('Network.setCookie', cookie))),
      );
    },
  };
}

function contentOf({ name, domain, path, partitionKey, value, expires }: EngineCookie): string {
  return JSON.stringify([name, domain, path, partitionKey, value, expires]);
}

/**
 * The call that sets a cookie again as it was. The engine takes an address in place of the domain of a cookie
 * that its own host alone gets.
 */
function asItWas(cookie: EngineCookie): Params<'Network.setCookie'> {
  const { name, value, domain, path, secure, httpOnly, sameSite, priority, partitionKey } = cookie;
  const { sourceScheme, sourcePort, session, expires } = cookie;
  const scheme = secure || sourceScheme === 'Secure' ? 'https' : 'http';
  return {
    name,
    value,
    path,
    secure,
    httpOnly,
    priority,
    sourceScheme,
    sourcePort,
    url: `${scheme}://${domain.replace(/^\./, '')}${path}`,
    ...(domain.startsWith('.') && { domain }),
    ...(!session && { expires }),
    ...(sameSite && { sameSite }),
    ...(partitionKey && { partitionKey }),
  };
}
