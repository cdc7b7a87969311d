// Which hosts belong to one site. It needs the list of public suffixes, which is too large for pages.
import { getDomain } from 'tldts';

/**
 * The domain under which one owner's hosts lie. Neighbours below a shared hosting domain are different sites; a host
 * without such a domain, like an IP address, stands for itself.
 */
export function registrableSite(host: string): string {
  const name = host.toLowerCase();
  return getDomain(name, { allowPrivateDomains: true }) ?? name;
}

export function isSameSite(host: string, other: string): boolean {
  return host !== '' && other !== '' && (host === other || registrableSite(host) === registrableSite(other));
}
