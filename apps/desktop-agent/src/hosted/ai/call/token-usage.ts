import type { CallUsage } from '#shared/ai/replies/capability-reply.ts';
import { isIntegerWithin, isRecord, membersOf, type Unread } from '#shared/checks.ts';

/** The tokens that a call used, as far as the service counted them. */
export function capabilityTokenUsage(
  usage: Unread<CallUsage> | undefined,
): Record<string, number> | undefined {
  if (!isRecord(usage)) return undefined;
  const { input_tokens, output_tokens, input_tokens_details } = membersOf(usage);
  const details = membersOf(input_tokens_details);
  const counters = Object.entries({
    inputTokens: input_tokens,
    outputTokens: output_tokens,
    cachedTokens: details.cached_tokens,
    cacheWriteTokens: details.cache_write_tokens,
  });
  const counted = counters.filter(([, count]) => isIntegerWithin(count, 0, Number.MAX_SAFE_INTEGER));
  return Object.fromEntries(counted) as Record<string, number>;
}
