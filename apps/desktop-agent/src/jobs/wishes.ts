// What the person looks for in each conversation. It has one owner, so that the conversation and its panel agree, also
// when a wish is changed in the panel beside a turn that changes others.
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';

import { resumesFolder } from '#common/documents/saved-files.ts';
import {
  readVersionedStore,
  updateVersionedStore,
  type VersionedStoreOptions,
} from '#common/storage/versioned-store.ts';
import { type EveryMember, withoutAbsent } from '#shared/checks.ts';
import type { JobSearchInputs } from '#shared/jobs/job-search.ts';
import { normalizePreferenceItems, type PreferenceLimits } from '#shared/jobs/job-search-preferences.ts';
import { mergeItems, mergeText } from '#shared/text/merge-changes.ts';
import {
  composeJobSearchPreferences,
  normalizeJobSearchPreferences,
  remainingResumeId,
  selectedResumeId,
} from './preferences.ts';

interface WishesDocument {
  /**
   * What was said in each conversation; the one in which the person spoke of it last stands at the end. Without a
   * task it was said elsewhere.
   */
  readonly conversations: readonly { readonly taskId: string | null; readonly inputs: JobSearchInputs }[];
}

export interface WishesChange {
  readonly shown: JobSearchInputs;
  readonly wanted: JobSearchInputs;
}

const MOST_CONVERSATIONS = 20;

const store: VersionedStoreOptions<WishesDocument> = {
  version: 1,
  holds: 'jobSearch',
  keepsCopy: true,
  secretsIn: 'words',
  createDefault: () => ({ conversations: [] }),
  validate({ conversations }) {
    if (!Array.isArray(conversations)) throw new Error('Invalid job search wishes store.');
  },
};

const wishesFile = (root: string) => join(resumesFolder(root), 'wishes.json');

/** What the person spoke of last, whatever the conversation. Null before they ever said. */
export async function latestWishes(root: string): Promise<JobSearchInputs | null> {
  const { conversations } = await readVersionedStore(wishesFile(root), store);
  return withRemainingResume(root, conversations.at(-1)?.inputs);
}

/** What they look for in one conversation. */
export async function wishesOfTask(root: string, taskId: string | null): Promise<JobSearchInputs | null> {
  if (!taskId) return null;
  const { conversations } = await readVersionedStore(wishesFile(root), store);
  return withRemainingResume(root, conversations.find((known) => known.taskId === taskId)?.inputs);
}

/**
 * Applies a change from what was `shown` to what is `wanted`, and answers what holds then. The conversation may know more
 * by now than was shown, and keeps it.
 */
export async function keepWishes(
  root: string,
  taskId: string | null,
  { shown, wanted }: WishesChange,
  limits: PreferenceLimits,
): Promise<JobSearchInputs> {
  // It is often the first file there, and only its owner may enter.
  await mkdir(resumesFolder(root), { recursive: true, mode: 0o700 });
  const { conversations } = await updateVersionedStore(
    wishesFile(root),
    store,
    ({ conversations: before }) => {
      const known = taskId ? before.find((one) => one.taskId === taskId)?.inputs : undefined;
      const changed = known ? mergeWishes(shown, wanted, known, limits) : wanted;
      // A background is replaced, never taken back.
      const { resumeId, experience } = (hasBackground(changed) ? changed : before.at(-1)?.inputs) ?? changed;
      const inputs = withoutAbsent({ ...changed, resumeId, experience });
      const others = before.filter((one) => one.taskId !== taskId);
      return { conversations: [...others, { taskId, inputs }].slice(-MOST_CONVERSATIONS) };
    },
  );
  return (await withRemainingResume(root, conversations.at(-1)?.inputs)) ?? wanted;
}

/** What changed between `shown` and `wanted`, applied to what is `known`. */
export function mergeWishes(
  shown: JobSearchInputs,
  wanted: JobSearchInputs,
  known: JobSearchInputs,
  limits: PreferenceLimits,
): JobSearchInputs {
  if (isDeepStrictEqual(shown, wanted)) return known;
  if (isDeepStrictEqual(shown, known)) return wanted;
  const read = (inputs: JobSearchInputs) => normalizeJobSearchPreferences(inputs, limits);
  const [before, after, now] = [read(shown), read(wanted), read(known)];
  const items = (name: 'roles' | 'locations') =>
    normalizePreferenceItems(mergeItems(before[name], now[name], after[name]), limits);
  const hasNewBackground = shown.experience !== wanted.experience || shown.resumeId !== wanted.resumeId;
  const { resumeId } = hasNewBackground ? wanted : known;
  const typed = ({ experience = '' }: JobSearchInputs) => experience;
  const { linkedinUrl } = shown.linkedinUrl === wanted.linkedinUrl ? known : wanted;
  const parts = {
    roles: items('roles'),
    locations: items('locations'),
    preferencesExtra: mergeText(before.extra, after.extra, now.extra),
  };
  const preferences = composeJobSearchPreferences(parts, limits);
  return withoutAbsent({
    ...parts,
    preferences,
    resumeId,
    experience: mergeText(typed(shown), typed(wanted), typed(known)) || undefined,
    linkedinUrl,
  } satisfies EveryMember<JobSearchInputs>);
}

function hasBackground(inputs: JobSearchInputs): boolean {
  return Boolean(selectedResumeId(inputs) ?? inputs.experience?.trim());
}

async function withRemainingResume(
  root: string,
  inputs: JobSearchInputs | undefined,
): Promise<JobSearchInputs | null> {
  return inputs ? { ...inputs, resumeId: await remainingResumeId(root, inputs) } : null;
}
