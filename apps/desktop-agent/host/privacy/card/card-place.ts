import type { CookieCardAnchor } from '#shared/privacy/contract.ts';
import type { Bounds } from '#shell/types/index.ts';

const SIZE = { width: 304, height: 96 };
/** With buttons or a note. */
const EXPANDED_SIZE = { width: 352, height: 204 };
/** The space around the card, for its shadow. */
export const CARD_MARGIN = 8;
/** Between the button and the card. */
const GAP = 4;
const WINDOW_INSET = 4;

/** Where the card's view lies: the card ends below the button's right edge, within the window. */
export function cookieToastBounds(
  { right, bottom }: CookieCardAnchor,
  windowWidth: number,
  { expanded = false } = {},
): Bounds {
  const size = expanded ? EXPANDED_SIZE : SIZE;
  const room = Math.max(1, Math.round(windowWidth));
  const width = Math.max(1, Math.min(size.width, room - 2 * WINDOW_INSET));
  const furthest = Math.max(WINDOW_INSET, room - width - WINDOW_INSET);
  return {
    x: Math.min(Math.max(WINDOW_INSET, Math.round(right) + CARD_MARGIN - width), furthest),
    y: Math.max(0, Math.round(bottom) + GAP - CARD_MARGIN),
    width,
    height: size.height,
  };
}

/** The place of a card beside what lies next to the page, such as a conversation. */
export function overPage(card: Bounds, page: Bounds): Bounds {
  const furthest = page.x + page.width - card.width - WINDOW_INSET;
  return { ...card, x: Math.max(page.x, Math.min(card.x, furthest)) };
}

/**
 * The place of a card that leaves the field free in which the person types. `width` and `height` are the room it has.
 */
export function besideField(
  card: Bounds,
  field: Bounds,
  { width, height }: Pick<Bounds, 'width' | 'height'>,
): Bounds {
  const corner = {
    ...card,
    x: Math.max(0, width - card.width - WINDOW_INSET),
    y: Math.max(0, height - card.height - WINDOW_INSET),
  };
  const isFree = ({ x, y }: Bounds) =>
    y <= corner.y &&
    (x >= field.x + field.width ||
      x + card.width <= field.x ||
      y >= field.y + field.height ||
      y + card.height <= field.y);
  const places = [card, { ...card, x: corner.x }, { ...card, y: field.y + field.height }];
  // A field as large as the page leaves no room; its text begins at the other end.
  return places.find(isFree) ?? corner;
}
