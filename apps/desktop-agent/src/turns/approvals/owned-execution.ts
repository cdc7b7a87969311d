import type { TaskExecution } from '#shared/turns/execution.ts';
import type { AgentTurnResult } from '#shared/turns/result.ts';
import type { ExecutionRegistry } from '../../execution/execution-registry.ts';
import { executionFailure, isOutcomeUnknown } from '../../execution/failure.ts';
import type { ExecutionError, ExecutionWatchdogOptions } from '../../execution/types.ts';
import { withExecutionWatchdog } from '../../execution/watchdog.ts';

export interface OwnedExecution extends ExecutionWatchdogOptions {
  readonly registry: ExecutionRegistry;
  readonly threadId: string;
  readonly turnId: string;
  /** What is known to be done by then, for a run that is stopped before it could tell so. */
  readonly confirmed?: () => TaskExecution | null;
  /** What the task leaves undone that ends now. */
  readonly rest?: () => string;
}

/**
 * Runs work that the user approved under the name of its turn, so that it can be followed and stopped like a turn. A
 * failure is answered as an execution; only a second run beside the first is refused.
 */
export async function runOwnedExecution(
  { registry, threadId, turnId, confirmed = () => null, rest = () => '', ...watchdog }: OwnedExecution,
  operation: () => Promise<TaskExecution | null>,
): Promise<TaskExecution | null> {
  const { entry, created } = registry.start(threadId, turnId, 'approval');
  if (!created) throw new Error('This execution is already running.');
  const { controller } = entry;
  const onProgress = () => void registry.progress(entry);
  try {
    const execution = await withExecutionWatchdog(
      { id: `${threadId}:${turnId}`, ...watchdog, controller, onProgress },
      operation,
    );
    const result = resultOf(execution);
    registry.complete(entry, { status: result.status, result });
    return execution;
  } catch (error) {
    const done = controller.signal.aborted ? confirmed() : null;
    const result = done ? stoppedAfter(done, error) : executionFailure(withRestTold(error, rest()));
    registry.complete(entry, { status: result.status, result });
    return result.execution ?? null;
  }
}

/**
 * The result of a run that was stopped after its step was done. The task can be gone on with, unless another of its
 * steps has perhaps happened.
 */
function stoppedAfter(done: TaskExecution, error: unknown): AgentTurnResult {
  if (isOutcomeUnknown(error)) return resultOf(done);
  const { message = '' } = done;
  const { execution, ...failure } = executionFailure(error);
  return { ...failure, assistantMessage: message, message, execution: { ...execution, ok: false, message } };
}

/** A failure that also tells what was not done after the step, for whoever has to look what became of that. */
function withRestTold(error: unknown, rest: string): unknown {
  if (!isOutcomeUnknown(error)) return error;
  const { said } = error as ExecutionError;
  return Object.assign(error as Error, { said: [said, rest].filter(Boolean).join('\n\n') });
}

function resultOf(execution: TaskExecution | null): AgentTurnResult {
  if (!execution) {
    return { ok: true, status: 'completed', assistantMessage: 'Permission granted.', execution };
  }
  const { ok, needsUserInput, message } = execution;
  return {
    ok,
    status: ok ? 'completed' : needsUserInput ? 'needs_input' : 'blocked',
    assistantMessage: message || 'The execution stopped.',
    execution,
  };
}
