import type { AIReply } from '../replies/replies.ts';

/** What the verifier says of an answer. */
type EvidenceVerdict = AIReply<'verifyTaskEvidenceWithAI'>['data'];

/** Holds an overall yes back unless every single requirement was met, and says from what. */
export function normalizeEvidenceVerification(verdict: EvidenceVerdict): EvidenceVerdict {
  const { checks, reason } = verdict;
  const isMet = ({ satisfied, requirement, evidence_basis, answer_support }: (typeof checks)[number]) =>
    satisfied && [requirement, evidence_basis, answer_support].every((words) => words.trim() !== '');
  if (checks.length > 0 && checks.every(isMet)) return verdict;
  return {
    ...verdict,
    satisfies_request: false,
    reason: `The answer did not pass every evidence-backed requirement check. ${reason}`,
  };
}
