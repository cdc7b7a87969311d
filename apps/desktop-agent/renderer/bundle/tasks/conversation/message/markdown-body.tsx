import { useLayoutEffect, useRef } from 'preact/hooks';
import { completeLength, withoutHalfMarks } from '#shared/text/growing-markdown.ts';
import { classNames } from '../../../core/controls/class-names.ts';
import { setDirections } from './set-directions.ts';

export interface MarkdownBodyProps {
  readonly text?: string;
  /** The text as HTML, when somebody rendered it already. */
  readonly html?: string;
  /** More of the text is on its way. */
  readonly isGrowing?: boolean;
  readonly className?: string;
}

/** The part of a text that will stay as it is drawn, and the nodes that show it. */
interface Complete {
  readonly text: string;
  readonly nodes: number;
}

const NOTHING: Complete = { text: '', nodes: 0 };
const HEADINGS = 'h3, h4, h5, h6';

/** An answer's text. While more of it arrives, what stands there stays: a selection, a scrolled table. */
export function MarkdownBody({ text = '', html, isGrowing = false, className }: MarkdownBodyProps) {
  const body = useRef<HTMLDivElement>(null);
  const complete = useRef(NOTHING);
  useLayoutEffect(() => {
    if (!body.current) return;
    if (isGrowing) complete.current = drawGrowing(body.current, text, complete.current);
    else replaceChanged(body.current, html ?? window.OrvanMarkdown.render(text));
  }, [text, html, isGrowing]);
  return <div ref={body} className={classNames('message-markdown', className)} />;
}

/** Draws only what is new, so that a long answer costs no more than a short one. */
function drawGrowing(body: HTMLElement, text: string, drawn: Complete): Complete {
  const { render } = window.OrvanMarkdown;
  let complete = text.startsWith(drawn.text) ? drawn : NOTHING;
  const length = completeLength(text, complete.text.length);
  if (length > complete.text.length) {
    const added = render(text.slice(complete.text.length, length));
    complete = { text: text.slice(0, length), nodes: replaceChanged(body, added, complete.nodes) };
  }
  replaceChanged(body, render(withoutHalfMarks(text.slice(length))), complete.nodes);
  return complete;
}

/** Shows the HTML from the given node on, and gives the number of nodes that stand there then. */
function replaceChanged(body: HTMLElement, html: string, from = 0): number {
  const template = body.ownerDocument.createElement('template');
  template.innerHTML = html;
  const wanted = [...template.content.childNodes];
  const shown = [...body.childNodes].slice(from);
  levelHeadings([...[...body.childNodes].slice(0, from), ...wanted]);
  setDirections(wanted);
  setChildren(body, shown, wanted);
  return body.childNodes.length;
}

/** Makes the shown children of a node the wanted ones, and touches no more than differs: someone may be selecting it. */
function setChildren(parent: Node, shown: readonly ChildNode[], wanted: readonly ChildNode[]): void {
  for (const [index, next] of wanted.entries()) {
    const node = shown[index];
    if (!node) parent.appendChild(next);
    else if (!becomes(node, next)) node.replaceWith(next);
  }
  for (const node of shown.slice(wanted.length)) node.remove();
}

/** Changes a node into the next one. False when it is of another kind. */
function becomes(node: ChildNode, next: ChildNode): boolean {
  if (node.isEqualNode(next)) return true;
  if (node instanceof Text && next instanceof Text) {
    const kept = commonLength(node.data, next.data);
    node.replaceData(kept, node.length - kept, next.data.slice(kept));
    return true;
  }
  if (!(node instanceof Element && next instanceof Element) || node.nodeName !== next.nodeName) return false;
  for (const { name } of [...node.attributes]) if (!next.hasAttribute(name)) node.removeAttribute(name);
  for (const { name, value } of next.attributes)
    if (node.getAttribute(name) !== value) node.setAttribute(name, value);
  setChildren(node, [...node.childNodes], [...next.childNodes]);
  return true;
}

function commonLength(one: string, other: string): number {
  let length = 0;
  while (length < one.length && one[length] === other[length]) length++;
  return length;
}

/**
 * Brings headings into levels without gaps, below the title, for the outline of screen readers. Models begin at any
 * level and skip some.
 */
function levelHeadings(nodes: readonly Node[]): void {
  const headings = nodes
    .filter((node): node is Element => node.nodeType === Node.ELEMENT_NODE)
    .flatMap((block) => (block.matches(HEADINGS) ? [block] : [...block.querySelectorAll(HEADINGS)]));
  let outline: string[] = [];
  for (const heading of headings) {
    outline = [...outline.filter((above) => above < heading.tagName), heading.tagName];
    heading.setAttribute('aria-level', String(outline.length + 1));
  }
}
