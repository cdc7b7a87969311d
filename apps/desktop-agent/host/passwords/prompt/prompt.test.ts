import { expect, test } from 'vitest';

import { acceptedAnswer } from './password-prompt.ts';
import { passwordPromptPosition, passwordPromptSize } from './prompt-bounds.ts';
import type { PasswordPromptModel } from './prompt-model.ts';

const origin = 'https://a.test';
const fill = { kind: 'fill', origin, usernames: ['a', 'b'], usernameOnly: false, allowLogin: false } as const;
const save = { kind: 'save', origin, username: 'a' } as const;
const update = { ...save, kind: 'update' } as const;

test.each<[PasswordPromptModel, unknown, unknown]>([
  [fill, 1, 1],
  [fill, 2, undefined],
  [fill, 0.5, undefined],
  [fill, { action: 'login', index: 0 }, undefined],
  [
    { ...fill, allowLogin: true },
    { action: 'login', index: 1, more: 1 },
    { action: 'login', index: 1 },
  ],
  [fill, 'save', undefined],
  [save, 'save', 'save'],
  [{ ...save, username: '' }, 'save', undefined],
  [save, 'never', 'never'],
  [update, 'never', undefined],
  [
    save,
    { action: 'save', username: ' b ', password: ' p ' },
    { action: 'save', username: 'b', password: ' p ' },
  ],
  [save, { action: 'save', username: '  ' }, undefined],
  [save, { action: 'save', username: 'b', password: 'x'.repeat(2_049) }, undefined],
  [{ ...update, confirmReplacement: true }, { action: 'save', username: 'b' }, undefined],
  [{ ...update, confirmReplacement: true }, 'save', 'save'],
  [{ kind: 'error', origin, message: '' }, 'dismiss', 'dismiss'],
])('%j takes %j as %j', (model, given, answer) => {
  expect(acceptedAnswer(model, given)).toEqual(answer);
});

const place = {
  area: { width: 1000, height: 800 },
  page: { x: 100, y: 100, width: 900, height: 700 },
  zoom: 1,
};
const at = (y: number, height = 30) => ({ x: 50, y, width: 200, height });
const corner = { x: 620, y: 85 };

test.each([
  ['below its field', at(200), {}, { x: 150, y: 334 }],
  ['above a field at the bottom', at(600), {}, { x: 150, y: 496 }],
  ['under the field of a zoomed page', at(200), { zoom: 1.5 }, { x: 175, y: 449 }],
  ['in the corner when the field is outside the page', at(690), {}, corner],
  ['in the corner when the place is nonsense', at(Number.NaN), {}, corner],
  ['in the corner without a field', undefined, {}, corner],
] as const)('the card lies %s', (_, anchor, change, position) => {
  expect(passwordPromptPosition(anchor, { ...place, ...change }, { width: 360, height: 200 })).toEqual(
    position,
  );
});

test('the card is as high as its content, within limits', () => {
  expect(passwordPromptSize(fill, place, 300)).toEqual({ width: 360, height: 300 });
  expect(passwordPromptSize(fill, place, 900)).toEqual({ width: 360, height: 420 });
  const small = { ...place, page: { x: 0, y: 0, width: 300, height: 250 } };
  expect(passwordPromptSize(fill, small, 900)).toEqual({ width: 300, height: 250 });
  expect(passwordPromptSize(save, place, 900)).toEqual({ width: 400, height: 650 });
});
