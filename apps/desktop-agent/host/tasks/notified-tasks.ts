const TASK_NOTIFICATION_HISTORY_LIMIT = 250;

/** Which tasks the person has been told of, so that each is announced once. The oldest are forgotten. */
export interface NotifiedTasks {
  /** False for a task that was noted before. */
  note(taskId: string): boolean;
  forget(taskId: string): void;
}

export function createNotifiedTasks(limit = TASK_NOTIFICATION_HISTORY_LIMIT): NotifiedTasks {
  const notified = new Set<string>();

  function note(taskId: string): boolean {
    if (notified.has(taskId)) return false;
    notified.add(taskId);
    for (const oldest of notified) {
      if (notified.size <= limit) break;
      notified.delete(oldest);
    }
    return true;
  }

  return Object.freeze({ note, forget: (taskId: string) => void notified.delete(taskId) });
}
