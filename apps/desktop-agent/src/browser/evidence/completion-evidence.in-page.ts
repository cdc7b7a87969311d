import type { EvidenceControl } from '#shared/browser/task.ts';

export interface Point {
  readonly x: number;
  readonly y: number;
}

/** How one element is drawn. Its digest depends on the order of the members. */
export interface RenderedElement {
  /** Its text alone does not tell what it shows. */
  readonly visual: boolean;
  readonly control: EvidenceControl | null;
  readonly hasRenderedText: boolean;
  readonly text: string;
  readonly rendered: boolean;
  /** Wholly inside the viewport of its own window. */
  readonly visible: boolean;
  readonly unobstructed: boolean;
  /** Where it was probed: at its centre and near two corners. */
  readonly points: readonly Point[];
}

export function revealElement(element: Element): void {
  element.scrollIntoView({ block: 'center', inline: 'nearest', behavior: 'instant' });
}

export function inspectElement(
  isSecretField: (field: Element) => boolean,
  element: Element,
): RenderedElement {
  const box = element.getBoundingClientRect();
  // The edges of a table's cells may lie under the handles that make its columns wider.
  const EDGE = 8;
  const [inX, inY] = [Math.min(EDGE, box.width / 4), Math.min(EDGE, box.height / 4)];
  const points = [
    { x: box.left + box.width / 2, y: box.top + box.height / 2 },
    { x: box.left + inX, y: box.top + inY },
    { x: box.right - inX, y: box.bottom - inY },
  ];

  /** The element and its ancestors, across shadow roots. */
  function chainOf(start: Element | null): Element[] {
    if (!start) return [];
    return [start, ...chainOf(start.parentElement ?? (start.getRootNode() as ShadowRoot).host ?? null)];
  }

  const isMarkedHidden = (each: Element) => each.matches('[hidden], [inert], [aria-hidden="true"]');
  const isCutOrFaded = ({ clipPath, clip, opacity }: CSSStyleDeclaration) =>
    clipPath !== 'none' || !['auto', 'rect(auto, auto, auto, auto)'].includes(clip) || Number(opacity) < 1;

  function hides(each: Element): boolean {
    const { display, visibility, opacity } = getComputedStyle(each);
    return isMarkedHidden(each) || display === 'none' || visibility !== 'visible' || Number(opacity) === 0;
  }

  function clips(each: Element): boolean {
    const style = getComputedStyle(each);
    const around = each.getBoundingClientRect();
    return (
      (style.overflowX !== 'visible' && (box.left < around.left || box.right > around.right)) ||
      (style.overflowY !== 'visible' && (box.top < around.top || box.bottom > around.bottom)) ||
      isCutOrFaded(style)
    );
  }

  function showsMoreThanText(each: Element): boolean {
    const style = getComputedStyle(each);
    const isDecorated = (pseudo: string) =>
      !['none', 'normal', '""'].includes(getComputedStyle(each, pseudo).content);
    return (
      each.matches('img, svg, canvas, video, audio, iframe, object, embed, input[type="image" i]') ||
      (each !== element &&
        (each.matches('input, textarea, select') || (each as HTMLElement).isContentEditable)) ||
      isMarkedHidden(each) ||
      style.visibility !== 'visible' ||
      style.contentVisibility === 'hidden' ||
      isCutOrFaded(style) ||
      (style.overflowX !== 'visible' && each.scrollWidth > each.clientWidth + 1) ||
      (style.overflowY !== 'visible' && each.scrollHeight > each.clientHeight + 1) ||
      style.backgroundImage !== 'none' ||
      style.maskImage !== 'none' ||
      isDecorated('::before') ||
      isDecorated('::after')
    );
  }

  const isControl = element.matches('input, textarea, select');
  /**
   * Whether the field is one for secrets. Only whether it is filled in is told: a picture would show it, and
   * all others on the page.
   */
  const isSecret = isControl && isSecretField(element);

  function controlState(): EvidenceControl | null {
    if (!isControl || element.matches('[type="file" i]')) return null;
    const { value, type, checked } = element as HTMLInputElement;
    if (isSecret) return { value: value && '•••' };
    const chosen = element instanceof HTMLSelectElement && [...element.selectedOptions].slice(0, 50);
    return {
      value: value.slice(0, 4000),
      ...((type === 'checkbox' || type === 'radio') && { checked }),
      ...(chosen && {
        selectedOptions: chosen.map((option) => ({
          value: option.value.slice(0, 500),
          text: option.text.slice(0, 500),
        })),
      }),
    };
  }

  const chain = chainOf(element);

  /** Whether the element can be seen at a point. Text may leave the hit to the link or card around it. */
  function isOnTop({ x, y }: Point): boolean {
    const hit = (element.getRootNode() as Document | ShadowRoot).elementFromPoint(x, y);
    return hit !== null && (chain.includes(hit) || chainOf(hit).includes(element));
  }

  const [isCentreOnTop, ...areCornersOnTop] = points.map(isOnTop);
  const all = [element, ...element.querySelectorAll('*')];
  const text = isSecret ? '' : ((element as HTMLElement).innerText ?? '').trim();
  return {
    visual: !isSecret && (chain.some(clips) || all.length > 200 || all.some(showsMoreThanText)),
    control: controlState(),
    hasRenderedText: text !== '',
    text: (text || element.getAttribute('aria-label') || '').slice(0, 4000),
    rendered: element.isConnected && !chain.some(hides) && box.width > 2 && box.height > 2,
    visible: box.left >= 0 && box.top >= 0 && box.right <= innerWidth && box.bottom <= innerHeight,
    unobstructed: isCentreOnTop === true && areCornersOnTop.includes(true),
    points,
  };
}

/** Points of a frame as its parent has them. Null unless the frame is on top at each of them. */
export function pointsInParent(frame: Element, points: readonly Point[]): Point[] | null {
  if (getComputedStyle(frame).transform !== 'none') return null;
  const { left, top } = frame.getBoundingClientRect();
  const moved = points.map(({ x, y }) => ({ x: x + left + frame.clientLeft, y: y + top + frame.clientTop }));
  const root = frame.getRootNode() as Document | ShadowRoot;
  const isExposed = ({ x, y }: Point) =>
    x >= 0 && y >= 0 && x < innerWidth && y < innerHeight && root.elementFromPoint(x, y) === frame;
  return moved.every(isExposed) ? moved : null;
}

export const currentDocument = () => document;
export const isCurrentDocument = (noted: Document) => noted === document;
export const viewportSize = () => ({ width: innerWidth, height: innerHeight });
export const isSameElement = (one: Node, other: Node) => one === other && one.isConnected;
