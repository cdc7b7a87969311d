import { isRecord, membersOf, textOf } from '#shared/checks.ts';
import type { TaskInputAnswer } from '../../../../contracts/tasks/answers/task-input.ts';
import type {
  TaskRestorePage,
  TaskRestoreSources,
} from '../../../../contracts/tasks/conversation/task-history-restore.ts';
import type { InlineApprovalOptions } from '../../../../contracts/tasks/conversation/task-inline-approval.ts';
import { registry } from '../../../core/registry.ts';
import type { RestorableTask } from './load-task.ts';

type IsCurrent = () => boolean;

const NOT_RESUMED = 'This older question cannot be resumed. Start the agent again.';

/** Asks again what a task waited with. What the host still holds for it is newer than what was saved. */
export function createInteractionRestore(page: TaskRestorePage, { host }: Pick<TaskRestoreSources, 'host'>) {
  const { stores, taskLifecycle, taskView, history } = page;
  const { task, tabs, view } = stores;

  /** False when the restore was overtaken while the host answered. */
  async function restoreInteractions(entry: RestorableTask, isRestoring: IsCurrent): Promise<boolean> {
    const isCurrent = () => isRestoring() && task.snapshot().currentTaskId === entry.id;
    const input = registry.getFeature('taskInput');
    input?.activate(entry.id);
    const session = await claimSession(entry);
    if (!isCurrent()) return false;

    const tabSession = tabs.session(entry.id);
    // An approval that waits in this page could not be given any more in another epoch.
    if (session && tabSession && !tabSession.inlineApproval) {
      tabSession.interactionEpoch = Number(session.interactionEpoch) || 0;
    }
    const live = membersOf(session?.interaction);
    if (!input?.describe(entry.id)) restoreQuestion(entry, live, isCurrent);
    taskView.syncTaskInputPresentation(input?.describe(entry.id)?.options);
    if (live.type === 'approval' && !tabSession?.inlineApproval) {
      const options = membersOf(live.options) as InlineApprovalOptions;
      taskLifecycle.renderTransferredApproval(entry.id, { approvalId: textOf(live.approvalId), options });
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
    const { ok, session } = membersOf(claimed);
    return ok === true && isRecord(session) ? session : null;
  }

  function restoreQuestion(entry: RestorableTask, live: object, isCurrent: IsCurrent): void {
    const asked = optionsOf(live);
    const options = asked ?? optionsOf(entry.pendingInteraction);
    if (!options) return;
    registry.getFeature('taskInput')?.restore(entry.id, options, async (answer) => {
      if (!isCurrent()) return;
      if (!asked) return answerSavedQuestion(entry.id, answer);
      const taken = await host?.submitTaskInteraction?.(entry.id, answer).catch(() => null);
      if (taken?.ok && isCurrent()) registry.getFeature('taskInput')?.close(entry.id);
    });
  }

  /** The turn that asked has ended with the application. */
  async function answerSavedQuestion(taskId: string, { confirmed }: TaskInputAnswer): Promise<void> {
    registry.getFeature('taskInput')?.close(taskId);
    if (confirmed) view.statusEl.textContent = NOT_RESUMED;
    else await history.savePendingTaskInteraction(taskId, null);
  }

  return restoreInteractions;
}

function optionsOf(interaction: unknown): object | null {
  const { type, options } = membersOf(interaction);
  return type === 'task-input' && isRecord(options) ? options : null;
}
