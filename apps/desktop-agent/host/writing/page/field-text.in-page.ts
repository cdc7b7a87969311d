import type { EditorAnswers, ScopeChoice } from '#shared/writing/editor.ts';
import type { TextMeasures } from '#shared/writing/text-measures.in-page.ts';
import type { FieldHandle } from './fields.in-page.ts';

/** The text of a rich editor as a person sees it, and where each piece of it comes from. */
export interface TextModel {
  readonly text: string;
  /** One for every text node that contributed. The line breaks between blocks belong to none. */
  readonly parts: readonly TextPart[];
  /** Where each block begins. */
  readonly blocks: ReadonlyMap<Element, number>;
  /** The line breaks within blocks, and where each stands. */
  readonly breaks: ReadonlyMap<Element, number>;
}

export interface TextPart {
  readonly node: Text;
  readonly block: Element;
  readonly from: number;
  readonly to: number;
}

/** Offsets in the field's text, the end exclusive. */
export interface TextRange {
  readonly start: number;
  readonly end: number;
  readonly text: string;
}

export interface Scope extends TextRange {
  readonly mode: EditorAnswers['summary']['mode'];
}

export type FieldText = ReturnType<typeof createFieldText>;

/**
 * Reads the text of fields, and finds in it what the person means: a selection, a paragraph or the whole draft. A
 * draft ends before the message that it quotes and before a mail's signature.
 *
 * Runs in websites as source text.
 */
export function createFieldText(
  { countWords, isMeaningful, preview }: Pick<TextMeasures, 'countWords' | 'isMeaningful' | 'preview'>,
  mailOrigin: string,
) {
  const BLOCK_TAGS = new Set(
    'DIV P LI UL OL BLOCKQUOTE H1 H2 H3 H4 H5 H6 PRE TR TD TH TABLE SECTION ARTICLE'.split(' '),
  );
  /** Tags without a meaning of their own. Editors put them around any text. */
  const PLAIN_TAGS = new Set('SPAN FONT'.split(' '));
  /** Characters that nobody sees. Some editors put them into an empty paragraph, and behind a link's text. */
  const FILLER = /\uFEFF+$/;
  /** What some editors put in place of the lines that are far from the screen. */
  const UNDRAWN_LINES = '.cm-gap';
  /** The title of a document in such an editor. A new line in it would begin the text below. */
  const TITLE = '.editor-post-title__input';
  /** Editors in which each paragraph is a field of its own. A new one would stand outside of it. */
  const BLOCKS = `.ce-block [contenteditable], .block-editor-rich-text__editable, ${TITLE}`;
  const SIGNATURE = '.gmail_signature, [data-smartmail="gmail_signature"]';
  /** What announces a signature in a mail's text, whoever wrote the mail program. */
  const SIGNATURE_LINE = /\n--[ \xA0]$/m;
  /** The line above a quoted message, as in "On 21/12/2026 at 10:00, Anna wrote:", sometimes two. */
  const INTRODUCTION = /\n.*(?:\d[.:/-]\d|\d{4}|@).*(?:\n(?:<\S+> )?\S+)?:\s*$/;
  const LONGEST_INTRODUCTION = 400;

  /**
   * The texts that were read for the present command. The page cannot change while that is answered, so one
   * scan serves all its questions.
   */
  let scans: Map<Element, TextModel> | undefined;

  function withOneScan<Answer>(work: () => Answer): Answer {
    scans = new Map();
    try {
      return work();
    } finally {
      scans = undefined;
    }
  }

  function modelOf(root: HTMLElement): TextModel {
    const model = scans?.get(root) ?? scan(root);
    scans?.set(root, model);
    return model;
  }

  /** The text of a rich editor, with its pieces. No other field has any. */
  function modelIn({ kind, element }: FieldHandle): TextModel | undefined {
    return kind === 'contenteditable' ? modelOf(element) : undefined;
  }

  const isBlock = ({ element }: FieldHandle) => element.matches(BLOCKS);

  /** Whether a field has paragraphs. Else its lines are all that it has. */
  const hasParagraphs = (field: FieldHandle) => field.kind === 'contenteditable' && !isBlock(field);

  /**
   * Whether a field can take new lines. One of a title, or of a list that is one block, would become a block,
   * too.
   */
  const takesLines = (field: FieldHandle) =>
    !isBlock(field) || !(field.element.matches(TITLE) || field.element.querySelector('li'));

  function read({ kind, element }: FieldHandle): string {
    return kind === 'contenteditable' ? modelOf(element).text : element.value;
  }

  function isRendered(element: Element, root: Element): boolean {
    if (element === root) return true;
    const { display, visibility } = getComputedStyle(element);
    if (display === 'none') return false;
    // It has no box of its own and shows its text through its parent.
    if (display === 'contents')
      return visibility === 'visible' && isRendered(element.parentElement ?? root, root);
    return element.checkVisibility({ checkVisibilityCSS: true, visibilityProperty: true });
  }

  /**
   * Whether a node is what an item of a list is ticked off with, or its label: a mark that the editor draws,
   * as a bullet is.
   */
  function isTickBox(node: Node, root: Element): boolean {
    const element = node instanceof HTMLElement ? node : node.parentElement;
    if (!element || element.isContentEditable) return false;
    const own = element.closest('li [contenteditable="false"]');
    const inputs = own && root.contains(own.closest('li')) ? own.querySelectorAll('input') : [];
    return inputs.length === 1 && inputs[0]?.type === 'checkbox';
  }

  function blockOf(node: Node, root: Element): Element {
    let element = node.parentElement;
    while (element && element !== root && !BLOCK_TAGS.has(element.tagName)) element = element.parentElement;
    return element ?? root;
  }

  function scan(root: HTMLElement): TextModel {
    const parts: TextPart[] = [];
    const blocks = new Map<Element, number>();
    const breaks = new Map<Element, number>();
    const rendered = new Map<Element, boolean>();
    let text = '';
    let lastBlock: Element | undefined;

    function isShown(element: Element): boolean {
      const known = rendered.get(element) ?? isRendered(element, root);
      rendered.set(element, known);
      return known;
    }
    function enter(block: Element): void {
      if (lastBlock && lastBlock !== block) text += '\n';
      lastBlock = block;
      if (!blocks.has(block)) blocks.set(block, text.length);
    }
    /**
     * Whether a node is a hint. What an empty editor says to whoever will write there lies over its text, and
     * no press reaches it.
     */
    function isHint(node: Node): boolean {
      if (!(node instanceof HTMLElement) || node.isContentEditable) return false;
      const own = node.closest('[contenteditable="false"]');
      if (!own || !root.contains(own)) return false;
      const { position, pointerEvents } = getComputedStyle(own);
      return position === 'absolute' && pointerEvents === 'none';
    }
    /** Whether a line break only ends its block. Browsers put one there that shows nothing. */
    function isTrailing(lineBreak: Node, block: Element): boolean {
      for (let node: Node | null = lineBreak; node && node !== block; node = node.parentNode)
        for (let next = node.nextSibling; next; next = next.nextSibling) if (!isHint(next)) return false;
      return true;
    }
    function isIndentation(data: string, parent: Element): boolean {
      return /^\s*\n\s*$/.test(data) && !getComputedStyle(parent).whiteSpace.startsWith('pre');
    }

    const walker = document.createTreeWalker(root, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT);
    for (let node = walker.nextNode(); node; node = walker.nextNode()) {
      if (node instanceof Element) {
        if (node.tagName !== 'BR' || !isShown(node)) continue;
        const block = blockOf(node, root);
        enter(block);
        if (isTrailing(node, block)) continue;
        breaks.set(node, text.length);
        text += '\n';
        continue;
      }
      const [part, parent] = [node as Text, node.parentElement];
      const data = part.data.replace(FILLER, '');
      if (!data || !parent || !isShown(parent) || isHint(parent) || isIndentation(data, parent)) continue;
      if (isTickBox(parent, root)) continue;
      const block = blockOf(part, root);
      enter(block);
      const from = text.length;
      text += data;
      parts.push({ node: part, block, from, to: text.length });
    }
    return { text, parts, blocks, breaks };
  }

  /** The links, formats, blocks and lists that an element stands in, from the outermost to itself. */
  function formatsAround(element: Element | null, field: FieldHandle): string {
    if (!element || element === field.element) return '';
    const own = PLAIN_TAGS.has(element.tagName)
      ? ''
      : ` ${element.tagName}${element.getAttribute('href') ?? ''}`;
    return formatsAround(element.parentElement, field) + own;
  }

  /** Whether this letter is in the same block, link and format as the one before it. */
  function goesOn(field: FieldHandle, at: number): boolean {
    const parts = modelIn(field)?.parts ?? [];
    const [before, here] = [at - 1, at].map((each) =>
      parts.find(({ from, to }) => from <= each && each < to),
    );
    if (!before || !here) return false;
    return formatsAround(before.node.parentElement, field) === formatsAround(here.node.parentElement, field);
  }

  /** All but the words: which are bold or linked, and what blocks and lists they are in. */
  function shapeOf(field: FieldHandle): string {
    const { parts, blocks } = modelIn(field) ?? { parts: [], blocks: new Map<Element, number>() };
    const shape = Array.from(blocks, ([block, start]) => `${start}${formatsAround(block, field)}`);
    let last = '';
    for (const { node, from } of parts) {
      const formats = formatsAround(node.parentElement, field);
      if (formats !== last) shape.push(`${from}${formats}`);
      last = formats;
    }
    return shape.join('\n');
  }

  /**
   * Whether two texts are the same but for their spaces. Editors often store one beside a link or a chip as
   * one that doesn't break, and some keep a place for the caret with one that has no width.
   */
  function isAlike(one: string, other: string): boolean {
    const [plain, otherPlain] = [one, other].map((each) =>
      each.replaceAll('\u00a0', ' ').replaceAll('\u200b', ''),
    );
    return plain === otherPlain;
  }

  const placeIn = ({ from, to }: TextPart, offset: number) => Math.min(from + offset, to);

  /** The first range of the selection, when it lies in this editor. */
  function rangeIn(root: HTMLElement): Range | undefined {
    const selection = root.getRootNode() === document ? getSelection() : null;
    const range = selection?.rangeCount ? selection.getRangeAt(0) : undefined;
    return range && root.contains(range.commonAncestorContainer) ? range : undefined;
  }

  function selected({ kind, element }: FieldHandle): TextRange | undefined {
    if (!element.isConnected) return undefined;
    const found = kind === 'contenteditable' ? selectedIn(element) : selectedOf(element);
    return found && isMeaningful(found.text) ? found : undefined;
  }

  function selectedOf(element: HTMLTextAreaElement | HTMLInputElement): TextRange | undefined {
    const { selectionStart: start, selectionEnd: end, value } = element;
    if (start === null || end === null || end <= start) return undefined;
    return { start, end, text: value.slice(start, end) };
  }

  function selectedIn(root: HTMLElement): TextRange | undefined {
    const range = rangeIn(root);
    if (!range || range.collapsed) return undefined;
    const model = modelOf(root);
    const touched = model.parts.filter(({ node }) => range.intersectsNode(node));
    const [first, last] = [touched[0], touched.at(-1)];
    if (!first || !last) return undefined;
    const start = range.startContainer === first.node ? placeIn(first, range.startOffset) : first.from;
    const end = range.endContainer === last.node ? placeIn(last, range.endOffset) : last.to;
    return { start, end, text: model.text.slice(start, Math.max(start, end)) };
  }

  /** Whether something is selected that has no place in the field's text, such as a part of a widget inside of it. */
  function hasUnmappedSelection(field: FieldHandle): boolean {
    if (field.kind !== 'contenteditable' || selected(field)) return false;
    const range = rangeIn(field.element);
    return range !== undefined && !range.collapsed && isMeaningful(String(getSelection()));
  }

  /** The signature of a mail that this node is in. Only one site marks them in a way that can be relied on. */
  function signatureAround(node: Node, root: Element): Element | undefined {
    const signature = location.origin === mailOrigin ? node.parentElement?.closest(SIGNATURE) : undefined;
    return signature && root.contains(signature) ? signature : undefined;
  }

  function isQuoted(node: Node, root: Element): boolean {
    const quote = node.parentElement?.closest('blockquote');
    return Boolean(quote) && quote !== root && root.contains(quote as Node);
  }

  /**
   * Whether there is text below a quotation. A draft ends at the first one: the person may have gone on
   * writing below it.
   */
  function hasTextBelowQuote({ kind, element: root }: FieldHandle): boolean {
    const parts = kind === 'contenteditable' ? modelOf(root).parts.map(({ node }) => node) : [];
    const first = parts.findIndex((node) => isQuoted(node, root));
    if (first < 0) return false;
    const own = parts.slice(first).filter((node) => !isQuoted(node, root) && !signatureAround(node, root));
    return withoutSignature(own.map(({ data }) => `\n${data}`).join('')).trim() !== '';
  }

  function draft(field: FieldHandle): TextRange {
    if (field.kind !== 'contenteditable') return plainDraft(field.element.value);
    const root = field.element;
    const { text: whole, parts } = modelOf(root);
    const quoted = parts.find(({ node }) => isQuoted(node, root) || signatureAround(node, root));
    const signature = quoted && signatureAround(quoted.node, root);
    const delimiter = delimiterBefore(signature);
    const delimiterPart = delimiter && parts.find(({ node }) => delimiter.contains(node));
    const above = whole.slice(0, (delimiterPart ?? quoted)?.from);
    const text = withoutSignature(quoted && !signature ? withoutIntroduction(above) : above).trimEnd();
    return { start: 0, end: text.length, text };
  }

  /**
   * The person's own part of a plain text. A quoted message has marks there, and the answer stands above or
   * below it.
   */
  function plainDraft(whole: string): TextRange {
    const unsigned = withoutSignature(whole);
    const lines = unsigned.split('\n');
    const lengthOf = (count: number) => lines.slice(0, count).join('\n').length;
    const isQuotedLine = (line: string) => line.startsWith('>');
    const isOwn = (line: string) => line.trim() !== '' && !isQuotedLine(line);
    let [start, end] = [0, unsigned.length];
    const first = lines.findIndex(isQuotedLine);
    if (first >= 0) {
      const isAbove = withoutIntroduction(unsigned.slice(0, lengthOf(first))).trim() === '';
      const answer = lines.findIndex((line, index) => index > first && isOwn(line));
      const last = lines.findLastIndex(isOwn);
      if (isAbove && answer > 0) start = lengthOf(answer) + 1;
      else if (isAbove && /^\S/.test(unsigned)) start = end;
      if (start < end && lines.slice(last + 1).some(isQuotedLine))
        end = withoutIntroduction(unsigned.slice(0, lengthOf(last + 1))).length;
    }
    if (end < whole.length) end = Math.max(start, whole.slice(0, end).trimEnd().length);
    return { start, end, text: whole.slice(start, end) };
  }

  function withoutSignature(text: string): string {
    const at = text.search(SIGNATURE_LINE);
    return at < 0 ? text : text.slice(0, at);
  }

  function withoutIntroduction(text: string): string {
    const [found] = INTRODUCTION.exec(`\n${text}`.slice(-LONGEST_INTRODUCTION)) ?? [''];
    return text.slice(0, Math.max(0, text.length - found.length));
  }

  /** The two hyphens that announce a signature stand before its element. */
  function delimiterBefore(signature: Element | undefined): Node | undefined {
    const lineBreak = signature?.previousSibling;
    const before = lineBreak?.nodeName === 'BR' ? lineBreak.previousSibling : undefined;
    return before?.textContent === '-- ' ? before : undefined;
  }

  function caret(field: FieldHandle): number | undefined {
    if (field.kind !== 'contenteditable') return field.element.selectionStart ?? undefined;
    const range = rangeIn(field.element);
    return range && offsetAt(modelOf(field.element), field.element, range);
  }

  /** Where a range begins. A place between two paragraphs has no answer. */
  function offsetAt({ parts, blocks, breaks }: TextModel, root: Element, range: Range): number | undefined {
    const { startContainer: node, startOffset } = range;
    if (node instanceof Text) {
      const part = parts.find((each) => each.node === node);
      return part && placeIn(part, startOffset);
    }
    const isOwnBlock = node === root || (node instanceof Element && BLOCK_TAGS.has(node.tagName));
    const block = isOwnBlock ? (node as Element) : blockOf(node, root);
    const start = blocks.get(block);
    const holdsOthers = [...blocks.keys()].some((other) => other !== block && block.contains(other));
    if (start === undefined || holdsOthers) return undefined;
    const isAbove = (other: Node) => block.contains(other) && range.comparePoint(other, 0) < 0;
    const ends = parts.filter((part) => part.block === block && isAbove(part.node)).map(({ to }) => to);
    const lines = [...breaks].filter(([lineBreak]) => isAbove(lineBreak)).map(([, at]) => at + 1);
    return Math.max(start, ...ends, ...lines);
  }

  /**
   * The paragraph around the caret. Blank lines part paragraphs, and so does the editor where it marks them; in a text
   * without any, every line is one.
   */
  function paragraph(field: FieldHandle, { start: first, end: length }: TextRange): TextRange {
    const text = read(field).slice(0, length);
    const at = Math.min(caret(field) ?? length, length);
    const marked = new Set<number>();
    for (const [{ tagName }, begin] of modelIn(field)?.blocks ?? [])
      if (tagName !== 'DIV') marked.add(begin - 1);
    const breaks = [...text.matchAll(/\n[ \t]*\n|\n/g)];
    const hasBlankLines = breaks.some(([found]) => found.length > 1);
    let [start, end] = [first, length];
    for (const { index, 0: separator } of breaks) {
      if (hasBlankLines && separator.length === 1 && !marked.has(index)) continue;
      const after = index + separator.length;
      if (index < at && at < after) return { start: at, end: at, text: '' };
      if (after <= at) start = Math.max(first, after);
      else {
        end = index;
        break;
      }
    }
    const inside = text.slice(start, end);
    start += inside.length - inside.trimStart().length;
    return { start, end: start + inside.trim().length, text: inside.trim() };
  }

  function scope(field: FieldHandle, choice: ScopeChoice): Scope {
    const nowhere = { start: 0, end: 0, text: '' };
    if (choice === 'auto' || choice === 'selection') {
      const selection = selected(field);
      if (selection) return { ...selection, mode: 'selection' };
      if (hasUnmappedSelection(field)) return { ...nowhere, mode: 'unsupported' };
    }
    const whole = draft(field);
    if (choice !== 'paragraph' || !whole.text.trim()) {
      // Line breaks belong to no piece of a rich editor's text, and nobody means those above it.
      const above = field.kind === 'contenteditable' ? whole.text.search(/[^\n]|$/) : 0;
      return { ...whole, start: whole.start + above, text: whole.text.slice(above), mode: 'draft' };
    }
    const at = caret(field);
    // Below the draft, on a line of its own, or in the quoted message.
    const isOutside =
      at !== undefined && (at < whole.start || /\n|\S/.test(read(field).slice(whole.end, at)));
    if (at === undefined || isOutside) return { ...nowhere, mode: 'unplaced' };
    return { ...paragraph(field, whole), mode: 'paragraph' };
  }

  /** Whether the page may hold only a part of it, and the editor the rest. */
  function isPartlyDrawn(field: FieldHandle, { mode, start, end }: Scope): boolean {
    const gaps = [...field.element.querySelectorAll(UNDRAWN_LINES)];
    if (gaps.length === 0 || mode === 'draft') return gaps.length > 0;
    if (mode === 'selection') {
      const range = rangeIn(field.element);
      return gaps.some((gap) => range?.intersectsNode(gap));
    }
    const own = modelIn(field)?.parts.filter(({ from, to }) => from < end && to > start) ?? [];
    return gaps.some(({ previousElementSibling: above, nextElementSibling: below }) =>
      own.some(({ node }) => above?.contains(node) || below?.contains(node)),
    );
  }

  function summarize(field: FieldHandle, { mode, text }: Scope, canUndo: boolean): EditorAnswers['summary'] {
    return {
      ok: true,
      mode,
      words: countWords(text),
      chars: text.length,
      preview: preview(text),
      hasSelection: mode === 'selection' || selected(field) !== undefined,
      hasDraft: draft(field).text.trim() !== '',
      canUndo,
      ...((mode === 'draft' || mode === 'unplaced') && hasTextBelowQuote(field) && { endsAtQuote: true }),
    };
  }

  return {
    withOneScan,
    /** The text is about to change: from now on every question reads it anew. */
    forgetScan(): void {
      scans = undefined;
    },
    modelOf,
    modelIn,
    isBlock,
    hasParagraphs,
    takesLines,
    read,
    shapeOf,
    goesOn,
    isAlike,
    isRendered,
    isTickBox,
    selected,
    caret,
    scope,
    isPartlyDrawn,
    summarize,
    signatureAround,
  };
}
