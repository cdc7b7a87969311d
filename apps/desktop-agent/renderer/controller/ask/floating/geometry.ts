// Where the floating panel stands within the browsing area.
import type { FloatingPlacement } from '#shared/ask/floating-placement.ts';
import type { ViewBounds as Rectangle } from '#shared/tabs/surface.ts';

const LEAST = { width: 320, height: 280 };
/** Shares are saved with this many decimals: less than a pixel on any screen. */
const DECIMALS = 4;

/** The browsing area, and the distance that is kept from its edges. */
export interface Room {
  readonly area: Rectangle;
  readonly gap: number;
  readonly side: FloatingPlacement['side'];
}

/** What is pulled: "move" for the whole panel, or its edges, as in "n" and "se". */
export type Edge = 'move' | 'n' | 's' | 'e' | 'w' | 'ne' | 'nw' | 'se' | 'sw';

/** The least wins where the two contradict each other. */
const within = (value: number, least: number, most: number) => Math.max(least, Math.min(value, most));

function limits({ area, gap }: Room): Rectangle {
  const [width, height] = [Math.max(1, area.width - 2 * gap), Math.max(1, area.height - 2 * gap)];
  return { x: area.x + gap, y: area.y + gap, width, height };
}

/** Where the floating panel stands. Without a placement for this side, that is the side's lower corner. */
export function placeFloatingAsk(
  room: Room,
  usual: Pick<Rectangle, 'width' | 'height'>,
  placement: FloatingPlacement | null,
): Rectangle {
  const free = limits(room);
  const size = placement ?? usual;
  const width = Math.min(Math.max(size.width, LEAST.width), free.width);
  const height = Math.min(Math.max(size.height, LEAST.height), free.height);
  const share = placement?.side === room.side ? placement : { x: room.side === 'left' ? 0 : 1, y: 1 };
  return {
    x: Math.round(free.x + (free.width - width) * share.x),
    y: Math.round(free.y + (free.height - height) * share.y),
    width: Math.round(width),
    height: Math.round(height),
  };
}

export function floatingPlacementFromRect({ x, y, width, height }: Rectangle, room: Room): FloatingPlacement {
  const free = limits(room);
  const share = (way: number, travel: number) =>
    Number(within(way / Math.max(1, travel), 0, 1).toFixed(DECIMALS));
  return {
    version: 1,
    side: room.side,
    x: share(x - free.x, free.width - width),
    y: share(y - free.y, free.height - height),
    width: Math.round(width),
    height: Math.round(height),
  };
}

export function moveFloatingAskRect(
  start: Rectangle,
  room: Room,
  edge: Edge,
  dx: number,
  dy: number,
): Rectangle {
  const free = limits(room);

  /** One direction: where the panel then begins, and how long it is. */
  function along(
    axis: 'x' | 'y',
    length: 'width' | 'height',
    by: number,
    [first, last]: string,
  ): [number, number] {
    const [begin, end] = [start[axis], start[axis] + start[length]];
    const limit = free[axis] + free[length];
    const least = Math.min(LEAST[length], free[length]);
    if (edge === 'move') return [within(begin + by, free[axis], limit - start[length]), start[length]];
    const from = edge.includes(first ?? '') ? within(begin + by, free[axis], end - least) : begin;
    const to = edge.includes(last ?? '') ? within(end + by, begin + least, limit) : end;
    return [from, to - from];
  }

  const [[x, width], [y, height]] = [along('x', 'width', dx, 'we'), along('y', 'height', dy, 'ns')];
  return { x, y, width, height };
}
