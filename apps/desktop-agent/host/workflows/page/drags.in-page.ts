import type { RecordedStep } from '#shared/workflows/recording.ts';
import type { Elements } from './elements.in-page.ts';

/**
 * Where a drag begins or ends. The element is described only once a press has turned out to be a drag: that walks the
 * whole document.
 */
type Spot = { readonly element: Element; readonly position: { x: number; y: number } } | null;

/** A drag as it begins. Many lists make room for what is dragged, and move it there, before it is dropped. */
type Drag = {
  readonly from: NonNullable<Spot>;
  readonly source: ReturnType<Elements['describe']>;
  readonly box: DOMRect;
  /** Of what stands in lists like its own, and of those lists. */
  readonly others: readonly Standing[];
  /** What holds it, from the inside. */
  readonly around: readonly Standing[];
} | null;
type Standing = { readonly element: Element; readonly box: DOMRect };

/** A press that may become a drag. */
interface Press {
  readonly event: PointerEvent;
  readonly from: Spot;
  drag?: Drag;
}

/** Records what the person drags, and where to. Runs in websites as source text. */
export function createDrags(parts: {
  readonly elements: Elements;
  readonly emit: (step: RecordedStep) => void;
  /** Reports what comes before the drag. */
  readonly flush: () => void;
}) {
  const { describe, isSensitive } = parts.elements;
  const DRAG_THRESHOLD_PX = 8;
  let press: Press | null = null;
  /** A drag of the browser's own, as of a link or of what a page makes draggable. */
  let native: { readonly drag: Drag } | null = null;
  let isAfterDrag = false;

  function beginDrag(from: Spot): Drag {
    if (!from) return null;
    const { element } = from;
    const kindOf = (one: Element) => `${one.localName} in ${one.parentElement?.localName}`;
    const kinds = new Set<string>();
    const around: Element[] = [];
    for (let at = element; at.parentElement && at !== document.body; at = at.parentElement) {
      kinds.add(kindOf(at));
      around.push(at.parentElement);
    }
    const standing = (one: Element) => ({ element: one, box: one.getBoundingClientRect() });
    const all = [...(element.getRootNode() as ParentNode).querySelectorAll('*')];
    const others = all.filter((one) => kinds.has(kindOf(one)) && !one.contains(element));
    return {
      from,
      source: describe(from.element),
      box: from.element.getBoundingClientRect(),
      others: others.map(standing),
      around: around.map(standing),
    };
  }

  function isMoved({ element, box }: Standing): boolean {
    const { left, top } = element.getBoundingClientRect();
    return Math.hypot(left - box.left, top - box.top) >= DRAG_THRESHOLD_PX;
  }

  /**
   * Where it was dropped. What was moved there already lies under the pointer itself: then what stood there counts, or
   * the place in what holds it, as of a slider's handle on its track.
   */
  function dropSpot(drag: Drag, at: Element | null, event: MouseEvent): Spot {
    if (!drag || !at) return null;
    const { element } = drag.from;
    const { clientX: x, clientY: y } = event;
    const isOnItself = element.contains(at) || at.contains(element);
    const holds = (box: DOMRect) => x >= box.left && x < box.right && y >= box.top && y < box.bottom;
    if (!isOnItself || !isMoved({ element, box: drag.box })) return spotIn(at, event);
    const stood = drag.others.filter(({ box }) => holds(box));
    const sizeOf = ({ box }: Standing) => box.width * box.height;
    const [inner] = stood.toSorted((one, other) => sizeOf(one) - sizeOf(other));
    const { element: end, box } = inner ??
      drag.around.find((one) => holds(one.box) && !isMoved(one)) ?? { element: at, box: undefined };
    return spotIn(end, event, box);
  }

  function spotIn(
    element: Element | null,
    { clientX, clientY }: MouseEvent,
    box = element?.getBoundingClientRect(),
  ): Spot {
    if (!element || !box || element.matches('html, body') || isSensitive(element)) return null;
    const { left, top, width, height } = box;
    const position = { x: (clientX - left) / width, y: (clientY - top) / height };
    return Object.values(position).every((part) => part >= 0 && part < 1) ? { element, position } : null;
  }

  function marksText(from: Spot): boolean {
    const selection = getSelection();
    return selection?.isCollapsed === false && from?.element.contains(selection.anchorNode) === true;
  }

  function emitDrag(drag: Drag, to: Spot): void {
    if (!drag || !to) return;
    const source = { ...drag.source, position: drag.from.position };
    const destination = { ...describe(to.element), position: to.position };
    // The words of a list are others before the entry is in it.
    if (to.element.contains(drag.from.element)) destination.label = undefined;
    parts.flush();
    parts.emit({ action: 'drag', ...source, destination });
    isAfterDrag = true;
    setTimeout(() => (isAfterDrag = false));
  }

  function topmostAt(
    { clientX, clientY }: MouseEvent,
    root: Document | ShadowRoot = document,
  ): Element | null {
    const element = root.elementFromPoint(clientX, clientY);
    const inner = element?.shadowRoot;
    return (inner && inner !== root && topmostAt({ clientX, clientY } as MouseEvent, inner)) || element;
  }

  const isFar = (from: PointerEvent, to: PointerEvent) =>
    Math.hypot(to.clientX - from.clientX, to.clientY - from.clientY) >= DRAG_THRESHOLD_PX;

  return {
    /** Whether a drag has just ended. The browser may tell of a click then. */
    isAfterDrag: () => isAfterDrag,
    /** Where in an element the pointer is. Undefined where nothing can be said of that. */
    placeIn: (element: Element, event: MouseEvent) => spotIn(element, event)?.position,
    press(event: PointerEvent, at: Element) {
      press = { event, from: spotIn(at, event) };
    },
    move(event: PointerEvent) {
      if (press && press.drag === undefined && isFar(press.event, event)) press.drag = beginDrag(press.from);
    },
    cancel() {
      press = null;
    },
    /** The press that ends here, unless the browser itself drags something. */
    release(event: PointerEvent): Press | undefined {
      const ended = press;
      press = null;
      return ended && !native && ended.event.pointerId === event.pointerId ? ended : undefined;
    },
    isDrag: (ended: Press, event: PointerEvent) => isFar(ended.event, event),
    finish(ended: Press, event: PointerEvent) {
      if (marksText(ended.from)) return;
      const drag = ended.drag ?? beginDrag(ended.from);
      emitDrag(drag, dropSpot(drag, topmostAt(event), event));
    },
    beginNative(event: DragEvent, at: Element) {
      native = { drag: beginDrag(spotIn(at, event)) };
      press = null;
    },
    drop(event: DragEvent, at: Element) {
      const drag = native?.drag ?? null;
      emitDrag(drag, dropSpot(drag, at, event));
      native = null;
    },
    endNative(event: DragEvent) {
      const drag = native?.drag;
      native = null;
      // Between two entries such a list is told of no drop.
      if (drag && isMoved({ element: drag.from.element, box: drag.box }))
        emitDrag(drag, dropSpot(drag, topmostAt(event), event));
    },
  };
}
