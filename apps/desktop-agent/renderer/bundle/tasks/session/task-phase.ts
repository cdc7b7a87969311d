import type { TaskPhaseSources } from '../../../contracts/tasks/task-execution.ts';
import type { TaskPhase } from '../../../contracts/tasks/task-session.ts';

export function taskHasPendingTurn(taskId: string | null, sources: TaskPhaseSources): boolean {
  if (!taskId) return false;
  return (
    sources.workspaceTurns.has(taskId) ||
    sources.executionScopes.current(taskId) !== null ||
    sources.taskTabs.get(taskId)?.snapshot?.result?.status === 'working'
  );
}

export function taskPhaseSnapshot(taskId: string | null, sources: TaskPhaseSources): TaskPhase {
  const snapshot = sources.taskTabs.get(taskId)?.snapshot;
  const resultStatus = String(snapshot?.result?.status ?? '');
  const pending = taskHasPendingTurn(taskId, sources);
  const turnId = runningTurnId(taskId ?? '', sources);
  // The turn has stored its result and is only being shown.
  const isSettled =
    !['', 'working'].includes(resultStatus) && turnId !== '' && snapshot?.lastTurnId === turnId;
  return Object.freeze({
    taskId: taskId ?? '',
    phase: pending && !isSettled ? 'working' : settledPhase(resultStatus),
    resultStatus,
    pending,
  });
}

function settledPhase(resultStatus: string): TaskPhase['phase'] {
  if (resultStatus === 'needs_input') return 'needs_input';
  return resultStatus ? 'complete' : 'idle';
}

function runningTurnId(taskId: string, { executionScopes, workspaceTurns }: TaskPhaseSources): string {
  return executionScopes.current(taskId)?.turnId || workspaceTurns.get(taskId)?.execution.turnId || '';
}
