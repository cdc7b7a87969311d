import type { FeatureContextBudget } from '#shared/policy/context/feature-context.ts';

/** The visible text of the page and its structure, in one evaluation. Values of sensitive fields are never read. */
export function readAskPage(
  isSecretField: (field: Element) => boolean,
  { limits, sensitive }: { limits: FeatureContextBudget<'askPage'>; sensitive: string },
) {
  const normalize = (text?: string | null) => (text ?? '').replace(/\s+/g, ' ').trim();
  const known = new Map<Element, boolean>();
  const sections: Record<string, unknown>[] = [];
  const seen = new Set<string>();
  let contextPartial = false;

  const isDisplayed = (element: Element, { display, visibility }: CSSStyleDeclaration) =>
    !element.hasAttribute('hidden') && display !== 'none' && visibility === 'visible';

  function isVisible(element: Element): boolean {
    if (!known.has(element)) {
      const style = getComputedStyle(element);
      const { width, height } = element.getBoundingClientRect();
      const isShown = isDisplayed(element, style) && style.opacity !== '0' && (width > 0 || height > 0);
      known.set(element, isShown && !element.closest('[aria-hidden="true"]'));
    }
    return known.get(element)!;
  }

  function firstVisible(root: ParentNode, selector: string, most: number): HTMLElement[] {
    const found: HTMLElement[] = [];
    for (const element of root.querySelectorAll<HTMLElement>(selector)) {
      if (isVisible(element) && found.push(element) === most) break;
    }
    return found;
  }

  const attribute = (element: Element, ...names: string[]) =>
    names.map((name) => normalize(element.getAttribute(name))).find(Boolean) ?? '';
  const textOf = (element: Element) =>
    isVisible(element)
      ? normalize(element.textContent) || attribute(element, 'aria-label', 'title', 'placeholder')
      : '';
  const roleOf = (element: Element) => element.getAttribute('role') || element.localName;
  const isDisabled = (element: Element) => element.matches(':disabled, [aria-disabled="true"]');
  /** A link's address. Files link to each other by one that leads there only from their page. */
  function webAddress(element: Element): URL | null {
    if (!(element instanceof HTMLAnchorElement) || !/^https?:$/.test(element.protocol)) return null;
    const isOfFile = element.host === location.host && /^file-.*\.localhost$/.test(location.hostname);
    return isOfFile ? null : new URL(element.href);
  }
  function labelsOf(control: HTMLElement): string {
    const labels = [...((control as HTMLInputElement).labels ?? [])];
    // A list within its label shows all its choices there.
    return labels
      .map((label) => normalize(label.innerText).replace(normalize(control.innerText), '').trim())
      .join(' ');
  }
  const nameOf = (control: HTMLElement) =>
    attribute(control, 'aria-label') ||
    labelsOf(control) ||
    attribute(control, 'title', 'placeholder') ||
    (isSecretField(control) ? '' : normalize(control.innerText));

  function add(type: string, value: string, further?: object): void {
    contextPartial ||= sections.length >= limits.sections;
    const text = value.slice(0, limits.sectionChars);
    const key = `${type}:${text || JSON.stringify(further ?? '').slice(0, 500)}`.toLowerCase();
    if (contextPartial || !(text || further) || seen.has(key)) return;
    seen.add(key);
    sections.push({ type, ...(text && { text }), ...further });
  }

  function addTable(table: Element): void {
    const cells = (root: Element, selector: string) =>
      [...root.querySelectorAll(selector)].map(textOf).filter(Boolean).slice(0, limits.columns);
    const headers = cells(table, 'thead th, thead td, tr:first-child th');
    const rows = firstVisible(table, 'tr', limits.rows)
      .map((row) => cells(row, 'th, td'))
      .filter((row) => row.length > 0);
    if (headers.length > 0 || rows.length > 0) add('table', '', { headers, rows });
  }

  function addForm(form: Element): void {
    const selector = 'input, textarea, select, button, [role="button"], [role="textbox"], [role="combobox"]';
    const fields = firstVisible(form, selector, limits.fields)
      .map((field) => {
        const { value, type, checked } = field as HTMLInputElement;
        const content = normalize(field.isContentEditable ? field.innerText : String(value ?? ''));
        const isPrivate = field.matches('input[type="file" i]') || isSecretField(field);
        const cut = (text: string) => text.slice(0, limits.fieldChars);
        return {
          role: roleOf(field),
          name: cut(nameOf(field)),
          // That it is filled in may be told.
          value: cut(isPrivate ? content && '•••' : content),
          ...((type === 'checkbox' || type === 'radio') && { checked }),
          disabled: isDisabled(field),
        };
      })
      .filter(({ name, value }) => name || value);
    if (fields.length > 0) add('form', '', { fields });
  }

  function addControl(control: HTMLElement): void {
    const name = nameOf(control);
    const url = webAddress(control);
    const href = url && { href: (url.origin + url.pathname).slice(0, 500) };
    if (name)
      add('control', name, {
        role: roleOf(control),
        ...href,
        ...(isDisabled(control) && { disabled: true }),
      });
  }

  /**
   * An element's children as they are drawn: what a web component shows, and what stands in a frame of the
   * same site.
   */
  function shownChildren(element: Element): readonly Node[] {
    if (element.shadowRoot) return [...element.shadowRoot.childNodes];
    const slotted = element.localName === 'slot' ? (element as HTMLSlotElement).assignedNodes() : [];
    if (element.localName !== 'iframe') return slotted.length > 0 ? slotted : [...element.childNodes];
    const frame = element as HTMLIFrameElement;
    const { width, height } = frame.getBoundingClientRect();
    if (frame.contentDocument?.body) return [frame.contentDocument.body];
    // Smaller ones count visits, or are buttons of other sites.
    hasUnreadFrame ||= width > 200 && height > 100;
    return [];
  }

  let hasUnreadFrame = false;
  function pageText(shown: Node): string {
    if (shown.nodeType === Node.TEXT_NODE) return (shown.textContent ?? '').replaceAll('\t', ' ');
    if (shown.nodeType !== Node.ELEMENT_NODE) return '';
    // A frame has classes of its own, so no test for them would hold.
    const node = shown as Element;
    if (node.matches(`script, style, noscript, template, ${sensitive}`)) return '';
    if (node.matches('textarea, [contenteditable]') && isSecretField(node)) return '';
    const style = getComputedStyle(node);
    if (!isDisplayed(node, style)) return '';
    if (node.localName === 'br') return '\n';
    // What stood in it at first is of no interest.
    if (node.localName === 'textarea') return `${(node as HTMLTextAreaElement).value}\n`;
    const inner = shownChildren(node).map(pageText).join('');
    let content = inner.trim() ? inner : attribute(node, 'aria-label', 'title') || inner;
    const url = content.trim() && webAddress(node);
    if (url) content += ` (${url.href})`;
    // Mailboxes show people by name only.
    const mailAddress = attribute(node, 'email');
    if (mailAddress.includes('@')) content += ` <${mailAddress}>`;
    if (node.matches('td, th')) return `${content}\t`;
    return ['block', 'flex', 'grid', 'table-row', 'list-item'].includes(style.display)
      ? `\n${content}\n`
      : content;
  }

  const all = (selector: string, most: number) => firstVisible(document, selector, most);
  for (const heading of all('h1, h2, h3, h4, h5, h6', limits.headings)) {
    add('heading', textOf(heading), { level: Number(heading.localName[1]) });
  }
  for (const region of all('nav, [role="navigation"]', limits.navigation)) add('navigation', textOf(region));
  all('table', limits.tables).forEach(addTable);
  all('form, [role="form"]', limits.forms).forEach(addForm);
  for (const alert of all(
    '[role="dialog"], [aria-modal="true"], [role="alert"], [role="status"]',
    limits.alerts,
  )) {
    add('dialog_or_alert', textOf(alert));
  }
  const controls =
    'a[href], button, input, textarea, select, [role="button"], [role="link"], [role="menuitem"]';
  all(controls, limits.controls).forEach(addControl);

  const visibleText = pageText(document.body)
    .replace(/ +/g, ' ')
    // Between the cells of a row.
    .replace(/ ?\t[ \t]*/g, '\t')
    .replace(/[ \t]?\n[ \t]?/g, '\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
  // One character too many tells that there was more.
  return {
    visibleText: visibleText.slice(0, limits.textChars + 1),
    sections,
    contextPartial: contextPartial || hasUnreadFrame,
  };
}
