// Answers a search from the lists that were really read. The model only chooses among their jobs and judges them.
import type { WrittenReply } from '#shared/ai/replies/replies.ts';
import { type JsonRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import type { Facts } from '../ai/guides/guide.ts';
import type {
  AnswerOperation,
  OperationFailure,
  OperationQuestion,
  OperationReply,
} from '../ai/operation.ts';
import { type JobList, type JobListing, readJobList } from './job-lists.ts';

/** How many jobs a model can compare at once. */
const MOST_COMPARED = 30;

const NO_SOURCE: OperationFailure = {
  status: 503,
  error: {
    message: 'There is no list of jobs to search in.',
    code: 'AI_SERVICE_UNAVAILABLE',
    retryable: false,
  },
};
const UNREADABLE: OperationFailure = {
  status: 503,
  error: { message: 'No list of jobs could be read.', code: 'AI_SERVICE_UNAVAILABLE', retryable: true },
};

type Found = WrittenReply<'researchJobListingsWithAI'>;

export async function researchJobs(
  question: OperationQuestion,
  think: AnswerOperation<Found>,
  lists: readonly JobList[],
): Promise<OperationReply<Found>> {
  if (lists.length === 0) return NO_SOURCE;
  const read = await Promise.all(
    lists.map(async (list) => ({ ...list, listings: await readJobList(list, question.signal) })),
  );
  const unread = read.filter(({ listings }) => !listings);
  if (unread.length === lists.length) return UNREADABLE;

  const facts = membersOf(question.facts);
  const listings = fittingListings(
    read.flatMap((list) => list.listings ?? []),
    wishesIn(facts),
  );
  const coverage = read.map(({ name }) => {
    const candidates = listings.filter(({ source }) => source === name).length;
    return { source: name, available: candidates > 0, candidates };
  });
  const jobs = listings.length > 0 ? await rank(listings) : [];
  const unresolved = unread.map(({ name }) => ({ reason: `${name} could not be read.` }));
  const sources = jobs.map(({ title, applyUrl }) => ({ title: textOf(title), url: textOf(applyUrl) }));
  return { result: { ok: true, data: { jobs, sources, unresolved }, coverage } };

  /** Has the model judge the jobs. Without one nobody has, so none has a score. */
  async function rank(found: readonly JobListing[]): Promise<Found['data']['jobs']> {
    const told: Facts = { ...facts, listings: found };
    const thought = await think({ ...question, facts: told });
    return 'result' in thought
      ? thought.result.data.jobs
      : found.map(({ description: _, ...listing }) => listing);
  }
}

interface Wishes {
  readonly roles: readonly string[];
  readonly places: readonly string[];
  readonly others: ReadonlySet<string>;
}

function wishesIn(facts: JsonRecord): Wishes {
  const { roles, locations, preferences, strengths } = membersOf(facts.candidateProfile);
  const named = wordsOf(listOf(roles).join(' '));
  const told = wordsOf(`${textOf(preferences)} ${textOf(facts.criteria)}`);
  return {
    // Who names no role says what they look for in their own words.
    roles: named.length > 0 ? named : told,
    places: listOf(locations).map((place) => textOf(place).toLowerCase()),
    others: new Set(
      [...told, ...listOf(strengths).flatMap((strength) => wordsOf(membersOf(strength).name))].map(stemOf),
    ),
  };
}

/** The jobs whose title has a word of the wished role, in a wished place or anywhere; the closest first. */
function fittingListings(listings: readonly JobListing[], { roles, places, others }: Wishes): JobListing[] {
  const stems = new Set(roles.map(stemOf));
  const shared = (words: readonly string[], known: ReadonlySet<string>) =>
    new Set(words.map(stemOf).filter((stem) => known.has(stem))).size;
  const closenessOf = (title: readonly string[]) =>
    2 * shared(title, stems) +
    title.filter((word) => !stems.has(stemOf(word)) && roles.some((role) => isPart(role, word))).length;
  const isNear = ({ location }: JobListing) =>
    places.length === 0 ||
    !location ||
    /remote|worldwide|anywhere/i.test(location) ||
    places.some((place) => location.toLowerCase().includes(place));
  return listings
    .filter(isNear)
    .map((listing) => ({ listing, title: closenessOf(wordsOf(listing.title)) }))
    .filter(({ title }) => title > 0)
    .map(({ listing, title }) => ({
      listing,
      closeness: 5 * title + shared(wordsOf(listing.description), others),
    }))
    .sort((one, other) => other.closeness - one.closeness)
    .slice(0, MOST_COMPARED)
    .map(({ listing }) => listing);
}

/** Words that stand in every wish and in many titles. */
const COMMON = /^(?:and|for|the|with|job|jobs|role|roles|work|full|part|time|remote|hybrid|looking)$/;

function wordsOf(value: unknown): string[] {
  const words =
    textOf(value)
      .toLowerCase()
      .match(/[\p{L}\p{N}+#]{2,}/gu) ?? [];
  return words.filter((word) => !COMMON.test(word));
}

/** A word without endings that tell a job from those who do it: design, designer, designers. */
const stemOf = (word: string) => word.replace(/(?:er|or|ing|s)*$/, '') || word;

/** Scripts without blanks between words. */
const UNSPACED = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Thai}]/u;

/** Whether one word is in the other, as "Bäcker" in "Bäckermeister" and "Pfleger" in "Krankenpflegerin". */
function isPart(one: string, other: string): boolean {
  const [part = '', whole = ''] = [one, other]
    .map((word) => word.replace(/erin(?:nen)?$/, 'er'))
    .sort((a, b) => a.length - b.length);
  if (UNSPACED.test(part)) return whole.includes(part);
  // Short ones are in many words by chance.
  return part.length > 3 && (whole.startsWith(part) || whole.endsWith(part));
}
