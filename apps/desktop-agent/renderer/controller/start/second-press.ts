import type { PageLifetime } from '../../contracts/core/page-lifetime.ts';

const CONTROLS = 'button, a, summary, [role="button"], [role="option"], [role^="menuitem"], [role="tab"]';
/** The longest time between the two presses of a double one, however slowly somebody has set their mouse. */
const LONGEST_BETWEEN_MS = 2000;

/**
 * Keeps the second press of a double one from what has taken the place of the control under the first: on a new task it
 * would select all of the text, and take the keyboard from the message field.
 */
export function dropStrayPresses(lifetime: PageLifetime): void {
  /** Null after a press beside any control, undefined after one in another page, such as a list that opened this task. */
  let pressed: Element | null | undefined;
  let pressedAt = Number.NEGATIVE_INFINITY;

  function drop(event: MouseEvent): void {
    const { target, detail, timeStamp } = event;
    const place = target as Element;
    if (detail < 2) pressed = place.closest(CONTROLS);
    else if (timeStamp - pressedAt > LONGEST_BETWEEN_MS) pressed = undefined;
    pressedAt = timeStamp;
    const isStray = detail > 1 && pressed !== null && !pressed?.contains(place);
    if (isStray) event.preventDefault();
  }

  lifetime.listen(window, 'mousedown', drop, { capture: true });
}
