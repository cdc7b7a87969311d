/** The one rule for the ids of threads, their tasks and turns, which also name files. */
export function isThreadId(id: string): boolean {
  return /^[A-Za-z0-9-]{8,100}$/.test(id);
}
