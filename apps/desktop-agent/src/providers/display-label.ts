import { discoveryDomain } from '#shared/web/discovery-domain.ts';
import { siteName } from '#shared/web/site-name.ts';

const GENERIC_WORDS = new Set(['com', 'io', 'org', 'net', 'mcp', 'server', 'service']);

/** What people call an app that is known by an address or an entry of a registry: "mcp.acme.app" is "Acme". */
export function providerDisplayLabel(connection: { readonly label: string }): string {
  const label = connection.label.trim();
  if (label && (/\s/.test(label) || !/[/.]/.test(label))) return label;
  const site = URL.parse(`https://${label}`);
  const word =
    site && discoveryDomain(site)
      ? siteName(site)
      : label.match(/[a-z0-9]+/gi)?.findLast((piece) => !GENERIC_WORDS.has(piece.toLowerCase()));
  return word ? word.charAt(0).toUpperCase() + word.slice(1) : label || 'the connected provider';
}
