import { AsyncLocalStorage } from 'node:async_hooks';
import { randomUUID } from 'node:crypto';
import type { AIOperation } from '#shared/ai/operations.ts';
import type { CallCost } from '#shared/ai/replies/capability-reply.ts';
import type { Refusal } from '#shared/ai/replies/forms.ts';
import { isIntegerWithin, isNumberWithin, matches, membersOf, type Unread } from '#shared/checks.ts';
import { runtimeLog } from '../../../runtime/runtime-log.ts';

interface SharedRequest {
  readonly result: Promise<unknown>;
  /** Fails when the account changed since the request was made. */
  readonly guard: () => void;
}

interface AITaskScope {
  id: string;
  readonly requests: Map<string, SharedRequest>;
  readonly requestIds: Set<string>;
  readonly costs: {
    operationRequests: number;
    providerAttempts: number;
    estimatedStandardUsd: number;
    unpricedAttempts: number;
    reusedRequests: number;
  };
}

const MOST_SHARED_REQUESTS = 32;
const MOST_REQUEST_IDS = 128;
const TASK_ID = /^[\w-]{16,80}$/;
const REQUEST_ID = /^[0-9a-f-]{36}$/i;

/**
 * Operations whose answers may be used again. They answer from the facts alone or from public sources. Plans,
 * writes and reviews are always made anew.
 */
const REUSABLE_OPERATIONS = new Set<AIOperation>([
  'answerWithOpenAI',
  'researchPublicEntitiesWithAI',
  'researchJobListingsWithAI',
  'researchMeetingParticipantsWithAI',
  'extractPageEntitiesWithAI',
  'classifyFormWithAI',
]);

const ambient = new AsyncLocalStorage<AITaskScope>();

/**
 * Holds the AI calls of one user task together: the service is told that they belong to one task, equal questions
 * are asked once, and their cost is logged as one sum. Inside an open scope the work just joins it.
 */
export async function withAITaskScope<Result>(
  taskId: unknown,
  work: () => Result | Promise<Result>,
): Promise<Result> {
  if (ambient.getStore()) return work();
  const scope = openScope(matches(taskId, TASK_ID) ? taskId : randomUUID());
  let completed = false;
  try {
    const result = await ambient.run(scope, work);
    completed = membersOf<unknown>(result).status === 'completed';
    return result;
  } finally {
    logCosts(scope, completed);
  }
}

export function currentAITaskId(): string | undefined {
  return ambient.getStore()?.id;
}

/** The work turned out to go on with an earlier task. */
export function resumeAITaskScope(taskId: unknown): void {
  const scope = ambient.getStore();
  if (scope && matches(taskId, TASK_ID)) scope.id = taskId;
}

export function aiTaskHeaders(): Record<string, string> {
  const id = currentAITaskId();
  return id ? { 'x-orvan-ai-task-id': id } : {};
}

/** Adds up what a task costs. Called once for each call of the hosted AI, with what the service says it cost. */
export function recordAITaskCost(cost: unknown, requestId: unknown): void {
  const scope = ambient.getStore();
  if (!scope) return;
  const { costs, requestIds } = scope;
  costs.operationRequests++;
  if (requestIds.size < MOST_REQUEST_IDS && matches(requestId, REQUEST_ID)) requestIds.add(requestId);

  const { attempts, unpricedAttempts, estimatedStandardUsd } = membersOf(
    cost as Unread<CallCost> | undefined,
  );
  const isPriced =
    isCount(attempts) &&
    isCount(unpricedAttempts) &&
    isNumberWithin(estimatedStandardUsd, 0, Number.MAX_VALUE);
  if (!isPriced) {
    costs.unpricedAttempts++;
    return;
  }
  costs.providerAttempts += attempts;
  costs.unpricedAttempts += unpricedAttempts;
  costs.estimatedStandardUsd += estimatedStandardUsd;
}

/** Runs the work, or waits for an equal request of the same task. Everybody gets a copy of their own. */
export async function reuseAITaskRequest(
  operation: AIOperation,
  key: string,
  work: () => Promise<unknown>,
  guard: () => void,
): Promise<unknown> {
  const runAnew = async () => {
    guard();
    const result = await work();
    guard();
    return result;
  };
  const scope = ambient.getStore();
  if (!scope || !REUSABLE_OPERATIONS.has(operation)) return runAnew();
  const { requests, costs } = scope;
  const known = requests.get(key);
  if (known) costs.reusedRequests++;
  else if (requests.size >= MOST_SHARED_REQUESTS) return runAnew();

  const shared = known ?? { result: runAnew(), guard };
  requests.set(key, shared);
  try {
    const result = await shared.result;
    shared.guard();
    guard();
    if (membersOf(result as Unread<Refusal>).ok === false) forget();
    return structuredClone(result);
  } catch (error) {
    forget();
    throw error;
  }

  function forget() {
    if (requests.get(key) === shared) requests.delete(key);
  }
}

function openScope(id: string): AITaskScope {
  return {
    id,
    requests: new Map(),
    requestIds: new Set(),
    costs: {
      operationRequests: 0,
      providerAttempts: 0,
      estimatedStandardUsd: 0,
      unpricedAttempts: 0,
      reusedRequests: 0,
    },
  };
}

/** Logs what a task has cost: numbers and references only, and nothing of what was asked or answered. */
function logCosts({ id, costs, requestIds }: AITaskScope, completed: boolean): void {
  runtimeLog.event({
    event: 'ai_task_cost',
    timestamp: new Date().toISOString(),
    taskId: id,
    completed,
    ...costs,
    requestIds: [...requestIds],
    requestReferencesComplete: requestIds.size === costs.operationRequests,
  });
}

function isCount(value: unknown): value is number {
  return isIntegerWithin(value, 0, Number.MAX_SAFE_INTEGER);
}
