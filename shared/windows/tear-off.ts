// What a window's page and the host tell each other while a tab is dragged.
import type { PageListEntry } from '../tabs/pages.ts';

export interface Edges {
  readonly left: number;
  readonly top: number;
  readonly right: number;
  readonly bottom: number;
}

/** Where the first tab of a strip lies in its page: a dragged tab takes that place in its new window. */
export interface TabGeometry {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
}

/** Where on the screen a tab is let go. Without one the pointer's place counts. */
export interface DetachPoint {
  readonly screenX?: number;
  readonly screenY?: number;
}

export type TearOffAction = 'none' | 'merged' | 'returned' | 'detached';

export interface TearOffResult {
  readonly ok: boolean;
  readonly action?: TearOffAction;
  /** Those of the window that the tab came from. */
  readonly pages?: readonly PageListEntry[];
}

/** Where a dragged tab would land in this window's strip. A null `x` takes the hint away. */
export type TabDropHint =
  | { readonly x: null }
  | { readonly x: number; readonly title: string; readonly iconUrl: string; readonly url: string };

/** Whether a point lies in a rectangle, or at most so far beside it. Edges count as inside. */
export function isWithin(point: { x: number; y: number }, edges: Edges, across = 0, down = across): boolean {
  const { left, top, right, bottom } = edges;
  const { x, y } = point;
  return x >= left - across && x <= right + across && y >= top - down && y <= bottom + down;
}
