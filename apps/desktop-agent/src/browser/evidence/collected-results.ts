import { sha256 } from '#common/sha256.ts';
import type { CollectedResult, CompletionProof, EvidenceRequestItem } from '#shared/browser/task.ts';
import { list, record } from '#shared/catalog/json-schema.ts';
import { hasRepeats, listOf, membersOf, type Unread } from '#shared/checks.ts';
import { deepFreeze } from '#shared/deep-freeze.ts';
import { parseJson } from '#shared/parse-json.ts';
import { completionEvidenceRequest, evidenceFailure, MOST_EVIDENCE_ITEMS } from './completion-request.ts';

/** What a task that only reads keeps of the pages it leaves: what they showed, never what a model wrote. */
export interface CollectedResults {
  /**
   * Keeps what a page showed. The same values of the same page are kept once. A full store refuses; it drops nothing.
   */
  add(seen: Pick<CollectedResult, 'url' | 'evidence'>): CollectedResult;
  read(): CollectedResult[];
  /** The results that a completion's arguments cite, or null when they are anything else. */
  completion(argumentsText: string): CollectedResult[] | null;
}

const MOST_RESULTS = 100;
const LONGEST_JSON = 64_000;
const TEXT = { type: 'string' };

export const browserCollectResultsTool = deepFreeze({
  name: 'browser_collect_result',
  description:
    'Retain one requested result before leaving a page. Select small current visible text/control refs for its identity and requested attributes, after inspecting that record. Do not select whole lists, pages or containers with images. The host captures actual values, not a model-written answer. Results survive page-history eviction. This reads only; it cannot prove a current write or authorize an action.',
  inputSchema: record({ evidence: list(record({ criterion: TEXT, target: TEXT }), MOST_EVIDENCE_ITEMS, 1) }),
});

export function collectedResultRequest(args: unknown, snapshot: string): EvidenceRequestItem[] {
  const items = completionEvidenceRequest(args, snapshot);
  if (!items) throw new Error('Select current visible text refs for the collected result.');
  return items;
}

export function createBrowserCollectedResults(): CollectedResults {
  const results: CollectedResult[] = [];

  return Object.freeze({
    add({ url, evidence }) {
      if (evidence.length === 0 || evidence.some(({ format }) => format !== 'dom')) {
        throw evidenceFailure('text_evidence_required', {}, 'Collection requires visible DOM evidence.');
      }
      const signature = sha256(JSON.stringify([url, evidence.map(({ text, control }) => [text, control])]));
      const known = results.find((result) => result.signature === signature);
      if (known) return structuredClone(known);
      const result = { id: `result-${results.length + 1}`, signature, url, evidence };
      if (results.length >= MOST_RESULTS || JSON.stringify([...results, result]).length > LONGEST_JSON) {
        throw new Error('Collected result capacity reached; retain and report the saved partial results.');
      }
      results.push(structuredClone(result));
      return structuredClone(result);
    },

    read: () => structuredClone(results),

    completion(argumentsText) {
      const { collectedResults, ...others } = membersOf(parseJson(argumentsText) as Unread<CompletionProof>);
      const ids = listOf(collectedResults);
      if (ids.length === 0 || hasRepeats(ids) || Object.keys(others).length > 0) return null;
      const cited = ids.flatMap((id) => results.filter((result) => result.id === id));
      return cited.length === ids.length ? structuredClone(cited) : null;
    },
  } satisfies CollectedResults);
}
