import { expect, test } from 'vitest';
import { fakeScreens } from '../../windows/testing/fake-window.ts';
import { anchoredVoiceShortcutBounds, createVoicePlacement, voiceShortcutFocusPoint } from './placement.ts';

const LEFT = { x: 0, y: 0, width: 1440, height: 900 };
const RIGHT = { x: 1440, y: 0, width: 1000, height: 700 };
const screens = Object.assign(fakeScreens(LEFT, RIGHT), {
  pointer: async () => ({ x: 1900, y: 300, exact: true }),
});
const { voiceOverlayBounds, voiceShortcutBounds } = createVoicePlacement(screens);

test('the panel opens where the pointer is, and then stays on its display', async () => {
  expect(await voiceOverlayBounds(true, 'ready', undefined)).toEqual({
    x: 1630,
    y: 112,
    width: 620,
    height: 76,
  });
  const onLeft = { x: 300, y: 200, width: 620, height: 76 };
  expect(await voiceOverlayBounds(true, 'result', onLeft)).toEqual({
    x: 410,
    y: 144,
    width: 620,
    height: 220,
  });
});

test.each([
  ['a question at the bottom of the display with the pointer', undefined, false, [1710, 608, 460, 60]],
  ['a dictation above its field', { inputFrame: [100, 500, 300, 40] }, true, [100, 442, 144, 40]],
  ['and below one at the top', { inputFrame: [100, 30, 300, 40] }, true, [100, 76, 144, 40]],
  ['within the display', { inputFrame: [1400, 500, 300, 40] }, true, [1452, 442, 144, 40]],
  [
    'beside the line that is written',
    { caretFrame: [700, 500, 2, 20], inputFrame: [100, 100, 900, 600] },
    true,
    [700, 442, 144, 40],
  ],
  [
    'clear of a field of one line',
    { caretFrame: [700, 510, 2, 20], inputFrame: [100, 500, 900, 40] },
    true,
    [700, 442, 144, 40],
  ],
] as const)('%s', async (_, frames, compact, [x, y, width, height]) => {
  const frame = ([left, top, wide, high]: readonly number[]) =>
    ({ x: left, y: top, width: wide, height: high }) as typeof LEFT;
  const anchor = Object.fromEntries(
    Object.entries(frames ?? {}).map(([name, sides]) => [name, frame(sides)]),
  );
  expect(await voiceShortcutBounds(anchor, compact)).toEqual({ x, y, width, height });
});

test('a display too small for the bar still shows it, and no frame leads to no place', () => {
  const narrow = { x: 0, y: 0, width: 100, height: 500 };
  const field = { x: 50, y: 200, width: 10, height: 10 };
  expect(anchoredVoiceShortcutBounds(narrow, field)).toMatchObject({ x: 12, width: 76 });
  expect(anchoredVoiceShortcutBounds(narrow, { ...field, width: 0 })).toBeUndefined();
  expect(voiceShortcutFocusPoint({ caretFrame: null, inputFrame: field })).toEqual({ x: 55, y: 205 });
});
