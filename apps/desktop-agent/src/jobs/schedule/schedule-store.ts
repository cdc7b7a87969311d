// The person's automatic search, and the finished runs that the page has not told of yet.
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';

import { resumesFolder } from '#common/documents/saved-files.ts';
import {
  readVersionedStore,
  updateVersionedStore,
  type VersionedStoreOptions,
} from '#common/storage/versioned-store.ts';
import { type EveryMember, isOneOf, textOf, withoutAbsent } from '#shared/checks.ts';
import { codedError } from '#shared/coded-error.ts';
import type {
  JobSearchInputs,
  JobSearchSchedule,
  JobSearchScheduleStore,
  ScheduleNotification,
} from '#shared/jobs/job-search.ts';
import type { JobSearchCadence } from '#shared/jobs/job-search-controls.ts';
import type { PreferenceLimits } from '#shared/jobs/job-search-preferences.ts';
import { getResume, MAX_RESUME_EVIDENCE_CHARS } from '../../documents/contract.ts';
import type { BodyOf } from '../../runtime/body-readers.ts';
import {
  composeJobSearchPreferences,
  normalizeJobSearchPreferences,
  readJobSearchInputs,
  remainingResumeId,
  selectedResumeId,
} from '../preferences.ts';
import { keepWishes, mergeWishes, type WishesChange } from '../wishes.ts';
import { isCadence, nextScheduleRun, validateScheduleTime } from './schedule-time.ts';

type ScheduleDocument = Pick<JobSearchScheduleStore, 'schedule' | 'notifications'>;

const MOST_NOTIFICATIONS = 50;
const LONGEST_LINK = 500;

const store: VersionedStoreOptions<ScheduleDocument> = {
  version: 1,
  holds: 'jobSearch',
  keepsCopy: true,
  secretsIn: 'words',
  createDefault: () => ({ schedule: null, notifications: [] }),
  validate({ notifications }) {
    if (!Array.isArray(notifications)) throw new Error('Invalid job search schedule store.');
  },
};

/** Wishes without anything in them, for what a change leaves out. */
const NO_WISHES: EveryMember<Omit<JobSearchInputs, 'resumeId'>> = {
  preferences: '',
  roles: [],
  locations: [],
  preferencesExtra: undefined,
  linkedinUrl: undefined,
  experience: '',
};

const scheduleFile = (root: string) => join(resumesFolder(root), 'schedule.json');

/** What ends the search that runs by the schedule now, by the profile's folder. */
const scheduled = new Map<string, AbortController>();

/** Runs a search of the schedule. Its signal fires when the person turns the schedule off meanwhile. */
export async function untilScheduleIsOff<Result>(
  root: string,
  search: (isOff: AbortSignal) => Promise<Result>,
): Promise<Result> {
  const controller = new AbortController();
  scheduled.set(root, controller);
  try {
    return await search(controller.signal);
  } finally {
    scheduled.delete(root);
  }
}

/** When the job search runs by itself. A résumé that was removed has given way to the current one. */
export async function getJobSearchSchedule(root: string): Promise<JobSearchScheduleStore> {
  const saved = await readVersionedStore(scheduleFile(root), store);
  const { schedule } = saved;
  if (!schedule) return saved;
  return { ...saved, schedule: { ...schedule, resumeId: await remainingResumeId(root, schedule) } };
}

/**
 * Keeps what the person changes in a conversation. The schedule follows where it was made, and beside its last results;
 * whoever looks for something else elsewhere leaves it alone.
 */
export async function changeWishes(
  root: string,
  taskId: string | null,
  change: WishesChange,
  limits: PreferenceLimits,
): Promise<JobSearchInputs> {
  const { shown, wanted } = change;
  const inputs = await keepWishes(root, taskId, change, limits);
  if (isDeepStrictEqual(shown, wanted)) return inputs;
  await updateVersionedStore(scheduleFile(root), store, ({ schedule, notifications }) => {
    if (!schedule || !isOneOf(taskId, schedule.followedTasks ?? [])) return { schedule, notifications };
    const wishes = mergeWishes(shown, wanted, readJobSearchInputs(schedule, limits), limits);
    return { schedule: { ...schedule, ...NO_WISHES, ...wishes }, notifications };
  });
  return inputs;
}

/** Saves what the person chose; `given` may come from anywhere. Fails in words for them, and changes nothing then. */
export async function configureJobSearchSchedule(
  root: string,
  given: BodyOf<'POST /api/job-search/schedule'> & { readonly taskId?: unknown },
  limits: PreferenceLimits,
  now = Date.now(),
): Promise<JobSearchScheduleStore> {
  const { cadence } = given;
  const taskId = textOf(given.taskId) || null;
  if (!isCadence(cadence)) throw new Error('Choose off, daily, or weekly.');
  const inputs = readJobSearchInputs(given, limits);
  const preferences = composeJobSearchPreferences(inputs, limits);
  const experience = inputs.experience?.slice(0, MAX_RESUME_EVIDENCE_CHARS) ?? '';
  if (cadence !== 'off') {
    if (!preferences) throw new Error('Job preferences are required.');
    const resumeId = selectedResumeId(inputs);
    if (resumeId && !(await getResume(root, resumeId)))
      throw new Error('The selected resume is unavailable.');
    if (!resumeId && !experience.trim()) {
      throw new Error('Describe your experience or choose a saved resume before scheduling.');
    }
  }
  const timing = cadence === 'off' ? {} : validateScheduleTime({ ...given, cadence });
  const nextRunAt = nextScheduleRun({ cadence, ...timing }, now);

  const { roles, locations } = normalizeJobSearchPreferences(inputs, limits);
  const { preferencesExtra, linkedinUrl, resumeId = 'none' } = inputs;
  const wanted = withoutAbsent({
    preferences: preferences.slice(0, limits.textChars),
    roles,
    locations,
    preferencesExtra: preferencesExtra?.slice(0, limits.textChars),
    linkedinUrl: linkedinUrl?.slice(0, LONGEST_LINK) || undefined,
    resumeId,
    experience,
  } satisfies EveryMember<JobSearchInputs>);
  if (cadence !== 'off') {
    await keepWishes(root, taskId, { shown: inputs, wanted: inputs }, limits);
  }
  const saved = await updateVersionedStore(scheduleFile(root), store, ({ schedule, notifications }) => ({
    schedule: {
      cadence,
      followedTasks: taskId ? [taskId] : [],
      ...wanted,
      ...timing,
      nextRunAt,
      lastRunAt: schedule?.lastRunAt ?? null,
      revision: randomUUID(),
      lastTaskId: schedule?.lastTaskId ?? null,
    },
    notifications,
  }));
  if (cadence === 'off') scheduled.get(root)?.abort(codedError('REQUEST_CANCELLED', 'Stopped by user'));
  return saved;
}

/** Changes the schedule, unless the person has saved another one since `revision`. */
export function changeSchedule(
  root: string,
  revision: string,
  changes: Partial<JobSearchSchedule> & { readonly cadence?: JobSearchCadence },
  notification?: ScheduleNotification,
): Promise<JobSearchScheduleStore> {
  return updateVersionedStore(scheduleFile(root), store, ({ schedule, notifications }) => ({
    schedule: schedule?.revision === revision ? { ...schedule, ...changes } : schedule,
    notifications: [...notifications, ...(notification ? [notification] : [])].slice(-MOST_NOTIFICATIONS),
  }));
}

/** Notes that a page has told the person of this run. */
export function acknowledgeJobSearchNotification(
  root: string,
  taskId: unknown,
): Promise<JobSearchScheduleStore> {
  return updateVersionedStore(scheduleFile(root), store, ({ schedule, notifications }) => ({
    schedule,
    notifications: notifications.filter((notification) => notification.taskId !== taskId),
  }));
}
