// Keeps the automation that has paused for Jira with its task, and resumes it there once the connection is saved.
import { membersOf, textOf } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import type { JiraCredentialInput } from '#shared/integrations/contract.ts';
import type {
  InlineJiraForm,
  InlineJiraSetup,
  InlineJiraSources,
  PausedJiraRun,
} from '../../../contracts/providers/setup.ts';
import type { TaskInteractionOwner, TaskOutput } from '../../../contracts/tasks/conversation/task-output.ts';
import { unsentForms } from '../../core/unsent-fields.ts';
import { broadcastConnectionsChanged } from '../../integrations/contract.ts';
import { JIRA_FORM } from './setup-form.tsx';

interface Asking {
  readonly owner: TaskInteractionOwner;
  readonly output: TaskOutput;
  /** Another window runs the task. */
  readonly isTransferred: boolean;
}

interface Waiting extends PausedJiraRun {
  readonly taskId: string;
  /** Who asks: the task may be shown again meanwhile, and then asks anew. */
  asking: Asking;
  isResuming?: boolean;
  /** The run has gone on with what was filled in. */
  hasResumed?: boolean;
}

export function createInlineJiraSetup(sources: InlineJiraSources, form: InlineJiraForm): InlineJiraSetup {
  const { interactions, outputs, workflows, currentTask } = sources;
  const waitingByTask = new Map<string | null, Waiting>();
  let shown: Waiting | undefined;
  /** The runs whose form was shown. Whoever has seen it once and done something else may be typing there. */
  const seenRuns = new Set<string>();
  /**
   * What is typed in the fields of the form, which goes while another task is on screen or something else is
   * asked.
   */
  let typed: Record<string, string> = {};

  function followCurrentTask(): void {
    const waiting = waitingByTask.get(currentTask().currentTaskId);
    if (waiting === shown) return;
    shown = waiting;
    form.close();
    if (!waiting) return;
    sources.showWaiting();
    const isSeen = seenRuns.has(waiting.runId);
    seenRuns.add(waiting.runId);
    form.open((values, showStatus) => submit(waiting, values, showStatus), typed, { takesKeyboard: !isSeen });
  }

  function keep(taskId: string, { runId, workflowName }: PausedJiraRun, isTransferred: boolean): void {
    const asking = {
      owner: interactions.captureTaskInteraction(taskId),
      output: outputs.capture(taskId),
      isTransferred,
    };
    const known = waitingByTask.get(taskId);
    const isKept = known?.runId === runId && !known.hasResumed;
    if (isKept) {
      // The form stays, with whatever the user has typed in it.
      known.asking = asking;
      if (known === shown) sources.showWaiting();
    } else {
      const name = workflowName || 'your Jira report';
      waitingByTask.set(taskId, { taskId, runId, workflowName: name, asking });
    }
    followCurrentTask();
    // The latest answer points to the form. Below any other one it only goes on waiting.
    if (!isKept && currentTask().currentExecution?.workflowRunId === runId) sources.showEnd();
  }

  function closeInlineJiraSetup(taskId: string): void {
    if (!waitingByTask.delete(taskId)) return;
    sources.withdrawInteraction(taskId);
    followCurrentTask();
  }

  async function submit(waiting: Waiting, values: JiraCredentialInput, showStatus: (text: string) => void) {
    if (waiting.isResuming) return;
    waiting.isResuming = true;
    try {
      const isTaken = waiting.asking.isTransferred && (await sources.sendToOwner(waiting.taskId, values));
      if (isTaken) closeInlineJiraSetup(waiting.taskId);
      else await connectAndResume(waiting, values, showStatus);
    } finally {
      waiting.isResuming = false;
    }
  }

  async function connectAndResume(
    waiting: Waiting,
    values: JiraCredentialInput,
    showStatus: (text: string) => void,
  ) {
    const { taskId } = waiting;
    const isCurrent = () =>
      waitingByTask.get(taskId) === waiting && interactions.isTaskInteractionCurrent(waiting.asking.owner);
    await saveJiraCredential(values);
    typed = {};
    unsentForms.keep(JIRA_FORM, {});
    if (!isCurrent()) return;
    showStatus('Connection saved. I’m continuing your workflow now…');
    const resumed = await sources.resumeRun(waiting.runId);
    if (!isCurrent()) return;
    waiting.hasResumed = true;
    const run = await workflows.handleWorkflowRun(resumed, { showStatusDialog: false });
    if (!isCurrent()) return;
    const result = workflows.workflowRunTaskResult(run);
    closeInlineJiraSetup(taskId);
    outputs.commitResult(waiting.asking.output, result);
    await sources.taskEnded(taskId, result);
  }

  async function saveJiraCredential(body: JiraCredentialInput): Promise<void> {
    const response = await sources.apiRequest('/api/integrations/jira', { method: 'POST', body });
    const { ok, error } = membersOf(await response.json());
    if (!response.ok || !ok) throw new Error(textOf(error) || 'Could not save Jira API credentials.');
    broadcastConnectionsChanged();
  }

  return Object.freeze({
    closeInlineJiraSetup,
    followCurrentTask,
    openInlineJiraSetup({ id, workflowName = '' }) {
      const { currentTaskId } = currentTask();
      if (currentTaskId) keep(currentTaskId, { runId: id, workflowName }, false);
    },
    restoreTransferred(taskId, run) {
      if (run.runId && !waitingByTask.has(taskId)) keep(taskId, run, true);
    },
    submitTransferred(answer, taskId) {
      const { siteUrl, email, apiToken } = membersOf(answer);
      const values = { siteUrl: textOf(siteUrl), email: textOf(email), apiToken: textOf(apiToken) };
      const waiting = waitingByTask.get(taskId);
      if (!waiting || waiting.asking.isTransferred || !values.apiToken) return false;
      // The form in the other window is gone by now, so the conversation tells a failure.
      submit(waiting, values, () => {}).catch((error) =>
        waiting.asking.output.append('assistant', errorMessage(error)),
      );
      return true;
    },
    isResuming: (taskId) => waitingByTask.get(taskId)?.isResuming === true,
    get pendingInlineJiraWorkflow() {
      return shown ? { runId: shown.runId, workflowName: shown.workflowName } : null;
    },
  } satisfies InlineJiraSetup);
}
