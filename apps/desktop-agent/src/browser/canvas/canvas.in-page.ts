import type { IsShown } from '../targets/shown.in-page.ts';

/** Where a canvas lies in the viewport, in CSS pixels. */
export interface CanvasBox {
  /** Its place among all canvases of the document. */
  readonly index: number;
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

/** The texts that are shown nowhere, whether the page draws anything large, and the canvases that can be clicked. */
export function readRenderedPage(isShown: IsShown) {
  const shown = new Set<string>();
  const hidden = new Set<string>();
  function count(text: string | null, element: Element): void {
    // As snapshots write it.
    const words = text?.trim().replace(/\s+/g, ' ');
    if (!words || shown.has(words)) return;
    // An option has no box until its list is opened.
    (isShown(element.closest('select') ?? element) ? shown : hidden).add(words);
  }

  for (const element of document.querySelectorAll('[aria-label]')) count(element.ariaLabel, element);
  const walker = document.createTreeWalker(document.body ?? document, NodeFilter.SHOW_TEXT);
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    const parent = node.parentElement;
    if (parent && !parent.closest('script, style, template, noscript')) count(node.textContent, parent);
  }

  const large = [...document.querySelectorAll('canvas')].flatMap((canvas, index) => {
    const { x, y, width, height } = canvas.getBoundingClientRect();
    return isShown(canvas) && width >= 64 && height >= 64
      ? [{ canvas, box: { index, x, y, width, height } }]
      : [];
  });
  const canvases: CanvasBox[] = large
    .filter(({ canvas, box: { x, y, width, height } }) => {
      const inside = x >= 0 && y >= 0 && x + width <= innerWidth && y + height <= innerHeight;
      return inside && document.elementFromPoint(x + width / 2, y + height / 2) === canvas;
    })
    .map(({ box }) => box)
    .sort((one, other) => other.width * other.height - one.width * one.height)
    .slice(0, 3);

  return { hiddenTexts: [...hidden].filter((text) => !shown.has(text)), visual: large.length > 0, canvases };
}

export function isElementShown(isShown: IsShown, element: Element): boolean {
  // Pages that draw their own boxes lay the real one over them, and let nobody see it.
  const isBox = element.matches('input:is([type="checkbox" i], [type="radio" i])');
  const seen = (isBox && element.parentElement) || element;
  if (isShown(seen)) return true;
  // A field that was there before a dialog opened is still seen behind it, and sent with its form.
  const isKnownField = Symbol.for('orvan.called') in element;
  return isKnownField && seen.checkVisibility({ opacityProperty: true, visibilityProperty: true });
}

export function canvasAt(index: number): Node {
  const canvas = document.querySelectorAll('canvas')[index];
  if (!canvas) throw new Error('The canvas is no longer on the page.');
  return canvas;
}

/** Why a click at a point of the canvas, or the key after it, would not reach the canvas as it was observed. */
export function canvasChange(
  node: Node,
  { box, point }: { box: Omit<CanvasBox, 'index'>; point: { x: number; y: number } },
): 'detached' | 'layout' | 'covered' | 'editable' | null {
  if (!node.isConnected) return 'detached';
  const { x, y, width, height } = (node as Element).getBoundingClientRect();
  if (x !== box.x || y !== box.y || width !== box.width || height !== box.height) return 'layout';
  if (document.elementFromPoint(x + point.x, y + point.y) !== node) return 'covered';
  let focused = document.activeElement;
  while (focused?.shadowRoot?.activeElement) focused = focused.shadowRoot.activeElement;
  const takesText = focused instanceof HTMLElement && focused.isContentEditable;
  return takesText || focused?.matches('input, textarea, select') ? 'editable' : null;
}
