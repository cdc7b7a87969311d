import { isFilledText, isIntegerWithin, matches, membersOf } from '../../checks.ts';
import { isDottedDomain } from '../domain-rules.ts';
import { policyList, policyTexts } from './policy-values.ts';

/** Names a service and the sites that belong to it, with their subdomains. */
export interface IntegrationDefinition {
  readonly provider: string;
  readonly label: string;
  readonly domains: readonly string[];
}

/** How long a provider's format counts as fresh, and how much longer it serves when a refresh fails. */
export interface ProviderFormatCachePolicy {
  readonly ttlSeconds: number;
  readonly staleSeconds: number;
}

export function validateIntegrationDefinitions(value: unknown): IntegrationDefinition[] {
  return policyList(value, 50).map((definition) => {
    const { provider, label, domains } = membersOf(definition);
    if (!matches(provider, /^[a-z][a-z0-9_]{0,79}$/) || !isFilledText(label, 80)) {
      throw new Error('Invalid integration definition.');
    }
    const known = policyTexts(domains, 12);
    if (!known.every(isDottedDomain)) throw new Error('Invalid integration domain.');
    if (known.length === 0) throw new Error('Invalid integration domains.');
    return { provider, label, domains: known };
  });
}

/** The services that a workflow step may read from through a connection. */
export function validateConnectedWorkflowApps(value: unknown): string[] {
  const apps = policyTexts(value, 50);
  if (!apps.every((app) => isFilledText(app))) throw new Error('Invalid connected workflow app.');
  return apps;
}

export function validateProviderFormatCache(value: unknown): ProviderFormatCachePolicy {
  const { ttlSeconds, staleSeconds } = membersOf(value);
  if (!isIntegerWithin(ttlSeconds, 0, 86_400) || !isIntegerWithin(staleSeconds, 0, 604_800)) {
    throw new Error('Invalid provider cache policy.');
  }
  return { ttlSeconds, staleSeconds };
}
