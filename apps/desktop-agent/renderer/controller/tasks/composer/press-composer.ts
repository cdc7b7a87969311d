import type { PageLifetime } from '../../../contracts/core/page-lifetime.ts';

/** Lets a press beside a composer's controls go on writing, and so one that sends: it looks like one field. */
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
