import {
  isIntegerWithin,
  isOneOf,
  isRecord,
  type JsonRecord,
  listOf,
  membersOf,
  withoutAbsent,
} from '../checks.ts';
import { type JobSearchCopy, requireCopy } from './job-search-copy.ts';
import { type PreferenceLimits, validatePreferenceLimits } from './job-search-preferences.ts';
import {
  type JobSearchWorkflow,
  TRANSITION_STAGES,
  validateJobSearchWorkflow,
} from './job-search-workflow.ts';

const STAGES = ['retry', ...TRANSITION_STAGES] as const;
export type PresentationStage = (typeof STAGES)[number];

const CHOICES = [
  'retry',
  'search',
  'edit_preferences',
  'edit_background',
  'daily',
  'weekly',
  'off',
  'confirm',
  'cancel',
  'use_resume',
  'resume_suggestions',
  'verify_potential',
] as const;

const FACTS = ['hasResults', 'hasResume', 'hasSelectedResume', 'hasUnverified'] as const;

export interface JobSearchChoice {
  readonly id: (typeof CHOICES)[number];
  readonly label: string;
}

/** Offers its choices while every condition holds. */
export interface DisplayRule {
  readonly when: { readonly stage?: readonly PresentationStage[] } & {
    readonly [Fact in (typeof FACTS)[number]]?: boolean;
  };
  readonly actions: readonly JobSearchChoice[];
}

export interface AgentBriefCard {
  /** Also the name that the agent answers under. */
  readonly title: string;
  readonly description: string;
  readonly boundary: string;
  readonly capabilities: readonly string[];
}

/** Everything the job-search agent says, offers and allows at each stage of its conversation. */
export interface JobSearchPresentation {
  readonly copy: JobSearchCopy;
  readonly actionRules: readonly DisplayRule[];
  readonly scheduleRules: readonly DisplayRule[];
  /** How many unverified matches a preview lists. */
  readonly previewLimit: number;
  /** The stages at which a changed profile, or an update that changed nothing, starts a new search. */
  readonly refreshOnUpdateStages: readonly PresentationStage[];
  readonly searchOnUnchangedStages: readonly PresentationStage[];
  readonly brief: AgentBriefCard;
  readonly scheduleTiming?: {
    readonly time: string;
    readonly weekly: string;
    /** From Sunday. */
    readonly weekdays: readonly string[];
  };
  readonly preferenceLimits?: PreferenceLimits;
  readonly workflow?: JobSearchWorkflow;
}

export function validateJobSearchPresentation(value: unknown): JobSearchPresentation {
  const section = membersOf(value);
  const { copy, previewLimit } = section;
  requireCopy(copy);
  if (!isIntegerWithin(previewLimit, 1, 100) || Object.keys(copy).length > 100) {
    throw new Error('Invalid agent presentation.');
  }
  const given = <Read>(key: string, read: (part: unknown) => Read) =>
    section[key] === undefined ? undefined : read(section[key]);
  const scheduleTiming = given('scheduleTiming', timingTexts);
  const preferenceLimits = given('preferenceLimits', validatePreferenceLimits);
  const workflow = given('workflow', (part) => validateJobSearchWorkflow(part, copy));

  return withoutAbsent({
    copy: Object.fromEntries(
      Object.entries(copy).map(([key, text]) => [key, displayText(text)]),
    ) as JobSearchCopy,
    actionRules: displayRules(section.actionRules),
    scheduleRules: displayRules(section.scheduleRules),
    previewLimit,
    refreshOnUpdateStages: stages(section.refreshOnUpdateStages),
    searchOnUnchangedStages: stages(section.searchOnUnchangedStages),
    brief: briefCard(membersOf(section.brief)),
    scheduleTiming,
    preferenceLimits,
    workflow,
  });
}

function timingTexts(value: unknown) {
  const { time, weekly, weekdays } = membersOf(value);
  if (!Array.isArray(weekdays) || weekdays.length !== 7) throw new Error('Invalid schedule timing copy.');
  return { time: displayText(time), weekly: displayText(weekly), weekdays: weekdays.map(displayText) };
}

function displayRules(value: unknown): DisplayRule[] {
  if (!Array.isArray(value) || value.length > 40) throw new Error('Invalid agent display rules.');
  return value.map((rule) => {
    const { when = {}, actions } = membersOf(rule);
    if (!isRecord(when)) throw new Error('Invalid agent display condition.');
    const conditions = Object.entries(when).map(([key, expected]) => [key, condition(key, expected)]);
    if (!Array.isArray(actions) || actions.length > 15) throw new Error('Invalid agent display actions.');
    return { when: Object.fromEntries(conditions), actions: actions.map(displayChoice) };
  });
}

function condition(key: string, expected: unknown): PresentationStage[] | boolean {
  if (key === 'stage') return stages(expected);
  if (isOneOf(key, FACTS) && typeof expected === 'boolean') return expected;
  throw new Error('Invalid agent display condition.');
}

function displayChoice(value: unknown): JobSearchChoice {
  const { id, label } = membersOf(value);
  if (!isOneOf(id, CHOICES)) throw new Error('Unsupported agent display action.');
  return { id, label: displayText(label) };
}

function stages(value: unknown): PresentationStage[] {
  if (!Array.isArray(value)) throw new Error('Invalid agent display stages.');
  return value.map((stage) => {
    if (!isOneOf(stage, STAGES)) throw new Error('Invalid agent display stages.');
    return stage;
  });
}

function briefCard({ title, description, boundary, capabilities }: JsonRecord): AgentBriefCard {
  const card = {
    title: displayText(title),
    description: displayText(description),
    boundary: displayText(boundary),
  };
  if (!Array.isArray(capabilities)) throw new Error('Invalid agent brief.');
  return { ...card, capabilities: listOf(capabilities).map(displayText) };
}

function displayText(value: unknown): string {
  if (typeof value !== 'string' || value.length > 6_000) throw new Error('Invalid agent display text.');
  return value;
}
