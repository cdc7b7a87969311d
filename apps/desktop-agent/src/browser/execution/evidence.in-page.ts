import type { IsShown } from '../targets/shown.in-page.ts';

export interface VisibleEvidence {
  readonly pageText: string;
  readonly targetContext: string;
  readonly dialogs: readonly { readonly text: string; readonly label: string | null }[];
}

/** Reads what the person can see of the page now, and around the element that a step used. No field for a secret. */
export function readVisibleEvidence(
  isShown: IsShown,
  { selector, sensitive }: { selector: string; sensitive: string },
): VisibleEvidence {
  const longest = 20_000;

  function isInViewport(node: Node): boolean {
    const range = document.createRange();
    range.selectNodeContents(node);
    return [...range.getClientRects()].some(
      ({ width, height, top, right, bottom, left }) =>
        width > 0 && height > 0 && bottom > 0 && right > 0 && top < innerHeight && left < innerWidth,
    );
  }

  function visibleText(root: Element | null | undefined): string {
    if (!root) return '';
    const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
    let text = '';
    for (let node = walker.nextNode(); node && text.length < longest; node = walker.nextNode()) {
      const words = node.textContent?.trim();
      const parent = node.parentElement;
      if (!words || !parent || parent.closest(`script, style, template, noscript, ${sensitive}`)) continue;
      if (isShown(parent) && isInViewport(node)) text += text ? `\n${words}` : words;
    }
    return text.slice(0, longest);
  }

  const target = selector ? document.querySelector(selector) : null;
  const around = target?.closest('article, li, [role="row"], form') ?? target?.parentElement?.parentElement;
  const dialogs = 'dialog[open], [role="dialog"], [role="alertdialog"], [aria-modal="true"]';
  return {
    pageText: visibleText(document.body),
    targetContext: visibleText(around).slice(0, 5000),
    dialogs: [...document.querySelectorAll(dialogs)]
      .filter(isShown)
      .map((dialog) => ({ text: visibleText(dialog), label: dialog.getAttribute('aria-label') })),
  };
}

/** Lists what can be pressed or written in where the page is scrolled to. Of fields it tells nothing that they hold. */
export function listInteractiveElements(
  isShown: IsShown,
  { most, sensitive }: { most: number; sensitive: string },
) {
  const interactive = `a[href], button, input, textarea, select, [contenteditable="true"], [role="button"],
    [role="textbox"], [role="gridcell"], [tabindex], canvas`;

  function isInViewport(element: Element): boolean {
    const { width, height, top, right, bottom, left } = element.getBoundingClientRect();
    return width > 0 && height > 0 && bottom > 0 && right > 0 && top < innerHeight && left < innerWidth;
  }

  function pathOf(element: Element): string {
    const id = element.getAttribute('id');
    if (id && document.querySelectorAll(`#${CSS.escape(id)}`).length === 1) return `#${CSS.escape(id)}`;
    const parent = element.parentElement;
    const step = `${element.localName}:nth-child(${parent ? [...parent.children].indexOf(element) + 1 : 1})`;
    return parent ? `${pathOf(parent)} > ${step}` : step;
  }

  function describe(element: HTMLElement, index: number) {
    const protectedField = element.matches(`input[type="file" i], ${sensitive}`);
    const holdsValue = element.matches('input, textarea, [contenteditable]');
    const { x, y, width, height } = element.getBoundingClientRect();
    return {
      index,
      tag: element.localName,
      role: element.getAttribute('role'),
      selector: pathOf(element),
      ariaLabel: protectedField ? null : (element.getAttribute('aria-label')?.slice(0, 100) ?? null),
      text: protectedField || holdsValue ? null : (element.innerText ?? '').trim().slice(0, 100),
      type: element.getAttribute('type'),
      disabled: element.matches(':disabled, [aria-disabled="true"]'),
      protectedField,
      bounds: { x: Math.round(x), y: Math.round(y), width: Math.round(width), height: Math.round(height) },
    };
  }

  const visible = [...document.querySelectorAll<HTMLElement>(interactive)].filter(
    (element) => isInViewport(element) && isShown(element),
  );
  return {
    title: document.title,
    truncated: visible.length > most,
    interactiveElements: visible.slice(0, most).map(describe),
  };
}
