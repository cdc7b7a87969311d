import type { FieldText, TextModel, TextPart, TextRange } from './field-text.in-page.ts';
import type { FieldHandle } from './fields.in-page.ts';

/** What the person had selected, or where their caret stood. */
export type Selected = Pick<TextRange, 'start' | 'end'>;

export type FieldPlaces = ReturnType<typeof createFieldPlaces>;

/**
 * Finds and selects the places in a field that belong to offsets in its text, and tells where nothing may be written.
 *
 * Runs in websites as source text.
 */
export function createFieldPlaces(text: FieldText) {
  /** Elements that a replacement by plain text would delete for good. */
  const ATOMIC_CONTENT = new Set(
    'IMG VIDEO AUDIO CANVAS SVG OBJECT EMBED IFRAME INPUT TEXTAREA SELECT BUTTON HR'.split(' '),
  );
  // Also of another frame, whose elements are of classes of its own.
  const isEditable = (node: Node | null) => (node as HTMLElement | null)?.isContentEditable === true;
  const elementOf = (node: Node) =>
    node.nodeType === Node.ELEMENT_NODE ? (node as Element) : node.parentElement;

  /**
   * The outermost element around a node that cannot be edited, such as the name of a person who is mentioned. What can
   * be edited within such an element, such as the cell of a table, is not locked.
   */
  function lockedAround(node: Node, root: Element): Element | undefined {
    let locked: Element | undefined;
    for (
      let element = elementOf(node);
      element && element !== root && !isEditable(element);
      element = element.parentElement
    )
      locked = element;
    return locked;
  }

  function rangeBetween({ parts }: TextModel, start: number, end: number): Range | undefined {
    const isCaret = start === end;
    // A line break belongs to no part: it lies between the end of one and the start of another.
    const first =
      parts.find(({ from, to }) => from <= start && (isCaret ? start <= to : start < to)) ??
      parts.find(({ to }) => to === start);
    const last = isCaret
      ? first
      : (parts.find(({ from, to }) => from < end && end <= to) ?? parts.find(({ from }) => from === end));
    if (!first || !last) return undefined;
    const range = document.createRange();
    range.setStart(first.node, start - first.from);
    range.setEnd(last.node, end - last.from);
    return range;
  }

  /**
   * Whether a node holds something that would be lost. Some editors put an empty element that cannot be
   * edited where they draw the mark of a list's item.
   */
  function isContent(node: Node): boolean {
    if (node.textContent?.trim()) return true;
    return (
      node instanceof Element &&
      (node.localName.includes('-') || getComputedStyle(node).backgroundImage !== 'none')
    );
  }

  /**
   * Whether a picture shows nothing. Some editors put such a one beside a line break, for the caret to have a
   * place.
   */
  const isEmptyPicture = (element: Element) =>
    element instanceof HTMLImageElement &&
    element.className !== '' &&
    element.offsetWidth === 0 &&
    [...element.attributes].every(({ name, value }) => name === 'class' || !value);

  /** Whether a node is what some editors draw around a table whose cells can be edited. */
  function isTableFrame(node: Node): boolean {
    const own = elementOf(node)?.closest<HTMLElement>('[contenteditable]');
    return own?.contentEditable === 'false' && isEditable(own.querySelector('td, th'));
  }

  /** The outermost editor around a node. The cells of such a table are editors of their own. */
  function hostAround(node: Node): Element | null {
    let host = elementOf(node);
    while (host && isEditable(host.parentElement)) host = host.parentElement;
    return host;
  }

  /**
   * Whether a replacement would take away more than the text that the host was given. With `inPieces` it is written
   * within the cells of tables and around those, which stay.
   */
  function crossesExcluded(
    field: FieldHandle,
    { start, end }: Pick<TextRange, 'start' | 'end'>,
    { inPieces = false } = {},
  ): boolean {
    const model = text.modelIn(field);
    if (!model || start === end) return false;
    const range = rangeBetween(model, start, end);
    if (!range) return true;
    const { startContainer, endContainer, commonAncestorContainer: around } = range;
    if (!isEditable(elementOf(startContainer)) || !isEditable(elementOf(endContainer))) return true;
    if (startContainer === endContainer) return false;
    if (!inPieces && hostAround(startContainer) !== hostAround(endContainer)) return true;
    const known = new Set<Node>(model.parts.map(({ node }) => node));
    const walker = document.createTreeWalker(around, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT);
    for (let node = walker.nextNode(); node; node = walker.nextNode()) {
      if (!range.intersectsNode(node) || text.isTickBox(node, field.element)) continue;
      if (inPieces && isTableFrame(node)) continue;
      if (!isEditable(elementOf(node)) && isContent(node)) return true;
      if (node instanceof Text && !known.has(node) && node.data.trim()) return true;
      if (!(node instanceof Element)) continue;
      if (isEmptyPicture(node)) continue;
      if (ATOMIC_CONTENT.has(node.tagName.toUpperCase())) return true;
      // Some editors mark the caret's place with an empty one while the keyboard is elsewhere.
      if (!text.isRendered(node, field.element) && !(inPieces && !isContent(node))) return true;
    }
    return false;
  }

  /** Where text can be added in a rich editor. */
  function placeAt(model: TextModel, root: Element, index: number): Range | undefined {
    const at = rangeBetween(model, index, index);
    const locked = at && lockedAround(at.startContainer, root);
    if (at && !locked) return at;
    const place = document.createRange();
    if (locked) {
      const end = Math.max(
        ...model.parts.filter(({ node }) => locked.contains(node)).map((part: TextPart) => part.to),
      );
      if (index !== end || !isEditable(locked.parentElement)) return undefined;
      place.setStartAfter(locked);
    } else {
      // So is a blank line between two line breaks, or below one.
      const isOpen = ([{ parentElement }]: [Element, number]) =>
        isEditable(parentElement) && parentElement && !lockedAround(parentElement, root);
      const breaks = [...model.breaks].filter(isOpen);
      const [below] = breaks.find(([, at]) => at === index) ?? [];
      const [above] = breaks.find(([, at]) => at + 1 === index) ?? [];
      if (above) place.setStartAfter(above);
      else if (below) place.setStartBefore(below);
      if (above ?? below) return place;
      // An empty paragraph has a place in the text, but no text of its own.
      const hasText = (block: Element) => model.parts.some(({ node }) => block.contains(node));
      const empty = [...model.blocks].filter(
        ([block, start]) =>
          start === index && isEditable(block) && !lockedAround(block, root) && !hasText(block),
      );
      const isBlank = model.parts.length === 0 && model.blocks.size === 0 && index === 0;
      const block = empty.length === 1 ? empty[0]?.[0] : isBlank ? root : undefined;
      if (!block) return undefined;
      place.setStart(block, 0);
    }
    place.collapse(true);
    return place;
  }

  function canInsert(field: FieldHandle, index: number): boolean {
    const model = text.modelIn(field);
    return !model || placeAt(model, field.element, index) !== undefined;
  }

  /** Selects what will be replaced; false when the page doesn't let that happen. */
  function select(field: FieldHandle, { start, end, text: expected }: TextRange): boolean {
    const { element } = field;
    if (field.kind !== 'contenteditable') {
      field.element.focus();
      field.element.setSelectionRange(start, end);
      const { selectionStart, selectionEnd, value } = field.element;
      return value.slice(selectionStart ?? 0, selectionEnd ?? 0) === expected;
    }
    if (element.getRootNode() !== document) return false;
    const model = text.modelOf(element);
    const range = start === end ? placeAt(model, element, start) : rangeBetween(model, start, end);
    const selection = getSelection();
    if (!range || !selection) return false;
    element.focus();
    selection.removeAllRanges();
    selection.addRange(range);
    // Over several pieces of text the result is what tells.
    return (
      range.startContainer !== range.endContainer ||
      (selection.rangeCount > 0 && text.isAlike(String(selection.getRangeAt(0)), expected))
    );
  }

  function selectionOf(field: FieldHandle): Selected | undefined {
    const at = text.caret(field);
    return text.selected(field) ?? (at === undefined ? undefined : { start: at, end: at });
  }

  /**
   * Gives the person's selection back. Nobody's next key may meet one of ours. Whoever has gone into another
   * field stays there.
   */
  function reselect(field: FieldHandle, { start, end }: Selected): void {
    if (field.kind !== 'contenteditable') {
      field.element.setSelectionRange(start, end);
      return;
    }
    const focused = document.activeElement;
    if (focused && !focused.contains(field.element) && !field.element.contains(focused)) return;
    const model = text.modelOf(field.element);
    const range = start === end ? placeAt(model, field.element, start) : rangeBetween(model, start, end);
    const selection = getSelection();
    if (range)
      selection?.setBaseAndExtent(
        range.startContainer,
        range.startOffset,
        range.endContainer,
        range.endOffset,
      );
    else selection?.collapseToEnd();
  }

  /** Leaves a caret behind what is selected in the field; whether something was. */
  function deselect({ kind, element }: FieldHandle): boolean {
    if (kind !== 'contenteditable') {
      const { selectionStart, selectionEnd: end } = element;
      if (selectionStart === end) return false;
      element.setSelectionRange(end, end);
      return true;
    }
    const selection = getSelection();
    if (!selection || selection.isCollapsed || !element.contains(selection.anchorNode)) return false;
    selection.collapseToEnd();
    return true;
  }

  return {
    isEditable,
    elementOf,
    lockedAround,
    rangeBetween,
    crossesExcluded,
    placeAt,
    canInsert,
    select,
    selectionOf,
    reselect,
    deselect,
  };
}
