// Reads lists of open jobs that others publish as JSON. What is answered about jobs comes from here and nowhere else.
import type { FoundJob } from '#shared/ai/replies/forms.ts';
import { type JsonRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import { httpsJobUrl } from '#shared/jobs/job-candidates.ts';

export interface JobList {
  readonly name: string;
  readonly url: string;
}

/** Under the names that the application reads. */
type ListedFacts = Pick<FoundJob, 'title' | 'company' | 'location' | 'salary' | 'applyUrl'>;

export interface JobListing extends Readonly<Record<keyof ListedFacts, string>> {
  /** The beginning of what the list says of it, as plain text. */
  readonly description: string;
  readonly source: string;
}

/** Public lists of jobs. They ask for no key, and nothing of the person is sent there. */
const PUBLIC_LISTS: readonly JobList[] = [
  { name: 'Remotive', url: 'https://remotive.com/api/remote-jobs?limit=200' },
  { name: 'Arbeitnow', url: 'https://www.arbeitnow.com/api/job-board-api' },
];

const REQUEST_MS = 15_000;
const DESCRIPTION_CHARS = 500;

export function namedJobLists(addresses: string | undefined): readonly JobList[] {
  if (addresses === undefined) return PUBLIC_LISTS;
  return addresses
    .split(/\s+/)
    .flatMap((address) => URL.parse(address) ?? [])
    .map(({ href, host }) => ({ name: host, url: href }));
}

/** Reads a list of jobs. Null when that fails. */
export async function readJobList({ name, url }: JobList, signal: AbortSignal): Promise<JobListing[] | null> {
  try {
    const response = await fetch(url, {
      headers: { accept: 'application/json' },
      signal: AbortSignal.any([signal, AbortSignal.timeout(REQUEST_MS)]),
    });
    const list: unknown = response.ok ? await response.json() : null;
    const { jobs, data, results } = membersOf(list);
    const entries = [list, jobs, data, results].find(Array.isArray);
    return entries ? entries.flatMap((entry) => readListing(membersOf(entry), name) ?? []) : null;
  } catch {
    return null;
  }
}

/** Lists have no common form, only common names. */
function readListing(entry: JsonRecord, source: string): JobListing | null {
  const first = (...names: string[]) => plainText(names.map((name) => entry[name]).find(Boolean));
  const listing = {
    title: first('title', 'position', 'jobTitle'),
    company: first('company_name', 'company', 'companyName'),
    location: first('location', 'candidate_required_location', 'jobGeo') || (entry.remote ? 'Remote' : ''),
    salary: first('salary', 'salaryRange'),
    applyUrl: httpsJobUrl(entry.applyUrl ?? entry.url ?? entry.absolute_url) ?? '',
    description: [first('description', 'excerpt', 'jobExcerpt'), ...listOf(entry.tags)].join(' '),
    source,
  };
  if (!listing.title || !listing.company || !listing.applyUrl) return null;
  return { ...listing, description: listing.description.slice(0, DESCRIPTION_CHARS) };
}

const ENTITIES: Readonly<Record<string, string>> = {
  amp: '&',
  lt: '<',
  gt: '>',
  quot: '"',
  '#39': "'",
  nbsp: ' ',
};

function plainText(value: unknown): string {
  const text = textOf(membersOf(value).name ?? value);
  return text
    .replace(/<[^>]*>/g, ' ')
    .replace(/&(#?\w+);/g, (entity, name: string) => ENTITIES[name] ?? entity)
    .replace(/\s+/g, ' ')
    .trim();
}
