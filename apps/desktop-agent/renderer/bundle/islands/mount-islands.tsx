import { type ComponentType, render } from 'preact';
import type { IslandKey } from '../../contracts/islands.ts';
import { flushSync } from '../core/flush-sync.ts';

export type IslandTable = readonly (readonly [key: IslandKey, Island: ComponentType])[];

/**
 * Draws each island into its place in the page, in the order of the table: when this returns, every control
 * can be found by its id. A page may lack a place. Gives the function that takes all of them away.
 */
export function mountIslands(page: Document, table: IslandTable): () => void {
  const hosts: Element[] = [];
  for (const [key, Island] of table) {
    const host = page.querySelector(`[data-island="${key}"]`);
    if (!host) continue;
    flushSync(() => render(<Island />, host));
    hosts.push(host);
  }
  return () => {
    for (const host of hosts) render(null, host);
  };
}
