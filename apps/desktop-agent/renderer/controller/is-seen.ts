/**
 * Whether an element is drawn. One that is hidden by its attribute is known not to be, without a look at its style:
 * after a change that would make the engine work out the whole page's styles at once, and again before it paints.
 */
export function isSeen(element: Element): boolean {
  return !element.closest('[hidden]') && element.checkVisibility({ visibilityProperty: true });
}
