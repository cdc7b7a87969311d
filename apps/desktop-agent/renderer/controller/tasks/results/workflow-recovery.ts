import { isOneOf, membersOf, textOf } from '#shared/checks.ts';
import { createEpoch } from '#shared/epoch.ts';
import type { WorkflowRun } from '#shared/workflows/run.ts';
import type { ApiGlobal } from '../../../contracts/globals/api.ts';
import type { TaskWorkflowRecovery } from '../../../contracts/tasks/answers/operations.ts';
import type { TaskResult } from '../../../contracts/tasks/task-turn.ts';
import type { WorkflowRunOperations } from '../../../contracts/workflows/operations.ts';

export interface WorkflowRecoverySources {
  readonly state: {
    snapshot(): { readonly currentTaskId: string | null; readonly sessionEpoch: number };
  };
  readonly api: Pick<ApiGlobal, 'json'>;
  readonly workflow: Pick<WorkflowRunOperations, 'workflowRunTaskResult' | 'handleWorkflowRun'>;
  hasInlineApproval(taskId: string): boolean;
  renderResult(result: TaskResult): void;
  tell(text: string): void;
  /** Saves the result with the task on screen, and lets its to-do follow. */
  keep(result: TaskResult, taskId: string): Promise<unknown>;
}

const POLL_MS = 2_000;
/** What a run waits for that may be gone by now. */
const RESUMABLE = [
  'calendar_conflicts_changed',
  'google_calendar_login_required',
  'google_workspace_account_changed',
] as const;
const STILL_RUNNING =
  'This automation hasn’t returned a result yet. I’m checking its status and will show the result here.';
const INTERRUPTED = 'This automation was interrupted. Open it under Tasks to go on where it stopped.';
const NOT_CHECKED =
  'I couldn’t check this automation’s status. Reopen this task to try again; your saved connection is unchanged.';

/** Picks up the automation that a task left running or waiting, for as long as that task stays on screen. */
export function createTaskWorkflowRecovery(sources: WorkflowRecoverySources): TaskWorkflowRecovery {
  const { state, api, workflow } = sources;
  const recoveries = createEpoch();

  /** Gives the test of whether this recovery still speaks for the task on screen. */
  function begin(taskId: string): () => boolean {
    const isLatest = recoveries.begin();
    const { sessionEpoch: epoch } = state.snapshot();
    return () => {
      const { currentTaskId, sessionEpoch } = state.snapshot();
      return isLatest() && currentTaskId === taskId && sessionEpoch === epoch;
    };
  }

  const read = (runId: string) =>
    api.json(`/api/workflow-runs/${encodeURIComponent(runId)}`, { cache: 'no-store' });
  const resume = async (runId: string) =>
    (await api.json('/api/workflows/resume', { method: 'POST', body: { runId } })).run;

  async function show(run: WorkflowRun, taskId: string): Promise<void> {
    const result = workflow.workflowRunTaskResult(run);
    sources.renderResult(result);
    await sources.keep(result, taskId);
  }

  function showWaiting(run: WorkflowRun): void {
    const result = workflow.workflowRunTaskResult(run);
    const execution = { ...result.execution, presentation: 'conversation' } as const;
    sources.renderResult({ ...result, execution, assistantMessage: STILL_RUNNING });
  }

  async function restoreJiraWorkflowRun({ execution }: TaskResult, taskId: string): Promise<void> {
    const runId = textOf(execution?.workflowRunId);
    const integration = execution?.pendingIntegration ?? membersOf(execution?.run?.pending).integration;
    if (!runId || integration !== 'jira') return;
    const isCurrent = begin(taskId);
    const isGoing = ({ status }: WorkflowRun) => status === 'running' || status === 'pending';
    try {
      let { run, interrupted } = await read(runId);
      const wasGoing = isGoing(run);
      if (isCurrent() && !interrupted && wasGoing) showWaiting(run);
      while (isCurrent() && !interrupted && isGoing(run)) {
        await new Promise((resolve) => setTimeout(resolve, POLL_MS));
        if (isCurrent()) ({ run, interrupted } = await read(runId));
      }
      if (!isCurrent()) return;
      if (interrupted) return sources.tell(INTERRUPTED);
      const handled = await workflow.handleWorkflowRun(run, { showStatusDialog: false });
      // The conversation says already that the connection is missing.
      const isAsSaved = !wasGoing && membersOf(handled.pending).integration === 'jira';
      if (isCurrent() && !isAsSaved) await show(handled, taskId);
    } catch {
      if (isCurrent()) sources.tell(NOT_CHECKED);
    }
  }

  async function restorePendingWorkflowApproval(result: TaskResult, taskId: string): Promise<void> {
    const runId = textOf(result.execution?.workflowRunId);
    const isWaiting = isOneOf(result.execution?.reason, ['approval', ...RESUMABLE]);
    if (result.status !== 'needs_input' || !isWaiting || !runId) return;
    const isCurrent = begin(taskId);
    if (!isCurrent() || sources.hasInlineApproval(taskId)) return;
    const isResumable = ({ status, pending }: WorkflowRun) =>
      status === 'needs_input' && isOneOf(pending?.type, RESUMABLE);
    try {
      let { run, interrupted } = await read(runId);
      if (interrupted && isCurrent()) return sources.tell(INTERRUPTED);
      if (isCurrent() && isResumable(run)) run = await resume(runId);
      // A run that the resumption has brought to its end has a result to show, too.
      const hasEnded = run.status === 'completed' || run.status === 'failed';
      if (!isCurrent() || !(hasEnded || run.status === 'needs_approval' || isResumable(run))) return;
      const handled = await workflow.handleWorkflowRun(run, { showStatusDialog: false });
      if (isCurrent() && handled.status !== 'needs_approval') await show(handled, taskId);
    } catch {
      // The task keeps the result that it was saved with.
    }
  }

  return Object.freeze({ restoreJiraWorkflowRun, restorePendingWorkflowApproval });
}
