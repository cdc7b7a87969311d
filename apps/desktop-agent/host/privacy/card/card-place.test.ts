import { expect, test } from 'vitest';

import { besideField, overPage } from './card-place.ts';

test.each([
  ['stays when the field is elsewhere', { x: 500, y: 300, width: 300, height: 40 }, { x: 50, y: 100 }],
  [
    'goes to the other side of a field on the left',
    { x: 80, y: 150, width: 400, height: 80 },
    { x: 644, y: 100 },
  ],
  ['goes below a field across the page', { x: 0, y: 120, width: 1000, height: 80 }, { x: 50, y: 200 }],
  [
    'goes to the end of a field as large as the page',
    { x: 0, y: 90, width: 1000, height: 710 },
    { x: 644, y: 596 },
  ],
])('the card %s', (_, field, place) => {
  const card = { x: 50, y: 100, width: 352, height: 200 };
  expect(besideField(card, field, { width: 1000, height: 800 })).toEqual({ ...card, ...place });
});

test.each([
  ['left', { x: 400, y: 80, width: 880, height: 720 }, 400],
  ['right', { x: 0, y: 80, width: 600, height: 720 }, 244],
])('an introduction leaves a conversation on the %s free', (side, page, x) => {
  const card = { x: side === 'left' ? 4 : 300, y: 76, width: 352, height: 204 };
  expect(overPage(card, page)).toEqual({ ...card, x });
});
