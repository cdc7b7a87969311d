import { listOf, membersOf, textOf } from '#shared/checks.ts';
import { isWithinDomain, parseWebUrl, plainHostname } from '#shared/web/web-url.ts';

/** Whether one of the sites is, or lies under, one of those required. Nothing required is always satisfied. */
export function connectedDomainRequirementSatisfied(required: unknown, available: unknown): boolean {
  const wanted = connectionDomains(listOf(required));
  if (!wanted.length) return true;
  const connected = connectionDomains(listOf(available));
  return wanted.some((domain) => connected.some((host) => isWithinDomain(host, domain)));
}

/** The sites that tabs, saved apps and the like stand for, each once. */
export function connectionDomainsFromContexts(...contexts: readonly unknown[]): string[] {
  return [
    ...new Set(
      connectionDomains(
        contexts.flat().map((item) => {
          const { domain, url } = membersOf(item);
          return domain || url || item;
        }),
      ),
    ),
  ];
}

/** Host names without `www.`, from host names and addresses alike. */
function connectionDomains(values: readonly unknown[]): string[] {
  return values.map(connectionDomain).filter((domain) => domain !== '');
}

function connectionDomain(value: unknown): string {
  const text = textOf(value).trim().toLowerCase();
  const url = text && parseWebUrl(/^https?:\/\//.test(text) ? text : `https://${text}`);
  return url ? plainHostname(url) : '';
}
