const OWN_MACHINE: ReadonlySet<string> = new Set(['127.0.0.1', 'localhost', '[::1]']);

/** Nobody on the way can read or change what such a page gets. */
export function isSecureWebOrigin(value: string): boolean {
  const url = URL.parse(value);
  return url?.protocol === 'https:' || (url?.protocol === 'http:' && OWN_MACHINE.has(url.hostname));
}

/** Scheme, host and port; the empty text for anything that is no address. */
export function webOriginFromValue(value: string): string {
  const url = URL.parse(value);
  return url ? `${url.protocol}//${url.host}` : '';
}
