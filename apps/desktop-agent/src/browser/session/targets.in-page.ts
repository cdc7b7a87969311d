export function takesTypedText(element: Element): boolean {
  return element.matches('input, textarea') || (element instanceof HTMLElement && element.isContentEditable);
}

/** The label of a check box or radio button, which may itself be a mere pixel, if a click on it can do nothing else. */
export function labelToClick(element: Node): HTMLLabelElement | null {
  if (!(element instanceof HTMLInputElement) || !['checkbox', 'radio'].includes(element.type)) return null;
  const [label, ...others] = element.labels ?? [];
  if (element.matches(':disabled') || !label || others.length || label.control !== element) return null;
  const interactive = 'a, button, input, select, textarea, [role="button"], [role="link"]';
  return [...label.querySelectorAll(interactive)].every((inner) => inner === element) ? label : null;
}

/** The address of a plain link that lies under a modal dialog, else null. */
export function linkDestinationWithVisibleModal(link: Element): string | null {
  if (!(link instanceof HTMLAnchorElement) || link.matches('[download], [onclick]')) return null;
  if (!['', '_self'].includes(link.target) || !/^https?:$/.test(link.protocol)) return null;
  // Loading it would replace the page with the content of one of its frames.
  if (window !== window.top) return null;
  const { x, y, width, height } = link.getBoundingClientRect();
  if (width < 2 || height < 2) return null;
  const dialog = document
    .elementFromPoint(x + width / 2, y + height / 2)
    ?.closest('dialog[open], [role="dialog"], [role="alertdialog"], [aria-modal="true"]');
  return dialog && !dialog.contains(link) ? link.href : null;
}

/** What the fields hold that a snapshot would show, with white space as it writes it. */
export function renderedValues(fields: Element[]): string[] {
  return fields
    .filter((field) => field.checkVisibility({ visibilityProperty: true }))
    .map((field) => ('value' in field ? String(field.value) : (field.textContent ?? '')))
    .map((value) => value.trim().replace(/\s+/g, ' '))
    .filter(Boolean);
}
