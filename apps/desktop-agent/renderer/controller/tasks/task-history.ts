import { textOf } from '#shared/checks.ts';
import { maskMessage } from '#shared/secrets/typed-secrets.ts';
import type { TaskHistoryEntry } from '#shared/turns/history.ts';
import type { TaskTabSnapshot } from '../../contracts/globals/task-tabs.ts';
import type { TaskHistoryServices } from '../../contracts/tasks/conversation/operations.ts';
import type { PendingInteraction } from '../../contracts/tasks/conversation/task-history-persistence.ts';
import type { TaskResult } from '../../contracts/tasks/task-turn.ts';
import { createTaskHistoryId } from '../../page/utilities/id-utils.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';
import { conversationWithResult } from './conversation-with-result.ts';
import { createLastTask } from './last-task.ts';
import { createTaskRestore } from './task-restore.ts';

/** Saves the tasks of this page, and brings saved ones back. */
export function createTaskHistory(page: PageParts): TaskHistoryServices {
  const { task, taskTabs, privacy, view } = page.stores;
  const saved = feature('taskHistoryMenu');
  const lastTask = createLastTask(page);

  async function saveTaskHistory(entry: TaskTabSnapshot): Promise<TaskHistoryEntry> {
    const hasArrived = page.unsentText.sending(entry);
    const stored = await saved.saveTaskHistory(window.OrvanApi.request, entry, hasArrived);
    // From its first turn on, so that a page that is loaded in the middle of it goes on there.
    if (stored.id === task.snapshot().currentTaskId && taskTabs.get(stored.id))
      lastTask.selectIfShown(stored.id);
    // Of a task elsewhere, only the list tells.
    else void page.recentTasks.refreshTaskSwitcher();
    return stored;
  }

  // A title stands in tabs and on the taskbar, and is kept in many places.
  const titleFromCommand = (command: unknown) => maskMessage(textOf(command)).trim() || 'New task';
  const historySafeResult = (result: TaskResult | null | undefined) =>
    result ? saved.historySafeResult(result) : null;
  const conversationSnapshotWithResult = (result: TaskResult) => conversationWithResult(page, result);

  const persistence = feature('taskHistoryPersistence').create({
    session: {
      snapshot: task.snapshot,
      isCurrentPrivate: privacy.isCurrent,
      isTaskPrivate: privacy.isTaskPrivate,
    },
    taskTabs,
    presentation: {
      redact: page.conversation.redactSensitiveTaskText,
      title: () => view.taskTitle?.textContent ?? '',
      titleFromCommand,
      conversationWithResult: conversationSnapshotWithResult,
      currentConversation: page.conversation.currentConversationSnapshot,
      pendingInteraction: (taskId) => pendingInteraction(page, taskId),
      currentTaskPresentation: page.taskLifecycle.currentTaskPresentationContract,
      historySafeResult,
    },
    storage: {
      save: saveTaskHistory,
      publish: (taskId, state) => window.orvanBrowser?.publishTaskState?.(taskId, state),
      selectLastWorkspaceTask: lastTask.selectIfShown,
    },
    clock: Date,
  });

  feature('taskInput').bindDraftPersistence(async (taskId) => {
    const question = pendingInteraction(page, taskId);
    const draftEpoch = taskTabs.session(taskId)?.interactionEpoch;
    await persistence.savePendingTaskInteraction(taskId, question);
    if (!question || draftEpoch === undefined) return;
    await window.orvanBrowser?.publishTaskInteraction?.(taskId, question, { draftEpoch }).catch(() => null);
  });

  return Object.freeze({
    ...createTaskRestore(page, lastTask),
    ...persistence,
    createTaskHistoryId,
    titleFromCommand,
    historySafeResult,
    conversationSnapshotWithResult,
    saveTaskHistory,
    refreshTaskSwitcher: (options) => page.recentTasks.refreshTaskSwitcher(options),
    refreshPromotedWorkflows: () => page.promotedWorkflows.refresh(),
  } satisfies TaskHistoryServices);
}

/** What a task waits with, as it can be asked again: a question, or else an approval. */
function pendingInteraction({ stores }: PageParts, taskId: string): PendingInteraction | null {
  const question = feature('taskInput').describe(taskId);
  if (question) return question;
  const approval = stores.taskTabs.session(taskId)?.inlineApproval;
  // Without its callbacks, which no other window could take.
  return approval ? { type: 'approval', options: JSON.parse(JSON.stringify(approval.options)) } : null;
}
