// What the signed policy says of connectable services. It comes and goes with the policy: nothing is kept here.

import type { DesktopProductPolicy } from '#shared/policy/desktop-product-policy.ts';
import type { IntegrationDefinition } from '#shared/policy/document/integrations.ts';
import type { ActionName } from '#shared/turns/action-names.ts';
import { isWithinDomain } from '#shared/web/web-url.ts';

interface AdapterLimits {
  readonly domains: readonly string[];
  /** Where the key for its API is kept. */
  readonly credentialService?: string;
  /** Its website can serve where there is no key. */
  readonly browserFallbackAvailable?: true;
}

/** The services that this build has an adapter for. A policy may name and narrow them, never widen them. */
const LOCAL_ADAPTER_LIMITS = new Map<string, AdapterLimits>([
  ['github', { domains: ['github.com'], credentialService: 'github' }],
  ['gmail', { domains: ['mail.google.com'], credentialService: 'gmail', browserFallbackAvailable: true }],
  [
    'google_drive',
    { domains: ['drive.google.com'], credentialService: 'google_drive', browserFallbackAvailable: true },
  ],
  ['google_workspace', { domains: ['admin.google.com'], browserFallbackAvailable: true }],
  ['atlassian', { domains: ['admin.atlassian.com', 'atlassian.net'], browserFallbackAvailable: true }],
  ['slack', { domains: ['app.slack.com'], browserFallbackAvailable: true }],
  [
    'whatsapp',
    { domains: ['web.whatsapp.com'], credentialService: 'whatsapp', browserFallbackAvailable: true },
  ],
]);

export type ActiveIntegrationDefinition = IntegrationDefinition & AdapterLimits;

type Policy = Partial<Pick<DesktopProductPolicy, 'integrationDefinitions' | 'actionCommands'>> | null;

/** The adapters that the policy switches on, each held to its limits. */
export function activeIntegrationDefinitions(policy: Policy): ActiveIntegrationDefinition[] {
  return (policy?.integrationDefinitions ?? []).flatMap(({ provider, label, domains: claimed }) => {
    const limits = LOCAL_ADAPTER_LIMITS.get(provider);
    const domains = claimed.map(plainHost).filter((host) => isCovered(host, limits?.domains ?? []));
    return domains.length > 0 ? [{ ...limits, provider, label: label.trim(), domains }] : [];
  });
}

export function providerForDomain(policy: Policy, host: string): string | null {
  return (
    activeIntegrationDefinitions(policy).find(({ domains }) => isCovered(plainHost(host), domains))
      ?.provider ?? null
  );
}

/** The policy's words that ask for an action, if it has some. */
export function commandForAction(policy: Policy, action: ActionName, fallback = ''): string {
  const commands = policy?.actionCommands ?? {};
  return (Object.hasOwn(commands, action) && commands[action]) || fallback;
}

function isCovered(host: string, domains: readonly string[]): boolean {
  return domains.some((domain) => isWithinDomain(host, domain));
}

function plainHost(host: string): string {
  return host.toLowerCase().replace(/^www\./, '');
}
