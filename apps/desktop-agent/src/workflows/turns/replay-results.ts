// A replay as the result of a turn, and as what its conversation remembers.
import type { EvidenceCache } from '#shared/turns/execution.ts';
import type { AgentTurnResult } from '#shared/turns/result.ts';
import type { RecordedLoginHandoff, WorkflowDefinition, WorkflowReplay } from '#shared/workflows/contract.ts';
import type { SavedWorkflows } from '../saved-workflows.ts';

const action = 'recorded_workflow_replay';
const source = 'saved_recorded_workflow';

const NEEDS_APPROVAL =
  'I stopped before a step that needs your approval. Review the open page and finish it yourself.';

const commandOf = ({ command, name }: WorkflowDefinition) => command || name || 'Run workflow';

function turn(startedAt: string) {
  return { ok: true, mode: 'agent_turn', startedAt, finishedAt: new Date().toISOString() } as const;
}

export function recordedWorkflowTaskResult(
  workflow: WorkflowDefinition,
  replay: WorkflowReplay,
  { startedAt, totalMs }: { readonly startedAt: string; readonly totalMs: number },
): AgentTurnResult {
  if (replay.needsLogin) return signInResult(workflow, replay, startedAt);
  const { id: workflowId, name, command } = workflow;
  const { url, title, answer, stepCount, skippedStepCount: skipped } = replay;
  const note = skipped ? `; ${skipped} already-completed navigation${skipped === 1 ? '' : 's'} skipped` : '';
  // The page proved what the safe steps lead to, which must not read as if the rest had been done too.
  const message = replay.completed ? answer : `${answer}\n\n${replay.obstacle ?? NEEDS_APPROVAL}`;
  return {
    ...turn(startedAt),
    status: 'completed',
    assistantMessage: message,
    pendingTask: null,
    planSteps: [
      { title: 'Load saved workflow', detail: name || command || 'Recorded workflow', status: 'done' },
      { title: 'Replay recorded steps', detail: `${stepCount} browser steps${note}`, status: 'done' },
      { title: 'Verify result', detail: replay.evidence || answer, status: 'done' },
    ],
    executableCommand: commandOf(workflow),
    execution: {
      ok: true,
      action,
      ...(!replay.completed && { reason: 'workflow_partly_done' }),
      message,
      workflowId,
      url,
      title,
      browserHandoff: { type: 'review', autoOpen: true },
      ...(totalMs > 0 && { timings: { totalMs, replayMs: totalMs } }),
      evidenceCache: evidenceFromRecordedReplay(workflow, replay),
    },
    details: { source, workflowId },
  };
}

function signInResult(
  workflow: WorkflowDefinition,
  handoff: RecordedLoginHandoff,
  startedAt: string,
): AgentTurnResult {
  const { id: workflowId } = workflow;
  const { reason, loginService, url, title, message } = handoff;
  const command = commandOf(workflow);
  return {
    ...turn(startedAt),
    status: 'needs_input',
    assistantMessage: message,
    pendingTask: {
      action,
      originalCommand: command,
      description: command,
      recordedWorkflowId: workflowId,
      resumeAfterLogin: true,
    },
    planSteps: [
      { title: 'Open saved workflow', detail: workflow.name || command, status: 'done' },
      {
        title: 'Finish signing in',
        detail: `Sign in to ${loginService} in the open browser.`,
        status: 'in_progress',
      },
      { title: 'Retry the original request', detail: command, status: 'pending' },
    ],
    executableCommand: command,
    execution: {
      ok: false,
      action,
      reason,
      needsLogin: true,
      needsUserInput: true,
      loginService,
      url,
      title,
      workflowId,
      recordedWorkflowId: workflowId,
      message,
    },
    details: { source, workflowId, loginHandoff: true },
  };
}

export function evidenceFromRecordedReplay(
  { id, command }: WorkflowDefinition,
  replay: WorkflowReplay,
): EvidenceCache {
  const { url, title } = replay;
  const found = !replay.needsLogin && {
    summary: replay.answer,
    extractedData: { answer: replay.answer },
    visibleText: replay.visibleText,
  };
  return { action, workflowId: id, originalCommand: command, url, title, ...found };
}

const TEACH =
  'I could not adapt the saved workflow to this follow-up with verified evidence. Demonstrate the additional steps from the current page, then save and test the updated workflow.';

export const recordedFollowupTeachingResult: SavedWorkflows['recordedFollowupTeachingResult'] = ({
  message,
  startedAt,
  workflow,
  result,
}) => ({
  ...turn(startedAt),
  status: 'needs_input',
  assistantMessage: TEACH,
  pendingTask: {
    action: 'user_steps',
    originalCommand: message,
    suggestedAction: 'sandboxed_browser_steps',
    recordWorkflow: true,
    parentWorkflowId: workflow.id,
  },
  missingFields: ['workflow_recording'],
  planSteps: [
    { title: 'Reuse saved workflow', detail: workflow.name ?? '', status: 'done' },
    {
      title: 'Teach follow-up steps',
      detail: 'Record the missing steps from the current page.',
      status: 'in_progress',
    },
  ],
  executableCommand: message,
  execution: {
    ok: false,
    action: 'sandboxed_browser_steps',
    reason: 'workflow_recording_required',

    needsUserInput: true,
    preserveCurrentPage: true,
    url: result.execution?.url ?? null,
    message: TEACH,
  },
  details: { source: 'saved_workflow_followup_fallback', workflowId: workflow.id, previousResult: result },
});
