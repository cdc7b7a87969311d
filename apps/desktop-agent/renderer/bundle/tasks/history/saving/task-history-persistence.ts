import type { TaskHistoryEntry } from '#shared/turns/history.ts';
import type { TaskTabSnapshot } from '../../../../contracts/globals/task-tabs.ts';
import type {
  PendingInteraction,
  TaskHistoryPersistence,
  TaskHistoryPersistenceSources,
} from '../../../../contracts/tasks/conversation/task-history-persistence.ts';
import type { TaskResult } from '../../../../contracts/tasks/task-turn.ts';
import { historyCopy } from './history-copy.ts';

/** Saves the task on screen, and what a task waits on. Its tab always knows the newest state first. */
export function createTaskHistoryPersistence({
  session,
  taskTabs,
  presentation,
  storage,
  clock,
}: TaskHistoryPersistenceSources): TaskHistoryPersistence {
  const now = () => new Date(clock.now()).toISOString();
  const copyOf = (snapshot: TaskTabSnapshot) => historyCopy(snapshot, presentation.historySafeResult);

  function entryOf(taskId: string, result: TaskResult): TaskTabSnapshot {
    const task = session.snapshot();
    const tab = taskTabs.get(taskId);
    const { lastTurnId, browserContext } = tab?.snapshot ?? {};
    const command = task.currentTaskInitialCommand || task.currentTaskCommand;
    return {
      id: taskId,
      result,
      revision: task.currentTaskRevision,
      ...(lastTurnId && { lastTurnId }),
      title: presentation.redact(
        presentation.title() || presentation.titleFromCommand(task.currentTaskCommand),
      ),
      command: presentation.redact(command),
      startedAt: task.clientTaskStartedAt ? new Date(task.clientTaskStartedAt).toISOString() : now(),
      updatedAt: now(),
      messages: presentation.conversationWithResult(result),
      pendingInteraction: presentation.pendingInteraction(taskId),
      presentation: presentation.currentTaskPresentation(result),
      ...(browserContext !== undefined && { browserContext }),
      ...(tab?.agentDocument && { agentDocument: tab.agentDocument }),
    };
  }

  async function saveCurrentTaskHistory(result: TaskResult): Promise<TaskHistoryEntry | null> {
    const { currentTaskId: taskId } = session.snapshot();
    if (!taskId || session.isCurrentPrivate()) return null;
    taskTabs.setSnapshot(taskId, entryOf(taskId, result));
    const held = taskTabs.get(taskId)?.snapshot;
    if (!held) return null;

    const copy = copyOf(held);
    const saved = await storage.save(copy).catch(() => null);
    // Whoever has stored something newer meanwhile tells of that.
    if (taskTabs.get(taskId)?.snapshot !== held) return saved;
    storage.publish(taskId, { snapshot: copy })?.catch(() => undefined);
    if (saved && session.snapshot().currentTaskId === taskId) storage.selectLastWorkspaceTask(saved.id);
    return saved;
  }

  async function savePendingTaskInteraction(
    taskId: string,
    interaction: PendingInteraction | null,
  ): Promise<void> {
    const held = taskTabs.get(taskId)?.snapshot;
    if (!held || held.privateSession || session.isTaskPrivate(taskId)) return;
    const isCurrent = session.snapshot().currentTaskId === taskId;
    const next = {
      ...held,
      updatedAt: now(),
      ...(isCurrent && { messages: presentation.currentConversation() }),
      pendingInteraction: interaction,
    };
    taskTabs.setSnapshot(taskId, next);
    await storage.save(copyOf(next)).catch(() => null);
  }

  return Object.freeze({ saveCurrentTaskHistory, savePendingTaskInteraction });
}
