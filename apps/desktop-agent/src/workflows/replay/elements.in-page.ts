// What a replay reads of elements inside their page.
import type { RecordedTarget } from '#shared/workflows/recording.ts';

export function firstLabels(elements: Element[], most: number): string[] {
  return elements
    .slice(0, most)
    .map((one) => one.getAttribute('aria-label') || (one as HTMLElement).innerText || one.textContent || '');
}

/** The places of the links that lead to this very address. */
export function linksTo(links: Element[], address: string): number[] {
  return [...links.keys()].filter((place) => (links[place] as HTMLAnchorElement).href === address);
}

/**
 * Where a click only closes the list that lies over the element: as near to that as possible, since a click farther away
 * may close the dialog, too. Null when something else covers it. What says "Loading" goes away by itself.
 */
export function placeBesideList(element: Element): { x: number; y: number } | null {
  const LISTS = '[role="listbox"], [role="tree"], [role="menu"], input[type="checkbox"]';
  const box = element.getBoundingClientRect();
  let cover = document.elementFromPoint(box.x + box.width / 2, box.y + box.height / 2);
  if (!cover || cover.contains(element)) return null;
  while (cover.parentElement && !cover.parentElement.contains(element)) cover = cover.parentElement;
  if (!cover.matches(LISTS) && !cover.querySelector(LISTS)) return null;
  const places = new Map<Element | null, { x: number; y: number }>();
  for (let y = innerHeight - 5; y > 0; y -= 10)
    for (let x = innerWidth - 5; x > 0; x -= 10) places.set(document.elementFromPoint(x, y), { x, y });
  for (let holder = element.parentElement; holder; holder = holder.parentElement) {
    if (holder.matches('dialog, [role="dialog"]')) return null;
    const place = places.get(holder);
    const isControl = holder.closest('a, button, label') || getComputedStyle(holder).cursor === 'pointer';
    if (place && !isControl) return place;
  }
  return null;
}

/** Whether a click at this place of the element would meet no control that stands in it. */
export function isFreeAt(element: Element, { x, y } = { x: 0.5, y: 0.5 }): boolean {
  const box = element.getBoundingClientRect();
  const at = document.elementFromPoint(box.x + x * box.width, box.y + y * box.height);
  const control = at?.closest('a, button, input, select, textarea, summary, label, [role], [tabindex]');
  return Boolean(at) && (!control || control.contains(element));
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

/**
 * What stands in a field, and how it takes text: by keys, as a whole, or as an editor, which then has the caret at
 * its end. A caret that is there stays, with the format that was chosen for what comes next.
 */
export function takeUpField(element: Element): { kind: 'keys' | 'value' | 'editor'; written: string } {
  const field = element as HTMLInputElement;
  if (!field.isContentEditable) {
    const takesKeys = field.localName === 'textarea' || /^(text|search|tel|url)$/.test(field.type);
    return { kind: takesKeys ? 'keys' : 'value', written: field.value ?? '' };
  }
  field.focus();
  const selection = getSelection();
  const caret = selection?.rangeCount ? selection.getRangeAt(0) : null;
  const after = document.createRange();
  after.selectNodeContents(field);
  if (caret && field.contains(caret.endContainer)) after.setStart(caret.endContainer, caret.endOffset);
  if (!caret?.collapsed || !field.contains(caret.endContainer) || after.toString().trim()) {
    selection?.selectAllChildren(field);
    selection?.collapseToEnd();
  }
  return { kind: 'editor', written: field.innerText };
}

export function textInField(element: Element): string {
  return (element as HTMLTextAreaElement).value ?? (element as HTMLElement).innerText;
}

/**
 * What was typed, chosen or ticked in an element. Another choice unmakes that of a radio button, which tells
 * nothing.
 */
export function enteredIn(element: Element): string {
  const field = element as HTMLInputElement;
  if (field.isContentEditable) return field.innerText.trim();
  if (field.type === 'checkbox') return field.checked ? 'on' : 'off';
  return field.type === 'radio' ? '' : String(field.value ?? '');
}

/** Selects letters of an editor, blanks not counted. */
export function selectLetters(editor: Element, { from, to }: { from: number; to: number }): void {
  const range = document.createRange();
  range.selectNodeContents(editor);
  const texts = document.createTreeWalker(editor, NodeFilter.SHOW_TEXT);
  let letter = 0;
  while (texts.nextNode()) {
    const node = texts.currentNode as Text;
    for (const [place, sign] of node.data.split('').entries()) {
      if (/[\s\u200b]/.test(sign)) continue;
      if (letter === from) range.setStart(node, place);
      if (++letter === to) range.setEnd(node, place + 1);
    }
  }
  (editor as HTMLElement).focus();
  getSelection()?.removeAllRanges();
  getSelection()?.addRange(range);
}

/** Selects what stands between a letter and the next one, or puts the caret there. */
export function selectGap(editor: Element, { after, isCaret }: { after: number; isCaret: boolean }): void {
  const range = document.createRange();
  const texts = document.createTreeWalker(editor, NodeFilter.SHOW_TEXT);
  let letter = 0;
  while (texts.nextNode()) {
    const node = texts.currentNode as Text;
    for (const [place, sign] of node.data.split('').entries()) {
      if (/[\s\u200b]/.test(sign)) continue;
      if (letter === after) range.setEnd(node, place);
      if (++letter === after) range.setStart(node, place + 1);
    }
  }
  if (isCaret) range.collapse(true);
  (editor as HTMLElement).focus();
  getSelection()?.removeAllRanges();
  getSelection()?.addRange(range);
}

/** What kind of control it is, in the recorder's words; nothing for one that stands beside a password. */
export function kindOf(element: Element): string {
  if (element.closest('form')?.querySelector('[type="password" i]')) return '';
  return element.matches('input, button')
    ? `${element.localName} ${(element as HTMLInputElement).type}`
    : element.localName;
}

/** The address to which a link leads; empty for anything else. */
export const linkedFrom = (element: Element): string =>
  element.closest<HTMLAnchorElement>('a[href]')?.href ?? '';

/** Whether the site had the document that was asked for. An error has a page as well. */
export function wasFound(): boolean {
  const [loading] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[];
  return !loading || loading.responseStatus < 400;
}

/** Whether a click on the element, or Enter in it, sends a form by POST. */
export function postsForm(element: Element, byEnter: boolean): boolean {
  const control = element.closest<HTMLInputElement>('button, input');
  const { form, type } = control ?? {};
  const method = control?.getAttribute('formmethod') ?? form?.getAttribute('method') ?? '';
  const submits = type === 'submit' || type === 'image' || (byEnter && control?.localName === 'input');
  return Boolean(form) && submits && method.toLowerCase() === 'post';
}

/**
 * Whether the document asks somebody to sign in. A form that changes a password or a profile does not. Where the
 * address says nothing of a sign-in, only a password counts.
 */
export function showsSignInField(_root: Element, onlyPassword: boolean): boolean {
  const fields = [...document.querySelectorAll('input')].filter(
    (field) =>
      field.checkVisibility({ visibilityProperty: true }) &&
      /^(text|email|tel|password|number)$/.test(field.type),
  );
  const has = (token: string) => fields.some((field) => field.getAttribute('autocomplete')?.includes(token));
  const passwords = fields.filter(({ type }) => type === 'password').length;
  if (has('new-password') || passwords > 1) return false;
  if (onlyPassword) return passwords === 1;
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
    const row = /^(checkbox|radio)$/.test(field.type) && field.closest('li, tr, [role="row"]');
    return [
      field.getAttribute('aria-label'),
      named.map((id) => document.getElementById(id)?.textContent ?? '').join(' '),
      [...(field.labels ?? [])].map(ownText).join(' '),
      before?.tagName === 'LABEL' ? ownText(before) : '',
      field.getAttribute('placeholder'),
      row ? ownText(row) : '',
      ...['data-testid', 'name', 'id'].map((name) => field.getAttribute(name)),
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

  // Most buttons have only their words. A replay takes what stands in that place if it still says the same.
  const wordsOf = (one: Element) => ((one as HTMLElement).innerText ?? '').trim();
  const words = wordsOf(element);
  const isField = /^(input|textarea|select)$/.test(tag) || (element as HTMLElement).isContentEditable;
  const isOnly = () =>
    [...document.querySelectorAll(tag)].filter((one) => wordsOf(one) === words).length === 1;
  if (!selector && (isField || !words || words.length > 160 || !isOnly())) return null;
  const path: string[] = [];
  for (let one = element; one.parentElement; one = one.parentElement) {
    const alike = [...one.parentElement.children].filter(({ localName }) => localName === one.localName);
    path.unshift(one.localName + (alike.length > 1 ? `:nth-of-type(${alike.indexOf(one) + 1})` : ''));
  }
  const place = path.join(' > ');
  return {
    ...(selector ? { selector } : { selector: place, selectors: [place] }),
    pageUrl: location.href,
    label: element.getAttribute('aria-label') || words.slice(0, 160),
    control: {
      tag,
      inputType: type,
      autocomplete,
      formMethod: form?.getAttribute('method') ?? (form ? 'get' : ''),
      ...(required && { required }),
      ...(form && type === 'submit' && { submit: true }),
    },
  };
}
