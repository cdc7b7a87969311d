import { type JsonRecord, listOf, membersOf, textOf } from '../../checks.ts';
import { filledText, having, list, oneOf } from '../../shapes.ts';

/** What the verifier says of an answer. */
export interface EvidenceVerdict extends JsonRecord {
  satisfies_request: boolean;
  reason?: unknown;
  checks?: unknown;
}

const passes = list(
  having({
    satisfied: oneOf(true),
    requirement: filledText(),
    evidence_basis: filledText(),
    answer_support: filledText(),
  }),
  undefined,
  1,
);

/** Holds an overall yes back unless every single requirement was met, and says from what. */
export function normalizeEvidenceVerification(data: unknown): EvidenceVerdict {
  const verdict = membersOf(data);
  if (passes(listOf(verdict.checks))) {
    return { ...verdict, satisfies_request: verdict.satisfies_request === true };
  }
  return {
    ...verdict,
    satisfies_request: false,
    reason: `The answer did not pass every evidence-backed requirement check. ${textOf(verdict.reason)}`,
  };
}
