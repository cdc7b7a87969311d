import { isOneOf, isRecord, membersOf, textOf } from '#shared/checks.ts';
import type { TaskInputAnswer, TaskInputOptions } from '../../../../contracts/tasks/answers/task-input.ts';
import type {
  TaskRestorePage,
  TaskRestoreSources,
} from '../../../../contracts/tasks/conversation/task-history-restore.ts';
import type { InlineApprovalOptions } from '../../../../contracts/tasks/conversation/task-inline-approval.ts';
import { registry } from '../../../core/registry.ts';
import type { RestorableTask } from './load-task.ts';

type IsCurrent = () => boolean;

const NOT_RESUMED = 'This older question cannot be resumed. Start the agent again.';
const AGENT_GONE = 'This agent is no longer available. Start it again from Agents.';

/** Asks again what a task waited with. What the host still holds for it is newer than what was saved. */
export function createInteractionRestore(page: TaskRestorePage, { host }: Pick<TaskRestoreSources, 'host'>) {
  const { stores, taskLifecycle, taskView, history } = page;
  const { task, taskTabs } = stores;

  /** Brings the task's question back. False when the restore was overtaken while the host answered. */
  async function restoreInteractions(entry: RestorableTask, isRestoring: IsCurrent): Promise<boolean> {
    const isCurrent = () => isRestoring() && task.snapshot().currentTaskId === entry.id;
    const input = registry.getFeature('taskInput');
    input?.activate(entry.id);
    const { session, isExecutionOwner, isElsewhere } = await claimSession(entry);
    if (!isCurrent()) return false;

    const tabSession = taskTabs.session(entry.id);
    // An approval that waits in this page could not be given any more in another epoch.
    if (session && tabSession && !tabSession.inlineApproval) {
      tabSession.interactionEpoch = Number(session.interactionEpoch) || 0;
    }
    const live = membersOf(session?.interaction);
    // What this window asked and this page doesn't hold was asked before a reload: nobody waits for its answer.
    const isAskedElsewhere = !isExecutionOwner && optionsOf(live) !== null;
    const question = optionsOf(live) ?? optionsOf(entry.pendingInteraction);
    const { action, mcpConnectionState } = task.snapshot().currentExecution ?? {};
    const hasConnectingEnded = isOneOf(mcpConnectionState?.stage, ['connected', 'finished']);
    const isConnecting = action === 'mcp_connection_input' && !hasConnectingEnded;
    if (!input?.describe(entry.id)) {
      // The connection agent asks anew, from the stage at which it stopped.
      if (isConnecting && !isAskedElsewhere && !isElsewhere)
        void page.connections.beginMcpConnectionTask({ taskId: entry.id, isRestored: true });
      else if (question && (isAskedElsewhere || canGoOn(question)))
        restoreQuestion(entry, question, isAskedElsewhere);
      // The window that shows the task may still be asking.
      else if (question && !isElsewhere) giveUpQuestion(entry.id, question, live.type === 'task-input');
    }
    taskView.syncTaskInputPresentation(input?.describe(entry.id)?.options);
    if (live.type === 'approval' && !isExecutionOwner && !tabSession?.inlineApproval) {
      const options = membersOf(live.options) as InlineApprovalOptions;
      taskLifecycle.renderTransferredApproval(entry.id, { approvalId: textOf(live.approvalId), options });
    }
    if (live.type === 'jira') {
      page.inlineJira.restoreTransferred(entry.id, {
        runId: textOf(live.runId),
        workflowName: textOf(live.workflowName),
      });
    }
    const { jobSearchState } = task.snapshot().currentExecution ?? {};
    if (jobSearchState) taskView.renderJobSearchChat(jobSearchState);
    taskLifecycle.renderInlineTaskApproval(entry.id);
    return true;
  }

  async function claimSession({ id, privateSession }: RestorableTask) {
    const claimed = await host
      ?.claimTaskSession?.(id, { privateSession: privateSession === true })
      .catch(() => null);
    const { ok, session, isExecutionOwner } = membersOf(claimed);
    return {
      session: ok === true && isRecord(session) ? session : null,
      isExecutionOwner,
      isElsewhere: ok === false,
    };
  }

  /**
   * Asks a saved question again. It outlives the restore: whoever looks elsewhere and comes back answers the
   * same one.
   */
  function restoreQuestion(
    { id }: RestorableTask,
    options: TaskInputOptions,
    isAskedElsewhere: boolean,
  ): void {
    registry.getFeature('taskInput')?.restore(id, options, async (answer) => {
      // The window that asked may show something else by now, and then would not begin.
      if (!isAskedElsewhere || canGoOn(options)) return resumePersistedTaskInput(id, options, answer);
      const taken = await host?.submitTaskInteraction?.(id, answer).catch(() => null);
      if (taken?.ok) registry.getFeature('taskInput')?.close(id);
    });
  }

  /**
   * Gives a question up whose asker is gone. Nobody else could use the answer: the next message begins a turn
   * as always.
   */
  function giveUpQuestion(taskId: string, { useComposer }: TaskInputOptions, isPublished: boolean): void {
    const { workflowRunId, action } = task.snapshot().currentExecution ?? {};
    // An automation asks again by itself for what its run waits for, and the connection agent until it has connected.
    const needsNoAnswer = Boolean(workflowRunId) || action === 'mcp_connection_input';
    if (!useComposer && !needsNoAnswer) page.conversation.appendMessage('assistant', NOT_RESUMED);
    if (isPublished) host?.publishTaskInteraction?.(taskId, null).catch(() => null);
    void history.savePendingTaskInteraction(taskId, null);
  }

  /**
   * Goes on with the answer to a saved question. The turn that asked has ended with the application: the
   * question itself says how the task goes on.
   */
  async function resumePersistedTaskInput(
    taskId: string,
    options: TaskInputOptions,
    answer: TaskInputAnswer,
  ) {
    registry.getFeature('taskInput')?.close(taskId);
    host?.publishTaskInteraction?.(taskId, null).catch(() => null);
    taskView.syncTaskInputPresentation();
    if (answer.confirmed) page.taskQuestions.appendAnswer(options, answer, taskId);
    // Other windows ask it until they hear of this.
    void history.savePendingTaskInteraction(taskId, null);
    const { continuation } = options;
    if (continuation?.kind === 'agent_document') {
      if (answer.confirmed) void registry.getFeature('agentDocument')?.activate(taskId, { retry: true });
    } else if (continuation?.kind === 'workflow_inputs' && continuation.workflowId) {
      const { workflowId, promptKey } = continuation;
      const isResumed = await page.workflows.resumeWorkflowInputs({ taskId, workflowId, promptKey, answer });
      if (isResumed) return;
      page.conversation.appendMessage('assistant', AGENT_GONE);
      await history.savePendingTaskInteraction(taskId, null);
    }
  }

  return restoreInteractions;
}

const canGoOn = ({ continuation }: TaskInputOptions) =>
  continuation?.kind === 'agent_document' ||
  (continuation?.kind === 'workflow_inputs' && Boolean(continuation.workflowId));

function optionsOf(interaction: unknown): TaskInputOptions | null {
  const { type, options } = membersOf(interaction);
  return type === 'task-input' && isRecord(options) ? options : null;
}
