export type IsShown = (element: Element) => boolean;

/** Whether a person can see the element somewhere on the page, in the viewport or not. */
function isShown(element: Element): boolean {
  return (
    !element.closest('[hidden], [inert], [aria-hidden="true"]') &&
    element.checkVisibility({ opacityProperty: true, visibilityProperty: true }) &&
    element.getClientRects().length > 0
  );
}

/** Gives a function that is sent into a page the rule of visibility as its first argument. */
export const withIsShown = <Args extends unknown[], Result>(
  run: (isShown: IsShown, ...args: Args) => Result,
) => withHelper(isShown, run);

/** A function travels into a page as its source text, without what it imports. This sends a helper along. */
export function withHelper<Helper extends (...args: never[]) => unknown, Args extends unknown[], Result>(
  helper: Helper,
  run: (helper: Helper, ...args: Args) => Result,
): (...args: Args) => Result {
  return Object.assign((...args: Args) => run(helper, ...args), {
    toString: () => `(...args) => (${run})(${helper}, ...args)`,
  });
}
