/**
 * Whether a switch, a pressed button or something that unfolds is on or open now; null for anything else, as for one of
 * several choices, which stays chosen when it is clicked again. A box is often hidden behind its label.
 */
export function isSwitchedOn(element: Element): boolean | null {
  const box = element.closest('label')?.control;
  if (box instanceof HTMLInputElement && box.type === 'checkbox') return box.checked;
  if (element.matches('[role$="radio"], [role="option"]')) return null;
  const says = ['aria-checked', 'aria-pressed', 'aria-expanded']
    .map((name) => element.getAttribute(name))
    .find((value) => value === 'true' || value === 'false');
  return says ? says === 'true' : null;
}
