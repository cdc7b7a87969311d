import type { PageLifetime } from '../../../contracts/core/page-lifetime.ts';

/** A composer looks like one field, so a press beside its controls goes on writing. */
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
}
