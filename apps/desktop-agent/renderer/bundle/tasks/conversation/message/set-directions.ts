/** What is written from left to right in every language: code, formulas and addresses. */
const LEFT_TO_RIGHT = 'pre, code, eq, eqn';
const IS_ADDRESS = /^(?:https?:|www\.)/;

/** Has each block of an answer begin where its language does. What stands within a list or a quotation goes with it. */
export function setDirections(nodes: Iterable<Node>): void {
  for (const node of nodes) {
    if (node.nodeType !== Node.ELEMENT_NODE) continue;
    const block = node as HTMLElement;
    block.dir = block.matches(LEFT_TO_RIGHT) ? 'ltr' : 'auto';
    for (const part of block.querySelectorAll<HTMLElement>(`${LEFT_TO_RIGHT}, a`)) {
      if (part.tagName !== 'A' || IS_ADDRESS.test(part.textContent)) part.dir = 'ltr';
    }
  }
}
