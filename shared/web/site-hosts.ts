// Hosts as the person's site rules know them.
import { hasUserInfo, isWithinDomain, parseWebUrl } from './web-url.ts';

const LONGEST_SITE_TEXT = 300;

/** The host that somebody typed, alone or in a web address, or the empty text for what names no website. */
export function normalizeHost(value: unknown): string {
  const text = typeof value === 'string' ? value.trim() : '';
  if (!text || text.length > LONGEST_SITE_TEXT) return '';
  const url = parseWebUrl(text.includes('://') ? text : `https://${text}`);
  return url && !url.port ? hostOf(url) : '';
}

/** The host of a page's address, whatever its port, or that of a typed site. Else the empty text. */
export function siteOf(value: unknown): string {
  if (typeof value !== 'string' || !URL.canParse(value)) return normalizeHost(value);
  const url = parseWebUrl(value);
  return url ? hostOf(url) : '';
}

function hostOf(url: URL): string {
  const host = url.hostname.replace(/\.$/, '');
  return !hasUserInfo(url) && (host.includes('.') || host === 'localhost') ? host : '';
}

/** The longest of the rules that covers the host: a rule for a domain also counts for its subdomains. */
export function findRule(rules: readonly string[], host: string): string {
  return rules
    .filter((rule) => isWithinDomain(host, rule))
    .reduce((best, rule) => (rule.length > best.length ? rule : best), '');
}
