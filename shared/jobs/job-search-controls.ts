import { interpolateAgentText } from '../agent-text.ts';
import { listOf } from '../checks.ts';
import { codedError } from '../coded-error.ts';
import type { PreferenceLimits } from './job-search-preferences.ts';
import type {
  AgentBriefCard,
  DisplayRule,
  JobSearchChoice,
  JobSearchPresentation,
  PresentationStage,
} from './job-search-presentation.ts';

export type JobSearchCadence = 'daily' | 'weekly' | 'off';

export interface JobSearchTiming {
  readonly time?: string;
  readonly timeZone?: string;
  /** From 0, which is Sunday; null for a daily search. */
  readonly weekday?: number | null;
}

/** What the conversation has come to, as far as its controls depend on it. */
interface ConversationState {
  readonly stage?: string;
  readonly jobCount?: number;
  readonly resume?: { readonly id?: string; readonly filename?: string } | null;
  readonly inputs?: { readonly resumeId?: string };
  readonly unverifiedJobs?: readonly unknown[];
  readonly unverifiedJobsShown?: boolean;
  readonly scheduleOptions?: JobSearchTiming;
  readonly cadence?: JobSearchCadence;
}

export interface JobSearchControls {
  choices: JobSearchChoice[];
  scheduleChoices: JobSearchChoice[];
  scheduleDisabled: boolean;
  scheduleNote: string;
  brief: AgentBriefCard;
  preferenceLimits?: PreferenceLimits;
}

/** The choices and the schedule note to show at this point of the conversation. */
export function jobSearchPresentation(
  section: JobSearchPresentation,
  state: ConversationState,
): JobSearchControls {
  const unverifiedCount = listOf(state.unverifiedJobs).length;
  const selectedResume = state.inputs?.resumeId;
  const facts = {
    stage: state.stage,
    hasResults: state.jobCount !== 0,
    hasResume: Boolean(state.resume?.id),
    hasSelectedResume: Boolean(selectedResume) && selectedResume !== 'none',
    hasUnverified: unverifiedCount > 0 && state.unverifiedJobsShown !== true,
    resumeName: state.resume?.filename ?? '',
    unverifiedCount,
  };
  const scheduleChoices = offeredChoices(section.scheduleRules, facts);
  return {
    choices: offeredChoices(section.actionRules, facts),
    scheduleChoices,
    scheduleDisabled: scheduleChoices.length === 0,
    scheduleNote: scheduleNote(section, state),
    brief: section.brief,
    preferenceLimits: section.preferenceLimits,
  };
}

export function formatJobSearchScheduleTiming(
  section: JobSearchPresentation,
  timing: JobSearchTiming | undefined,
  cadence: JobSearchCadence | undefined,
): string {
  if (!timing?.time) return '';
  const texts = section.scheduleTiming;
  if (!texts) throw codedError('PRODUCT_POLICY_UNAVAILABLE', 'Refresh schedule presentation policy.');
  const time = interpolateAgentText(texts.time, { ...timing });
  if (cadence !== 'weekly') return time;
  return time + interpolateAgentText(texts.weekly, { weekday: texts.weekdays[timing.weekday ?? -1] });
}

function scheduleNote(section: JobSearchPresentation, state: ConversationState): string {
  const question = jobSearchScheduleQuestion(section, state);
  return state.stage === 'confirm_schedule' ? question : section.copy.scheduleNote;
}

/** What the person is asked before the schedule is changed: it says what a yes agrees to. */
export function jobSearchScheduleQuestion(
  section: JobSearchPresentation,
  { cadence, scheduleOptions }: Pick<ConversationState, 'cadence' | 'scheduleOptions'>,
): string {
  const { assistance, confirmOff, confirmSchedule } = section.copy;
  const timing = formatJobSearchScheduleTiming(section, scheduleOptions, cadence);
  const question = cadence === 'off' ? confirmOff : confirmSchedule;
  return interpolateAgentText(question, { assistance, cadence, timing });
}

/** The choices that the rules offer. A later rule may reword one, which stays where it was first offered. */
function offeredChoices(
  rules: readonly DisplayRule[],
  facts: Readonly<Record<string, unknown>>,
): JobSearchChoice[] {
  const labels = new Map<JobSearchChoice['id'], string>();
  for (const { actions } of rules.filter((rule) => applies(rule, facts))) {
    for (const { id, label } of actions) labels.set(id, interpolateAgentText(label, facts));
  }
  return [...labels].map(([id, label]) => ({ id, label }));
}

function applies({ when }: DisplayRule, facts: Readonly<Record<string, unknown>>): boolean {
  return Object.entries(when).every(([fact, expected]) =>
    Array.isArray(expected) ? expected.includes(facts[fact] as PresentationStage) : expected === facts[fact],
  );
}
