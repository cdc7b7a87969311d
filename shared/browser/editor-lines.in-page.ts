/**
 * The lines of an editor as they are to be typed. As one text, its blocks have more line breaks between them than the
 * person sees. It travels into pages as its source text.
 */
export function linesInEditor(editor: HTMLElement): string {
  // biome-ignore lint/performance/useDomNodeTextContent: only what is shown counts
  const textIn = (element: HTMLElement) => element.innerText;
  // The last break of a block shows nothing, and some editors keep a place for the caret in an empty one.
  const shown = (text: string) => text.replace(/\n$/, '').replaceAll('\uFEFF', '');
  const displayOf = (node: Node) => (node instanceof HTMLElement ? getComputedStyle(node).display : 'inline');
  const isBlock = (node: Node) => !/^(?:inline|contents|none)/.test(displayOf(node));

  function textOf(node: Node, keepsBlanks: boolean): string {
    if (node instanceof Text) return keepsBlanks ? node.data : node.data.replace(/[ \t\n]+/g, ' ');
    if (!(node instanceof HTMLElement) || displayOf(node) === 'none') return '';
    return node.localName === 'br' ? '\n' : textIn(node);
  }

  function linesIn(element: HTMLElement): string[] {
    const nodes = [...element.childNodes];
    if (displayOf(element) === 'table' || !nodes.some(isBlock)) return [shown(textIn(element))];
    const keepsBlanks = /pre|break-spaces/.test(getComputedStyle(element).whiteSpace);
    const lines: string[] = [];
    // The first line may stand outside of any block.
    let beside = '';
    for (const node of [...nodes, null]) {
      if (node && !isBlock(node)) {
        beside += textOf(node, keepsBlanks);
        continue;
      }
      if (/[^ ]/.test(beside)) lines.push(shown(beside));
      beside = '';
      if (node) lines.push(...linesIn(node as HTMLElement));
    }
    return lines;
  }
  return linesIn(editor).join('\n');
}
