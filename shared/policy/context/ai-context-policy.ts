/*
 * Reads an unknown value into the policy that bounds the context of AI operations. The planner's
 * limits and the transcript length are always checked; the other budgets are checked only when the
 * value has them. Each part has its own validator, and the first that throws ends the reading.
 */
import { integerWithin, type LimitsOf, limitsWithin, membersOf, withoutAbsent } from '../../checks.ts';
import { type JobSearchContextBudget, validateJobSearchContext } from '../../jobs/job-search-context.ts';
import {
  type FeatureContextBudget,
  type FeatureContextKind,
  validateFeatureContext,
} from './feature-context.ts';

export const PLANNER_CEILINGS = {
  openTabs: 20,
  savedApps: 20,
  savedWorkflows: 40,
  workflowCommandChars: 1_000,
  apiConnections: 20,
  mcpConnections: 10,
  toolsPerConnection: 80,
  conversationMessages: 20,
} as const;

/** The longest transcript, as JSON text, that may be sent for a summary. */
export const LONGEST_TRANSCRIPT = 180_000;

export type PlannerContextBudget = LimitsOf<typeof PLANNER_CEILINGS>;

/** How much of the user's context each kind of AI operation may send. */
export type AIContextPolicy = {
  readonly [Kind in FeatureContextKind]?: FeatureContextBudget<Kind>;
} & {
  readonly planner: PlannerContextBudget;
  /** The longest transcript, as JSON text, that is sent for a summary. */
  readonly meetingTranscriptChars: number;
  readonly jobSearch?: JobSearchContextBudget;
};

export function validateAIContextPolicy(value: unknown): AIContextPolicy {
  const section = membersOf(value);
  const planner = limitsWithin(PLANNER_CEILINGS, section.planner, 'Invalid AI context budget.');
  const meetingTranscriptChars = integerWithin(
    section.meetingTranscriptChars,
    1,
    LONGEST_TRANSCRIPT,
    'Invalid meeting transcript budget.',
  );

  // The type parameter ties each kind to its own shape of budget. Only `undefined` counts as
  // absent; any other value, `null` included, goes to the validator.
  function budget<Kind extends FeatureContextKind>(kind: Kind): FeatureContextBudget<Kind> | undefined {
    return section[kind] === undefined ? undefined : validateFeatureContext(kind, section[kind]);
  }

  // Kinds are listed by hand. As their members are optional in the type, a new kind that is not
  // added here would be dropped without a compile error.
  return withoutAbsent({
    conversation: budget('conversation'),
    provider: budget('provider'),
    workspace: budget('workspace'),
    browserEvidence: budget('browserEvidence'),
    askPage: budget('askPage'),
    browserTask: budget('browserTask'),
    pageSnapshot: budget('pageSnapshot'),
    imageDocument: budget('imageDocument'),
    planner,
    meetingTranscriptChars,
    jobSearch: section.jobSearch === undefined ? undefined : validateJobSearchContext(section.jobSearch),
  });
}
