const MOST_VISITED = 50;

/** Knows from which tab the one on screen was opened, until the person chooses another. */
export function createTabTrail(openerOf: (tabId: string) => string | undefined) {
  /** In the order in which they were on screen, without those that are gone. */
  let visited: readonly string[] = [];
  return Object.freeze({
    follow(shownId: string, order: readonly string[]): void {
      if (shownId !== visited.at(-1)) visited = [...visited, shownId].slice(-MOST_VISITED);
      visited = visited.filter((id) => order.includes(id));
    },
    /** The tab that closing this one leads back to. Others that are closing don't count. */
    sourceOf(tabId: string, closing: ReadonlySet<string>): string | undefined {
      if (visited.at(-1) !== tabId) return undefined;
      const source = visited.findLast((id) => id !== tabId && !closing.has(id));
      return source === openerOf(tabId) ? source : undefined;
    },
  });
}
