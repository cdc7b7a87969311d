import { matches, membersOf } from '../checks.ts';
import { isWithinDomain } from '../web/web-url.ts';

export interface DomainRule {
  readonly domain: string;
  readonly includeSubdomains: boolean;
}

/** Lower-case labels joined by dots, at least two of them. */
export function isDottedDomain(value: unknown): value is string {
  return matches(value, /^[a-z0-9-]+(?:\.[a-z0-9-]+)+$/);
}

export function isDomainRule(value: unknown): value is DomainRule {
  const { domain, includeSubdomains } = membersOf(value);
  return isDottedDomain(domain) && typeof includeSubdomains === 'boolean';
}

export function matchesDomain(host: string, { domain, includeSubdomains }: DomainRule): boolean {
  return includeSubdomains ? isWithinDomain(host, domain) : host === domain;
}
