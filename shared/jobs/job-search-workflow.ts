import { isOneOf, isRecord, membersOf } from '../checks.ts';

export const TRANSITION_STAGES = [
  'preferences',
  'background',
  'review',
  'results',
  'confirm_schedule',
] as const;
export type TransitionStage = (typeof TRANSITION_STAGES)[number];

const TARGETS = [
  'returning',
  'welcome',
  'review',
  'editPreferences',
  'editBackground',
  'chooseBackground',
  'searchSuccess',
  'searchFailure',
  'confirmSchedule',
  'scheduleReturn',
] as const;

export const GOVERNED_CHOICES = [
  'show_unverified',
  'verify_potential',
  'resume_suggestions',
  'edit_preferences',
  'edit_background',
  'use_resume',
  'uploaded_resume',
  'search',
  'daily',
  'weekly',
  'off',
  'confirm',
  'cancel',
] as const;
export type GovernedChoice = (typeof GOVERNED_CHOICES)[number];

export interface JobSearchInputFacts {
  readonly hasPreferences: boolean;
  readonly hasBackground: boolean;
}

export interface InputRequirement {
  /** The facts that show something to be missing. */
  readonly when: Partial<JobSearchInputFacts>;
  /** Where the conversation then goes, and which text it says there. */
  readonly stage: TransitionStage;
  readonly copy: string;
}

export interface JobSearchWorkflow {
  /** The stage that each situation leads to. */
  readonly targets: Readonly<Record<(typeof TARGETS)[number], TransitionStage>>;
  /** The stages at which each choice is accepted. */
  readonly actionStages: Readonly<Record<GovernedChoice, readonly TransitionStage[]>>;
  /** The most important first. */
  readonly requirements: readonly InputRequirement[];
}

export function validateJobSearchWorkflow(value: unknown, copy: object): JobSearchWorkflow {
  const { targets, actionStages, requirements } = membersOf(value);
  if (
    !isRecord(targets) ||
    !isRecord(actionStages) ||
    !Array.isArray(requirements) ||
    requirements.length > 10
  ) {
    throw new Error('Invalid Job Search workflow.');
  }
  if (targets.confirmSchedule !== 'confirm_schedule') {
    throw new Error('Schedule confirmation stage is required.');
  }
  return {
    targets: recordOf(TARGETS, (name) => transitionStage(targets[name])),
    actionStages: recordOf(GOVERNED_CHOICES, (choice) => choiceStages(actionStages[choice])),
    requirements: requirements.map((requirement) => inputRequirement(requirement, copy)),
  };
}

function choiceStages(value: unknown): TransitionStage[] {
  if (!Array.isArray(value) || value.length > TRANSITION_STAGES.length) {
    throw new Error('Invalid Job Search action stages.');
  }
  return value.map(transitionStage);
}

function inputRequirement(value: unknown, texts: object): InputRequirement {
  const { when, stage, copy } = membersOf(value);
  if (!isCondition(when) || typeof copy !== 'string' || !Object.hasOwn(texts, copy)) {
    throw new Error('Invalid Job Search input requirement.');
  }
  return { when: { ...when }, stage: transitionStage(stage), copy };
}

function isCondition(value: unknown): value is InputRequirement['when'] {
  if (!isRecord(value)) return false;
  const entries = Object.entries(value);
  return (
    entries.length > 0 &&
    entries.every(
      ([fact, expected]) =>
        isOneOf(fact, ['hasPreferences', 'hasBackground']) && typeof expected === 'boolean',
    )
  );
}

function transitionStage(value: unknown): TransitionStage {
  if (!isOneOf(value, TRANSITION_STAGES)) throw new Error('Invalid Job Search transition stage.');
  return value;
}

function recordOf<Name extends string, Value>(
  names: readonly Name[],
  read: (name: Name) => Value,
): Record<Name, Value> {
  return Object.fromEntries(names.map((name) => [name, read(name)])) as Record<Name, Value>;
}

/** What the user must still give before a search can run, if anything. */
export function jobSearchInputRequirement(
  workflow: JobSearchWorkflow,
  facts: JobSearchInputFacts,
): InputRequirement | null {
  const applies = ({ when }: InputRequirement) =>
    (Object.keys(when) as (keyof JobSearchInputFacts)[]).every((fact) => when[fact] === facts[fact]);
  return workflow.requirements.find(applies) ?? null;
}
