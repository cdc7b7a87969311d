import type { Answer } from '#shared/ai/replies/answers.ts';
import { isRecord, listOf } from '#shared/checks.ts';

/** The answer turned out to be a question to the user. */
export interface Clarification {
  message: string;
  needsUserInput: true;
  reason: 'clarification_required';
  missingFields: string[];
}

/** The draft was rejected, so it stands apart from the message that is shown. */
export interface UnverifiedAnswer {
  message: string;
  answerVerification: { status: 'unverified'; reason: string; unmetRequirements: string[] };
  unverifiedAnswer: { text: string; sources: unknown[] };
  sources: unknown[];
}

/** How to present an answer that the evidence check did not accept; null when there is none. */
export function unverifiedTaskAnswer({
  ok,
  source,
  message,
  data,
  completion,
}: Answer): Clarification | UnverifiedAnswer | null {
  const text = (data.answer || message).trim();
  if (!ok || completion?.status !== 'incomplete' || !text) return null;

  if (data.needs_input && !data.needs_browser && !data.needs_research) {
    const missingFields = [...data.missing_fields];
    return { message: text, needsUserInput: true, reason: 'clarification_required', missingFields };
  }

  const failure = completion.verificationFailure;
  const reason = failure?.reason || data.reason || 'The evidence check did not confirm this assessment.';
  const sources = [...data.sources];
  // Only what the service wrote for want of evidence already says itself how far it can be trusted.
  const isLimitedAnswer = source === 'research_limited';
  return {
    message: isLimitedAnswer ? text : completion.message || NOTHING_CONFIRMED,
    answerVerification: {
      status: 'unverified',
      reason: reason.trim(),
      unmetRequirements: (failure?.checks ?? [])
        .filter(({ satisfied, requirement }) => satisfied === false && requirement.trim() !== '')
        .map(({ requirement }) => requirement.trim()),
    },
    unverifiedAnswer: { text, sources },
    sources,
  };
}

const NOTHING_CONFIRMED = 'I couldn’t confirm the requested answer from the available information.';

/** The sources of several answers, each once. */
export function mergedTaskAnswerSources(...lists: unknown[]): unknown[] {
  const sources = new Map<string, unknown>();
  for (const source of lists.flatMap(listOf).filter(isRecord)) {
    const identity = JSON.stringify(source.url || source);
    if (!sources.has(identity)) sources.set(identity, source);
  }
  return [...sources.values()];
}
