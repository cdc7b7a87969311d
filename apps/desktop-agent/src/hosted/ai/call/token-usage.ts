import { isIntegerWithin, isRecord, membersOf } from '#shared/checks.ts';

/** The tokens that a call used, as far as the service counted them. */
export function capabilityTokenUsage(usage: unknown): Record<string, number> | undefined {
  if (!isRecord(usage)) return undefined;
  const details = membersOf(usage.input_tokens_details);
  const counters = Object.entries({
    inputTokens: usage.input_tokens,
    outputTokens: usage.output_tokens,
    cachedTokens: details.cached_tokens,
    cacheWriteTokens: details.cache_write_tokens,
  });
  const counted = counters.filter(([, count]) => isIntegerWithin(count, 0, Number.MAX_SAFE_INTEGER));
  return Object.fromEntries(counted) as Record<string, number>;
}
