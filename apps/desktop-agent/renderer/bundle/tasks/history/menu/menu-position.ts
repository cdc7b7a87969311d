export interface Size {
  readonly width: number;
  readonly height: number;
}

export interface Position {
  readonly left: number;
  readonly top: number;
}

export type TriggerEdges = Pick<DOMRect, 'top' | 'right' | 'bottom'>;

/** The space between the menu and its button, and between the menu and the edge of the window. */
const GAP = 6;
const MARGIN = 8;

/** The place of a menu: under its button, or above it where the window ends. */
export function besideTrigger(trigger: TriggerEdges, menu: Size, page: Size): Position {
  const below = trigger.bottom + GAP;
  const fitsBelow = below + menu.height <= page.height - MARGIN;
  return { left: trigger.right - menu.width, top: fitsBelow ? below : trigger.top - GAP - menu.height };
}

export function withinPage({ left, top }: Position, menu: Size, page: Size): Position {
  return {
    left: Math.max(MARGIN, Math.min(left, page.width - menu.width - MARGIN)),
    top: Math.max(MARGIN, Math.min(top, page.height - menu.height - MARGIN)),
  };
}
