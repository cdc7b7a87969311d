/*
 * Turns an AI critique of a page into one Markdown text. The reply's fields are read as unknown
 * values, trimmed, and rendered into an object keyed by field name. The policy's sections then
 * pick from that object and supply a fallback for what is empty. Blank parts vanish whenever
 * paragraphs are joined.
 */
import type { ReplyForms } from '#shared/ai/replies/forms.ts';
import type { ReplyData } from '#shared/ai/replies/replies.ts';
import { listOf, membersOf, textOf, type UnreadMembers } from '#shared/checks.ts';
import { requireReportPresentation } from '../../hosted/policy/report-presentation.ts';
import type { PolicyReader } from './open-document.ts';

const trimmed = (value: unknown) => textOf(value).trim();
/**
 * Blanks go before anything is numbered, so `['a', ' ', 'b']` becomes 1. a and 2. b.
 */
const items = (list: unknown) => listOf(list).map(trimmed).filter(Boolean);
const paragraphs = (parts: readonly string[]) => parts.filter(Boolean).join('\n\n');

/** The review of a page as Markdown, under the policy's headings and in its order. */
export function formatUxCritiqueMarkdown(
  critique: ReplyData<'critiqueUxWithAI'>,
  productPolicy: PolicyReader,
): string {
  const { title, sections, issueLabels: labels } = requireReportPresentation(productPolicy, 'uxCritique');

  function describeIssue(
    issue: UnreadMembers<ReplyForms['critiqueUxWithAI']['data']['issues'][number]>,
  ): string {
    // `HIGH` becomes `High`. An empty severity stays empty, as `.` needs a character, and then
    // takes the fallback label.
    const severity = trimmed(issue.severity)
      .toLowerCase()
      .replace(/^./u, (first) => first.toUpperCase());
    // Gives an empty string for a blank part, so that no label stands alone.
    const labelled = (part: 'evidence' | 'recommendation') =>
      trimmed(issue[part]) && `${labels[part]}: ${trimmed(issue[part])}`;
    return paragraphs([
      `### ${severity || labels.severityFallback} · ${trimmed(issue.category) || labels.categoryFallback}`,
      trimmed(issue.finding),
      labelled('evidence'),
      labelled('recommendation'),
    ]);
  }

  const rendered = {
    summary: trimmed(critique.summary),
    strengths: items(critique.strengths)
      .map((item) => `- ${item}`)
      .join('\n'),
    issues: paragraphs(listOf(critique.issues).map((issue) => describeIssue(membersOf(issue)))),
    nextSteps: items(critique.nextSteps)
      .map((item, index) => `${index + 1}. ${item}`)
      .join('\n'),
  };
  // An empty heading is dropped by `paragraphs`, and the section's text then follows the one
  // before.
  const parts = sections.flatMap(({ field, heading, fallback }) => [
    heading && `## ${heading}`,
    rendered[field] || fallback,
  ]);
  return paragraphs([`## ${title}`, ...parts]);
}
