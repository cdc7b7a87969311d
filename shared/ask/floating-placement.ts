// What the UI and the host both know of the floating Ask panel.
import { isNumberWithin, membersOf } from '../checks.ts';
import { parseJson } from '../parse-json.ts';

/** The page that holds the panel, the name under which the UI opens it, and what it says when it has loaded. */
export const FLOATING_PAGE = '/ask-floating.html';
export const FLOATING_FRAME = 'orvanta-ask-floating';
export const FLOATING_READY = 'orvan:ask-floating-ready';

const LONGEST_PLACEMENT = 512;
const LARGEST_SIDE = 16_384;

/** Where the user has put the panel. */
export interface FloatingPlacement {
  readonly version: 1;
  /** The position of Ask for which the place was chosen. */
  readonly side: 'left' | 'right';
  /** Shares of the free travel: 0 is against the left or upper limit, 1 against the other. */
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

export function parseFloatingPlacement(text: string): FloatingPlacement | null {
  const { version, side, x, y, width, height } = membersOf(
    text.length <= LONGEST_PLACEMENT && parseJson(text),
  );
  if (version !== 1 || (side !== 'left' && side !== 'right')) return null;
  if (!isNumberWithin(x, 0, 1) || !isNumberWithin(y, 0, 1)) return null;
  if (!isNumberWithin(width, 1, LARGEST_SIDE) || !isNumberWithin(height, 1, LARGEST_SIDE)) return null;
  return { version, side, x, y, width, height };
}
