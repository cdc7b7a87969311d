/** Focuses a field with the caret behind its text. By itself it would stand before the first letter. */
export function focusBehindText(element: HTMLElement, options?: FocusOptions): void {
  element.focus(options);
  const { value = '', selectionStart } = element as Partial<HTMLInputElement>;
  // Some kinds of fields have no caret to place.
  if (typeof selectionStart === 'number')
    (element as HTMLInputElement).setSelectionRange(value.length, value.length);
}
