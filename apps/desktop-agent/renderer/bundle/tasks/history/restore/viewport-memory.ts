const MOST_TASKS = 200;

/** Where the conversation of each task was scrolled to when it was left; the longest ago are forgotten. */
export function createViewportPositionMemory(limit = MOST_TASKS) {
  if (!Number.isInteger(limit) || limit < 1) throw new Error('Viewport position limit must be positive.');
  const positions = new Map<string, number>();

  return Object.freeze({
    remember(taskId: string, offset: number) {
      if (!taskId || !Number.isFinite(offset)) return;
      positions.delete(taskId);
      positions.set(taskId, Math.max(0, offset));
      const [oldest] = positions.keys();
      if (positions.size > limit && oldest !== undefined) positions.delete(oldest);
    },
    position: (taskId: string) => positions.get(taskId) ?? 0,
  });
}
