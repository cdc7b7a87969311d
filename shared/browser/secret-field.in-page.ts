// Whether a field is for a secret. Both functions travel into pages as their source text.

/** Whether a name or label is a secret's. Names of the kind `loginPin` and `api_key` are read as their words. */
export function isSecretName(name: string, secrets: string): boolean {
  const words = name.replace(/([a-z\d])([A-Z])/g, '$1 $2').replace(/[^\p{L}\d]+/gu, ' ');
  // In India that is the postal code. Where it is a secret, the site shows dots. Fields for tags call each of them a token.
  const others = /\b(?:pin ?code|pin title|token name|form token (?:field|input)|secret santa)\b/gi;
  return new RegExp(secrets, 'i').test(words.replace(others, ' '));
}

/** `fields` is the selector of those that are marked as secret, `names` the pattern for `isName`. */
export function judgeField(
  field: Element,
  { fields, names }: { readonly fields: string; readonly names: string },
  isName: typeof isSecretName,
): boolean {
  if (field.matches(fields)) return true;
  const { type, labels, isContentEditable } = field as HTMLInputElement;
  const isToggle = /^(?:checkbox|radio|button|submit|reset|image|file|range|color)$/.test(type);
  if (!(field.matches('textarea') || isContentEditable || (field.matches('input') && !isToggle)))
    return false;
  const dots = getComputedStyle(field).getPropertyValue('-webkit-text-security');
  if (dots && dots !== 'none') return true;

  const attribute = (name: string) => field.getAttribute(name) ?? '';
  const purpose = field.matches('[role="combobox" i]') ? [] : ['autocomplete'];
  const before = field.previousElementSibling;
  const labelling = attribute('aria-labelledby').split(/\s+/);

  const FIELDS = 'input:not([type="hidden" i]), textarea, select';
  const fieldsIn = (part: ParentNode) => [...part.querySelectorAll<HTMLInputElement>(FIELDS)];
  /** A code that is typed into a box for each of its digits. A puzzle has more of them. */
  function isBoxOfCode(): boolean {
    if ((field as HTMLInputElement).maxLength !== 1) return false;
    const all = fieldsIn(field.getRootNode() as ParentNode);
    const isBox = (at: number) => all[at]?.maxLength === 1;
    let first = all.indexOf(field as HTMLInputElement);
    let end = first;
    while (isBox(first - 1)) first -= 1;
    while (isBox(end)) end += 1;
    return end - first >= 4 && end - first <= 10;
  }

  /**
   * The words of a label, without what stands in a field around which it is written: a letter may speak of a
   * password.
   */
  const wordsOf = (label: Element | null | undefined) =>
    [...(label?.querySelectorAll('textarea, select, [contenteditable]') ?? [])].reduce(
      (words, { textContent }) => words.replace(textContent ?? '', ' '),
      label?.textContent ?? '',
    );
  const isOfOther = (part: Element) =>
    part.matches(FIELDS) ||
    fieldsIn(part).length > 0 ||
    [part, ...part.querySelectorAll('label')].some((label) => (label as HTMLLabelElement).control);
  /** What people read as the label of a field that has none: the words before it, with no other field between. */
  function wordsBefore(): string {
    let part = field;
    for (let depth = 0; depth < 4 && !part.matches('form, tr, body'); depth += 1) {
      for (let node = part.previousSibling; node; node = node.previousSibling) {
        const element = node.nodeType === Node.ELEMENT_NODE ? (node as Element) : null;
        if (element && (isOfOther(element) || (attribute('placeholder') && element.matches('h1, h2, h3'))))
          return '';
        const isAside = element?.matches('a, button, script, style, [role="button"]');
        const words = (node.nodeType !== Node.COMMENT_NODE && !isAside && node.textContent?.trim()) || '';
        // A sentence tells something else: "Forgot your password? Enter your address."
        if (words) return words.length > 50 || /[.?!]$/.test(words) ? '' : words;
      }
      if (!part.parentElement || fieldsIn(part.parentElement).length > 1) return '';
      part = part.parentElement;
    }
    return '';
  }
  function columnName(): string {
    const cell = field.closest('td');
    const head = cell?.closest('table')?.rows[0];
    return (head && fieldsIn(head).length === 0 && head.cells[cell.cellIndex]?.textContent) || '';
  }
  const hasLabel =
    isContentEditable ||
    /^(?:email|search|url)$/.test(type) ||
    Boolean(labels?.length || attribute('aria-label') || attribute('aria-labelledby') || attribute('title'));

  if (isBoxOfCode()) return true;
  return [
    ...['name', 'id', 'aria-label', 'title', 'placeholder', 'data-testid', ...purpose].map(attribute),
    ...[...(labels ?? [])].map(wordsOf),
    ...labelling.map((id) => (id ? wordsOf(document.getElementById(id)) : '')),
    before?.localName === 'label' ? wordsOf(before) : '',
    ...(hasLabel ? [] : [wordsBefore(), columnName()]),
  ].some((name) => name !== '' && isName(name, names));
}
