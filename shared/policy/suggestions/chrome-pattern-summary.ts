/*
 * Turns domains into categories and one sentence that names the first few. Rules are matched in
 * the policy's order, so that order, not the order of the domains, decides how categories are
 * listed and which ones the sentence keeps.
 */
import { matchesDomain } from '../domain-rules.ts';
import type { ChromeOnboarding } from './chrome-suggestion-policy.ts';

export interface ChromePatternSummary {
  categories: string[];
  headline: string;
  topDomains: string[];
}

/** Tells the user in a sentence what the imported browsing says they use the web for. */
export function chromePatternSummary(
  topDomains: readonly { readonly domain: string }[],
  policy: ChromeOnboarding | null | undefined,
  brandName: string,
): ChromePatternSummary {
  if (!policy) return { categories: [], headline: '', topDomains: [] };
  const domains = topDomains.map(({ domain }) => domain.toLowerCase());
  const matched = policy.categoryRules.filter((rule) =>
    domains.some((domain) => matchesDomain(domain, rule)),
  );
  const categories = [...new Set(matched.map(({ category }) => category))];

  const primary = categories.slice(0, policy.primaryCategoryLimit);
  const template = primary.length > 0 ? policy.summaryTemplate : policy.emptySummary;
  // Replacer functions put the text in literally; with plain strings, a $& in a category or brand
  // name would be read as a pattern.
  return {
    categories,
    headline: template
      .replaceAll('{{categories}}', () => joined(primary, policy))
      .replaceAll('{{BRAND_NAME}}', () => brandName),
    topDomains: domains.slice(0, policy.topDomainLimit),
  };
}

function joined(names: readonly string[], { listSeparator, pairSeparator, lastSeparator }: ChromeOnboarding) {
  // One name comes back as it is and two get the pair separator. With email, software and videos,
  // the list separator joins the first two and the last separator goes before videos.
  if (names.length < 3) return names.join(pairSeparator);
  return names.slice(0, -1).join(listSeparator) + lastSeparator + names.at(-1);
}
