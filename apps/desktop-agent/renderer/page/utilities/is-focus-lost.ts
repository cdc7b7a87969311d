/** Whether nothing that can be seen has the keyboard. */
export function isFocusLost({ activeElement, body }: Document): boolean {
  return !activeElement || activeElement === body || !activeElement.checkVisibility();
}
