/** Stands where the answer of a turn would be that nobody works on any more. An answer that comes after all replaces it. */
export const INTERRUPTED = 'This task was interrupted before it finished. Try it again to continue.';
