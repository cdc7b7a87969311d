// What the person wrote is evidence. What the AI says about it counts only where it cites or quotes that text.
import { normalizePassage } from '#shared/ai/evidence/candidate-profile.ts';
import type { FoundStrength } from '#shared/ai/replies/forms.ts';
import { listOf, membersOf, type Unread } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import { list, whole } from '#shared/shapes.ts';
import type { ProductPolicy } from '../../hosted/policy/product-policy.ts';

export type ResumePolicy = Pick<ProductPolicy, 'requireFeatureProductPolicy'>;

export interface EvidenceDocument {
  /** The lines that hold something. Citations count them from 1. */
  readonly passages: readonly string[];
  /** The passages with their numbers, as the AI reads them. */
  readonly text: string;
}

export interface ResumeStrength {
  readonly name?: unknown;
  readonly context?: unknown;
  readonly evidence: string;
  readonly evidencePassages?: readonly number[];
}

export const MAX_RESUME_EVIDENCE_CHARS = 30_000;
const MOST_CITATIONS = 10;

export function resumeTextLimit(policy: ResumePolicy): number {
  return Math.min(
    MAX_RESUME_EVIDENCE_CHARS,
    policy.requireFeatureProductPolicy('resumeProcessing').textChars,
  );
}

/** Keeps every passage or fails: none is dropped silently. */
export function resumeEvidenceDocument(source: string, policy: ResumePolicy): EvidenceDocument {
  const passages = source.split(/\r?\n/).map(normalizePassage).filter(Boolean);
  const text = passages.map((passage, index) => `[${index + 1}] ${passage}`).join('\n');
  if (text.length >= resumeTextLimit(policy)) {
    throw new Error('Please use a shorter resume or background description.');
  }
  return { passages, text };
}

export function verifiedResumeStrengths(entities: unknown, { passages }: EvidenceDocument): ResumeStrength[] {
  const wholeText = passages.join(' ');
  const isCitation = list(whole(passages.length, 1), MOST_CITATIONS, 1);
  return listOf(entities).flatMap((entity): ResumeStrength[] => {
    // Citations are those that were verified here, never those that the entity brings along.
    const { evidencePassages: _claimed, ...strength } = membersOf(
      entity as Unread<FoundStrength & ResumeStrength>,
    );
    if (!strength.name || typeof strength.evidence !== 'string') return [];
    const cited = parseJson(strength.evidence);
    if (!Array.isArray(cited)) {
      const evidence = normalizePassage(strength.evidence);
      return evidence && wholeText.includes(evidence) ? [{ ...strength, evidence }] : [];
    }
    if (!isCitation(cited)) return [];
    const evidencePassages = [...new Set(cited.map(Number))];
    const evidence = evidencePassages.map((number) => passages[number - 1]).join('\n');
    return [{ ...strength, evidence, evidencePassages }];
  });
}

/** The strengths in a typed background: each of its lines is one, without any analysis. */
export function describedBackgroundStrengths({ passages }: EvidenceDocument): ResumeStrength[] {
  return passages.map((passage, index) => ({
    name: passage,
    context: passage,
    evidence: passage,
    evidencePassages: [index + 1],
  }));
}
