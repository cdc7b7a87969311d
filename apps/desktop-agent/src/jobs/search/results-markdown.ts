// The answer of a search as Markdown. What it shows of the research came from outside, so all of it is escaped.
import { interpolateAgentText } from '#shared/agent-text.ts';
import type { FoundJob } from '#shared/ai/replies/forms.ts';
import { isNumberWithin, listOf, membersOf, textOf, type Unread } from '#shared/checks.ts';
import type { JobLead } from '#shared/jobs/job-search.ts';
import type { JobSearchPresentation } from '#shared/jobs/job-search-presentation.ts';
import { parseSecureUrl } from '#shared/web/web-url.ts';

export interface FoundJobs {
  readonly jobs: readonly JobLead[];
  /** How many listings were read. */
  readonly listingCount: number;
  readonly sources: readonly string[];
  /** ISO time. */
  readonly checkedAt: string;
  readonly closed?: number;
  readonly unknown?: number;
  readonly unverifiedJobs?: readonly unknown[];
}

const SEPARATOR = '| --- | --- | --- | --- | --- | --- |';

export function formatJobSearchResults(presentation: JobSearchPresentation, found: FoundJobs): string {
  const { copy, previewLimit } = presentation;
  const { jobs, listingCount, sources, checkedAt, closed = 0, unknown = 0, unverifiedJobs = [] } = found;
  const potential =
    unverifiedJobs.length > 0 ? formatUnverifiedJobs(presentation, unverifiedJobs, previewLimit) : '';
  const filled = (key: string, facts: object) => interpolateAgentText(copy[key], { ...facts });

  const details = [
    copy.searchDetailsHeading,
    filled('verifiedSummary', { verified: jobs.length, total: listingCount, closed, unknown }),
    filled('searchedSources', { sources: sources.join(', ') }),
    filled('scoreNote', { checkedAt }),
  ];
  if (jobs.length > 0) {
    const table = [copy.resultTableHeader, SEPARATOR, ...jobs.map((job) => resultRow(presentation, job))];
    const headline = filled('matchingJobs', { count: jobs.length });
    return blocks(headline, copy.openApplication, table.join('\n'), potential, ...details);
  }
  const headline = potential ? copy.potentialHeadline : copy.noMatchesHeadline;
  return blocks(headline, listingCount > 0 ? copy.unverifiedOnly : copy.noMatches, potential, ...details);
}

/** Jobs of which nobody knows whether they are still open. */
export function formatUnverifiedJobs(
  { copy }: JobSearchPresentation,
  jobs: readonly unknown[] = [],
  limit?: number,
): string {
  const rows = listOf(jobs)
    .map((job) => membersOf(job as Unread<FoundJob>))
    .filter(({ verification }) => membersOf(verification).status === 'unknown')
    .slice(0, limit)
    .flatMap(({ title, company, location, applyUrl }) => {
      const url = parseSecureUrl(applyUrl);
      const cell = (value: unknown) => escapeMarkdown(value || copy.notListed);
      return url ? `| ${link(cell(title), url.href)} — ${cell(company)} | ${cell(location)} |` : [];
    });
  if (rows.length === 0) return copy.unverifiedEmpty;
  return blocks(
    copy.unverifiedHeading,
    copy.unverifiedDescription,
    [copy.unverifiedTableHeader, ...rows].join('\n'),
  );
}

/** A text on one line, in which nothing is markup. */
export function escapeMarkdown(value: unknown): string {
  return textOf(value)
    .replace(/[\r\n]+/g, ' ')
    .replace(/[\\`*_[\]<>|]/g, '\\$&');
}

function resultRow({ copy }: JobSearchPresentation, job: JobLead): string {
  const { title, company, location, salary, experienceRequired, score, applyUrl } = job;
  const cell = (value: unknown) => escapeMarkdown(value || copy.notListed);
  const cells = [
    `${link(`**${cell(title)}**`, applyUrl)} — ${cell(company)}`,
    cell(location),
    cell(salary),
    cell(experienceRequired),
    isNumberWithin(score, 0, 100) ? `${score}/100` : copy.unavailable,
    link(copy.applyLabel, applyUrl),
  ];
  return `| ${cells.join(' | ')} |`;
}

const ESCAPED_IN_LINKS: Readonly<Record<string, string>> = { '>': '%3E', '<': '%3C', '|': '%7C' };

function link(text: string, url: string): string {
  return `[${text}](<${url.replace(/[<>|]/g, (character) => ESCAPED_IN_LINKS[character] ?? '')}>)`;
}

function blocks(...parts: readonly (string | undefined)[]): string {
  return parts.filter(Boolean).join('\n\n');
}
