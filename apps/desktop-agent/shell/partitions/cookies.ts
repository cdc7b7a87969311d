import { createSequence } from '#shared/sequence.ts';
import type { EngineSession, Params } from '../engine/connection.ts';
import { createEmitter } from '../engine/emitter.ts';
import { shellError } from '../engine/errors.ts';
import type { Cookie, CookieChange, CookieFilter, Cookies, NewCookie, Off } from '../types/index.ts';
import { cookieChanges } from './cookie-changes.ts';
import { type EngineCookie, readAll, readFor } from './engine-cookies.ts';
import { createUnwrittenCookies } from './unwritten-cookies.ts';

/**
 * How often the cookies are read. The engine tells of no change, so they are looked for while somebody
 * listens.
 */
const LOOK_EVERY_MS = 1_000;

export interface CookiesParts {
  /** Works in some page of the partition. */
  readonly inPage: <Result>(work: (page: EngineSession) => Promise<Result>) => Promise<Result>;
  /** Whether pages are there that could change cookies. */
  readonly inUse: () => boolean;
}

export function createCookies({ inPage, inUse }: CookiesParts): Cookies {
  const events = createEmitter<{ changed: CookieChange }>();
  let listeners = 0;
  let known: readonly Cookie[] | undefined;
  const inTurn = createSequence();
  let timer: NodeJS.Timeout | undefined;

  async function get({ url, name, domain }: CookieFilter = {}): Promise<readonly Cookie[]> {
    const found = await inPage((page) => (url === undefined ? readAll(page) : readFor(page, url)));
    return found
      .map(describe)
      .filter((cookie) => name === undefined || cookie.name === name)
      .filter((cookie) => domain === undefined || belongsTo(cookie, domain));
  }

  async function set(cookie: NewCookie): Promise<void> {
    const { success } = await inPage((page) => page.send('Network.setCookie', inEngineWords(cookie)));
    if (!success) throw shellError('failed', `The cookie "${cookie.name}" was refused.`);
    await look();
  }

  async function remove(url: string, name: string): Promise<void> {
    await inPage(async (page) => {
      const found = (await readFor(page, url)).filter((cookie) => cookie.name === name);
      await Promise.all(
        found.map(({ domain, path, partitionKey }) =>
          page.send('Network.deleteCookies', { name, domain, path, ...(partitionKey && { partitionKey }) }),
        ),
      );
    });
    await look();
  }

  /**
   * Looks for changed cookies. Each look begins when the last one is over, so none takes for the newest what
   * was read before a change.
   */
  const look = () => inTurn(compare);

  async function compare(): Promise<void> {
    if (listeners === 0) return;
    const before = known;
    const now = await get();
    // Nobody listens any more, or somebody has begun anew.
    if (listeners === 0 || known !== before) return;
    known = now;
    if (!before) return;
    for (const change of cookieChanges(before, now, Date.now() / 1_000)) events.emit('changed', change);
  }

  function watch(): void {
    const own = setTimeout(async () => {
      if (inUse()) await look().catch(() => {});
      if (timer === own) watch();
    }, LOOK_EVERY_MS);
    timer = own.unref();
  }

  function on(name: 'changed', listener: (change: CookieChange) => void): Off {
    const off = events.on(name, listener);
    let listening = true;
    if (++listeners === 1) {
      watch();
      if (inUse()) look().catch(() => {});
    }
    return () => {
      if (!listening) return;
      listening = false;
      off();
      if (--listeners > 0) return;
      clearTimeout(timer);
      timer = undefined;
      known = undefined;
    };
  }

  return Object.freeze({ get, set, remove, ...createUnwrittenCookies(inPage), on: on as Cookies['on'] });
}

function describe(cookie: EngineCookie): Cookie {
  const { name, value, domain, path, secure, httpOnly, session, expires, partitionKey } = cookie;
  return Object.freeze({
    name,
    value,
    domain,
    path,
    secure,
    httpOnly,
    sameSite: cookie.sameSite ? (cookie.sameSite.toLowerCase() as Cookie['sameSite']) : 'unspecified',
    ...(!session && { expires }),
    ...(partitionKey && { partitionKey: partitionKey.topLevelSite }),
  });
}

const SAME_SITE = { none: 'None', lax: 'Lax', strict: 'Strict' } as const;

function inEngineWords(cookie: NewCookie): Params<'Network.setCookie'> {
  const { sameSite = 'unspecified', domain, partitionKey, ...rest } = cookie;
  return {
    ...rest,
    // Without a domain the cookie belongs to the address's own host alone.
    ...(domain?.startsWith('.') && { domain }),
    ...(sameSite !== 'unspecified' && { sameSite: SAME_SITE[sameSite] }),
    ...(partitionKey !== undefined && {
      partitionKey: { topLevelSite: partitionKey, hasCrossSiteAncestor: true },
    }),
  };
}

function belongsTo(cookie: Cookie, domain: string): boolean {
  const own = cookie.domain.replace(/^\./, '');
  const wanted = domain.replace(/^\./, '');
  return own === wanted || own.endsWith(`.${wanted}`);
}
