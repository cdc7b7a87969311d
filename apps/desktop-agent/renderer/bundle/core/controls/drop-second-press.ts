/**
 * Drops the second press of a double one, for a button under which something else lies after the first: the opposite,
 * or the next row of a list that moved up.
 */
export function dropSecondPress(event: MouseEvent): void {
  if (event.detail < 2) return;
  event.preventDefault();
  event.stopImmediatePropagation();
}
