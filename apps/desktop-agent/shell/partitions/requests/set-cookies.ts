import type { EngineSession } from '../../engine/connection.ts';
import type { HeaderList } from '../../types/index.ts';

/** The engine tells a response's headers without its cookies, and has kept the cookies by then. */
export function withCookies(headers: HeaderList, setCookies: readonly string[]): HeaderList {
  const others = headers.filter((header) => !isSetCookie(header));
  return [...others, ...setCookies.map((value) => ['set-cookie', value] as const)];
}

/** What a changed list of headers withholds is taken back before the page gets the response. */
export async function takeBackCookies(
  page: EngineSession,
  url: string,
  setCookies: readonly string[],
  headers: HeaderList,
): Promise<void> {
  const left = headers.filter(isSetCookie).map(([, value]) => value);
  const withheld = setCookies.filter((cookie) => !left.includes(cookie));
  await Promise.all(
    withheld.map((cookie) => page.send('Network.deleteCookies', placeOf(cookie, new URL(url)))),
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
