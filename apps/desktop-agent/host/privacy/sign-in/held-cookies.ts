// Cookies that were withheld from a page before anybody knew that it is a sign-in. They are kept in memory only.
import { isWithinDomain } from '#shared/web/web-url.ts';
import type { Cookie, Cookies, NewCookie } from '#shell/types/index.ts';
import { cookieHost } from '../trackers/cookie-traits.ts';
import { webUrl } from './oauth-request.ts';

const MAX_PENDING_COOKIES = 64;
const MOST_BYTES = 4096;

export interface HeldCookies {
  /** Takes `Set-Cookie` values of a response in their order. Later ones replace or forget earlier ones. */
  takeHeaders(url: string, setCookies: readonly string[]): void;
  /** Takes a copy of a cookie that was removed from the store while the document was at the address. */
  takeStored(url: string, cookie: Cookie): void;
  /** Writes back what belongs to the document's host, for as long as `isWanted`. */
  restore(cookies: Cookies, host: () => string, isWanted: () => boolean): Promise<void>;
}

export function createHeldCookies(): HeldCookies {
  const headers: { readonly url: string; readonly setCookie: string; readonly now: Date }[] = [];
  const stored = new Map<string, NewCookie>();

  async function cookiesOfHeaders(): Promise<readonly NewCookie[]> {
    if (headers.length === 0) return [];
    const { CookieJar } = await import('tough-cookie');
    const jar = new CookieJar();
    const cookies = new Map<string, NewCookie>();
    for (const { url, setCookie, now } of headers) {
      // An invalid one stays withheld.
      const cookie = await jar.setCookie(setCookie, url, { now }).catch(() => undefined);
      if (!cookie) continue;
      const { key, value, domain, path, hostOnly, secure, httpOnly, sameSite } = cookie;
      const expires = cookie.expiryTime(now);
      cookies.set(JSON.stringify([domain, path, key]), {
        url,
        name: key,
        value,
        domain: `${hostOnly ? '' : '.'}${domain}`,
        path: path ?? '/',
        secure,
        httpOnly,
        sameSite: SAME_SITE.find((one) => one === sameSite) ?? 'unspecified',
        ...(expires !== undefined && expires !== Number.POSITIVE_INFINITY && { expires: expires / 1000 }),
      });
    }
    return [...cookies.values()];
  }

  return Object.freeze({
    takeHeaders(url, setCookies) {
      for (const setCookie of setCookies) {
        if (headers.length >= MAX_PENDING_COOKIES) return;
        // A partitioned cookie can't be written back into its place.
        if (Buffer.byteLength(setCookie) > MOST_BYTES || /;\s*partitioned\s*(;|=|$)/i.test(setCookie))
          continue;
        headers.push({ url, setCookie, now: new Date() });
      }
    },
    takeStored(url, cookie) {
      if (stored.size >= MAX_PENDING_COOKIES || cookie.partitionKey) return;
      stored.set(JSON.stringify([cookieHost(cookie), cookie.path, cookie.name]), { ...cookie, url });
    },
    async restore(cookies, host, isWanted) {
      for (const cookie of [...(await cookiesOfHeaders()), ...stored.values()]) {
        if (!isWanted()) return;
        const hasExpired = cookie.expires !== undefined && cookie.expires * 1000 <= Date.now();
        // Where the redirects came from isn't trusted: only the page in which the person signs in is.
        if (hasExpired || !isWithinDomain(host(), cookieHost(cookie))) continue;
        await cookies.set(cookie).catch(() => {});
      }
    },
  } satisfies HeldCookies);
}

const SAME_SITE = ['none', 'lax', 'strict'] as const;

/** Whether a page at the address could have had the cookie. */
export function isHeldFor(cookie: Cookie, documentUrl: string): boolean {
  const host = webUrl(documentUrl)?.hostname ?? '';
  return cookieHost(cookie) !== '' && isWithinDomain(host, cookieHost(cookie));
}
