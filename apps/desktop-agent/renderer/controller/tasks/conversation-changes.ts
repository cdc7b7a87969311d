import { isRecord, membersOf } from '#shared/checks.ts';
import type { ConversationChange, TaskHistoryEntry } from '#shared/turns/history.ts';
import type { TaskTabSnapshot } from '../../contracts/globals/task-tabs.ts';
import type { PageParts } from '../page-parts.ts';

/** Lets what this page shows of a saved conversation catch up when somebody else has added to it. */
export interface ConversationChanges {
  hear(change: ConversationChange): void;
  /** Shows the task as it is saved, also when nobody has told of a change. */
  catchUp(taskId: string): Promise<void>;
  /** Keeps what another window tells of a task. What was answered there is asked here no longer. */
  take(taskId: string, entry: TaskTabSnapshot): void;
  /** This page has itself what made the revision. Whoever knows all that is saved may go on changing it. */
  know(taskId: string, revision: number): void;
  /** This page gets the outcome of something in the task itself, until it calls what this gives. */
  expectOutcome(taskId: string): () => void;
  /** To be called when a turn of this page may have ended: until then its own picture is the newest. */
  turnEnded(): void;
}

export function createConversationChanges(page: PageParts): ConversationChanges {
  const { task, taskTabs, scopes } = page.stores;
  /** Heard of while a turn of this page worked on the task. */
  const waiting = new Map<string, ConversationChange>();

  /** The tasks of which the page gets an outcome itself. */
  const expected = new Map<() => void, string>();

  const isWorkingHere = (taskId: string) =>
    [...expected.values()].includes(taskId) ||
    task.resources.workspaceTurns.has(taskId) ||
    scopes.current(taskId, 'workspace') !== null ||
    scopes.current(taskId, 'assistant') !== null;

  function hear(change: ConversationChange): void {
    void page.recentTasks.refreshTaskSwitcher();
    // What a card of this window asks may have been decided in another one.
    taskTabs.session(change.taskId)?.inlineApproval?.options.onShownAgain?.();
    follow(change).catch(() => undefined);
  }

  async function follow(change: ConversationChange): Promise<void> {
    const { taskId } = change;
    const isShownInAsk = page.pageChat.isOlderThan(change);
    if (!isShownInAsk && !isOlder(taskId, change)) return;
    if (isWorkingHere(taskId)) {
      waiting.set(taskId, change);
      return;
    }
    const entry = await read(taskId);
    if (!entry) return;
    page.pageChat.catchUp(entry);
    // Meanwhile the person may have asked the next question here.
    if (isOlder(taskId, entry)) await show(taskId, entry);
  }

  async function show(taskId: string, entry: TaskHistoryEntry): Promise<void> {
    if (isWorkingHere(taskId)) return;
    const held = taskTabs.get(taskId)?.snapshot;
    const isCurrent = task.snapshot().currentTaskId === taskId;
    take(taskId, entry);
    if (isCurrent) task.patch({ currentTaskRevision: entry.revision ?? 0 });
    // To show a task may save it: two windows would go on answering each other.
    if (held && whatIsSaid(held) === whatIsSaid(entry)) return;
    // It must not take the screen from a page that the user has turned to.
    if (isCurrent && page.browser.selectedTaskOwnsSurface())
      await page.history.restoreTaskHistory(taskId, {
        taskTab: true,
        preserveBrowser: true,
        reopenEvidence: false,
      });
  }

  function take(taskId: string, entry: TaskTabSnapshot): void {
    const held = taskTabs.get(taskId)?.snapshot;
    taskTabs.setSnapshot(taskId, entry);
    const isLater = String(entry.updatedAt) > String(held?.updatedAt);
    if (held?.pendingInteraction && !entry.pendingInteraction && isLater)
      page.taskLifecycle.clearTaskInteractions({ taskId, preserveAgentPreferences: true });
  }

  function isOlder(taskId: string, { revision, updatedAt }: Omit<ConversationChange, 'taskId'>): boolean {
    const held = taskTabs.get(taskId)?.snapshot;
    if (!held || held.privateSession) return false;
    const lead = (revision ?? 0) - (held.revision ?? 0);
    return lead > 0 || (lead === 0 && String(updatedAt) > String(held.updatedAt));
  }

  function turnEnded(): void {
    for (const [taskId, change] of waiting) {
      if (isWorkingHere(taskId)) continue;
      waiting.delete(taskId);
      follow(change).catch(() => undefined);
    }
  }

  return Object.freeze({
    hear,
    async catchUp(taskId: string) {
      const entry = await read(taskId);
      if (entry) await show(taskId, entry);
    },
    take,
    know(taskId: string, revision: number) {
      const held = taskTabs.get(taskId)?.snapshot;
      // Else somebody has said more, and this page is told of it.
      if (!held || revision !== (held.revision ?? 0) + 1) return;
      taskTabs.setSnapshot(taskId, { ...held, revision });
      if (task.snapshot().currentTaskId === taskId) task.patch({ currentTaskRevision: revision });
    },
    expectOutcome(taskId: string) {
      const end = () => {
        expected.delete(end);
        turnEnded();
      };
      expected.set(end, taskId);
      return end;
    },
    turnEnded,
  });
}

function whatIsSaid({ messages = [], result }: TaskTabSnapshot): string {
  return JSON.stringify([result?.status, ...messages.map(({ role, text }) => [role, text])]);
}

async function read(taskId: string): Promise<TaskHistoryEntry | null> {
  const response = await window.OrvanApi.request(`/api/task-history/${encodeURIComponent(taskId)}`);
  const { task } = membersOf(response.ok ? await response.json() : null);
  return isRecord(task) ? (task as unknown as TaskHistoryEntry) : null;
}
