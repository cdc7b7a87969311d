import type { SiteUrlKey, SiteUrls } from '#shared/policy/site-url-contract.ts';
import { type ProductPolicy, policyUnavailable } from './product-policy.ts';

/** Where the outside pages are that the product opens. The policy alone knows. */
export interface SiteAddresses {
  /** Fails without a policy that has it. */
  siteUrl(key: SiteUrlKey): string;
  /** All of them, for the UI. */
  getSiteUrlSnapshot(): { readonly siteUrls: SiteUrls; readonly expiresAt: number } | null;
  googleSearchUrl(query: string): string;
}

export function createSiteAddresses({
  getDesktopProductPolicySnapshot,
}: Pick<ProductPolicy, 'getDesktopProductPolicySnapshot'>): SiteAddresses {
  function siteUrl(key: SiteUrlKey): string {
    const url = getDesktopProductPolicySnapshot().policy?.siteUrls?.[key];
    if (!url) throw policyUnavailable('Refresh navigation configuration before continuing.');
    return url;
  }

  return Object.freeze({
    siteUrl,
    getSiteUrlSnapshot() {
      const { policy, expiresAt } = getDesktopProductPolicySnapshot();
      return policy?.siteUrls ? { siteUrls: policy.siteUrls, expiresAt } : null;
    },
    googleSearchUrl(query) {
      const url = new URL(siteUrl('webSearch'));
      url.searchParams.set('q', query);
      return url.href;
    },
  } satisfies SiteAddresses);
}

/** The address of a search, for sites that take the query as it stands at the end of their address. */
export function siteSearchUrl(address: string, query: string, separator = '?q='): string {
  return `${address}${separator}${encodeURIComponent(query)}`;
}
