// What a replay reads of elements inside their page.
import type { RecordedTarget } from '#shared/workflows/recording.ts';

/** What a control is called. With `labels`, as the recorder does it, a field's label elements count too. */
export function elementLabel(element: Element, labels: boolean): string {
  const textOf = (one: Element | null) => (one as HTMLElement | null)?.innerText || one?.textContent || '';
  const named = (element.getAttribute('aria-labelledby') ?? '').split(/\s+/).filter(Boolean);
  const sources = [
    element.getAttribute('aria-label'),
    named.map((id) => document.getElementById(id)?.textContent ?? '').join(' '),
    labels ? [...((element as HTMLInputElement).labels ?? [])].map(textOf).join(' ') : '',
    element.getAttribute('title'),
    textOf(element),
  ];
  return sources.map((text) => (text ?? '').replace(/\s+/g, ' ').trim()).find(Boolean) ?? '';
}

export function firstLabels(elements: Element[], most: number): string[] {
  return elements
    .slice(0, most)
    .map((one) => one.getAttribute('aria-label') || (one as HTMLElement).innerText || one.textContent || '');
}

/** Whether the element can be used. With `click` it then is clicked, where no pointer can get to it. */
export function isUsable(element: Element, click: boolean): boolean {
  const isDisabled =
    (element as HTMLButtonElement).disabled || element.getAttribute('aria-disabled') === 'true';
  if (!element.isConnected || isDisabled) return false;
  if (click) {
    element.scrollIntoView({ block: 'center', inline: 'center' });
    (element as HTMLElement).click();
  }
  return true;
}

/** Whether the document asks somebody to sign in. A form that changes a password or a profile does not. */
export function showsSignInField(): boolean {
  const fields = [...document.querySelectorAll('input')].filter(
    (field) =>
      field.checkVisibility({ visibilityProperty: true }) &&
      /^(text|email|tel|password|number)$/.test(field.type),
  );
  const has = (token: string) => fields.some((field) => field.getAttribute('autocomplete')?.includes(token));
  const passwords = fields.filter(({ type }) => type === 'password').length;
  if (has('new-password') || passwords > 1) return false;
  const [only, other] = fields;
  const asksForName =
    only && !other && (only.type === 'email' || /user|login|mail|identifier/i.test(only.name + only.id));
  return (
    passwords === 1 || has('one-time-code') || Boolean((asksForName || has('username')) && fields.length <= 2)
  );
}

export interface RecordedFormField {
  readonly label: string;
  readonly tag: string;
  readonly type: string | null;
  readonly value: string;
  readonly selectedLabels?: string[];
  readonly checked?: boolean;
  readonly disabled: boolean;
}

/** The visible fields and what they hold, without any that looks as if it held a secret. */
export function readFormState(isSecretField: (field: Element) => boolean): RecordedFormField[] {
  const tidy = (text: string | null | undefined) => (text ?? '').replace(/\s+/g, ' ').trim();

  function ownText(label: Element): string {
    const copy = label.cloneNode(true) as Element;
    for (const control of copy.querySelectorAll('input, textarea, select, button, [contenteditable]'))
      control.remove();
    return tidy(copy.textContent);
  }

  function namesOf(field: HTMLInputElement): string[] {
    const before = field.previousElementSibling;
    const named = (field.getAttribute('aria-labelledby') ?? '').split(/\s+/).filter(Boolean);
    return [
      field.getAttribute('aria-label'),
      named.map((id) => document.getElementById(id)?.textContent ?? '').join(' '),
      [...(field.labels ?? [])].map(ownText).join(' '),
      before?.tagName === 'LABEL' ? ownText(before) : '',
      ...['placeholder', 'data-testid', 'name', 'id'].map((name) => field.getAttribute(name)),
    ].map(tidy);
  }

  function isShown(field: HTMLInputElement): boolean {
    const { width, height } = field.getBoundingClientRect();
    const { visibility, opacity } = getComputedStyle(field);
    const isHidden =
      visibility !== 'visible' || opacity === '0' || field.closest('[aria-hidden="true"], [inert]');
    return width > 0 && height > 0 && !isHidden;
  }

  function mayBeRead(field: HTMLInputElement): boolean {
    return !/^(file|hidden|submit|button|reset|image)$/.test(field.type) && !isSecretField(field);
  }

  const all = 'input, textarea, select, [contenteditable]:not([contenteditable="false" i])';
  return [...document.querySelectorAll<HTMLInputElement>(all)]
    .filter((field) => isShown(field) && mayBeRead(field))
    .slice(0, 100)
    .map((field) => ({
      label: (namesOf(field).find(Boolean) ?? '').slice(0, 160),
      tag: field.localName,
      type: field.type || null,
      value: tidy(field.isContentEditable ? field.innerText : field.value).slice(0, 2000),
      ...(field instanceof HTMLSelectElement && {
        selectedLabels: [...field.selectedOptions].map((option) => tidy(option.textContent)),
      }),
      ...(/^(checkbox|radio)$/.test(field.type) && { checked: field.checked }),
      disabled: Boolean(field.disabled),
    }));
}

/** The control that is under a point, or else the focused element. */
export function elementActedOn(point: { x: number; y: number } | null): Element | null {
  if (!point) return document.activeElement;
  const element = document.elementFromPoint(point.x, point.y);
  return element?.closest('a, button, input, [role="button"]') ?? element;
}

/** How a repaired recording finds the element again; null when it can't, or must not. */
export function describeForRepair(element: Element, types: boolean): RecordedTarget | null {
  const { type = '', autocomplete = '', required, form } = element as HTMLInputElement;
  const tag = element.localName;
  if (
    /^(password|file)$/.test(type) ||
    /one-time-code|(^|\s)cc-/i.test(element.getAttribute('autocomplete') ?? '')
  ) {
    return null;
  }
  if (types && tag !== 'input' && tag !== 'textarea') return null;
  const by = (name: string) =>
    element.getAttribute(name) && `${tag}[${name}=${JSON.stringify(element.getAttribute(name))}]`;
  const selector = [
    element.id && `#${CSS.escape(element.id)}`,
    by('aria-label'),
    by('name'),
    tag === 'a' && by('href'),
  ].find((one) => one && document.querySelectorAll(one).length === 1);
  if (!selector) return null;
  return {
    selector,
    pageUrl: location.href,
    label: element.getAttribute('aria-label') || ((element as HTMLElement).innerText ?? '').slice(0, 160),
    control: {
      ...{
        tag,
        inputType: type,
        autocomplete,
        formMethod: form?.getAttribute('method') ?? (form ? 'get' : ''),
      },
      ...(required && { required }),
      ...(form && type === 'submit' && { submit: true }),
    },
  };
}
