/*
 * Answers small questions about a finished or waiting task: how to label something prepared, which
 * steps, titles and sources to leave out, and whether there is proof to show. The functions keep
 * no state and return values without changing the result they are given. Proof is decided from
 * three places in turn: cited sources, a preview image and the address of a browser page.
 */
import type { Answer } from '#shared/ai/replies/answers.ts';
import { isOneOf, listOf, membersOf, textOf, type Unread } from '#shared/checks.ts';
import { executionBrowserEvidenceUrl } from '#shared/tasks/evidence-url.ts';
import type { ActionId } from '#shared/turns/action-definitions.ts';
import type { AnswerSource } from '#shared/turns/history.ts';
import type { PlanStep } from '#shared/turns/result.ts';
import type { TaskResult } from '../../contracts/tasks/task-turn.ts';

/**
 * Actions whose prepared state is labelled "not sent"; other actions are described as awaiting
 * approval.
 */
const SENT_AFTER_APPROVAL: readonly ActionId[] = [
  'send_email',
  'send_email_batch',
  'send_calendar_invite',
  'email_chartmogul_revenue_report',
];
/** What every plan ends with, and tells nobody anything. */
const EMPTY_VERIFICATIONS = [
  'confirmed the requested result was retrieved',
  'verification will continue after your input',
  'the result could not be verified',
];
type Sources = Unread<Answer['data']['sources']>;

const MOST_SOURCES = 6;
const HTTPS = /^https:\/\//i;
const WEB = /^https?:\/\//i;

export { executionBrowserEvidenceUrl };

export function approvalPreparationStatus(execution: TaskResult['execution']): string {
  const isSent = isOneOf(execution?.action, SENT_AFTER_APPROVAL);
  return isSent ? 'Prepared — not sent' : 'Prepared — awaiting approval';
}

export function isRedundantResultVerificationStep({ title, detail }: Partial<PlanStep>): boolean {
  // Both texts are compared trimmed and in lower case, and one final full stop is dropped from the
  // detail. Entries in the list must therefore be lower case and have no full stop, or they would
  // never match.
  return normal(title) === 'verify result' && EMPTY_VERIFICATIONS.includes(normal(detail).replace(/\.$/, ''));
}

export function isStructuredMovieRecommendation({ movieRecommendations }: TaskResult): boolean {
  return listOf(movieRecommendations).length > 0;
}

/** Steps were to be shown for something that an action can do by now. */
export function isTypedActionRetryResult({ status, execution, pendingTask }: TaskResult): boolean {
  // A missing pending action becomes the empty text, which is excluded together with "user_steps".
  // Only a named action of another kind counts as a retry.
  return (
    status === 'needs_input' &&
    execution?.reason === 'workflow_recording_required' &&
    !isOneOf(pendingTask?.action ?? '', ['', 'user_steps'])
  );
}

/** The message without the title it repeats. */
export function compactResultMessage(message: string, title: string): string {
  const [text, heading] = [textOf(message).trim(), textOf(title).trim()];
  // The comparison ignores case, and the cut is then made by the length of the title.
  if (!text || !heading || !text.toLowerCase().startsWith(heading.toLowerCase())) return text;
  const rest = text.slice(heading.length);
  // "Report: all done" under the title "Report" becomes "all done". A message that is nothing but
  // the title would end up empty, so it is kept whole.
  return rest.replace(/^\s*[—–:-]?\s*/, '') || text;
}

export function normalizedAnswerSources(sources: unknown): readonly AnswerSource[] {
  const found = new Map<string, AnswerSource>();
  for (const source of listOf(sources as Sources).map(membersOf)) {
    const url = textOf(source.url).trim();
    // Only https addresses pass, and the first source with an address wins over later duplicates.
    // The map keeps the order of arrival, so the cap of six keeps the earliest.
    if (!HTTPS.test(url) || found.has(url)) continue;
    // An address that cannot be parsed gives null, hence the fallback word. The domain also serves
    // as the title when a source has none.
    const domain = URL.parse(url)?.host.replace(/^www\./, '') ?? 'Source';
    found.set(url, { url, title: textOf(source.title).trim() || domain, domain });
  }
  return [...found.values()].slice(0, MOST_SOURCES);
}

export function resultHasMeaningfulProof({ execution }: TaskResult): boolean {
  const hasSource = normalizedAnswerSources(execution?.sources).length > 0;
  if (hasSource || resultPreviewForProof(execution)) return true;
  // Inline presentation rules out the preview and the page address as proof, but not the sources
  // above. Unlike a source, the page may be plain http.
  return execution?.presentation !== 'inline' && WEB.test(executionBrowserEvidenceUrl(execution));
}

export function resultPreviewForProof(execution: TaskResult['execution']): unknown {
  const preview = membersOf(execution?.preview);
  return execution?.presentation !== 'inline' && preview.dataUrl ? preview : null;
}

function normal(text: unknown): string {
  return textOf(text).trim().toLowerCase();
}
