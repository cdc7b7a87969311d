/**
 * Whether a switch, a pressed button or something that unfolds is on, open or ticked now; null for anything else. The
 * box itself is often hidden behind its label.
 */
export function isSwitchedOn(element: Element): boolean | null {
  const box = element.closest('label')?.control;
  if (box instanceof HTMLInputElement && /^(checkbox|radio)$/.test(box.type)) return box.checked;
  const names = ['aria-checked', 'aria-pressed', 'aria-expanded'];
  const holder = element.closest(names.map((name) => `[${name}]`).join());
  const says = names
    .map((name) => holder?.getAttribute(name))
    .find((value) => /^(true|false)$/.test(value ?? ''));
  return says ? says === 'true' : null;
}
