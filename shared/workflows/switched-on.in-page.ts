/**
 * Whether a switch, a pressed button or something that unfolds is on or open now; null for anything else, as for one of
 * several choices, which stays chosen when it is clicked again. A box is often hidden behind its label, or beside what is
 * drawn in its place.
 */
export function isSwitchedOn(element: Element): boolean | null {
  const hidden = element
    .closest(':has(> input[type="checkbox"])')
    ?.querySelector<HTMLInputElement>(':scope > input[type="checkbox"]');
  const box = element.closest('label')?.control ?? (hidden && hidden.offsetWidth <= 1 ? hidden : null);
  if (box instanceof HTMLInputElement && box.type === 'checkbox') return box.checked;
  if (element.matches('[role$="radio"], [role="option"]')) return null;
  const says = ['aria-checked', 'aria-pressed', 'aria-expanded']
    .map((name) => element.getAttribute(name))
    .find((value) => value === 'true' || value === 'false');
  return says ? says === 'true' : null;
}
