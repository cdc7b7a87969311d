import type { PageLifetime } from '../../contracts/core/page-lifetime.ts';

const BLINKING_MS = 10_000;
const STIRRING = ['keydown', 'pointerdown', 'focusin'] as const;
const TEXT_FIELDS = 'input, textarea, [contenteditable]';

/** Lets the caret stand still while nobody types. Each blink has the window drawn anew, all day long. */
export function letCaretRest(lifetime: PageLifetime): void {
  let field: HTMLElement | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function rest(): void {
    field = document.activeElement?.closest<HTMLElement>(TEXT_FIELDS) ?? null;
    field?.style.setProperty('caret-animation', 'manual');
  }

  function blink(): void {
    field?.style.removeProperty('caret-animation');
    field = null;
    clearTimeout(timer);
    timer = setTimeout(rest, BLINKING_MS);
  }

  for (const type of STIRRING) lifetime.listen(document, type, blink, { capture: true });
  lifetime.add(() => clearTimeout(timer));
  blink();
}
