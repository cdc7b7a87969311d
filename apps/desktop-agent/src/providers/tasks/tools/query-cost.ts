// A query that costs by the byte is tried dry first, and refused when it would read too much.
import type { JsonRecord } from '#shared/checks.ts';
import type { QueryCostGuard } from '#shared/providers/connection.ts';
import type { ProviderCall } from '#shared/providers/plan.ts';
import type { McpToolResult, ProviderToolResult } from '#shared/providers/tools.ts';
import { providerResultText } from './results.ts';

export interface CostPreview {
  readonly estimatedBytes: number;
  readonly estimatedBytesLabel: string;
  readonly maxEstimatedBytes: number;
  /**
   * Null when the guard's limit is zero or less, which here means no limit.
   */
  readonly maxEstimatedBytesLabel: string | null;
}

/** What the dry run led to: a sign-in that is needed first, a refusal or a preview. None for a tool without a guard. */
export interface CostVerdict {
  readonly signIn?: ProviderToolResult;
  readonly error?: string;
  readonly preview?: CostPreview;
}

const ESTIMATE_FIELDS = [
  'estimatedBytesProcessed',
  'totalBytesProcessed',
  'totalBytesBilled',
  'bytesProcessed',
  'bytes',
];
/**
 * Up to 24 characters that aren't digits may stand between name and number, so
 * `"totalBytesProcessed": "1,234"` gives `1,234`.
 */
const NAMED_ESTIMATE = new RegExp(`(?:${ESTIMATE_FIELDS.join('|')})\\D{0,24}(\\d[\\d,]*)`, 'i');
const UNITS = ['B', 'KiB', 'MiB', 'GiB', 'TiB'];

/**
 * A guard covers one tool of its connection. For every other tool this is null, and both callers
 * leave the call as it is.
 */
function queryCostGuardFor({ connection, tool }: ProviderCall): QueryCostGuard | null {
  return connection.queryCostGuard?.tool === tool.name ? connection.queryCostGuard : null;
}

/** The arguments of the real run: a planner cannot make it a dry one. */
export function normalizedProviderArguments(call: ProviderCall): JsonRecord {
  const guard = queryCostGuardFor(call);
  // The flag comes after the spread, so it wins over one that the planner put among the arguments.
  return guard ? { ...call.arguments, [guard.dryRunArgument]: false } : call.arguments;
}

/**
 * Calls `read` once, with the dry-run flag forced on, and turns the outcome into one verdict.
 * Without a readable estimate it gives an error, never a preview.
 */
export async function previewProviderQueryCost(
  call: ProviderCall,
  read: (args: JsonRecord) => Promise<ProviderToolResult>,
): Promise<CostVerdict> {
  const guard = queryCostGuardFor(call);
  if (!guard) return {};
  const { label } = call.connection;
  const outcome = await read({ ...call.arguments, [guard.dryRunArgument]: true });
  const { result, authorizationUrl, reconnectRequired, unauthorized } = outcome;
  // Goes before the check for a missing result, so that a needed sign-in isn't told as a failed
  // estimate.
  if (authorizationUrl || reconnectRequired || unauthorized) return { signIn: outcome };
  if (!result) return { error: `${label} did not return a BigQuery dry-run estimate. Nothing was run.` };
  if (result.isError) {
    return {
      error: providerResultText(result) || `${label} could not dry-run the BigQuery query. Nothing was run.`,
    };
  }

  const estimatedBytes = extractEstimatedBytes(result);
  // NaN, which stands for no estimate found, ends here. Zero is a valid estimate.
  if (!Number.isFinite(estimatedBytes) || estimatedBytes < 0) {
    return { error: `${label} did not return a BigQuery byte estimate for this query. Nothing was run.` };
  }
  const { maxEstimatedBytes } = guard;
  const estimatedBytesLabel = formatBytes(estimatedBytes);
  const maxEstimatedBytesLabel = maxEstimatedBytes > 0 ? formatBytes(maxEstimatedBytes) : null;
  // An estimate equal to the limit still passes.
  if (maxEstimatedBytesLabel && estimatedBytes > maxEstimatedBytes) {
    return {
      error: `The BigQuery dry run estimates ${estimatedBytesLabel}, above the ${maxEstimatedBytesLabel} limit. Narrow the query in Google Cloud Console or ask for a smaller diagnosis. Nothing was run.`,
    };
  }
  return { preview: { estimatedBytes, estimatedBytesLabel, maxEstimatedBytes, maxEstimatedBytesLabel } };
}

/** How much a query would read. NaN when the result names nothing. */
function extractEstimatedBytes(result: McpToolResult): number {
  const structured = findNumericField(result.structuredContent);
  if (Number.isFinite(structured)) return structured;
  const text = providerResultText(result);
  // A number beside a known field name goes before any number followed by "bytes".
  const [, digits] = NAMED_ESTIMATE.exec(text) ?? /(\d[\d,]*)\s+bytes?\b/i.exec(text) ?? [];
  if (digits) return numberOf(digits);
  const [, amount, prefix = ''] = /(\d[\d,]*(?:\.\d+)?)\s*(?:([KMGT])i?)?B\b/i.exec(text) ?? [];
  // Units count by 1024, with or without the "i": "1.5 GB" gives 1.5 * 1024 ** 3 = 1610612736.
  // Without a match `amount` is undefined, and the result is NaN.
  return Math.round(numberOf(amount) * 1024 ** ['', 'K', 'M', 'G', 'T'].indexOf(prefix.toUpperCase()));
}

/** Finds the number of bytes in a result. A record's own fields go before those further in. */
function findNumericField(value: unknown): number {
  if (typeof value !== 'object' || value === null) return Number.NaN;
  const own = Object.entries(value).map(([key, member]) =>
    ESTIMATE_FIELDS.includes(key) ? numberOf(member) : Number.NaN,
  );
  // The first finite field in the record's own order wins, not the order of ESTIMATE_FIELDS. With
  // `??` an estimate of 0 is kept.
  return (
    own.find(Number.isFinite) ??
    Object.values(value).map(findNumericField).find(Number.isFinite) ??
    Number.NaN
  );
}

function numberOf(value: unknown): number {
  if (typeof value === 'number') return value;
  // `Number('')` would be 0, so a text without a digit must not get that far. "1,234" gives 1234,
  // "12 MB" gives NaN.
  return typeof value === 'string' && /\d/.test(value) ? Number(value.replaceAll(',', '')) : Number.NaN;
}

function formatBytes(bytes: number): string {
  // For 0 bytes no unit fits and the index is -1, which the maximum turns into plain bytes.
  const power = Math.max(
    0,
    UNITS.findLastIndex((_, index) => bytes >= 1024 ** index),
  );
  const amount = bytes / 1024 ** power;
  const decimals = power === 0 ? 0 : amount >= 10 ? 1 : 2;
  // 10240 bytes become "10.0" and then "10 KiB"; 1536 bytes stay "1.50 KiB".
  return `${amount.toFixed(decimals).replace(/\.0$/, '')} ${UNITS[power]}`;
}
