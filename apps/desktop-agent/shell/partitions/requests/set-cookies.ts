import type { EngineSession } from '../../engine/connection.ts';
import type { HeaderList } from '../../types/index.ts';

/** A response's headers with its cookies. The engine tells them without, and has kept the cookies by then. */
export function withCookies(headers: HeaderList, setCookies: readonly string[]): HeaderList {
  const others = headers.filter((header) => !isSetCookie(header));
  return [...others, ...setCookies.map((value) => ['set-cookie', value] as const)];
}

/** The cookies of a response that a changed list of its headers withholds. */
export function withheldCookies(setCookies: readonly string[], headers: HeaderList): readonly string[] {
  const left = headers.filter(isSetCookie).map(([, value]) => value);
  return setCookies.filter((cookie) => !left.includes(cookie));
}

/** Removes cookies that a response from the address has just set. */
export async function takeBackCookies(
  page: EngineSession,
  url: string,
  setCookies: readonly string[],
): Promise<void> {
  await Promise.all(
    setCookies.map((cookie) => page.send('Network.deleteCookies', placeOf(cookie, new URL(url)))),
  );
}

function isSetCookie([name]: readonly [string, string]): boolean {
  return name.toLowerCase() === 'set-cookie';
}

function placeOf(
  cookie: string,
  { hostname, pathname }: URL,
): { name: string; domain: string; path: string } {
  const [pair = '', ...attributes] = cookie.split(';').map((part) => part.trim());
  const attribute = (name: string) =>
    attributes.find((one) => one.toLowerCase().startsWith(`${name}=`))?.slice(name.length + 1);
  const domain = attribute('domain')?.replace(/^\./, '');
  const path = attribute('path');
  return {
    name: pair.includes('=') ? pair.slice(0, pair.indexOf('=')).trim() : '',
    domain: domain ? `.${domain}` : hostname,
    path: path?.startsWith('/') ? path : pathname.slice(0, pathname.lastIndexOf('/')) || '/',
  };
}
