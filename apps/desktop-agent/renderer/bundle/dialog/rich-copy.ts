import { trimBlankLines } from './trim-blank-lines.ts';

const MESSAGE_LISTS = '#messages, #browser-assistant-message-list';
/** Answers as they are drawn, and messages whose text is shown as it was written. */
const BODIES = '.message-markdown, [data-message-copy-body]';
const PLAIN_BODY = '[data-message-copy-body]';
const KEPT_ATTRIBUTES = new Set([
  ...['href', 'title', 'colspan', 'rowspan', 'start', 'reversed', 'type', 'dir', 'lang'],
]);

/**
 * Copies what is selected of a conversation's messages: their words and structure, without names, times and
 * buttons between them. Anything else the engine copies by itself.
 */
export function copyRichResponseSelection(event: ClipboardEvent): void {
  const { clipboardData, currentTarget, defaultPrevented } = event;
  if (defaultPrevented || !clipboardData || !(currentTarget instanceof Element)) return;
  const page = currentTarget.ownerDocument;
  const selection = page.getSelection();
  if (!selection || selection.isCollapsed || selection.rangeCount !== 1) return;

  const range = selection.getRangeAt(0);
  const container = currentTarget.closest(MESSAGE_LISTS) ?? currentTarget;
  const bodies = [...container.querySelectorAll(BODIES)].filter((body) => range.intersectsNode(body));
  const copies = bodies.map((body) => copySelectedPart(body, range)).filter((copy) => copy !== null);
  if (copies.length === 0) return;

  const copied = structureOf(copies);
  if (bodies.some((body) => body.matches(PLAIN_BODY))) keepLineBreaks(copied);
  clipboardData.setData('text/plain', trimBlankLines(renderedText(copied)));
  clipboardData.setData('text/html', copied.innerHTML);
  event.preventDefault();
}

/** A whole answer as other programs take it, with its headings, lists and tables. */
export function formattedAnswer(body: Element): string {
  return structureOf([body.cloneNode(true)]).innerHTML;
}

function structureOf(copies: readonly Node[]): HTMLElement {
  const copied = document.createElement('div');
  copied.append(...copies);
  for (const formula of copied.querySelectorAll('.katex')) formula.replaceWith(formulaSource(formula));
  for (const element of copied.querySelectorAll('*')) keepAttributes(element);
  return copied;
}

/** The selected part of one message, within copies of the elements that give it its structure. */
function copySelectedPart(body: Element, selected: Range): Element | null {
  const part = body.ownerDocument.createRange();
  part.selectNodeContents(body);
  if (selected.compareBoundaryPoints(Range.START_TO_START, part) > 0) {
    part.setStart(selected.startContainer, selected.startOffset);
  }
  if (selected.compareBoundaryPoints(Range.END_TO_END, part) < 0) {
    part.setEnd(selected.endContainer, selected.endOffset);
  }
  if (part.collapsed) return null;

  let copy: Node = part.cloneContents();
  let ancestor: Node | null = part.commonAncestorContainer;
  while (ancestor && ancestor !== body) {
    if (ancestor instanceof Element) {
      const wrapper = ancestor.cloneNode(false);
      wrapper.appendChild(copy);
      copy = wrapper;
    }
    ancestor = ancestor.parentNode;
  }
  const block = body.ownerDocument.createElement('div');
  block.append(copy);
  return block;
}

/** A formula as it was written, which others can read. It is drawn twice, for the eye and for the ear. */
function formulaSource(formula: Element): string {
  const source = formula.querySelector('annotation')?.textContent;
  if (!source) return formula.querySelector('.katex-html')?.textContent ?? '';
  const sign = formula.closest('.katex-display') ? '$$' : '$';
  return `${sign}${source}${sign}`;
}

function keepAttributes(element: Element): void {
  for (const { name } of [...element.attributes]) {
    if (!KEPT_ATTRIBUTES.has(name)) element.removeAttribute(name);
  }
}

function keepLineBreaks(copied: HTMLElement): void {
  copied.style.whiteSpace = 'pre-wrap';
  const page = copied.ownerDocument;
  const texts = page.createTreeWalker(copied, NodeFilter.SHOW_TEXT);
  const found: Text[] = [];
  while (texts.nextNode()) found.push(texts.currentNode as Text);
  for (const text of found) {
    const lines = text.data.split(/\r?\n/);
    text.replaceWith(...lines.flatMap((line, index) => (index ? [page.createElement('br'), line] : [line])));
  }
}

/** The text of what was copied, as it reads. Only what is laid out has that. */
function renderedText(copied: HTMLElement): string {
  const place = copied.ownerDocument.createElement('div');
  place.style.cssText = 'position: fixed; left: -100000px; inline-size: 60rem;';
  place.append(copied);
  copied.ownerDocument.body.append(place);
  // biome-ignore lint/performance/useDomNodeTextContent: line breaks and list marks come from the layout.
  const text = copied.innerText;
  place.remove();
  return text;
}
