export function createTaskHistoryId(): string {
  if (typeof crypto?.randomUUID === 'function') return crypto.randomUUID();
  return `task-${Date.now().toString(36)}-${Math.random().toString(36).slice(2, 8)}`;
}
