import { isFilledText, isOneOf, isRecord, type JsonRecord, matches } from '../checks.ts';
import { type ActionName, actionFrom } from '../turns/action-names.ts';
import type { TaskInputs } from '../turns/plan.ts';
import { taskPlanReferenceError } from './task-plan-references.ts';

export const TASK_PLAN_SCHEMA_VERSION = 1;
export const MAX_TASK_PLAN_STEPS = 12;

const ALWAYS_CAPABLE: readonly ActionName[] = ['direct_answer', 'sandboxed_browser_steps'];

/** A task that takes several steps, as the planner hands it over. */
export interface TaskPlan {
  schemaVersion: typeof TASK_PLAN_SCHEMA_VERSION;
  goal: string;
  /** In any order: what runs first follows from the dependencies. */
  steps: TaskPlanStep[];
}

export interface TaskPlanStep {
  id: string;
  /** What carries it out: an action, the browser or a plain answer. */
  capability: ActionName;
  approvalRequired: boolean;
  /** By what the result is judged complete. */
  verification: string;
  /** What it does to the world, where a plan says so. */
  goal?: unknown;
  /** Steps whose outputs it needs. */
  dependsOn: string[];
  /** May refer to the outputs of those steps. */
  input: TaskInputs;
}

export interface TaskPlanOptions {
  /** Actions that may be capabilities. */
  actionIds?: readonly string[];
  /** What each action does to the world. */
  actionEffects?: Readonly<Record<string, string>>;
  availableOutputIds?: readonly string[];
}

export function validateTaskPlan(
  plan: unknown,
  options: TaskPlanOptions = {},
): { ok: true } | { ok: false; reason: string } {
  const reason = planFault(plan, options);
  return reason === null ? { ok: true } : { ok: false, reason };
}

/** A step's input as a record, or null when it is none. */
export function parseTaskPlanInput(input: unknown): JsonRecord | null {
  return isRecord(input) ? input : null;
}

function planFault(plan: unknown, options: TaskPlanOptions): string | null {
  if (!isRecord(plan)) return 'Task plan must be an object.';
  if (plan.schemaVersion !== TASK_PLAN_SCHEMA_VERSION) return 'Unsupported task plan version.';
  if (!isFilledText(plan.goal)) return 'Task plan goal is required.';
  const { steps } = plan;
  if (!Array.isArray(steps) || steps.length < 1 || steps.length > MAX_TASK_PLAN_STEPS) {
    return `Task plan must contain 1-${MAX_TASK_PLAN_STEPS} steps.`;
  }
  return (
    firstFault(steps, (step, index) => stepFault(step, steps.slice(0, index), options)) ??
    firstFault(steps, (step: TaskPlanStep) => connectionFault(step, steps, options)) ??
    (hasCycle(steps) ? 'Task plan contains a dependency cycle.' : null)
  );
}

function firstFault<Item>(
  items: readonly Item[],
  faultOf: (item: Item, index: number) => string | null,
): string | null {
  for (const [index, item] of items.entries()) {
    const fault = faultOf(item, index);
    if (fault !== null) return fault;
  }
  return null;
}

/** What is wrong with a step by itself. */
function stepFault(step: unknown, earlier: readonly JsonRecord[], options: TaskPlanOptions): string | null {
  if (!isRecord(step)) return 'Task plan contains an invalid step.';
  const { id, capability, approvalRequired, dependsOn, input } = step;
  if (!matches(id, /^[A-Za-z][\w-]{0,63}$/) || earlier.some((other) => other.id === id)) {
    return 'Task plan step IDs must be unique and stable.';
  }
  if (!isOneOf(capability, [...ALWAYS_CAPABLE, ...(options.actionIds ?? [])])) {
    const named = typeof capability === 'string' ? capability : JSON.stringify(capability);
    return `Task plan references unavailable capability: ${named}.`;
  }
  if (typeof approvalRequired !== 'boolean') return `Task plan step ${id} must declare approvalRequired.`;
  if (!approvalRequired && writes(capability, options)) {
    return `Task plan step ${id} selects a write capability for a read-only step. Select a read capability for source extraction or declare approvalRequired for an explicitly requested write.`;
  }
  if (!isFilledText(step.verification)) return `Task plan step ${id} must declare verification criteria.`;
  if (!Array.isArray(dependsOn) || dependsOn.some((other) => typeof other !== 'string' || other === id)) {
    return `Task plan step ${id} has invalid dependencies.`;
  }
  const parameters = parseTaskPlanInput(input);
  if (!parameters) return `Task plan step ${id} input must be a JSON object.`;
  const isScoped = isFilledText(parameters.command) || isFilledText(parameters.description);
  if (actionFrom(capability) === 'sandboxed_browser_steps' && !isScoped) {
    return `Task plan step ${id} requires input.command or input.description scoped to this step, excluding work owned by other steps.`;
  }
  return null;
}

function writes(capability: string, { actionEffects = {} }: TaskPlanOptions): boolean {
  if (!Object.hasOwn(actionEffects, capability)) return false;
  return isOneOf(actionEffects[capability], ['state_change', 'sensitive_state_change']);
}

/** What is wrong between a step and the others. */
function connectionFault(
  { id, dependsOn, input }: TaskPlanStep,
  steps: readonly TaskPlanStep[],
  { availableOutputIds }: TaskPlanOptions,
): string | null {
  if (dependsOn.some((other) => !steps.some((step) => step.id === other))) {
    return `Task plan step ${id} depends on an unknown step.`;
  }
  const wholeAnswers = steps
    .filter(({ capability }) => capability === 'direct_answer')
    .map((step) => `$steps.${step.id}.output`);
  if ([input.url_or_query, input.sourceWebsiteUrl].some((address) => isOneOf(address, wholeAnswers))) {
    return `Task plan step ${id} needs a scalar URL field, not a complete research output object. Reference the verified URL's field path or copy the resolved HTTPS URL.`;
  }
  const error = taskPlanReferenceError(input, { dependencies: dependsOn, availableOutputIds });
  return error && `Task plan step ${id}: ${error}`;
}

/** Steps are taken away as soon as everything they wait for is gone; a cycle stays. */
function hasCycle(steps: readonly TaskPlanStep[]): boolean {
  const waiting = new Map(steps.map(({ id, dependsOn }) => [id, dependsOn]));
  let before: number;
  do {
    before = waiting.size;
    for (const [id, dependsOn] of waiting) {
      if (!dependsOn.some((other) => waiting.has(other))) waiting.delete(id);
    }
  } while (waiting.size < before);
  return waiting.size > 0;
}
