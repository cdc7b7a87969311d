export type IsShown = (element: Element) => boolean;

/** Whether a person can see the element somewhere on the page, in the viewport or not. */
export function isShown(element: Element): boolean {
  return (
    !element.closest('[hidden], [inert], [aria-hidden="true"]') &&
    element.checkVisibility({ opacityProperty: true, visibilityProperty: true }) &&
    element.getClientRects().length > 0
  );
}
