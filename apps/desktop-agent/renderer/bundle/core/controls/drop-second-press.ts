/**
 * For a button under which something else lies after a press: the opposite, or the next row of a list that moved up.
 * A double press means the first.
 */
export function dropSecondPress(event: MouseEvent): void {
  if (event.detail < 2) return;
  event.preventDefault();
  event.stopImmediatePropagation();
}
