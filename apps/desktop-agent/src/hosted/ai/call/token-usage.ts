import { isIntegerWithin, isRecord, membersOf, withoutAbsent } from '#shared/checks.ts';

export interface TokenUsageCounters {
  readonly inputTokens?: number;
  readonly outputTokens?: number;
  readonly cachedTokens?: number;
  readonly cacheWriteTokens?: number;
}

export function capabilityTokenUsage(usage: unknown): TokenUsageCounters | undefined {
  if (!isRecord(usage)) return undefined;
  const details = membersOf(usage.input_tokens_details);
  return withoutAbsent({
    inputTokens: count(usage.input_tokens),
    outputTokens: count(usage.output_tokens),
    cachedTokens: count(details.cached_tokens),
    cacheWriteTokens: count(details.cache_write_tokens),
  });
}

function count(value: unknown): number | undefined {
  return isIntegerWithin(value, 0, Number.MAX_SAFE_INTEGER) ? value : undefined;
}
