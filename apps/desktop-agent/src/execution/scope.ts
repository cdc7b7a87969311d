import { AsyncLocalStorage } from 'node:async_hooks';

import type { AIProgressEvent } from './ai-progress.ts';
import type { ExecutionIdentity, ExecutionScope, ExecutionStage } from './types.ts';

const ambient = new AsyncLocalStorage<ExecutionScope>();

/** The execution on whose behalf the caller runs, or nothing outside one. */
export function currentExecution(): ExecutionScope | undefined {
  return ambient.getStore();
}

export function withExecutionContext<Result>(scope: ExecutionScope, operation: () => Result): Result {
  return ambient.run(scope, operation);
}

/** Runs a part of an execution under a name of its own, so that its writes are told from those of other parts. */
export function withExecutionIdentity<Result>(id: ExecutionIdentity, operation: () => Result): Result {
  const parent = currentExecution();
  if (!parent) return operation();
  const child: ExecutionScope = {
    ...parent,
    id: JSON.stringify([parent.id, id]),
    get mutationAttempted() {
      return parent.mutationAttempted;
    },
    set mutationAttempted(attempted) {
      parent.mutationAttempted = attempted;
    },
  };
  return ambient.run(child, operation);
}

/** Tells the watchdog that the work moves. */
export function executionProgress(stage?: ExecutionStage): void {
  currentExecution()?.progress(stage);
}

/**
 * Notes the progress of a call to the AI. A heartbeat only says that the line is open; an answer that never comes must
 * still count as a stall.
 */
export function executionAIProgress({ kind, timeoutMs }: AIProgressEvent): void {
  if (kind !== 'heartbeat') executionProgress({ stage: 'ai_response', timeoutMs });
}

export function createExecutionScope(
  fields: Pick<ExecutionScope, 'id' | 'rootDir' | 'privateSession' | 'progress' | 'beginDeed'>,
): ExecutionScope {
  const attempts = new Set<object>();
  return {
    ...fields,
    doneSoFar: { tell: () => '' },
    get mutationAttempted() {
      return attempts.size > 0;
    },
    set mutationAttempted(attempted) {
      if (attempted) attempts.add(fields);
      else attempts.clear();
    },
    attemptMutation() {
      const attempt = {};
      attempts.add(attempt);
      return () => attempts.delete(attempt);
    },
  };
}
