import type { Bounds, PageView, Size } from '#shell/types/index.ts';
import type { PasswordPromptModel } from './prompt-model.ts';

/** Where the question can lie: all in the coordinates of the window's content. */
export interface PromptPlace {
  readonly area: Size;
  readonly page: Bounds;
  readonly zoom: number;
}

const WIDTH = 400;
const CHOOSER_WIDTH = 360;
const CHOOSER_HEIGHT = 420;
const CORNER = Object.freeze({ right: 20, top: 85 });
const GAP = 4;

export function placeOf({ window, state }: PageView): PromptPlace {
  const { width, height } = window.state.contentBounds;
  return { area: { width, height }, page: state.bounds, zoom: state.zoom };
}

/** The size of a question: as large as its content wants, within the limits of its kind. */
export function passwordPromptSize(
  { kind }: PasswordPromptModel,
  { area, page }: PromptPlace,
  contentHeight: number,
): Size {
  if (kind !== 'fill') {
    return {
      width: Math.min(WIDTH, area.width),
      height: Math.min(area.height, 650, Math.max(240, contentHeight)),
    };
  }
  return {
    width: Math.min(CHOOSER_WIDTH, area.width, page.width),
    height: Math.min(area.height, CHOOSER_HEIGHT, page.height, Math.max(120, contentHeight)),
  };
}

/** The place of a question: at the field that it is about, or near the window's upper right corner. */
export function passwordPromptPosition(
  anchor: Bounds | undefined,
  { area, page, zoom }: PromptPlace,
  { width, height }: Size,
): { x: number; y: number } {
  let x = area.width - width - CORNER.right;
  let y: number = CORNER.top;
  const scale = Number.isFinite(zoom) && zoom > 0 ? zoom : 1;
  if (anchor && isWithin(anchor, page, scale)) {
    const [top, bottom] = [Math.max(0, page.y), Math.min(area.height, page.y + page.height)];
    const fieldTop = page.y + anchor.y * scale;
    const below = fieldTop + anchor.height * scale + GAP;
    const above = fieldTop - height - GAP;
    const fitsBelow = below + height <= bottom || (above < top && bottom - below >= fieldTop - top);
    const [left, right] = [Math.max(0, page.x), Math.min(area.width, page.x + page.width)];
    x = clamp(page.x + anchor.x * scale, left, right - width);
    y = clamp(fitsBelow ? below : above, top, bottom - height);
  }
  return {
    x: Math.round(clamp(x, 0, area.width - width)),
    y: Math.round(clamp(y, 0, area.height - height)),
  };
}

/** Whether the field lies in the page. The page names the place itself, so it may be any. */
function isWithin(anchor: Bounds, page: Bounds, scale: number): boolean {
  const { x, y, width, height } = anchor;
  return (
    [x, y, width, height].every(Number.isFinite) &&
    Math.min(page.width, page.height, width, height) > 0 &&
    Math.min(x, y) >= 0 &&
    (x + width) * scale <= page.width + 1 &&
    (y + height) * scale <= page.height + 1
  );
}

function clamp(value: number, low: number, high: number): number {
  return Math.max(low, Math.min(value, high));
}
