type Level = 'info' | 'warn' | 'error';

/**
 * Makes what writes a line with a tag. That tells in brackets whose it is: the product's, or a step's such as
 * "agent-turn:request".
 */
const tagged =
  (level: Level) =>
  (tag: string, ...what: readonly unknown[]) =>
    console[level](`[${tag}]`, ...what);

/** Lines for whoever reads the runtime's output. They hold nothing of the person's that isn't masked. */
export const runtimeLog = Object.freeze({
  /** How things go step by step: the host keeps it in the log file, where there is one. */
  info: tagged('info'),
  warn: tagged('warn'),
  error: tagged('error'),
  /** A line of JSON, for programs that read the log. */
  event: (line: { readonly event: string; readonly [fact: string]: unknown }, level: Level = 'info') =>
    console[level](JSON.stringify(line)),
});
