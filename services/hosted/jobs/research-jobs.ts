// Answers a search from the lists that were really read. The model only chooses among their jobs and judges them.
import type { WrittenReply } from '#shared/ai/replies/replies.ts';
import { type JsonRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import type {
  AnswerOperation,
  OperationFailure,
  OperationQuestion,
  OperationReply,
} from '../ai/operation.ts';
import { type JobList, type JobListing, readJobList } from './job-lists.ts';

/** As many as a model can compare at once. */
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

  /** Without a model nobody has judged them, so none has a score. */
  async function rank(found: readonly JobListing[]): Promise<Found['data']['jobs']> {
    const thought = await think({ ...question, facts: { ...facts, listings: found } });
    return 'result' in thought
      ? thought.result.data.jobs
      : found.map(({ description: _, ...listing }) => listing);
  }
}

interface Wishes {
  readonly roles: ReadonlySet<string>;
  readonly places: readonly string[];
  readonly others: ReadonlySet<string>;
}

function wishesIn(facts: JsonRecord): Wishes {
  const { roles, locations, preferences, strengths } = membersOf(facts.candidateProfile);
  const named = wordsOf(listOf(roles).join(' '));
  const told = wordsOf(`${textOf(preferences)} ${textOf(facts.criteria)}`);
  return {
    // Who names no role says what they look for in their own words.
    roles: named.size > 0 ? named : told,
    places: listOf(locations).map((place) => textOf(place).toLowerCase()),
    others: new Set([
      ...told,
      ...listOf(strengths).flatMap((strength) => [...wordsOf(membersOf(strength).name)]),
    ]),
  };
}

/** The jobs whose title has a word of the wished role, in a wished place or anywhere; the closest first. */
function fittingListings(listings: readonly JobListing[], { roles, places, others }: Wishes): JobListing[] {
  const shared = (text: string, words: ReadonlySet<string>) =>
    [...wordsOf(text)].filter((word) => words.has(word)).length;
  const isNear = ({ location }: JobListing) =>
    places.length === 0 ||
    !location ||
    /remote|worldwide|anywhere/i.test(location) ||
    places.some((place) => location.toLowerCase().includes(place));
  return listings
    .filter((listing) => shared(listing.title, roles) > 0 && isNear(listing))
    .map((listing) => ({
      listing,
      closeness: 10 * shared(listing.title, roles) + shared(listing.description, others),
    }))
    .sort((one, other) => other.closeness - one.closeness)
    .slice(0, MOST_COMPARED)
    .map(({ listing }) => listing);
}

/** Words that stand in every wish and in many titles. */
const COMMON = /^(?:and|for|the|with|job|jobs|role|roles|work|full|part|time|remote|hybrid|looking)$/;

/** Without endings that tell a job from those who do it: design, designer, designers. */
function wordsOf(value: unknown): Set<string> {
  const words =
    textOf(value)
      .toLowerCase()
      .match(/[\p{L}\p{N}+#]{2,}/gu) ?? [];
  return new Set(
    words.filter((word) => !COMMON.test(word)).map((word) => word.replace(/(?:er|or|ing|s)*$/, '') || word),
  );
}
