/** Whether a text is the id of a thread, task or turn. This is the one rule for them, as they also name files. */
export function isThreadId(id: string): boolean {
  return /^[A-Za-z0-9-]{8,100}$/.test(id);
}
