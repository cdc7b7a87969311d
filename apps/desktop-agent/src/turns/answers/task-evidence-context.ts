import type { JsonRecord } from '#shared/checks.ts';
import { pointerSegment } from '#shared/json-pointer.ts';

const REFERENCE_FORMAT =
  'evidenceRef is a JSON Pointer to a complete value elsewhere in this evidence object.';

/**
 * The evidence for an answer made of several steps. Steps hand the same records on, so each value stands in it
 * once, and wherever it comes again there is a pointer to it.
 */
export function taskEvidenceContext(evidence: {
  source?: unknown;
  dependencies?: unknown;
  priorEvidence?: unknown;
  [member: string]: unknown;
}): JsonRecord {
  const { source = null, dependencies = {}, priorEvidence = {}, ...others } = evidence;
  const places = new Map<string, string>();
  return {
    ...others,
    referenceFormat: REFERENCE_FORMAT,
    dependencies: intern(dependencies, '/dependencies'),
    priorEvidence: intern(priorEvidence, '/priorEvidence'),
    source: intern(source, '/source'),
  };

  function intern(value: unknown, pointer: string): unknown {
    if (typeof value !== 'object' || value === null) return value;
    const text = JSON.stringify(value);
    const evidenceRef = places.get(text);
    if (evidenceRef !== undefined) return { evidenceRef };
    places.set(text, pointer);
    if (Array.isArray(value)) return value.map((item, index) => intern(item, `${pointer}/${index}`));
    const members = Object.entries(value);
    return Object.fromEntries(
      members.map(([name, member]) => [name, intern(member, `${pointer}/${pointerSegment(name)}`)]),
    );
  }
}
