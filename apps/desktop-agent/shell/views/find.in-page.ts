/** What a frame finds; called in the isolated world, where it keeps the ranges between calls. */
export interface FrameFind {
  /** Marks every match and answers how many there are. */
  search(text: string): number;
  /** Shows one match as the current one and brings it into view; -1 for none. */
  activate(index: number): void;
  clear(): void;
}

export function createFrameFind(): void {
  const scope = window as unknown as { shellFind?: FrameFind };
  if (scope.shellFind) return;

  const ALL = 'orvanta-find';
  const ACTIVE = 'orvanta-find-active';
  const style = new CSSStyleSheet();
  style.replaceSync(`::highlight(${ALL}) { background: #ffe26b; color: #000 }
    ::highlight(${ACTIVE}) { background: #ff9632; color: #000 }`);
  let ranges: Range[] = [];

  /** The text as it is read: pieces of one line belong together, blocks are apart. */
  function readText(): { text: string; nodes: { node: Text; start: number }[] } {
    const nodes: { node: Text; start: number }[] = [];
    let text = '';
    let block: Element | null = null;
    const walker = document.createTreeWalker(document.body ?? document.documentElement, NodeFilter.SHOW_TEXT);
    while (walker.nextNode()) {
      const node = walker.currentNode as Text;
      const parent = node.parentElement;
      if (
        !parent?.checkVisibility({ visibilityProperty: true }) ||
        /^(SCRIPT|STYLE|NOSCRIPT)$/.test(parent.tagName)
      )
        continue;
      const own = blockOf(parent);
      if (own !== block) text += '\n';
      block = own;
      nodes.push({ node, start: text.length });
      text += node.data;
    }
    return { text, nodes };
  }

  function blockOf(element: Element): Element {
    let block = element;
    while (block.parentElement && getComputedStyle(block).display.startsWith('inline'))
      block = block.parentElement;
    return block;
  }

  function search(wanted: string): number {
    const { text, nodes } = readText();
    const lower = text.toLowerCase();
    const query = wanted.toLowerCase();
    ranges = [];
    // Lowering can change the length of rare texts; then only exact matches can be placed.
    const haystack = lower.length === text.length ? lower : text;
    let index = 0;
    const placeOf = (at: number) => {
      while (index + 1 < nodes.length && (nodes[index + 1]?.start ?? 0) <= at) index++;
      return nodes[index];
    };
    for (let at = haystack.indexOf(query); at !== -1; at = haystack.indexOf(query, at + query.length)) {
      const first = placeOf(at);
      const last = placeOf(at + query.length - 1);
      if (!first || !last) break;
      const range = document.createRange();
      range.setStart(first.node, at - first.start);
      range.setEnd(last.node, at + query.length - last.start);
      ranges.push(range);
    }
    if (!document.adoptedStyleSheets.includes(style)) document.adoptedStyleSheets.push(style);
    CSS.highlights.set(ALL, new Highlight(...ranges));
    return ranges.length;
  }

  function activate(index: number): void {
    CSS.highlights.delete(ACTIVE);
    const range = ranges[index];
    if (!range) return;
    const active = new Highlight(range);
    active.priority = 1;
    CSS.highlights.set(ACTIVE, active);
    range.startContainer.parentElement?.scrollIntoView({ block: 'center', inline: 'nearest' });
  }

  function clear(): void {
    ranges = [];
    CSS.highlights.delete(ALL);
    CSS.highlights.delete(ACTIVE);
  }

  scope.shellFind = { search, activate, clear };
}
