import type { TaskExecution, TurnOwner } from '#shared/turns/execution.ts';

/** Says on whose account a set-up or a hand-off was asked for, so that the user comes back to the right task. */
export function withOwners(execution: TaskExecution, owner: TurnOwner): TaskExecution {
  const { codexHandoff, codexRepository, nativeSetup, reason } = execution;
  return {
    ...execution,
    ...(codexHandoff && { codexHandoff: { ...codexHandoff, taskId: owner.taskId } }),
    ...(codexRepository && { codexRepository: { ...codexRepository, owner } }),
    ...(nativeSetup && { nativeSetup: { ...nativeSetup, owner } }),
    ...(reason === 'provider_connection_required' && { connectionSetup: { owner } }),
  };
}
