import type { ConsentControl, ConsentQuestion } from '#shared/privacy/consent.ts';
import type { ConsentWorld } from './marks.ts';

export type FoundControl = ConsentControl;

/** An overlay with something to press. What it says is for others to judge. */
export interface FoundPrompt extends ConsentQuestion {
  readonly id: string;
}

/**
 * Finds and marks the overlays of a document that may ask for consent, the uppermost first. It looks at their build
 * alone and knows no language. Null without any. Ids begin with `prefix` and are good until the next search.
 */
export function findPrompts(prefix: string): FoundPrompt[] | null {
  const MAX_CANDIDATES = 4;
  const MAX_CONTROLS = 12;
  const MAX_DIALOG_TEXT = 1500;
  const MIN_TEXT_FOR_SINGLE_CONTROL = 60;
  /** The most elements whose cursor is looked at, which takes long. */
  const MAX_FOR_POINTERS = 600;
  const PROMPT = 'data-orvanta-consent-prompt';
  const CONTROL = 'data-orvanta-consent-control';
  const DIALOG = '[role=dialog], [role=alertdialog], [aria-modal=true], dialog';
  const SWITCH = '[role=switch], [role=checkbox], input[type=checkbox i]';
  const PRESSABLE = `button, [role=button], [role=link], input[type=button i], input[type=submit i], a[href], ${SWITCH}`;
  const SILENT = ['SCRIPT', 'STYLE', 'NOSCRIPT', 'TEMPLATE'];

  type Root = Document | ShadowRoot;
  const rootsOf = (root: Root): Root[] => [
    root,
    ...[...root.querySelectorAll('*')].flatMap(({ shadowRoot }) => (shadowRoot ? rootsOf(shadowRoot) : [])),
  ];
  const roots = rootsOf(document);
  const collapse = (text: string | null | undefined) => (text ?? '').replace(/\s+/g, ' ').trim();

  function parentOf(element: Element): Element | null {
    const root = element.parentElement ? undefined : element.getRootNode();
    return root instanceof ShadowRoot ? root.host : element.parentElement;
  }
  function isWithin(element: Element | null, test: (ancestor: Element) => boolean): boolean {
    for (let at = element; at; at = parentOf(at)) if (test(at)) return true;
    return false;
  }

  /** Whether an element can be seen. A banner may still be sliding in, so neither its opacity nor its place counts. */
  function isVisible(element: Element): boolean {
    const { width, height } = element.getBoundingClientRect();
    if (width < 2 || height < 2) return false;
    const { display, visibility } = getComputedStyle(element);
    return display !== 'none' && visibility !== 'hidden';
  }

  /** All elements below one in the order of reading, through open shadow roots. */
  function descendantsOf(element: Element, found: Element[] = []): Element[] {
    for (const child of [...(element.shadowRoot?.children ?? []), ...element.children]) {
      found.push(child);
      descendantsOf(child, found);
    }
    return found;
  }

  function allText(node: Node): string {
    if (node instanceof Text) return node.data;
    if (node instanceof Element && SILENT.includes(node.tagName)) return '';
    const shadow = node instanceof Element && node.shadowRoot ? [...node.shadowRoot.childNodes] : [];
    return [...shadow, ...node.childNodes].map(allText).join(' ');
  }

  /** What is rendered, which is more than the quarantine lets anybody see. */
  function readableText(element: Element): string {
    // biome-ignore lint/performance/useDomNodeTextContent: Hidden parts are no part of what is asked.
    return element instanceof HTMLElement ? element.innerText : allText(element);
  }

  function labelOf(element: Element): string {
    if (!element.matches(SWITCH)) {
      const value = element instanceof HTMLInputElement ? element.value : '';
      const labels = [element.ariaLabel, readableText(element), value, element.getAttribute('title')];
      return collapse(labels.find((text) => collapse(text))).slice(0, 200);
    }
    let label = collapse(element.ariaLabel) || collapse(element.getAttribute('title'));
    for (let at: Element | null = element, steps = 0; at && !label && steps <= 3; at = parentOf(at), steps++)
      label = collapse(readableText(at));
    return label.slice(0, 200);
  }

  /** What tells of a control that is only an icon. */
  function hintOf(element: Element): string {
    const named = element.querySelector('svg title, img[alt]:not([alt=""]), [title]:not([title=""])');
    const name = named?.getAttribute('alt') || named?.getAttribute('title') || named?.textContent;
    const words = [element.id, ...element.classList].filter(Boolean).slice(0, 4).join(' ');
    return (collapse(name) || words).slice(0, 80);
  }

  const roleOf = (element: Element) => (element.getAttribute('role') || element.localName).slice(0, 40);

  function stateOf(element: Element): FoundControl['state'] {
    if (!element.matches(SWITCH)) return undefined;
    const input = element instanceof HTMLInputElement ? element : undefined;
    if (input?.disabled || element.ariaDisabled === 'true') return 'locked';
    return input?.checked || element.ariaChecked === 'true' ? 'on' : 'off';
  }

  /**
   * Whether the hand cursor begins at this element: there the page made something to press of what is no
   * button.
   */
  function startsPointer(element: Element): boolean {
    const parent = parentOf(element);
    return (
      getComputedStyle(element).cursor === 'pointer' &&
      !(parent && getComputedStyle(parent).cursor === 'pointer') &&
      element.childElementCount <= 4 &&
      !element.closest(PRESSABLE)
    );
  }

  function controlsOf(overlay: Element): Element[] {
    const inside = descendantsOf(overlay);
    const seeksPointers = inside.length <= MAX_FOR_POINTERS;
    return inside.filter(
      (element) =>
        (element.matches(PRESSABLE) || (seeksPointers && startsPointer(element))) &&
        isVisible(element) &&
        (labelOf(element) || hintOf(element)),
    );
  }

  function dialogTextOf(overlay: Element): string {
    const hasShadow = overlay.shadowRoot || descendantsOf(overlay).some(({ shadowRoot }) => shadowRoot);
    return collapse(hasShadow ? allText(overlay) : readableText(overlay));
  }

  const candidates = roots
    .flatMap((root) => [...root.querySelectorAll('*')])
    .filter(
      (element) =>
        element.matches(DIALOG) || ['fixed', 'sticky'].includes(getComputedStyle(element).position),
    )
    .filter(isVisible)
    .map((element) => ({ element, controls: controlsOf(element), text: dialogTextOf(element) }))
    .filter(
      ({ controls, text }) =>
        controls.length <= 3 * MAX_CONTROLS &&
        (controls.length > 1 || (controls.length === 1 && text.length >= MIN_TEXT_FOR_SINGLE_CONTROL)),
    );
  const layerOf = (element: Element) => Number.parseInt(getComputedStyle(element).zIndex, 10) || 0;
  const innermost = candidates
    .filter(
      ({ element }) =>
        !candidates.some(
          (other) => other.element !== element && isWithin(other.element, (outer) => outer === element),
        ),
    )
    .sort((one, other) => layerOf(other.element) - layerOf(one.element))
    .slice(0, MAX_CANDIDATES);
  if (innermost.length === 0) return null;

  for (const root of roots)
    for (const marked of root.querySelectorAll(`[${PROMPT}], [${CONTROL}]`)) {
      marked.removeAttribute(PROMPT);
      marked.removeAttribute(CONTROL);
    }

  const looksOf = (element: Element) =>
    JSON.stringify([roleOf(element), element.matches(SWITCH) || labelOf(element) || hintOf(element)]);
  const described = new Map<Element, () => boolean>();

  const prompts = innermost.map(({ element: overlay, controls, text }, index) => {
    const id = `${prefix}p${index + 1}`;
    overlay.setAttribute(PROMPT, id);
    return {
      id,
      dialogText: text.slice(0, MAX_DIALOG_TEXT),
      controls: controls.slice(0, MAX_CONTROLS).map((control, place): FoundControl => {
        const controlId = `${id}c${place + 1}`;
        const looks = looksOf(control);
        const label = labelOf(control);
        const state = stateOf(control);
        control.setAttribute(CONTROL, controlId);
        // The same button under other words is another dialog.
        described.set(
          control,
          () => overlay.isConnected && dialogTextOf(overlay) === text && looksOf(control) === looks,
        );
        return {
          id: controlId,
          role: roleOf(control),
          text: label,
          ...(!label && { hint: hintOf(control) }),
          ...(state && { state }),
        };
      }),
    };
  });
  (globalThis as ConsentWorld).__orvantaVerifyControl = (control) =>
    control.isConnected &&
    isWithin(control, (ancestor) => ancestor.hasAttribute(PROMPT)) &&
    described.get(control)?.() === true;
  return prompts;
}
