// Asks how often to search, and for whatever a search by itself still lacks.
import { type JsonRecord, listOf, textOf } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import type { JobSearchInputs, JobSearchSchedule } from '#shared/jobs/job-search.ts';
import type { JobSearchCadence } from '#shared/jobs/job-search-controls.ts';
import type { Ask } from '../../contracts/jobs/contract.ts';
import { collect, collectExperience } from './resume-questions.ts';

const DETAIL =
  'Use your saved resume or described experience and preferences to search and notify you. Daily runs every 24 hours; weekly runs every 7 days, starting from now. Keep Orvanta running. After sleep or shutdown, one missed search runs when you return. Each run uses your AI credits.';

const TAKEN_OVER = [
  'preferences',
  'roles',
  'locations',
  'preferencesExtra',
  'resumeId',
  'experience',
] as const;

/** The cadence that was saved; null when the user dismisses a question. */
export async function configureSchedule(ask: Ask, inputs: JsonRecord): Promise<JobSearchCadence | null> {
  const schedule = await savedSchedule();
  const next = schedule?.nextRunAt && ` Next search: ${new Date(schedule.nextRunAt).toLocaleString()}.`;
  const answer = await ask({
    title: 'Automatic job searches',
    detail: DETAIL + (next || ''),
    choices: [
      { value: 'off', label: 'Off — search only when I ask' },
      { value: 'daily', label: 'Every day' },
      { value: 'weekly', label: 'Every week' },
    ],
    selectedChoices: [schedule?.cadence ?? 'off'],
    singleChoice: true,
    choicesRequired: true,
    confirmLabel: 'Save schedule',
  });
  if (!answer) return null;
  const cadence = (answer.choices?.[0] ?? 'off') as JobSearchCadence;
  const selection = await completed(ask, cadence, selectionFrom(inputs, schedule));
  if (!selection) return null;
  await window.OrvanApi.json('/api/job-search/schedule', {
    method: 'POST',
    body: { ...selection, cadence },
  }).catch((error: unknown) => {
    throw new Error(
      errorMessage(error) || 'Could not save schedule. Run Job Search with your background first.',
    );
  });
  return cadence;
}

async function savedSchedule(): Promise<JobSearchSchedule | null> {
  const { schedule } = await window.OrvanApi.json('/api/job-search/schedule', { cache: 'no-store' }).catch(
    () => {
      throw new Error('Could not load job search schedule.');
    },
  );
  return schedule;
}

/** What the automation gives, else what was saved; an empty list was given, too. */
function selectionFrom(inputs: JsonRecord, schedule: JobSearchSchedule | null): JobSearchInputs {
  const chosen = TAKEN_OVER.map((name) => [name, inputs[name] || schedule?.[name]]);
  return Object.fromEntries(chosen.filter(([, value]) => value !== undefined));
}

async function completed(
  ask: Ask,
  cadence: JobSearchCadence,
  given: JobSearchInputs,
): Promise<JobSearchInputs | null> {
  if (cadence === 'off') return given;
  let selection = given;
  const { preferences, roles, locations } = selection;
  if (!preferences && listOf(roles).length === 0 && listOf(locations).length === 0) {
    const answer = await ask({
      title: 'What jobs are you looking for?',
      detail:
        'Include roles, locations, remote/hybrid/on-site preference, employment type, and any salary or visa requirements.',
      inputLabel: 'Job preferences',
      inputType: 'lines',
      inputRequired: true,
      confirmLabel: 'Continue',
    });
    if (!answer) return null;
    selection = { ...selection, preferences: answer.value };
  }
  if (!selection.resumeId) {
    const resumeId = await collect(ask);
    if (!resumeId) return null;
    selection = { ...selection, resumeId };
  }
  if (selection.resumeId !== 'none' || textOf(selection.experience).trim()) return selection;
  const experience = await collectExperience(ask);
  return experience === null ? null : { ...selection, experience };
}
