// Rules for the order of tabs, on lists of their ids.

/** The tab that takes the closed one's place, else the last; the empty text without one. Closing tabs don't count. */
export function successorOf(
  order: readonly string[],
  closedId: string,
  closing: ReadonlySet<string>,
): string {
  const standing = order.filter((id) => id === closedId || !closing.has(id));
  const index = standing.indexOf(closedId);
  return index < 0 ? '' : (standing[index + 1] ?? standing[index - 1] ?? '');
}

/** Goes round at both ends. */
export function relativeTab(order: readonly string[], activeId: string, offset: number): string {
  return order.at((Math.max(0, order.indexOf(activeId)) + offset) % order.length) ?? '';
}

export function tabAt(order: readonly string[], index: number, { last = false } = {}): string {
  return (last ? undefined : order[Math.max(0, index)]) ?? order.at(-1) ?? '';
}

/** The order with a tab at another's place. The very same list when that place is outside it. */
export function swapTab(order: readonly string[], id: string, offset: number): readonly string[] {
  const index = order.indexOf(id);
  const other = index < 0 ? undefined : order[index + offset];
  return other === undefined ? order : order.with(index, other).with(index + offset, id);
}

/** Gives the places that the subset's members hold in the full order to them in the subset's order. */
export function reorderSubset(full: readonly string[], subset: readonly string[]): string[] {
  const members = subset.filter((id) => full.includes(id));
  const queue = members.values();
  return full.map((id) => (members.includes(id) ? (queue.next().value ?? id) : id));
}

export function insertTabAt(order: readonly string[], id: string, index: number): string[] {
  return order.filter((other) => other !== id).toSpliced(Math.max(0, index), 0, id);
}
