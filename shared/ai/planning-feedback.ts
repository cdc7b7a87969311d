import { isRecord } from '../checks.ts';
import {
  anything,
  both,
  either,
  flag,
  list,
  nullable,
  optional,
  record,
  type Shape,
  type Shaped,
  type ShapedRecord,
  text,
  whole,
} from '../shapes.ts';

/*
 * What the application tells a planner about its last attempt, so that the next plan avoids the same
 * failure. These are facts: never instructions, never leave to do something.
 */

const count = whole(1000);
const names = list(text(160), 81);
const word = text(160);
const error = text(2000);

const browserKinds = {
  step_recovery: { operation: word, purpose: text(1200), error },
  approved_continuation: {},
  jira_issue_draft: {
    project: text(500),
    summary: text(12_000),
    description: text(64_000),
    submit: flag,
    projectOpen: flag,
    projectNavigationRejected: flag,
  },
  application_field_mapping: {},
  application_draft: {},
  recorded_replay: { failure: text(1200) },
  research_question: { question: text(12_000), index: whole(1000, 1), total: count },
};

/** What led to a browser plan. */
export type BrowserPlanKind = keyof typeof browserKinds;
const isBrowserObservation = observation(browserKinds);

const providerKinds = {
  no_result: {},
  duplicate_call: { resultRef: word, evidenceTool: word },
  discovery_completed: { resourceType: word, choiceCount: count, contextFields: names },
  discovery_required: { tool: word },
  discovery_incomplete: { tool: word },
  discovered_input: {},
  unowned_input: { missingField: text(200), permittedFields: names },
  unverified_choice: {
    missingField: optional(text(200)),
    verifiedInputChoices: optional(list(text(500), 100)),
  },
  read_batch_limit: { resultScope: isRecord },
  unspecified_input: {},
  premature_block: { untriedReadTools: names },
  unverified_completion: { verificationReason: text(1200), resultReadCount: count, needsNewRead: flag },
  invalid_evidence_selection: {},
  discovery_binding_conflict: {},
  invalid_arguments: { validationError: error },
  provider_read_failed: {},
};

const isProviderObservation = observation(providerKinds);
/** What a planner is told of the last step at a connected provider. */
export type ProviderFeedback = Shaped<typeof isProviderObservation>;

const isApiObservation = observation({
  planner_failed: { error },
  provider_mismatch: { expectedProvider: word },
  invalid_code: { error },
  missing_numeric_outcome: {},
  preview_failed: { error },
  request_budget_exceeded: { error, maxRequests: count, attemptedRequests: count },
});

/** Saved checkpoints and older clients hold feedback as one text. */
const isFeedbackText = text(32_768);
/** What is told of a generated program that did not do. */
export type ApiFeedback = Shaped<typeof isApiObservation>;

/** The context of a browser plan. */
export const validateBrowserPlanningContext = nullable(
  both(isBrowserObservation, (told) => told.kind !== 'research_question' || told.total >= told.index),
);

/** Planner and completion feedback of a connected provider's step. */
export const validateProviderPlanningFeedback = nullable(either(isFeedbackText, isProviderObservation));

/** Feedback on a generated program. */
export const validateApiPlanningFeedback = nullable(either(isFeedbackText, isApiObservation));

/** Checks that a record is of one of these kinds, with exactly the members that the kind has. */
function observation<const Kinds extends Readonly<Record<string, Readonly<Record<string, Shape>>>>>(
  kinds: Kinds,
): Shape<{ [Kind in keyof Kinds]: { readonly kind: Kind } & ShapedRecord<Kinds[Kind]> }[keyof Kinds]> {
  const shapes = new Map<unknown, Shape>(
    Object.entries(kinds).map(([kind, members]) => [kind, record({ kind: anything, ...members })]),
  );
  return (value) => isRecord(value) && (shapes.get(value.kind)?.(value) ?? false);
}
