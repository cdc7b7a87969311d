// Whether a field is for a secret. Both functions travel into pages as their source text.

/** Whether a name or label is a secret's. Names of the kind `loginPin` and `api_key` are read as their words. */
export function isSecretName(name: string, secrets: string): boolean {
  const words = name.replace(/([a-z\d])([A-Z])/g, '$1 $2').replace(/[^\p{L}\d]+/gu, ' ');
  // In India that is the postal code. Where it is a secret, the site shows dots.
  return new RegExp(secrets, 'i').test(words.replace(/\bpin ?code\b/gi, ' '));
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
  return [
    ...['name', 'id', 'aria-label', 'title', 'placeholder', 'data-testid', ...purpose].map(attribute),
    ...[...(labels ?? [])].map((label) => label.textContent),
    ...labelling.map((id) => (id && document.getElementById(id)?.textContent) || ''),
    before?.localName === 'label' ? before.textContent : '',
  ].some((name) => name !== '' && isName(name, names));
}
