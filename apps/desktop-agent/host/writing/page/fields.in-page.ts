import type { FieldRect, WritingFieldMetadata } from '#shared/writing/editor.ts';

/** An element that somebody can write in. Of a rich editor it is the outermost one that can be edited. */
export type FieldHandle =
  | { readonly kind: 'textarea'; readonly element: HTMLTextAreaElement }
  | { readonly kind: 'input'; readonly element: HTMLInputElement }
  | { readonly kind: 'contenteditable'; readonly element: HTMLElement };

/** The field that somebody writes in, as far as changes need it. */
export type ChangingField = FieldHandle & {
  /** Counts its edits, also our own. */
  revision: number;
  /** We change it ourselves. */
  applying: boolean;
};

export type Fields = ReturnType<typeof createFields>;

/**
 * Finds the fields of a page and says what they are, never what they hold. Whether one may be used is the host's
 * decision.
 *
 * Runs in websites as source text.
 */
export function createFields() {
  const MOST_CHARACTERS = 1_000_000_000;

  function fieldAt(node: unknown): FieldHandle | undefined {
    if (node instanceof HTMLTextAreaElement) return { kind: 'textarea', element: node };
    if (node instanceof HTMLInputElement) return { kind: 'input', element: node };
    if (!(node instanceof HTMLElement) || !node.isContentEditable) return undefined;
    let element = node;
    while (element.parentElement?.isContentEditable) element = element.parentElement;
    return { kind: 'contenteditable', element };
  }

  /** What has the keyboard, also inside of open shadow trees. */
  function focusedElement(): Element | null {
    // A body counts as active in a frame that nobody is in, too, and some editors write in one.
    if (document.activeElement === document.body && isFrameLeft()) return null;
    return focusedIn(document);
  }

  function focusedIn({ activeElement }: Document): Element | null {
    let focused = activeElement;
    while (focused?.shadowRoot?.activeElement) focused = focused.shadowRoot.activeElement;
    return focused;
  }

  /** What has the keyboard in the whole page, whichever of its frames that is in. */
  function keyboardHolder(): Element | null {
    let focused = focusedIn((window.top ?? window).document);
    for (;;) {
      const inner = (focused as HTMLIFrameElement | null)?.contentDocument;
      if (!inner) return focused;
      focused = focusedIn(inner);
    }
  }

  function isFrameLeft(): boolean {
    const frame = window.frameElement;
    return frame !== null && (frame.getRootNode() as Document | ShadowRoot).activeElement !== frame;
  }

  function hasBox(element: Element): boolean {
    return element.getClientRects().length > 0;
  }

  /**
   * Whether an element only catches the keys. Some editors draw their text elsewhere, and clip the text area to
   * nothing.
   */
  function isClippedAway({ kind, element }: FieldHandle): boolean {
    if (kind !== 'textarea') return false;
    for (let around = element.parentElement; around; around = around.parentElement)
      if (
        hasBox(around) &&
        around.getBoundingClientRect().height === 0 &&
        getComputedStyle(around).overflowY !== 'visible'
      )
        return true;
    return false;
  }

  function describe(field: FieldHandle): WritingFieldMetadata {
    const { kind, element } = field;
    const style = getComputedStyle(element);
    const attribute = (name: string) => element.getAttribute(name) ?? '';
    const word = (name: string) => attribute(name).trim().toLowerCase();
    const [autocomplete, inputMode] = [attribute('autocomplete'), attribute('inputmode')];
    const security = style.getPropertyValue('-webkit-text-security');
    return {
      tag: kind,
      visible: hasBox(element) && style.visibility !== 'hidden' && !isClippedAway(field),
      ...(kind === 'input' && { type: (element.type || 'text').toLowerCase().slice(0, 24) }),
      ...(autocomplete && { autocomplete: autocomplete.slice(0, 200) }),
      ...(inputMode && { inputMode: inputMode.slice(0, 24) }),
      // How high a rich editor is now says nothing: many grow with their text.
      singleLine: word('aria-multiline') === 'false' || (kind === 'textarea' && element.rows === 1),
      searchField:
        element.closest('search, [role~="search" i], [role~="searchbox" i]') !== null ||
        word('inputmode') === 'search' ||
        word('enterkeyhint') === 'search',
      ...(kind !== 'contenteditable' && { readOnly: element.readOnly, disabled: element.disabled }),
      ...(kind !== 'contenteditable' &&
        element.maxLength >= 0 &&
        element.maxLength < MOST_CHARACTERS && { maxLength: element.maxLength }),
      ...(!element.spellcheck && { spellcheck: false }),
      ...(security && security !== 'none' && { masked: true }),
      hasCredentialSibling: isBesidePassword(element),
    };
  }

  function isBesidePassword(element: HTMLElement): boolean {
    const form = 'form' in element ? element.form : element.closest('form');
    const root = element.getRootNode() as Document | ShadowRoot;
    return [...new Set([document, root])]
      .flatMap((each) => [...each.querySelectorAll<HTMLInputElement>('input[type="password"]')])
      .some((password) => (form && password.form === form) || hasBox(password));
  }

  /** Where an element lies, in the pixels of the top page, through all frames around it. */
  function geometry(element: Element): FieldRect {
    let { left, top, width, height } = element.getBoundingClientRect();
    for (let place: Window = window; place !== place.top; place = place.parent) {
      const frame = place.frameElement as HTMLElement | null;
      if (!frame) break;
      const box = frame.getBoundingClientRect();
      const across = frame.offsetWidth ? box.width / frame.offsetWidth : 1;
      const down = frame.offsetHeight ? box.height / frame.offsetHeight : 1;
      left = box.left + (left + frame.clientLeft) * across;
      top = box.top + (top + frame.clientTop) * down;
      width *= across;
      height *= down;
    }
    return { left, top, width, height };
  }

  return { fieldAt, focusedElement, keyboardHolder, hasBox, describe, geometry };
}
