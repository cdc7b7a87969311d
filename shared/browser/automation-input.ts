/**
 * Marks a key as automation's, for `isByAutomation`. It stands elsewhere on the keyboard than its name says: a letter on the
 * number pad, and what belongs there beside it. No keyboard has such a key, and pages go by the name.
 */
export const markKey = <Params extends { readonly code?: unknown }>(params: Params): Params => ({
  ...params,
  location: 0,
  isKeypad: !String(params.code).startsWith('Numpad'),
});

/** Marks a press of the mouse as automation's: a person's is always half as hard as can be. */
export const markPress = <Params extends object>(params: Params): Params => ({
  ...params,
  force: 0.5 + 1 / 256,
});

/** Runs in a page. Whether automation has pressed that, and not the person. */
export function isByAutomation(event: KeyboardEvent | PointerEvent): boolean {
  if ('pressure' in event) return event.pressure === 0.5 + 1 / 256;
  return (event.location === 3) !== event.code.startsWith('Numpad');
}
