import type { FoundJob } from '../ai/replies/forms.ts';
import type { ReplyData } from '../ai/replies/replies.ts';
import { isOneOf, listOf, membersOf, textOf, type Unread, type UnreadMembers } from '../checks.ts';
import { parseJson } from '../parse-json.ts';
import { parseSecureUrl } from '../web/web-url.ts';

export interface JobCandidate {
  readonly applyUrl: string;
  readonly title?: unknown;
  readonly company?: unknown;
  readonly location?: unknown;
}

export interface SourcedJobCandidate extends JobCandidate {
  /** The cited pages that show the job. */
  readonly evidence: readonly string[];
}

export type JobResearch = ReplyData<'researchJobListingsWithAI'>;

interface ResearchRow {
  readonly job: Unread<Partial<FoundJob>> | undefined;
  readonly sourceUrls: readonly unknown[];
}

export function httpsJobUrl(value: unknown): string | null {
  return parseSecureUrl(value)?.href ?? null;
}

/** Job records of a research reply, which come as records or as JSON texts. */
export function jobResearchRows({ jobs, results }: JobResearch): ResearchRow[] {
  if (Array.isArray(jobs)) {
    return listOf(jobs).map((job) => ({ job, sourceUrls: listOf(membersOf(job).sourceUrls) }));
  }
  return listOf(results).flatMap((entry) => {
    const { value, sourceUrls } = membersOf(entry);
    const job = parseJson(textOf(value)) as ResearchRow['job'];
    return job === undefined ? [] : [{ job, sourceUrls: listOf(sourceUrls) }];
  });
}

/** The jobs whose application page the research really cites: a model may make up an address, not a source. */
export function sourcedJobCandidates(research: JobResearch): SourcedJobCandidate[] {
  const cited = new Set(
    listOf(research.sources).flatMap((source) => httpsUrls([membersOf(source).url]).map(comparable)),
  );
  return jobResearchRows(research).flatMap(({ job, sourceUrls }) => {
    const members = membersOf(job);
    const applyUrl = httpsJobUrl(members.applyUrl);
    const evidence = httpsUrls(sourceUrls).filter((url) => cited.has(comparable(url)));
    if (!applyUrl || !isWanted(members)) return [];
    if (!evidence.some((url) => comparable(url) === comparable(applyUrl))) return [];
    return [{ ...members, applyUrl, evidence }];
  });
}

/** Drops jobs met before, by what they are or by where one applies. */
export function uniqueJobCandidates<Candidate extends JobCandidate>(
  candidates: readonly Candidate[],
  limit = Number.POSITIVE_INFINITY,
): Candidate[] {
  const seen = new Set<string>();
  const unique = candidates.filter(({ company, title, location, applyUrl }) => {
    const identity = [company, title, location].map((part) => textOf(part).trim().toLowerCase()).join('|');
    const marks = [`job ${identity}`, `page ${withoutQuery(applyUrl).href}`];
    if (marks.some((mark) => seen.has(mark))) return false;
    for (const mark of marks) seen.add(mark);
    return true;
  });
  return unique.slice(0, limit);
}

function isWanted({ meetsPreferences, title, company }: UnreadMembers<FoundJob>): boolean {
  return isOneOf(meetsPreferences, [true, 'true', 1, '1']) && Boolean(title) && Boolean(company);
}

function httpsUrls(values: readonly unknown[]): string[] {
  return values.map(httpsJobUrl).filter((url) => url !== null);
}

/**
 * An address in the form for comparing. Sites cite the same page with another case, a trailing slash or
 * tracking parameters.
 */
function comparable(address: string): string {
  const url = withoutQuery(address);
  url.pathname = url.pathname.replace(/\/+$/, '');
  return url.href.toLowerCase();
}

function withoutQuery(address: string): URL {
  const url = new URL(address);
  url.search = '';
  url.hash = '';
  return url;
}
