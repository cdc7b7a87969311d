import type {
  FollowUpQueue,
  FollowUpQueueSources,
  QueuedFollowUp,
} from '../../contracts/tasks/task-execution.ts';
import type { TaskTurnOptions } from '../../contracts/tasks/task-turn.ts';

interface Waiting {
  readonly entries: QueuedFollowUp[];
  draining: boolean;
}

export function createFollowUpQueue({ task, turn, view }: FollowUpQueueSources): FollowUpQueue {
  let isDisposed = false;

  const waitingFor = (taskId: string) => task.session(taskId)?.followUps as Waiting | undefined;
  const isCurrent = (taskId: string, waiting: Waiting) =>
    !isDisposed && task.currentId() === taskId && task.isShown() && waitingFor(taskId) === waiting;

  function drain(taskId: string | null = task.currentId()): boolean {
    const waiting = taskId ? waitingFor(taskId) : undefined;
    if (!taskId || !waiting || !isCurrent(taskId, waiting)) return false;
    if (waiting.draining || waiting.entries.length === 0) return false;
    if (task.isWorking(taskId)) {
      view.queued(waiting.entries.length);
      return false;
    }
    waiting.draining = true;
    queueMicrotask(() => void runNext(taskId, waiting));
    return true;
  }

  async function runNext(taskId: string, waiting: Waiting): Promise<void> {
    const canRun = isCurrent(taskId, waiting) && !task.isWorking(taskId);
    const next = canRun ? waiting.entries.shift() : undefined;
    if (next) {
      view.running(waiting.entries.length);
      // The turn shows its own failure.
      await turn.run(next.message, next.options).catch(() => undefined);
    }
    waiting.draining = false;
    if (next && isCurrent(taskId, waiting)) drain(taskId);
  }

  return Object.freeze({
    enqueue(taskId: string, message: string, options: TaskTurnOptions = {}) {
      const session = task.session(taskId);
      if (isDisposed || !session) return false;
      const waiting = waitingFor(taskId) ?? { entries: [], draining: false };
      session.followUps = waiting;
      waiting.entries.push({ message, options });
      // Of a task that the person has left already, it waits until they are back.
      if (taskId === task.currentId()) view.queued(waiting.entries.length);
      return true;
    },
    drain,
    waiting: (taskId: string) => waitingFor(taskId)?.entries ?? [],
    takeBack: (taskId: string) => waitingFor(taskId)?.entries.splice(0) ?? [],
    dispose() {
      isDisposed = true;
    },
  });
}
