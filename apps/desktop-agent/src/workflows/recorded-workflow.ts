import { codedError } from '#shared/coded-error.ts';
import type { EvidenceCache, PendingTask, TaskExecution } from '#shared/turns/execution.ts';

/** What tells one page of a site from another without telling what the user did there. */
export interface RouteState {
  path: string;
  queryKeys: string[];
  hasFragment: boolean;
}

export function recordedWorkflowRouteState(address: string): RouteState | null {
  const url = URL.parse(address);
  if (!url) return null;
  return {
    path: url.pathname || '/',
    queryKeys: [...new Set(url.searchParams.keys())].sort(),
    hasFragment: url.hash !== '',
  };
}

export function recordedWorkflowAnalysisContext(recording: {
  startUrl?: string;
  endUrl?: string;
  steps?: readonly { action?: string }[];
}) {
  return {
    startRoute: recordedWorkflowRouteState(recording.startUrl ?? ''),
    endRoute: recordedWorkflowRouteState(recording.endUrl ?? ''),
    navigationCount: (recording.steps ?? []).filter(({ action }) => action === 'goto').length,
  };
}

export function recordedWorkflowReplayError(code: string, message: string, retryable = true) {
  return codedError(code, message, { retryable });
}

/** Whether a page shows something else than before; mere changes of white space do not count. */
export function browserEvidenceChanged(
  before: EvidenceCache | null | undefined,
  after: EvidenceCache | null | undefined,
): boolean {
  return (
    condense(before?.url) !== condense(after?.url) ||
    condense(before?.visibleText) !== condense(after?.visibleText)
  );
}

const condense = (text = '') => text.trim().replace(/\s+/g, ' ');

/** The local way found no steps for the task, so that the hosted planner may know some. */
export function shouldTryBackendFallback(
  result: { execution?: TaskExecution | null; pendingTask?: PendingTask | null } | null | undefined,
): boolean {
  return (
    result?.execution?.reason === 'workflow_recording_required' && result.pendingTask?.action === 'user_steps'
  );
}

const TODO_STATUS = new Map([
  ['completed', 'done'],
  ['failed', 'failed'],
  ['needs_input', 'needs_input'],
  ['needs_approval', 'needs_input'],
] as const);

export type TodoRunStatus = 'done' | 'failed' | 'needs_input' | 'running';

export function todoStatusForWorkflowRun({ status }: { status: string }): TodoRunStatus {
  return (TODO_STATUS as ReadonlyMap<string, TodoRunStatus>).get(status) ?? 'running';
}
