import type { PageLifetime } from '../../../contracts/core/page-lifetime.ts';

/** A composer looks like one field, so a press beside its controls goes on writing, and so does one that sends. */
export function writeOnPress(field: HTMLTextAreaElement | null, lifetime: PageLifetime): void {
  if (!field?.form) return;
  lifetime.listen(field.form, 'mousedown', (event) => {
    const { target, button } = event;
    const isBeside =
      target instanceof Element && !target.closest('button, a, input, textarea, [role="menu"]');
    if (!isBeside || button !== 0) return;
    event.preventDefault();
    field.focus({ preventScroll: true });
  });
  // The button is Stop once it has sent. With the keyboard on it, the next words are lost and a space stops the answer.
  lifetime.listen(
    field.form,
    'click',
    ({ target }) => {
      const isSend = target instanceof Element && target.closest('[type="submit"]');
      if (isSend) field.focus({ preventScroll: true });
    },
    // A second press of the button is dropped before it gets here otherwise.
    { capture: true },
  );
}
