import type { TextMeasures } from '#shared/writing/text-measures.in-page.ts';

interface Stretch {
  readonly text: string;
  readonly start: number;
  readonly end: number;
}

/**
 * Notes where the caret stands in a field, or what is selected there, and gives what puts it back once other words have come
 * into the text or gone from it.
 */
export function noteCaret(
  linesInEditor: (editor: HTMLElement) => string,
  selectStretch: (editor: HTMLElement, stretch: Stretch) => boolean,
  createTextMeasures: () => Pick<TextMeasures, 'differences' | 'movedCaret'>,
  field: HTMLElement,
): ((isWanted: () => boolean) => Promise<void>) | undefined {
  const MOST_LOOKS = 5;
  const LONGEST_FRAME_MS = 1000;
  const plain = 'selectionStart' in field ? (field as HTMLTextAreaElement) : undefined;
  const selection = getSelection();
  const textNow = () => plain?.value ?? linesInEditor(field).replaceAll('\u00A0', ' ');
  const ends = () =>
    [
      [selection?.anchorNode, selection?.anchorOffset],
      [selection?.focusNode, selection?.focusOffset],
    ] as const;
  const isSame = (one: unknown, other: unknown): boolean =>
    one === other ||
    (Array.isArray(one) && Array.isArray(other) && one.every((part, index) => isSame(part, other[index])));

  /** The place in the text at which a range ends. Blanks and line breaks are found by going to each. */
  function placeOf(text: string, range: Range): number {
    const signs = range.toString().replace(/\s/g, '').length;
    const found = signs === 0 ? 0 : ([...text.matchAll(/\S/g)][signs - 1]?.index ?? text.length) + 1;
    const blanks = /^\s*/.exec(text.slice(found))?.[0].length ?? 0;
    /** The engine has one name for a place only after a move. */
    function nameOfPlace(): unknown {
      selection?.modify('move', 'backward', 'character');
      selection?.modify('move', 'forward', 'character');
      return ends();
    }
    selection?.collapse(range.endContainer, range.endOffset);
    const own = nameOfPlace();
    for (let place = found; place <= found + blanks; place++) {
      selectStretch(field, { text, start: place, end: place });
      if (isSame(nameOfPlace(), own)) return place;
    }
    return found;
  }

  function find(): Stretch | undefined {
    const text = textNow();
    if (plain) {
      const { selectionStart: start, selectionEnd: end } = plain;
      return start === null || end === null ? undefined : { text, start, end };
    }
    const selected = selection?.rangeCount ? selection.getRangeAt(0) : undefined;
    if (!selection || !selected || !field.contains(selected.commonAncestorContainer)) return undefined;
    const [[anchor, anchorOffset], [focus, focusOffset]] = ends();
    const upTo = (node: Node, offset: number) => {
      const range = document.createRange();
      range.setStart(field, 0);
      range.setEnd(node, offset);
      return placeOf(text, range);
    };
    const { startContainer, startOffset, endContainer, endOffset, collapsed } = selected.cloneRange();
    const start = upTo(startContainer, startOffset);
    const end = collapsed ? start : upTo(endContainer, endOffset);
    if (anchor && focus) selection.setBaseAndExtent(anchor, anchorOffset ?? 0, focus, focusOffset ?? 0);
    return { text, start, end };
  }

  const before = find();
  if (!before) return undefined;
  const { text, start, end } = before;

  /** Whoever stands at the end of a line goes on there, and not below, where new lines have come. */
  function moved(place: number, now: string): number {
    const { differences, movedCaret } = createTextMeasures();
    const here = differences(text, now).find((each) => each.start === place && each.end === place);
    return here && now[here.newStart] === '\n' ? here.newStart : movedCaret(place, text, now);
  }

  return async (isWanted) => {
    // An editor puts its own caret back when it draws what was written last.
    for (let look = 0; look < MOST_LOOKS; look++) {
      if (!isWanted() || !field.matches(':focus')) return;
      const now = textNow();
      const place = { text: now, start: moved(start, now), end: moved(end, now) };
      if (plain) return plain.setSelectionRange(place.start, place.end);
      selectStretch(field, place);
      const chosen = ends();
      await new Promise((resolve) => {
        requestAnimationFrame(() => setTimeout(resolve));
        setTimeout(resolve, LONGEST_FRAME_MS);
      });
      if (isSame(ends(), chosen)) return;
    }
  };
}
