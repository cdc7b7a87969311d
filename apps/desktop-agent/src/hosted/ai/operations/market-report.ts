import type { AIOperationFacts } from '#shared/ai/operations.ts';
import type { AIReply } from '#shared/ai/replies/replies.ts';
import { textOf } from '#shared/checks.ts';
import { codedError } from '#shared/coded-error.ts';
import { digest } from '../../digest.ts';
import { isPolicyRevision, type RuntimePolicy } from '../call/runtime-policy.ts';

type ReportFacts = AIOperationFacts<'generateMarketIntelligenceReportWithAI'>;

type Report = AIReply<'generateMarketIntelligenceReportWithAI'>;

export interface MarketReportTools {
  /** Differs for every account, token and agent; empty without access. */
  readonly getScope: () => string;
  readonly getPolicy: () => Promise<RuntimePolicy>;
  readonly request: (facts: ReportFacts) => Promise<Report>;
  readonly now?: () => number;
  readonly maxEntries?: number;
}

interface Entry {
  readonly report: Promise<Report>;
  /** Not known before the report is there. */
  expiresAt?: number;
}

/**
 * Asks for market reports. One takes long and costs much, so it serves again for as long as the service allows: in
 * memory, for the same account and under the same policy only.
 */
export function createMarketReportRequester(
  tools: MarketReportTools,
): (facts: ReportFacts) => Promise<Report> {
  const { getScope, getPolicy, request, now = Date.now, maxEntries = 20 } = tools;
  const entries = new Map<string, Entry>();

  return async function requestReport(given) {
    const facts = structuredClone(given);
    const scope = getScope();
    const revision = await getPolicy().then(
      (policy) => policy.revision,
      () => null,
    );
    if (!scope || scope !== getScope() || !isPolicyRevision(revision)) return request(facts);

    const key = digest([scope, revision, facts]);
    const entry = keptEntry(key) ?? addEntry(key, request(facts));
    try {
      const report = await entry.report;
      if (getScope() !== scope) {
        throw codedError('AUTH_SESSION_CHANGED', 'Account context changed during report generation.');
      }
      entry.expiresAt ??= servesUntil(report, revision);
      if (entry.expiresAt === 0) drop(key, entry);
      return structuredClone(report);
    } catch (error) {
      drop(key, entry);
      throw error;
    }
  };

  function keptEntry(key: string): Entry | undefined {
    const entry = entries.get(key);
    return entry && (entry.expiresAt ?? Number.POSITIVE_INFINITY) > now() ? entry : undefined;
  }

  /** Removes an entry that serves nobody, so that it takes no place from those that do. */
  function drop(key: string, entry: Entry): void {
    if (entries.get(key) === entry) entries.delete(key);
  }

  function addEntry(key: string, report: Promise<Report>): Entry {
    const entry = { report };
    entries.delete(key);
    entries.set(key, entry);
    for (const oldest of [...entries.keys()].slice(0, -maxEntries)) entries.delete(oldest);
    return entry;
  }
}

/** Until when a report may serve again, in milliseconds; 0 for one that must not. */
function servesUntil({ ok, cacheUntil, policyRevision = null }: Report, revision: string | null): number {
  if (ok !== true || (policyRevision !== null && policyRevision !== revision)) return 0;
  return Date.parse(textOf(cacheUntil)) || 0;
}
