import type { ConnectedApp } from '#shared/ai/facts/told.ts';
import { providerIdentity } from '#shared/policy/execution-policy.ts';
import { discoveryDomain } from '#shared/web/discovery-domain.ts';
import { siteName } from '#shared/web/site-name.ts';
import { sourceUrlMatchesDomain } from '#shared/web/source-url.ts';
import { parseWebUrl } from '#shared/web/web-url.ts';
import type { ConnectedProviders } from '../../providers/contract.ts';
import { matchingConnectedMcp } from './match-connection.ts';

/**
 * Whether a service is an app whose website is another than the open page's: what is asked of the app can't be done there.
 * A service that nobody here knows may be what the person calls the page.
 */
export function isAppElsewhere(
  service: string,
  page: string | null,
  apps: readonly ConnectedApp[],
  { bundledProviderConnectionsForSearch }: Pick<ConnectedProviders, 'bundledProviderConnectionsForSearch'>,
): boolean {
  const reviewed = bundledProviderConnectionsForSearch(service).map(({ label, websiteUrl }) => ({
    label,
    domain: discoveryDomain(websiteUrl),
  }));
  // Of an app that was connected by its name only the tool server's address may be known.
  const known = [matchingConnectedMcp(apps, { service }) ?? [], reviewed].flat();
  return known.length > 0 && !known.some((app) => isPageOf(app, page));
}

/** Whether a page is on the app's domain, or on a site that is called like the app: Atlassian's customers work on atlassian.net. */
export function isPageOf({ label, domain }: Pick<ConnectedApp, 'label' | 'domain'>, page: string | null) {
  const url = parseWebUrl(page);
  const isNamesake = url !== null && providerIdentity(siteName(url)) === providerIdentity(label);
  return isNamesake || sourceUrlMatchesDomain(page, domain);
}
