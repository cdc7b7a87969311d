// biome-ignore-all lint/performance/useDomNodeTextContent: a step is about the text as the person sees it
import type { tellApart } from '#shared/workflows/tell-apart.in-page.ts';
import type { describeElement } from './describe-element.in-page.ts';

/** Tells what the elements of a page are for, and how a replay finds them again. Runs in websites as source text. */
export function createElements(parts: {
  readonly isSecret: (element: Element) => boolean;
  readonly describeAlone: (element: Element) => ReturnType<typeof describeElement>;
  readonly tellApart: typeof tellApart;
}) {
  const { isSecret, describeAlone } = parts;
  const CONTROLS = 'a, button, input, select, textarea, summary';
  const SENDING =
    'button:not([type="button" i], [type="reset" i]), input:is([type="submit" i], [type="image" i])';
  const CLICKABLE = `${CONTROLS}, [role], [tabindex]:not([tabindex="-1"])`;
  const PANELS =
    /^(alert|alertdialog|application|article|banner|complementary|contentinfo|dialog|document|feed|figure|form|grid|group|list|listbox|log|main|menu|menubar|navigation|none|presentation|radiogroup|region|rowgroup|search|status|table|tablist|tabpanel|toolbar|tree|treegrid)$/;
  const SWITCHES =
    'button, [role="button"], [role="switch"], [role$="checkbox"], [role$="radio"], input:is([type="checkbox" i], [type="radio" i])';
  const LARGEST_ICON_PX = 64;
  /**
   * Elements for which it doesn't matter where they are clicked. Where the browser draws no control, it may
   * count: on a bar, a row of stars or a map.
   */
  const PLACELESS = `${CONTROLS}, label, [role]:not([role="slider"], [role="img"], [role="application"])`;

  /** The field that the element belongs to, or the whole of the text that can be edited there. */
  function fieldOf(element: Element): HTMLElement | null {
    const field = element.closest<HTMLElement>('input, textarea, select');
    if (field || !(element as HTMLElement).isContentEditable) return field;
    let text = element as HTMLElement;
    while (text !== document.body && text.parentElement?.isContentEditable) text = text.parentElement;
    return text;
  }

  /**
   * Whether a field takes a one-time code, though it doesn't say so: a field for digits named "code", or a
   * row of small boxes.
   */
  const takesCode = (element: Element) =>
    element.matches('input[inputmode="numeric"]:is([name="code" i], [id="code" i])') ||
    (element.matches('input[maxlength="1"]') &&
      (element.getRootNode() as ParentNode).querySelectorAll('input[maxlength="1"]').length >= 4);
  const isSensitive = (element: Element) => isSecret(element) || takesCode(element);
  const typeOf = (element: Element) => (element instanceof HTMLInputElement ? element.type : '');
  const isToggle = (element: Element) => /^(checkbox|radio)$/.test(typeOf(element));
  const takesText = (element: Element) =>
    element.localName !== 'select' &&
    !/^(checkbox|radio|button|submit|reset|image|file)$/.test(typeOf(element));

  function allIn(root: ParentNode, tag: string): Element[] {
    const inner = [...root.querySelectorAll('*')].flatMap(({ shadowRoot }) => shadowRoot ?? []);
    return [...root.querySelectorAll(tag), ...inner.flatMap((one) => allIn(one, tag))];
  }

  /** Whether it looks as any other switch does. What is drawn on a button tells what that does. */
  function isPlainSwitch(element: Element): boolean {
    const box = element.closest('label')?.control;
    if (!element.matches(SWITCHES) && !(box && isToggle(box))) return false;
    const isDrawnBy = (part?: string) => {
      const { content, backgroundImage } = getComputedStyle(element, part);
      return /url\(/.test(backgroundImage + content) || (part && /^"./.test(content) && content !== '""');
    };
    return (
      !element.querySelector('svg, img, canvas, i') && ![undefined, '::before', '::after'].some(isDrawnBy)
    );
  }

  function describe(element: Element) {
    const all = allIn(document, element.localName);
    const target = describeAlone(element);
    // Of links to other pages the place counts, as in a list of news.
    const leadsOn = element.matches('a[href]:not([role], [href*="?"], [href*="#"], [href^="javascript:" i])');
    // Rows are told by themselves, and an id soon leads to nothing else.
    const isButtonOfCard =
      element.matches('button, [role="button"], input:is([type="submit"], [type="button"])') &&
      !element.closest('li, tr, [role="listitem"], [role="row"]') &&
      !target.selectors.some((selector) => selector.startsWith('#'));
    const mayBeAlone = target.label ? isButtonOfCard : isPlainSwitch(element);
    const beside = leadsOn ? undefined : parts.tellApart(all, element, mayBeAlone);
    return { ...target, beside };
  }

  const textIn = (field: HTMLElement) => (field as HTMLInputElement).value ?? field.innerText;

  /** What a click was meant for: no part of an icon, and no panel that only holds it. */
  function clickedAt(at: Element): Element {
    const picture = at.closest('svg');
    const isIcon = picture && picture.getBoundingClientRect().width <= LARGEST_ICON_PX;
    const from = (isIcon && picture.parentElement) || at;
    const control = from.closest(CLICKABLE);
    if (!control || control === from || control.matches(CONTROLS)) return control ?? from;
    const role = control.getAttribute('role');
    const isPanel = role ? PANELS.test(role) : control.querySelector(`${CONTROLS}, li, tr, [tabindex]`);
    return isPanel ? from : control;
  }

  /** Whether a press there does no more than close a list that is open: on the page, or what holds the whole form. */
  function isBesideAll(target: Element): boolean {
    const open = document.querySelector('[role="combobox"][aria-expanded="true"]');
    const dialog = open?.closest('dialog, [role="dialog"]');
    // Beside a dialog, a click may close that as well.
    const isInside = !dialog || (dialog !== target && dialog.contains(target));
    const holdsForm =
      isInside && open && target.contains(open) && target.querySelectorAll(CONTROLS).length > 1;
    return target.matches('html, body') || Boolean(holdsForm);
  }

  return {
    describeAlone,
    describe,
    fieldOf,
    textIn,
    typeOf,
    isSensitive,
    isToggle,
    takesText,
    clickedAt,
    isBesideAll,
    /** The button at a place that sends its form. */
    sendButtonAt: (at: Element) => at.closest<HTMLButtonElement>(SENDING),
    hasSendButton: (form: HTMLFormElement) => form.querySelector(SENDING) !== null,
    isPlaceless: (element: Element) => element.matches(PLACELESS),
  };
}

export type Elements = ReturnType<typeof createElements>;
