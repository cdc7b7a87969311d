/** Letters of an editor, blanks not counted, that are bold, a link and so on. It says nothing of what they are. */
export interface TextFormat {
  readonly as: string;
  readonly from: number;
  readonly to: number;
}

/** What is formatted in an editor. `b`, `i` and `u` are named for the key that, with Ctrl, switches them. */
export function textFormats(editor: Element): TextFormat[] {
  const FORMATS = {
    b: 'b, strong',
    i: 'i, em',
    u: 'u, [style*="underline"]',
    link: 'a',
    item: 'li',
    heading: 'h1, h2, h3, h4, h5, h6',
    quote: 'blockquote',
  };
  const found: { as: string; from: number; to: number }[] = [];
  const texts = document.createTreeWalker(editor, NodeFilter.SHOW_TEXT);
  let from = 0;
  while (texts.nextNode()) {
    const { data, parentElement } = texts.currentNode as Text;
    const to = from + data.replace(/[\s\u200b]/g, '').length;
    for (const [as, elements] of Object.entries(FORMATS)) {
      const format = parentElement?.closest(elements);
      if (to === from || !format || format === editor || !editor.contains(format)) continue;
      const before = found.findLast((one) => one.as === as);
      if (before?.to === from) before.to = to;
      else found.push({ as, from, to });
    }
    from = to;
  }
  return found;
}
