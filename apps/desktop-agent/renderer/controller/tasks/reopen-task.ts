import type { ConversationMessage } from '#shared/turns/history.ts';
import type { MessageOptions } from '../../contracts/features/conversation.ts';
import type { TaskResult } from '../../contracts/features/task-turn.ts';
import type { TaskTabSnapshot } from '../../contracts/globals/task-tabs.ts';
import type { PageParts } from '../page-parts.ts';

/** Puts a task back on screen: as its tab knows it, else as it was saved. The one asked for last is shown. */
export function createTaskReopening(page: PageParts) {
  const { task, tabs, workspace, privacy, scopes, view } = page.stores;
  const header = window.OrvanRenderer.surfaceState('taskHeader');

  async function restoreTaskHistory(taskId: string): Promise<boolean> {
    const epoch = task.snapshot().taskRestoreEpoch + 1;
    task.patch({ taskRestoreEpoch: epoch });
    const lease = workspace.beginTaskRestore();
    try {
      const entry = tabs.get(taskId)?.snapshot ?? (await readSavedTask(taskId));
      if (!entry || task.snapshot().taskRestoreEpoch !== epoch) return false;
      await show(taskId, entry);
      return true;
    } finally {
      workspace.finishTaskRestore(lease);
    }
  }

  async function readSavedTask(taskId: string): Promise<TaskTabSnapshot | null> {
    const path = `/api/task-history/${encodeURIComponent(taskId)}`;
    const answer = await window.OrvanApi.json<{ task?: TaskTabSnapshot }>(path).catch(() => null);
    return answer?.task ?? null;
  }

  async function show(taskId: string, entry: TaskTabSnapshot): Promise<void> {
    const title = entry.title || page.history.titleFromCommand(entry.command);
    const startedAt = Date.parse(entry.startedAt ?? '') || Date.now();
    task.patch({
      sessionEpoch: task.snapshot().sessionEpoch + 1,
      currentTaskId: taskId,
      draftOpen: false,
      currentTaskInitialCommand: entry.command ?? '',
      currentTaskCommand: entry.command ?? '',
      currentTaskRevision: entry.revision ?? 0,
      clientTaskStartedAt: startedAt,
      currentExecution: executionOf(entry),
      agentConversation: true,
    });
    privacy.setCurrent(entry.privateSession === true);
    tabs.open(taskId, title, { privateSession: entry.privateSession === true });
    tabs.setSnapshot(taskId, entry);
    header.patch('task-title', { children: title });
    header.patch('started-at', { children: window.OrvanFormatUtils.formatClockTime(startedAt) });
    workspace.setPrimaryNavigation('');
    await page.taskView.showHistoryTaskChrome(title);
    showConversation(entry);
    if (entry.result?.status === 'working') joinRunningTurn(taskId, entry);
    page.taskView.setTaskPresentation({ directAnswer: true });
    page.turns.syncWorkspaceGenerationControl();
    void page.history.refreshTaskSwitcher();
    document.getElementById('command')?.focus({ preventScroll: true });
  }

  /** A turn outlives the page that began it. How it stands now, the runtime tells. */
  function joinRunningTurn(taskId: string, { lastTurnId = '', ...entry }: TaskTabSnapshot): void {
    page.streaming.renderWorkspaceStreamDelta(entry.streamingText ?? '');
    if (scopes.current(taskId)) return;
    const item = { ...entry, id: taskId, lastTurnId };
    page.streaming.resumeServiceExecution(item, { turnId: lastTurnId, state: 'running' });
  }

  function showConversation({ messages = [], result }: TaskTabSnapshot): void {
    const isWorking = result?.status === 'working';
    task.patch({ restoringTaskHistory: true });
    try {
      page.conversation.clearConversation();
      for (const { role, text, ...shown } of messages) {
        page.conversation.appendMessage(
          role,
          text,
          [],
          shown as MessageOptions & Partial<ConversationMessage>,
        );
      }
      if (isWorking) page.conversation.appendRespondingMessage();
    } finally {
      task.patch({ restoringTaskHistory: false });
    }
    page.taskView.setTaskState(isWorking ? 'Working' : '', isWorking ? 'is-working' : '');
    view.messages?.toggleAttribute('aria-busy', isWorking);
  }

  return restoreTaskHistory;
}

function executionOf({ result }: TaskTabSnapshot): TaskResult['execution'] {
  return (result as TaskResult | null | undefined)?.execution ?? null;
}
