export { isSecureWebOrigin } from '#shared/web/web-url.ts';

/** Scheme, host and port; the empty text for anything that is no address. */
export function webOriginFromValue(value: string): string {
  const url = URL.parse(value);
  return url ? `${url.protocol}//${url.host}` : '';
}
