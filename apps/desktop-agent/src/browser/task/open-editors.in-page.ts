// The field in which a task leaves the caret. Many pages save a table's cell, or a title, as soon as that loses the keyboard,
// which it does when the task ends.

interface Place {
  readonly persons: () => Element | undefined;
  readonly tasks: () => Element | undefined;
}

/** The field, and whether the person has written there, too. What stands among other fields of a form is sent by its button. */
export function findOpenEditor(): { readonly field: HTMLInputElement; readonly isTheirs: boolean } | null {
  const TEXTS =
    'textarea, select, input:not([type="checkbox"], [type="radio"], [type="button"], [type="submit"])';
  const { [Symbol.for('orvan.place')]: place } = window as object as Readonly<Record<symbol, Place>>;
  let active = document.activeElement;
  while (active?.shadowRoot?.activeElement) active = active.shadowRoot.activeElement;
  const field = active as HTMLInputElement | null;
  if (!field || !place || place.tasks() !== field || !document.hasFocus()) return null;
  const isAmongOthers = [...(field.form?.elements ?? [])].some(
    (other) => other !== field && other.matches(TEXTS) && !other.matches('[type="hidden"]'),
  );
  const isEditor = field.matches(TEXTS) || field.isContentEditable;
  return isEditor && !isAmongOthers ? { field, isTheirs: place.persons() === field } : null;
}

/**
 * Puts back what stood in a cell, or also in a title, before the task has typed there, and leaves the cell. Nobody wants the
 * new text any more, and the page would save it later. `isLeft`: the person goes on to something else, which leaves the cell.
 * True if something has gone back.
 */
export function takeBackText(
  find: typeof findOpenEditor,
  { where, isLeft = false }: { readonly where: 'cell' | 'title'; readonly isLeft?: boolean },
): boolean {
  const { field, isTheirs } = find() ?? {};
  if (!field || isTheirs || field.matches('select')) return false;
  const { [Symbol.for('orvan.standing')]: before = field.value } = field as object as Record<symbol, string>;
  // Of several fields in a table one alone would go back, and old pages lay out whole forms in tables.
  const table = field.form ? null : field.closest('table, [role="grid"], [role="treegrid"], [role="table"]');
  const cells = [...(table?.querySelectorAll('td, [role="gridcell"], [role="cell"]') ?? [])];
  const inCells = cells.filter((cell) => cell.querySelector('input, textarea'));
  const isCell = inCells.length > 0 && inCells.every((cell) => cell.contains(field));
  // An empty one may be for a message, and a longer text is something to go on with.
  const isTitle = where === 'title' && before !== '' && /^.{0,200}$/.test(field.value);
  const goesBack = (isCell || isTitle) && !field.isContentEditable && before !== field.value;
  if (goesBack) {
    field.select();
    document.execCommand(before ? 'insertText' : 'delete', false, before);
  }
  const stroke = {
    key: 'Escape',
    code: 'Escape',
    keyCode: 27,
    bubbles: true,
    cancelable: true,
    composed: true,
  };
  if (isCell && !isLeft)
    for (const type of ['keydown', 'keyup']) field.dispatchEvent(new KeyboardEvent(type, stroke));
  return goesBack;
}

/**
 * Until it is called with false, takes a text back from its cell as soon as the person presses another cell or an empty spot.
 * They have not agreed to it yet, and the page would save it now. With a button they may want to save it.
 */
export function takeBackWhenLeft(
  takeBack: (how: { readonly where: 'cell'; readonly isLeft: true }) => boolean,
  isAsked: boolean,
): void {
  const LEAVE = Symbol.for('orvan.leaveEditor');
  const CONTROLS = 'button, a[href], input, select, textarea, label, [role="button"]';
  const CELL = 'td:focus-within, [role="gridcell"]:focus-within, [role="cell"]:focus-within';
  const scope: { [LEAVE]?: (event: Event) => void } = window as object;
  if (scope[LEAVE]) window.removeEventListener('pointerdown', scope[LEAVE], true);
  delete scope[LEAVE];
  if (!isAsked) return;
  scope[LEAVE] = (event) => {
    const path = event.composedPath().filter((one) => one instanceof Element);
    const isMeant = path.some((one) => one.matches(`${CONTROLS}, ${CELL}`));
    if (event.isTrusted && !isMeant) takeBack({ where: 'cell', isLeft: true });
  };
  window.addEventListener('pointerdown', scope[LEAVE], true);
}

/** Keeps the field open: its page hears that it was left once somebody goes on from there to something else on the page. */
export function keepEditorOpen(find: typeof findOpenEditor): void {
  const KEPT = Symbol.for('orvan.openEditor');
  const TYPES = ['input', 'change', 'blur', 'focusout'];
  const scope: { [KEPT]?: () => void } = window as object;
  const { field } = find() ?? {};
  if (!field) return;
  let hasChanged = false;
  function hear(event: Event): void {
    if (!event.isTrusted || event.composedPath()[0] !== field) return;
    // Whoever goes on from a frame to the page around it has left the field, too.
    const isOnPage = (window.frameElement?.ownerDocument ?? document).hasFocus();
    if (event.type !== 'input' && !isOnPage) {
      event.stopImmediatePropagation();
      hasChanged ||= event.type === 'change';
      return;
    }
    stop();
    if (hasChanged && event.type === 'blur') field?.dispatchEvent(new Event('change', { bubbles: true }));
  }
  function stop(): void {
    for (const type of TYPES) window.removeEventListener(type, hear, true);
    delete scope[KEPT];
  }
  scope[KEPT]?.();
  scope[KEPT] = stop;
  for (const type of TYPES) window.addEventListener(type, hear, true);
}
