/** A function travels into a page as its source text, without what it imports. This sends a helper along. */
export function withHelper<Helper extends (...args: never[]) => unknown, Args extends unknown[], Result>(
  helper: Helper,
  run: (helper: Helper, ...args: Args) => Result,
): (...args: Args) => Result {
  return Object.assign((...args: Args) => run(helper, ...args), {
    toString: () => `(...args) => (${run})(${helper}, ...args)`,
  });
}
