import type { EditorSelection, Point } from '#shared/browser/computer-action.ts';

/** A place in the viewport, or null for the element that has the focus. */
type Place = Point | null;

export type ReadingTarget =
  | { readonly kind: 'search_field' | 'other' }
  | { readonly kind: 'link' | 'search_button'; readonly navigates: boolean };

/** What an action would touch, as far as a run that only reads cares. A link or button must stay in the origin. */
export function findReadingTarget({ at, origin }: { at: Place; origin: string }): ReadingTarget | null {
  const controls = 'a, input, button, [role="button"], [contenteditable]:not([contenteditable="false"])';
  const element = at ? document.elementFromPoint(at.x, at.y)?.closest(controls) : document.activeElement;
  if (!element) return null;
  const isGetForm = (form: HTMLFormElement | null) => form?.getAttribute('method')?.toLowerCase() === 'get';
  const ownAddress = (reference: string | null | undefined) => {
    const url = URL.parse(reference ?? '', document.baseURI);
    return url?.origin === origin && /^https?:$/.test(url.protocol) ? url : null;
  };

  if (element instanceof HTMLInputElement) {
    const { disabled, readOnly, type, form } = element;
    const isOpen = !disabled && !readOnly && !['password', 'hidden', 'file'].includes(type);
    if (isOpen && (type === 'search' || isGetForm(form))) return { kind: 'search_field' };
  } else if (element instanceof HTMLAnchorElement) {
    const url = element.hasAttribute('href') ? ownAddress(element.href) : null;
    const isPlain = !element.matches('[download], [onclick]') && ['', '_self'].includes(element.target);
    if (url && isPlain)
      return { kind: 'link', navigates: url.href !== location.href && !url.href.includes('#') };
  } else if (element instanceof HTMLButtonElement && element.type === 'submit' && isGetForm(element.form)) {
    if (ownAddress(element.form?.getAttribute('action'))) return { kind: 'search_button', navigates: true };
  }
  return { kind: 'other' };
}

export type FillingTarget = 'protected' | 'submit' | 'editable' | 'other';

/** What an action would touch in a form that is filled in and never sent. */
export function findFillingTarget({ at, sensitive }: { at: Place; sensitive: string }): FillingTarget {
  const controls =
    'input, textarea, select, button, [role="button"], [role="option"], [contenteditable]:not([contenteditable="false"])';
  const element = at ? document.elementFromPoint(at.x, at.y)?.closest(controls) : document.activeElement;
  const closed = `:disabled, ${sensitive}, input[type="file" i], input[type="hidden" i]`;
  if (!element || element.matches(closed)) return 'protected';
  const type = ((element as HTMLInputElement).type ?? element.getAttribute('type') ?? '').toLowerCase();
  if (element.matches('button, input, [role="button"]') && ['submit', 'image'].includes(type))
    return 'submit';
  const editors = 'input:not([type="button" i]), textarea, select, [contenteditable="true"]';
  return element.matches(editors) ? 'editable' : 'other';
}

/** The element of an action, with all that a reviewer is shown of it and that an approval is tied to. */
export interface ComputerActionTarget {
  readonly tag: string;
  readonly id: string;
  readonly selector: string;
  readonly documentTime: number;
  readonly editable: boolean;
  readonly selection: EditorSelection | null;
  readonly type: string | null;
  readonly label: string | null;
  readonly text: string;
  readonly value: string | null;
  /** The value is the person's secret. */
  readonly secret: boolean;
  readonly href: string | null;
  readonly target: string | null;
  readonly download: boolean;
  readonly disabled: boolean;
  readonly protectedField: boolean;
  readonly context: string;
  readonly box: Point & { readonly width: number; readonly height: number };
}

export function findActionTarget(
  isSecretField: (field: Element) => boolean,
  query: { at: Place; selector?: string; sensitive: string },
): ComputerActionTarget | null {
  function find(): Element | null {
    if (query.selector) return document.querySelector(query.selector);
    if (!query.at) return document.activeElement;
    const hit = document.elementFromPoint(query.at.x, query.at.y);
    const control = hit?.closest(
      `a, button, input, textarea, select, canvas, svg, [role="button"], [role="option"], [role="tab"],
      [role="gridcell"], [contenteditable]:not([contenteditable="false"])`,
    );
    // An icon stands for the link or button that it is in, so that this one's address and state are checked.
    if (control) return (control.matches('svg') && control.closest('a, button')) || control;
    return hit && !hit.matches('html, body') && getComputedStyle(hit).cursor === 'pointer' ? hit : null;
  }

  function pathTo(element: Element): string {
    const byId = element.id && `#${CSS.escape(element.id)}`;
    if (byId && document.querySelectorAll(byId).length === 1) return byId;
    const parent = element.parentElement;
    const name = CSS.escape(element.localName);
    if (!parent) return name;
    return `${pathTo(parent)} > ${name}:nth-child(${[...parent.children].indexOf(element) + 1})`;
  }

  function selectionIn(editor: HTMLInputElement): EditorSelection {
    if (editor.matches('input, textarea')) {
      return { start: editor.selectionStart ?? undefined, end: editor.selectionEnd ?? undefined };
    }
    const lengthUpTo = (node?: Node | null, offset = 0) => {
      if (!node || !editor.contains(node)) return undefined;
      const range = document.createRange();
      range.setStart(editor, 0);
      range.setEnd(node, offset);
      return range.toString().length;
    };
    const selection = getSelection();
    return {
      start: lengthUpTo(selection?.anchorNode, selection?.anchorOffset),
      end: lengthUpTo(selection?.focusNode, selection?.focusOffset),
    };
  }

  const element = find() as HTMLInputElement | null;
  if (!element) return null;
  const takesText =
    element.isContentEditable ||
    element.matches('textarea') ||
    (element.matches('input') && ['text', 'search', 'email', 'url', 'tel'].includes(element.type));
  const editable = takesText && !element.readOnly;
  const protectedField = element.matches(`${query.sensitive}, input[type="file" i]`);
  const around = element.closest('article, li, [role="row"], form') ?? element.parentElement?.parentElement;
  const reference = element.getAttribute('href');
  const { x, y, width, height } = element.getBoundingClientRect();
  return {
    tag: element.tagName,
    id: element.id,
    selector: pathTo(element),
    documentTime: performance.timeOrigin,
    editable,
    selection: editable ? selectionIn(element) : null,
    type: element.getAttribute('type'),
    label: element.getAttribute('aria-label'),
    text: element.innerText ?? '',
    value: protectedField ? null : (element.value ?? null),
    secret: Boolean(element.value) && isSecretField(element),
    href: reference === null ? null : (URL.parse(reference, document.baseURI)?.href ?? reference),
    target: element.getAttribute('target'),
    download: element.hasAttribute('download'),
    disabled: element.matches(':disabled'),
    protectedField,
    context: (around as HTMLElement | null | undefined)?.innerText?.slice(0, 5000) ?? '',
    box: { x, y, width, height },
  };
}
