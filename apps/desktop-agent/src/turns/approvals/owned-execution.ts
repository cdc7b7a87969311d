import type { TaskExecution } from '#shared/turns/execution.ts';
import type { AgentTurnResult } from '#shared/turns/result.ts';
import type { ExecutionRegistry } from '../../execution/execution-registry.ts';
import { executionFailure } from '../../execution/failure.ts';
import type { ExecutionWatchdogOptions } from '../../execution/types.ts';
import { withExecutionWatchdog } from '../../execution/watchdog.ts';

export interface OwnedExecution extends ExecutionWatchdogOptions {
  readonly registry: ExecutionRegistry;
  readonly threadId: string;
  readonly turnId: string;
  /** What is known to be done by then, for a run that is stopped before it could tell so. */
  readonly confirmed?: () => TaskExecution | null;
}

/**
 * Runs work that the user approved under the name of its turn, so that it can be followed and stopped like a turn. A
 * failure is answered as an execution; only a second run beside the first is refused.
 */
export async function runOwnedExecution(
  { registry, threadId, turnId, confirmed = () => null, ...watchdog }: OwnedExecution,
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
    const result = done ? resultOf(done) : executionFailure(error);
    registry.complete(entry, { status: result.status, result });
    return result.execution ?? null;
  }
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
