/** The parsed address when it is one of the web, http or https, else null. */
export function parseWebUrl(value: unknown): URL | null {
  const url = URL.parse(String(value ?? ''));
  return url && /^https?:$/.test(url.protocol) ? url : null;
}

export function hasUserInfo(url: URL): boolean {
  return url.username !== '' || url.password !== '';
}

/** Host name without one leading `www.`. */
export function plainHostname(url: URL): string {
  return url.hostname.replace(/^www\./, '');
}

/** Host name and port without one leading `www.`. The port tells two servers of one machine apart. */
export function plainHost(url: URL): string {
  return plainHostname(url) + (url.port && `:${url.port}`);
}

/** The host name of a web address; empty for whatever else it is. */
export function webHost(address: unknown): string {
  const url = parseWebUrl(address);
  return url ? plainHostname(url) : '';
}

/** Whether a host is the domain or lies below it. */
export function isWithinDomain(host: string, domain: string): boolean {
  return host === domain || host.endsWith(`.${domain}`);
}

/** The parsed address when it is encrypted and carries no login of its own, else null. */
export function parseSecureUrl(value: unknown): URL | null {
  const url = parseWebUrl(value);
  return url?.protocol === 'https:' && !hasUserInfo(url) ? url : null;
}

const isOwnMachine = (host: string) =>
  ['127.0.0.1', '[::1]'].includes(host) || isWithinDomain(host, 'localhost');

/**
 * Whether an origin is encrypted or on this machine, so that nobody on the way can read or change what its pages get.
 */
export function isSecureWebOrigin(value: string): boolean {
  const url = URL.parse(value);
  return url?.protocol === 'https:' || (url?.protocol === 'http:' && isOwnMachine(url.hostname));
}

/** The longest address that is kept. A longer one is refused, because cut short it would lead elsewhere. */
export const LONGEST_ADDRESS = 2048;

/** The parsed web address without the login it may carry, else null. */
export function parseWebUrlWithoutLogin(value: unknown): URL | null {
  const url = parseWebUrl(value);
  return url && Object.assign(url, { username: '', password: '' });
}

/** Whether a text says where a file of this computer lies. Such a text is nobody else's business, so nothing searches for it. */
export function namesLocalFile(text: string): boolean {
  return /^\s*(?:file:|~\/|\/[^\s/]+(?:\/|\.[a-z\d]{2,5}\s*$)|[a-z]:(?:\\|\/(?!\/)))/i.test(text);
}
