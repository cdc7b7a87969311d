import type { ConnectedProvider } from '#shared/policy/execution/connected-providers.ts';
import { providerIdentity } from '#shared/policy/execution-policy.ts';

/** The reviewed providers that a service may mean by the name it was given, the likeliest first. */
export function rankReviewedProviders(
  providers: readonly ConnectedProvider[],
  service: string,
): ConnectedProvider[] {
  return providers
    .map((provider) => ({ provider, score: matchScore(provider, service) }))
    .filter(({ score }) => score > 0)
    .sort((one, other) => other.score - one.score)
    .map(({ provider }) => provider);
}

export function serviceUsesGoogleWorkspaceOAuth(
  providers: readonly ConnectedProvider[],
  service: string,
): boolean {
  return rankReviewedProviders(providers, service)[0]?.oauth?.adapter === 'google_workspace';
}

function matchScore({ aliases }: ConnectedProvider, service: string): number {
  const identity = providerIdentity(service);
  const words = new Set(wordsOf(service));
  return Math.max(
    0,
    ...aliases.map((alias) => {
      const aliasIdentity = providerIdentity(alias);
      if (!aliasIdentity) return 0;
      // The very name outranks every partial match, however long.
      if (aliasIdentity === identity) return 10_000 + aliasIdentity.length;
      const aliasWords = wordsOf(alias);
      return aliasWords.every((word) => words.has(word)) ? 100 * aliasWords.length + aliasIdentity.length : 0;
    }),
  );
}

function wordsOf(text: string): string[] {
  return text.toLowerCase().match(/[a-z0-9]+/g) ?? [];
}
