import type { ProviderConnection } from '#shared/providers/connection.ts';
import { discoveryDomain } from '#shared/web/discovery-domain.ts';
import { siteName } from '#shared/web/site-name.ts';

const GENERIC_WORDS = new Set(['com', 'io', 'org', 'net', 'mcp', 'server', 'service']);

/**
 * What people call an app that is known by an address or an entry of a registry: "mcp.acme.app" is "Acme". What they
 * connected for a site keeps its label: one that is still an address tells it from another app of the same company.
 */
export function providerDisplayLabel({
  label: given,
  domain,
}: Pick<ProviderConnection, 'label' | 'domain'>): string {
  const label = given.trim();
  if (label && domain) return label;
  if (label && (/\s/.test(label) || !/[/.]/.test(label))) return label;
  const site = URL.parse(`https://${label}`);
  const word =
    site && discoveryDomain(site)
      ? siteName(site)
      : label.match(/[a-z0-9]+/gi)?.findLast((piece) => !GENERIC_WORDS.has(piece.toLowerCase()));
  return word ? word.charAt(0).toUpperCase() + word.slice(1) : label || 'the connected provider';
}
