// The body of a turn, which a page sends back as it got it. Only what the conversation reads is given a type.
import { isOneOf, isRecord, listOf, membersOf, textOf, type Unread, withoutAbsent } from '#shared/checks.ts';
import type { JobSearchChatRequest, JobSearchInputs, JobSearchState } from '#shared/jobs/job-search.ts';
import type { JobSearchTiming } from '#shared/jobs/job-search-controls.ts';
import type { PreferenceLimits } from '#shared/jobs/job-search-preferences.ts';
import {
  GOVERNED_CHOICES,
  type GovernedChoice,
  TRANSITION_STAGES,
} from '#shared/jobs/job-search-workflow.ts';
import { readJobSearchInputs } from '../preferences.ts';
import { isCadence } from '../schedule/schedule-time.ts';

export interface ChatRequest {
  /** Null for the turn that opens the conversation. */
  readonly state: JobSearchState | null;
  readonly message: string;
  /** As it was chosen; nothing says yet that there is such a choice. */
  readonly choice: string | null;
  readonly scheduleOptions?: JobSearchTiming;
  /** Unchecked; whoever saves them reads them. */
  readonly preferenceUpdates: Unread<JobSearchInputs> | null;
  readonly resumeId: string;
  readonly taskId: string | null;
}

/** What the page alone keeps in a state. */
const OF_THE_PAGE = ['presentation', 'retryRequest', 'initializing', 'statusOverride', 'scheduleError'];

export function readChatRequest(body: unknown, limits: PreferenceLimits): ChatRequest {
  const { state, message, choice, scheduleOptions, preferenceUpdates, resumeId, taskId } = membersOf(
    body as Unread<JobSearchChatRequest>,
  );
  return withoutAbsent({
    state: readState(state, limits),
    message: textOf(message).trim(),
    choice: textOf(choice) || null,
    scheduleOptions: isRecord(scheduleOptions) ? (scheduleOptions as JobSearchTiming) : undefined,
    preferenceUpdates: isRecord<unknown>(preferenceUpdates) ? preferenceUpdates : null,
    resumeId: textOf(resumeId),
    taskId: textOf(taskId).trim() || null,
  });
}

export function isGovernedChoice(choice: string | null): choice is GovernedChoice {
  return isOneOf(choice, GOVERNED_CHOICES);
}

function readState(value: unknown, limits: PreferenceLimits): JobSearchState | null {
  const given = membersOf(value as Unread<JobSearchState>);
  // After a failure the conversation stands where it stood before that turn.
  if (given.stage === 'retry') {
    const before = membersOf(membersOf(given.retryRequest).state);
    return readState(
      { ...before, inputs: { ...membersOf(before.inputs), ...membersOf(given.inputs) } },
      limits,
    );
  }
  const { stage, inputs, conversation, resume, schedule, cadence, scheduleOptions, scheduleReturnStage } =
    given;
  if (given.initializing || !isOneOf(stage, [...TRANSITION_STAGES, 'searching'])) return null;
  const kept = Object.entries(given).filter(([name]) => !OF_THE_PAGE.includes(name));
  return withoutAbsent({
    ...Object.fromEntries(kept),
    // The page says so while a turn runs, or after one that was interrupted.
    stage: isOneOf(stage, TRANSITION_STAGES) ? stage : 'review',
    inputs: readJobSearchInputs(inputs, limits),
    conversation: listOf<unknown>(conversation) as JobSearchState['conversation'],
    resume: isRecord(resume) ? (resume as unknown as JobSearchState['resume']) : null,
    schedule: isRecord(schedule) ? (schedule as unknown as JobSearchState['schedule']) : null,
    cadence: isCadence(cadence) ? cadence : undefined,
    scheduleOptions: isRecord(scheduleOptions) ? (scheduleOptions as JobSearchTiming) : undefined,
    scheduleReturnStage: isOneOf(scheduleReturnStage, TRANSITION_STAGES) ? scheduleReturnStage : undefined,
  });
}
