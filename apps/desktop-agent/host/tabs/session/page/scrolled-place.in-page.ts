import type { FieldFinder } from './field-finder.in-page.ts';
import type { Editor, Field } from './field-reader.in-page.ts';
import type { LeftDocument, LeftPart, Presence } from './left-document.ts';

/** Tells how far the person has read, and scrolls there again. Runs in websites as source text. */
export function createScrolledPlace(finder: FieldFinder<Field>, person: Readonly<Presence>) {
  const MOST_PARTS = 20;
  const scrolledParts = new Set<Element>();
  /** What is to be scrolled back, but isn't there yet, or not long enough. */
  let awaitedParts: readonly LeftPart[] = [];
  /** The same for the document itself. A PDF has no pages until somebody sees it. */
  let awaitedPlace: LeftDocument['scrolled'] | undefined;
  /** How far each part was scrolled back. */
  let reached = new Map<string, number>();

  function describeParts(): readonly LeftPart[] {
    for (const part of scrolledParts) if (!part.isConnected) scrolledParts.delete(part);
    const awaited = person.inUse ? [] : awaitedParts;
    const now = [...scrolledParts]
      .map((part) => ({
        selector: selectorOf(part),
        x: Math.round(part.scrollLeft),
        y: Math.round(part.scrollTop),
      }))
      .filter(({ selector, x, y }) => (x || y) && !awaited.some((one) => one.selector === selector));
    return [...awaited, ...now].slice(0, MOST_PARTS);
  }

  /** A selector for the element, from the closest one around it that has a name. */
  function selectorOf(element: Element): string {
    const { id, parentElement } = element;
    if (id) return `#${CSS.escape(id)}`;
    if (!parentElement) return ':root';
    const place = [...parentElement.children].indexOf(element) + 1;
    return `${selectorOf(parentElement)} > :nth-child(${place})`;
  }

  /**
   * Scrolls a part of the page to where it was. What the page itself has scrolled to, such as the latest
   * message, stays on screen.
   */
  function scrollPart({ selector, x, y }: LeftPart): boolean {
    const part = document.querySelector(selector);
    if (!part) return false;
    scrolledParts.add(part);
    if (Math.abs(part.scrollTop - (reached.get(selector) ?? 0)) >= 2) return true;
    part.scrollTo({ left: x, top: y, behavior: 'instant' });
    reached.set(selector, part.scrollTop);
    return Math.abs(part.scrollTop - y) < 2;
  }

  return {
    describe: () => ({
      scrolled: (!person.inUse && awaitedPlace) || { x: Math.round(scrollX), y: Math.round(scrollY) },
      parts: describeParts(),
    }),
    partWasScrolled(part: Element) {
      scrolledParts.add(part);
    },
    /** Begins to scroll back. */
    await({ scrolled, parts }: Pick<LeftDocument, 'scrolled' | 'parts'>) {
      awaitedPlace = scrolled;
      awaitedParts = parts;
      reached = new Map();
    },
    awaitedParts: () => awaitedParts,
    isAwaited: () => awaitedPlace !== undefined,
    /** Scrolls as far as the page goes by now, unless the person has begun to read. */
    scrollOn() {
      if (!awaitedPlace) return;
      const { x, y } = awaitedPlace;
      if (!person.inUse) scrollTo({ left: x, top: y, behavior: 'instant' });
      awaitedParts = person.inUse ? [] : awaitedParts.filter((part) => !scrollPart(part));
      const isThere = awaitedParts.length === 0 && Math.abs(scrollY - y) < 2;
      if (person.inUse || isThere) awaitedPlace = undefined;
    },
    giveUp() {
      awaitedPlace = undefined;
      awaitedParts = [];
    },
    /**
     * Notes where the person is reading, and gives what returns them there. Many editors bring what is written there into
     * sight.
     */
    hold(editor: Editor, frame: Element | null): () => void {
      const scrolled = [editor, ...(frame ? [frame as Editor] : [])]
        .flatMap(finder.partsAround)
        .map((part) => ({ part, left: part.scrollLeft, top: part.scrollTop }));
      return () => {
        if (person.inUse) return;
        for (const { part, left, top } of scrolled) part.scrollTo({ left, top, behavior: 'instant' });
      };
    },
  };
}

export type ScrolledPlace = ReturnType<typeof createScrolledPlace>;
