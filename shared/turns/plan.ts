import * as v from 'valibot';

import { isRecord, membersOf, textOf } from '../checks.ts';
import type { Declared } from '../contracts/contracts.ts';
import type { TaskPlan } from '../tasks/task-plan.ts';
import type { EmailBatchField, RequiredFields } from './action-definitions.ts';
import type { ActionName } from './action-names.ts';

/** The plan of a turn: what the hosted planner proposed, with what this device made of it. */
export interface PlannedTurn extends Omit<v.InferOutput<typeof Proposal>, 'task'>, Declared<'plan'> {
  task?: PlannedTask | null;
  /** What was planned before a connected app was preferred. */
  mcpPreferredAction?: string;
  mcpRequestedService?: string;
  execution_policy?: AppliedExecutionPolicy;
}

/** What carries a planned turn out on this device. */
export type ExecutionRoute = 'chat' | 'unsupported' | 'direct_answer' | 'browser' | 'api' | 'integration';

/** What the user wants in the end, whichever action brings it about. */
export type PlannedGoal = v.InferOutput<typeof Goal>;

/**
 * What an action is told. Named here is what turns themselves read and keep; the inputs of a single action travel
 * along unnamed, and its executor parses them.
 */
export type PlannedTask = v.InferOutput<typeof Task> & KeptMembers & Declared<'task'>;

/** What is added to a task while it waits for the user. */
type KeptMembers = {
  goal?: PlannedGoal | null;
  /** The billed task that it belongs to. */
  aiTaskId?: string;
  /** Of a task of several steps: where it stopped, and what its steps and earlier plans gave. */
  pendingStep?: { id?: string; task?: PlannedTask; goal?: PlannedGoal | null };
  outputs?: Record<string, unknown>;
  completedOutputs?: Record<string, unknown>;
  /** The action that the planner named, where there is none such. */
  originalAction?: string | null;
  /** Where several tasks wait: what the planner calls this one, and those from before it. */
  waitingId?: string;
  /** Of something that waits: the automation that it is a step of. */
  automation?: string;
  alsoWaiting?: readonly PlannedTask[];
};

/** What the planner may tell single actions, beside what every task may say. Each executor checks what it holds. */
type ActionInput =
  | RequiredFields[keyof RequiredFields]
  | EmailBatchField
  | 'accountSlots'
  | 'addGoogleMeet'
  | 'connectionRevision'
  | 'dayOffset'
  | 'definitionHash'
  | 'documentId'
  | 'durationMinutes'
  | 'editType'
  | 'externalAttendees'
  | 'format'
  | 'internalDomains'
  | 'issueType'
  | 'mode'
  | 'music_service'
  | 'name'
  | 'products'
  | 'query'
  | 'range'
  | 'reportInstructions'
  | 'request'
  | 'requires_current_data'
  | 'requiresEmailColumn'
  | 'reviewGoal'
  | 'revision'
  | 'scope'
  | 'scoreWeights'
  | 'sends'
  | 'source_number'
  | 'sourceApp'
  | 'sourceInstructions'
  | 'sourcePath'
  | 'sourceText'
  | 'sourceUrl'
  | 'sourceWebsiteUrl'
  | 'targetAudience'
  | 'text'
  | 'timeZone'
  | 'timezone'
  | 'url'
  | 'visual'
  | 'workspaceRun';

/** Whatever an action may be told. */
export type TaskInputs = { [Name in keyof PlannedTask | ActionInput]?: unknown };

/** What was decided on this device about the way to run a plan. The planner may only recommend. */
export interface AppliedExecutionPolicy {
  readonly version: number;
  readonly recommended_route: string | null;
  readonly recommendation_reason: string | null;
  readonly recommendation_accepted: boolean;
  readonly enforced_route: string;
  readonly ordered_routes: readonly string[];
}

/** Parses the planner's proposal. It never fails: a member of the wrong kind counts as left out. */
export function parsePlannedTurn(value: unknown): PlannedTurn {
  return v.parse(Proposal, membersOf(value));
}

/** Parses the inputs of one step of a longer task. It never fails either. */
export function parsePlannedTask(value: unknown): PlannedTask {
  return v.parse(Task, membersOf(value));
}

export function parsePlannedGoal(value: unknown): PlannedGoal | undefined {
  return isRecord(value) ? v.parse(Goal, value) : undefined;
}

function maybe<Schema extends v.GenericSchema>(schema: Schema) {
  return v.fallback(v.nullish(schema), undefined as never);
}

/**
 * The schema of a record. Members that aren't named stay in it, for the service gets the plan back, but not in its
 * type.
 */
function record<Entries extends v.ObjectEntries>(entries: Entries) {
  return v.looseObject(entries) as unknown as v.ObjectSchema<Entries, undefined>;
}

function hasSteps(value: unknown): boolean {
  const { steps } = membersOf(value);
  return Array.isArray(steps) && steps.every(isRecord);
}

const text = maybe(v.string());
/** The schema of a name, as one that we know. It may be none of them. */
const nameOf = <Name extends string>() =>
  maybe(
    v.pipe(
      v.string(),
      v.transform((name) => name as Name),
    ),
  );
const actionName = nameOf<ActionName>();
const flag = maybe(v.boolean());
const texts = maybe(v.array(v.pipe(v.unknown(), v.transform(textOf))));
const anything = v.optional(v.unknown());

const Goal = record({
  service: text,
  /** What it does to the world: `none`, `navigate`, `read`, `write` or `state_change`. */
  effect: text,
  outcome: text,
  operation: text,
  success_criteria: anything,
  /** Later steps of the task take the answer over as it stands. */
  hasDependentSteps: flag,
});

const Task = record({
  action: actionName,
  service: text,
  description: text,
  url_or_query: text,
  /** One of the user's saved sites. */
  destination_id: text,
  awaitingWebsite: flag,
  /** What the user typed first. */
  originalCommand: text,
  /** What the user has said of it since. */
  saidSince: texts,
  effect: text,
  /** `read_only` forbids every change. */
  enforcedRisk: maybe(v.picklist(['read_only', 'form_fill', 'state_change'])),
  approvedStateChange: flag,
  /** What was read from the page that the task takes its content from. */
  source: anything,
  /** `browser` once the user chose the website over a connected app. */
  providerRouteChoice: text,
  connectedProvider: flag,
  connectionRequired: flag,
  /** How far a connected app has come with the task. */
  providerSequence: anything,
  providerGoal: maybe(Goal),
  providerUserInputFields: texts,
  accessGuide: anything,
  /** The plan of a task of several steps that waits. */
  taskPlan: maybe(v.custom<TaskPlan>(hasSteps)),
});

const Proposal = record({
  status: maybe(v.picklist(['ready', 'needs_input', 'chat', 'unsupported'])),
  action: actionName,
  task: maybe(Task),
  goal: maybe(Goal),
  /** Its steps are checked as a whole before they run, where a fault can be told to the user. */
  task_plan: maybe(v.custom<TaskPlan>(isRecord)),
  /** To the task that waits. */
  relationship: maybe(v.picklist(['new_task', 'continue_pending', 'related_request'])),
  /** Nobody knows whether the plan takes the place of what waits. */
  relationship_unknown: flag,
  /** The user does not want the task that waits any more. */
  refuses_pending: flag,
  /** Nor anything else that was proposed to them and not done yet. */
  refuses_all: flag,
  /** Of several that wait, the names of those that the user does not want, and of those whose place the plan takes. */
  refuses: texts,
  replaces: texts,
  request_kind: text,
  risk: text,
  missing_fields: texts,
  assistant_message: text,
  inline_answer: text,
  plan_steps: maybe(v.array(v.fallback(record({ title: text, detail: text, status: text }), {}))),
  requires_current_data: flag,
  requires_private_data: flag,
  use_evidence_cache: flag,
  source_requests: maybe(record({ public_research: anything, private_read: anything })),
  context_resolution: maybe(record({ evidence_basis: text })),
  saved_workflow_id: text,
  provider_selection: maybe(
    record({ confidence: anything, connection_id: anything, provider_label: anything }),
  ),
  execution_route: nameOf<ExecutionRoute>(),
  route_recommendation: maybe(record({ route: text, reason: text, policy_version: anything })),
});
