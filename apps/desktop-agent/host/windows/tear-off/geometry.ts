// Where a dragged tab's window lies, and which window would take the tab.
import { membersOf } from '#shared/checks.ts';
import { type Edges, isWithin, type TabGeometry } from '#shared/windows/tear-off.ts';
import type { Bounds, Point, Size } from '#shell/types/index.ts';
import { FULL_WINDOW_MIN_SIZE } from '../window-geometry.ts';

/** Where the pointer holds a window when the tab's own place is not known. */
export const GRAB_OFFSET: Point = { x: 247, y: 25 };
const TASK_GRAB_OFFSET: Point = { x: 160, y: 32 };
const TASK_WINDOW_SIZE: Size = { width: 1500, height: 960 };
const PREFERRED_WORKSPACE_SIZE: Size = { width: 1120, height: 760 };
const DISPLAY_MARGIN = 16;
const DESKTOP_LEFT_FREE = 96;
const MIN_ATTACH_MARGIN = 32;

/** A window that can take a tab. All in screen coordinates. */
export interface DropTarget {
  readonly windowId: number;
  /** Its tab strip. */
  readonly rect: Edges;
  readonly bounds: Edges;
  /** The tab comes from there. */
  readonly source: boolean;
}

/** A window held at `grab`, never larger than the display and never off it. */
export function workspaceWindowBounds(
  point: Point,
  workArea: Bounds,
  grab: Point,
  preferred = PREFERRED_WORKSPACE_SIZE,
): Bounds {
  function along(axis: 'x' | 'y', extent: 'width' | 'height'): [place: number, size: number] {
    const room = workArea[extent];
    const size = Math.min(
      room,
      preferred[extent],
      Math.max(FULL_WINDOW_MIN_SIZE[extent], room - DESKTOP_LEFT_FREE),
    );
    const margin = Math.min(DISPLAY_MARGIN, Math.floor((room - size) / 2));
    const wanted = Math.round(point[axis] - grab[axis]) - workArea[axis];
    return [workArea[axis] + Math.max(margin, Math.min(wanted, room - size - margin)), size];
  }
  const [x, width] = along('x', 'width');
  const [y, height] = along('y', 'height');
  return { x, y, width, height };
}

export function taskWindowBounds(point: Point, workArea: Bounds): Bounds {
  return workspaceWindowBounds(point, workArea, TASK_GRAB_OFFSET, TASK_WINDOW_SIZE);
}

export function grabFromTabGeometry(geometry: TabGeometry | null | undefined): Point {
  if (!areNumbers(geometry, 'left', 'top', 'width', 'height')) return GRAB_OFFSET;
  const { left, top, width, height } = geometry;
  if (width <= 0 || height <= 0) return GRAB_OFFSET;
  return { x: Math.round(left + width / 2), y: Math.round(top + height / 2) };
}

/** The rectangle of a tab strip on the screen; null for what is no rectangle. */
export function stripScreenRect({ x, y }: Point, rect: Partial<Edges> | null): Edges | null {
  if (!areNumbers(rect, 'left', 'top', 'right', 'bottom')) return null;
  return { left: rect.left + x, top: rect.top + y, right: rect.right + x, bottom: rect.bottom + y };
}

export function edgesOf({ x, y, width, height }: Bounds): Edges {
  return { left: x, top: y, right: x + width, bottom: y + height };
}

export function pointFrom(x: unknown, y: unknown): Point | undefined {
  const point = { x, y };
  return areNumbers(point, 'x', 'y') ? point : undefined;
}

export function isNearStrip(point: Point, strip: Edges): boolean {
  return isWithin(
    point,
    strip,
    MIN_ATTACH_MARGIN,
    Math.max(MIN_ATTACH_MARGIN, 2 * (strip.bottom - strip.top)),
  );
}

/**
 * The window that takes a tab which is dropped here. Another one takes it anywhere, its own only at the strip. That
 * strip attracts it only once the tab has been away (`sourceLeft`), or nobody could drag one out. The targets are
 * ordered from front to back.
 */
export function targetAt(
  point: Point,
  targets: readonly DropTarget[],
  sourceLeft: boolean,
): DropTarget | undefined {
  for (const target of targets) {
    const isNear =
      target.source && !sourceLeft ? isWithin(point, target.rect) : isNearStrip(point, target.rect);
    if (isNear) return target;
    if (isWithin(point, target.bounds)) return target.source ? undefined : target;
  }
  return undefined;
}

/** Whether these members of a value are numbers. Their names are those that the value's type knows. */
function areNumbers<Value, Name extends keyof NonNullable<Value>>(
  value: Value,
  ...names: Name[]
): value is Value & Record<Name, number> {
  return names.every((name) => Number.isFinite(membersOf<unknown>(value)[String(name)]));
}
