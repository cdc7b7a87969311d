// How a cookie is built, never what it holds.
import { isWithinDomain } from '#shared/web/web-url.ts';
import type { Cookie } from '#shell/types/index.ts';

const DAY_MS = 86_400_000;
const MOST_BYTES = 4096;
const MOST_DAYS = 3650;

export interface CookieTraits {
  readonly name: string;
  /** `persistent` outlives the browser's run. */
  readonly persistence: 'session' | 'persistent';
  readonly httpOnly: boolean;
  readonly secure: boolean;
  /** Length of the value. */
  readonly bytes: number;
  /** Only of a persistent cookie whose end is known. */
  readonly lifetimeDays?: number;
}

export function traitsFromCookie(cookie: Cookie, now = Date.now()): CookieTraits {
  const { name, value, httpOnly, secure, expires } = cookie;
  return traits({ name, value, httpOnly, secure, lifetime: expires && expires * 1000 - now });
}

export function traitsFromSetCookie(setCookie: string, now = Date.now()): CookieTraits {
  const [pair = '', ...attributes] = setCookie.split(';');
  const keys = attributes.map((attribute) => keyAndValue(attribute)[0]);
  const maxAge = attributes.map(maxAgeOf).findLast((age) => age !== undefined);
  const expiry = attributes.map(expiryOf).find((time) => time !== undefined);
  return traits({
    name: cookieName(pair),
    value: pair.includes('=') ? pair.slice(pair.indexOf('=') + 1) : '',
    httpOnly: keys.includes('httponly'),
    secure: keys.includes('secure'),
    lifetime: maxAge ?? (expiry && expiry - now),
  });
}

/** Whether a `Set-Cookie` value does nothing but make the browser forget a cookie. */
export function isExpiring(setCookie: string, now = Date.now()): boolean {
  const [, ...attributes] = setCookie.split(';');
  const maxAge = attributes.map(maxAgeOf).find((age) => age !== undefined);
  if (maxAge !== undefined) return maxAge <= 0;
  const expiry = attributes.map(expiryOf).findLast((time) => time !== undefined);
  return expiry !== undefined && expiry <= now;
}

/** The name that a `Cookie` or `Set-Cookie` header gives before the value. */
export function cookieName(pair: string): string {
  const [name = ''] = pair.split(/[=;]/, 1);
  return name.trim();
}

/** The host of a cookie's domain. */
export function cookieHost({ domain = '' }: { readonly domain?: string }): string {
  return domain.replace(/^\./, '').toLowerCase();
}

/** Whether a request to the host would carry the stored cookie. */
export function cookieAppliesToHost(cookie: Cookie, host: string): boolean {
  return cookie.domain.startsWith('.')
    ? isWithinDomain(host, cookieHost(cookie))
    : host === cookieHost(cookie);
}

/** An address to which exactly the requests go that carry the cookie. */
export function cookieAddress(cookie: Cookie): string {
  return `${cookie.secure ? 'https' : 'http'}://${cookieHost(cookie)}${cookie.path || '/'}`;
}

function traits({
  name,
  value,
  httpOnly,
  secure,
  lifetime,
}: Pick<Cookie, 'name' | 'value' | 'httpOnly' | 'secure'> & {
  readonly lifetime: number | undefined;
}): CookieTraits {
  const days = Math.round((lifetime ?? 0) / DAY_MS);
  return {
    name,
    persistence: lifetime === undefined ? 'session' : 'persistent',
    httpOnly,
    secure,
    bytes: Math.min(value.length, MOST_BYTES),
    ...(lifetime !== undefined && { lifetimeDays: Math.min(Math.max(days, 0), MOST_DAYS) }),
  };
}

function keyAndValue(attribute: string): readonly [key: string, value: string] {
  const [key = '', ...value] = attribute.split('=');
  return [key.trim().toLowerCase(), value.join('=').trim()];
}

/** How long a cookie lasts by its `max-age`, in milliseconds. */
function maxAgeOf(attribute: string): number | undefined {
  const [key, value] = keyAndValue(attribute);
  return key === 'max-age' && /^-?\d+$/.test(value) ? Number(value) * 1000 : undefined;
}

function expiryOf(attribute: string): number | undefined {
  const [key, value] = keyAndValue(attribute);
  const time = key === 'expires' ? Date.parse(value) : Number.NaN;
  return Number.isNaN(time) ? undefined : time;
}
