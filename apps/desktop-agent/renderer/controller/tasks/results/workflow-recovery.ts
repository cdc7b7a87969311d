import { isOneOf, membersOf, textOf } from '#shared/checks.ts';
import { createEpoch } from '#shared/epoch.ts';
import { pendingIntegration, RESUMABLE_STOPS, type WorkflowRun } from '#shared/workflows/run.ts';
import type { ApiGlobal } from '../../../contracts/globals/api.ts';
import type { TaskWorkflowRecovery } from '../../../contracts/tasks/answers/operations.ts';
import type { TaskResult } from '../../../contracts/tasks/task-turn.ts';
import type { SinceAsked, WorkflowRunOperations } from '../../../contracts/workflows/operations.ts';
import { isRuntimeLost } from '../../../page/utilities/runtime-lost.ts';

export interface WorkflowRecoverySources {
  readonly state: {
    snapshot(): { readonly currentTaskId: string | null; readonly sessionEpoch: number };
  };
  readonly api: Pick<ApiGlobal, 'json'>;
  readonly workflow: Pick<
    WorkflowRunOperations,
    'workflowRunTaskResult' | 'handleWorkflowRun' | 'tellWhatBecame'
  >;
  hasInlineApproval(taskId: string): boolean;
  /**
   * Whether somebody asks the user already. They take the run on by themselves, such as after a sign-in in another tab.
   */
  hasOpenQuestion(taskId: string): boolean;
  /** This page goes on with the run by itself, now that Jira is connected, and tells how it ends. */
  goesOnAfterJira(taskId: string): boolean;
  /** The runs that waited when the task on screen told of them. */
  waitingRuns(): readonly string[];
  /** Whether the conversation says it since the run waited. */
  isToldSince(runId: string, text: string): boolean;
  renderResult(result: TaskResult): void;
  tell(text: string): void;
  /** Shows and keeps the result in its task, wherever the user is by then. */
  commit(result: TaskResult, taskId: string): void;
}

const POLL_MS = 2_000;
const CONNECTION = 'integration_setup_required';
const INPUTS = 'workflow_inputs';

export const RUN_INTERRUPTED =
  'This automation was interrupted. Open it under Tasks to go on where it stopped.';
const INTERRUPTED: TaskResult = {
  ok: false,
  status: 'blocked',
  assistantMessage: RUN_INTERRUPTED,
  execution: { ok: false, action: 'composed_workflow', reason: 'workflow_execution_failed' },
};
const STILL_RUNNING =
  'This automation hasn’t returned a result yet. I’m checking its status and will show the result here.';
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

  const show = (run: WorkflowRun, taskId: string) =>
    sources.commit(workflow.workflowRunTaskResult(run), taskId);

  function showWaiting(run: WorkflowRun): void {
    const result = workflow.workflowRunTaskResult(run);
    const execution = { ...result.execution, presentation: 'conversation' } as const;
    sources.renderResult({ ...result, execution, assistantMessage: STILL_RUNNING });
  }

  async function restoreJiraWorkflowRun({ execution }: TaskResult, taskId: string): Promise<void> {
    const runId = textOf(execution?.workflowRunId);
    if (!runId || missingConnection(execution) !== 'jira' || sources.goesOnAfterJira(taskId)) return;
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
      if (interrupted) return sources.tell(RUN_INTERRUPTED);
      const handled = await workflow.handleWorkflowRun(run, { showStatusDialog: false });
      // The conversation says already that the connection is missing.
      const isAsSaved = !wasGoing && membersOf(handled.pending).integration === 'jira';
      if (isCurrent() && !isAsSaved) show(handled, taskId);
    } catch {
      if (isCurrent()) sources.tell(NOT_CHECKED);
    }
  }

  async function restorePendingWorkflowApproval(result: TaskResult, taskId: string): Promise<void> {
    const { execution, status } = result;
    const isWaiting =
      status === 'needs_input' &&
      missingConnection(execution) !== 'jira' &&
      isOneOf(execution?.reason, ['approval', CONNECTION, INPUTS, ...RESUMABLE_STOPS]);
    const latest = isWaiting ? textOf(execution?.workflowRunId) : '';
    const earlier = new Set(sources.waitingRuns().filter((runId) => runId !== latest));
    // A turn that still works asks for what it needs, and ends with this.
    if (status === 'working' || (!latest && earlier.size === 0)) return;
    const isCurrent = begin(taskId);
    if (!isCurrent() || sources.hasInlineApproval(taskId)) return;
    try {
      if (latest && !sources.hasOpenQuestion(taskId)) await pickUp(latest, taskId, isCurrent);
      // Something else was asked since: only what is still to be decided comes back.
      for (const runId of [...earlier].reverse()) {
        const { run, interrupted } = await read(runId);
        if (!isCurrent()) return;
        // Kept with the task, it keeps the next message from having done again what the run may have done.
        const end = interrupted
          ? INTERRUPTED
          : run.failure?.outcomeUnknown
            ? workflow.workflowRunTaskResult(run)
            : null;
        if (end && !sources.isToldSince(runId, textOf(end.assistantMessage))) sources.commit(end, taskId);
        workflow.tellWhatBecame(run, taskId);
        // The conversation says already that the connection is missing.
        if (lacksJira(run)) await workflow.handleWorkflowRun(run, { showStatusDialog: false });
        if (run.status !== 'needs_approval') continue;
        await decide(run, taskId, isCurrent, sinceAsked(run, result));
      }
    } catch {
      // The task keeps the result that it was saved with.
    }
  }

  async function pickUp(runId: string, taskId: string, isCurrent: () => boolean): Promise<void> {
    const isResumable = ({ status, pending }: WorkflowRun) =>
      status === 'needs_input' && isOneOf(pending?.type, RESUMABLE_STOPS);
    let { run, interrupted } = await read(runId);
    if (isCurrent()) workflow.tellWhatBecame(run, taskId);
    if (interrupted && isCurrent()) return sources.commit(INTERRUPTED, taskId);
    if (isCurrent() && (isResumable(run) || mayBeConnected(run))) run = await resume(runId);
    // A run that the resumption has brought to its end has a result to show, too.
    const hasEnded = run.status === 'completed' || run.status === 'failed';
    const asksAgain =
      run.status === 'needs_approval' || isResumable(run) || lacks(run, CONNECTION) || lacks(run, INPUTS);
    if (!isCurrent() || !(hasEnded || asksAgain)) return;
    await decide(run, taskId, isCurrent);
  }

  /** Has the user decide on a run. They may look elsewhere before that, and while the run goes on. */
  async function decide(
    run: WorkflowRun,
    taskId: string,
    isCurrent: () => boolean,
    since?: SinceAsked,
  ): Promise<void> {
    const handled = await workflow
      .handleWorkflowRun(run, { showStatusDialog: false, ...(since && { since }) })
      .catch((failure: unknown) => {
        if (!isRuntimeLost(failure)) throw failure;
        sources.commit(INTERRUPTED, taskId);
        return null;
      });
    if (!handled) return;
    const hasGoneOn = handled !== run;
    // The conversation says already what is missing.
    const isNews = hasGoneOn || (isCurrent() && !lacks(run, INPUTS));
    if (handled.status !== 'needs_approval' && isNews) show(handled, taskId);
  }

  return Object.freeze({ restoreJiraWorkflowRun, restorePendingWorkflowApproval });
}

const lacks = ({ status, pending }: WorkflowRun, what: string) =>
  status === 'needs_input' && pending?.type === what;
const lacksJira = (run: WorkflowRun) => lacks(run, CONNECTION) && pendingIntegration(run) === 'jira';

/** The app that a run lacks. Jira has a set-up of its own. */
const missingConnection = (execution: TaskResult['execution']) =>
  execution?.pendingIntegration ?? membersOf(execution?.run?.pending).integration;

/**
 * Whether a run may go on because its app may be connected now. The Connections page sends its user back to
 * the task for that. That alone sends nothing: a post is shown anew, and what else was approved before waits
 * for a word.
 */
function mayBeConnected(run: WorkflowRun): boolean {
  if (!lacks(run, CONNECTION) || lacksJira(run)) return false;
  const isApproved = run.approvedStepIds.includes(textOf(membersOf(run.pending).stepId));
  return !isApproved || pendingIntegration(run) === 'wordpress';
}

/**
 * What the turn says of the run since that asked. Nothing when it has changed what the run asks: a no to one
 * of its steps leaves the others to be approved.
 */
function sinceAsked(
  { updatedAt }: WorkflowRun,
  { execution, startedAt }: TaskResult,
): SinceAsked | undefined {
  const reason = execution?.reason;
  if (reason === 'permission_required') return 'proposal';
  if (isOneOf(reason, ['planner_timeout', 'planner_unavailable'])) return 'failure';
  return startedAt && updatedAt > startedAt ? undefined : 'answer';
}
