// Where the card goes, so that it doesn't cover the field it is for.
import type { FieldRect } from '#shared/writing/editor.ts';
import { WRITING_PANEL_CARD_WIDTH, WRITING_PANEL_SHADOW_PAD } from '#shared/writing/panel.ts';
import type { Bounds, Point, Size } from '#shell/types/index.ts';

/** The space between card and field, and between card and the view's edge. */
const EDGE = 8;
const CORNER_INSET = 16;
/** The least height of a card that has to scroll. With less room above or below, it is of no use there. */
const MIN_ROOM = 160;

export type PlacementSide = 'below' | 'above' | 'right' | 'left' | 'below-scroll' | 'above-scroll' | 'corner';

export interface WritingPlacement {
  readonly side: PlacementSide;
  /** The card is shorter than its content wants. */
  readonly scrolls: boolean;
  /** Of the card itself, in the window. */
  readonly card: Bounds;
  /** Of the view, with room for the shadow. */
  readonly bounds: Bounds;
}

/** Prefers the room below the field, then above, then beside it; a corner is the last resort. */
export function placeWritingPanel(options: {
  /** The field, in the view's pixels. */
  readonly rect: FieldRect;
  readonly viewport: Size;
  /** The view's place in the window. */
  readonly page: Point;
  readonly height: number;
  /** Where the card was last time: it doesn't jump between two sides that both fit. */
  readonly previousSide?: PlacementSide | undefined;
  /** The card's greatest height, so that the side stays the same while the content grows. */
  readonly planHeight: number;
}): WritingPlacement {
  const { rect, page, previousSide } = options;
  const view = { width: Math.max(1, options.viewport.width), height: Math.max(1, options.viewport.height) };
  const tallest = Math.max(1, view.height - 2 * EDGE);
  const width = Math.min(WRITING_PANEL_CARD_WIDTH, Math.max(1, view.width - 2 * EDGE));
  const wanted = clamp(options.height, 1, tallest);
  const planned = Math.max(wanted, Math.min(options.planHeight, tallest));

  // Of the field, only the part that can be seen has to stay free.
  const box = {
    left: rect.left,
    right: rect.left + Math.max(0, rect.width),
    top: Math.max(0, rect.top),
    bottom: Math.min(view.height, rect.top + Math.max(0, rect.height)),
  };
  const roomBelow = view.height - box.bottom - 2 * EDGE;
  const roomAbove = box.top - 2 * EDGE;

  function sideFor(height: number): PlacementSide | undefined {
    const [fitsBelow, fitsAbove] = [height <= roomBelow, height <= roomAbove];
    if (fitsBelow && !(previousSide === 'above' && fitsAbove)) return 'below';
    if (fitsAbove) return 'above';
    if (box.right + EDGE + width <= view.width - EDGE) return 'right';
    if (box.left - EDGE - width >= EDGE) return 'left';
    return undefined;
  }

  function scrollingSide(): PlacementSide | undefined {
    if (Math.max(roomBelow, roomAbove) < MIN_ROOM) return undefined;
    return roomBelow >= roomAbove ? 'below-scroll' : 'above-scroll';
  }

  const side = sideFor(planned) ?? scrollingSide() ?? sideFor(wanted) ?? 'corner';
  const room = side === 'below-scroll' ? roomBelow : side === 'above-scroll' ? roomAbove : wanted;
  const height = Math.min(wanted, Math.max(1, room));
  const places: Record<PlacementSide, Point> = {
    below: { x: box.left, y: box.bottom + EDGE },
    above: { x: box.left, y: box.top - EDGE - height },
    right: { x: box.right + EDGE, y: box.top },
    left: { x: box.left - EDGE - width, y: box.top },
    'below-scroll': { x: box.left, y: box.bottom + EDGE },
    'above-scroll': { x: box.left, y: box.top - EDGE - height },
    corner: { x: view.width - width - CORNER_INSET, y: view.height - height - CORNER_INSET },
  };
  const x = page.x + clamp(places[side].x, EDGE, view.width - width - EDGE);
  const y = page.y + clamp(places[side].y, EDGE, view.height - height - EDGE);
  const pad = WRITING_PANEL_SHADOW_PAD;
  return {
    side,
    scrolls: height < wanted,
    card: rounded({ x, y, width, height }),
    bounds: rounded({ x: x - pad, y: y - pad, width: width + 2 * pad, height: height + 2 * pad }),
  };
}

function clamp(value: number, least: number, most: number): number {
  return Math.max(least, Math.min(value, most));
}

function rounded({ x, y, width, height }: Bounds): Bounds {
  return { x: Math.round(x), y: Math.round(y), width: Math.round(width), height: Math.round(height) };
}
