import type { Answer } from '#shared/ai/replies/answers.ts';
import { isFilledText, isIntegerWithin } from '#shared/checks.ts';
import type { ActionName } from '#shared/turns/action-names.ts';
import type { EvidenceCache } from '#shared/turns/execution.ts';

/** What a page showed when one question of a research was put to it. */
export interface ResearchObservation {
  question: string;
  observedText: string;
  answer?: string;
  url?: string;
  title?: string;
  capturedAt?: string;
}

export interface ResearchResult extends ResearchObservation {
  /** The observed text was cut. */
  contextPartial: boolean;
  verification: 'unverified_observation';
}

export interface ResearchAnswerRequest {
  message: string;
  action: ActionName;
  observations: readonly ResearchObservation[];
  /** How many characters of the pages the answer may be made from. */
  textBudget: number;
  answer: (request: {
    message: string;
    evidenceCache: EvidenceCache;
    completionContext: 'iterative_research';
  }) => Promise<Answer>;
}

export type ResearchAnswer =
  | {
      ok: true;
      message: string;
      verified: true;
      evidenceCache: EvidenceCache;
      researchResults: ResearchResult[];
    }
  | { ok: false; evidenceCache?: EvidenceCache; researchResults?: ResearchResult[] };

/** Makes one answer of what several pages showed. It counts only when it was verified as a whole. */
export async function answerResearchObservations(request: ResearchAnswerRequest): Promise<ResearchAnswer> {
  const { message, action, observations, textBudget, answer } = request;
  const isComplete = observations.every(({ question, observedText }) => question && observedText);
  const isAffordable = isIntegerWithin(textBudget, observations.length, Number.MAX_SAFE_INTEGER);
  if (observations.length === 0 || !isComplete || !isAffordable) return { ok: false };

  const share = Math.floor(textBudget / observations.length);
  const researchResults = observations.map((observation) => researchResult(observation, share));
  const evidenceCache = researchEvidence(action, researchResults);
  const completionContext = 'iterative_research';
  const reply = await answer({ message, evidenceCache, completionContext }).catch(() => null);

  const text = reply?.ok && reply.acceptance.accepted ? reply.data.answer.trim() : '';
  if (!text) return { ok: false, evidenceCache, researchResults };
  return { ok: true, message: text, verified: true, evidenceCache, researchResults };
}

function researchResult(observation: ResearchObservation, share: number): ResearchResult {
  const { observedText } = observation;
  return {
    ...observation,
    observedText: observedText.slice(0, share),
    contextPartial: observedText.length > share,
    verification: 'unverified_observation',
  };
}

function researchEvidence(action: ActionName, researchResults: readonly ResearchResult[]): EvidenceCache {
  const last = researchResults.at(-1);
  return {
    action,
    url: last?.url,
    title: last?.title,
    summary: `Collected observations for ${researchResults.length} research questions; combined answer requires verification.`,
    extractedData: { researchResults },
    contextPartial: researchResults.some(({ contextPartial }) => contextPartial),
    visibleText: 'Separate question observations and source URLs are in structured researchResults.',
    capturedAt: last?.capturedAt,
  };
}

/** What the user reads while a research is not finished: everything seen so far, marked as unverified. */
export function incompleteResearchMessage(
  observations: readonly Partial<ResearchObservation>[],
  total: number,
  reason?: string,
): string {
  return [
    `Collected page observations for ${observations.length} of ${total} research questions. The combined answer is not verified.`,
    ...observations.map(observationParagraph),
    reason || 'The research needs another attempt.',
  ].join('\n\n');
}

function observationParagraph(observation: Partial<ResearchObservation>, index: number): string {
  const { question, observedText, answer, url } = observation;
  const lines = [
    `**${index + 1}. ${question}**`,
    'Unverified page observation:',
    observedText || answer || 'No readable observation.',
  ];
  return [...lines, ...(isFilledText(url) ? [`Source: ${url}`] : [])].join('\n');
}
