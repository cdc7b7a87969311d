import { expect, test, vi } from 'vitest';
import type { MusicWidget } from '../contracts/providers/music.ts';
import { composePage } from './compose-page.ts';
import type { ControllerArea } from './page-parts.ts';

const music = {} as MusicWidget;
const voice = { speakResult: async () => undefined, isTalkingToAsk: () => false };

test('a part is made once and only when it is needed, whichever area brings it', () => {
  const makeMusic = vi.fn(() => music);
  const makeVoice = vi.fn(() => voice);
  const page = composePage([
    { parts: {}, start: (parts) => parts.voice.speakResult },
    { parts: { music: makeMusic }, rooms: [{ parts: { voice: makeVoice } }] },
  ]);
  expect([page.voice, makeVoice.mock.calls.length]).toEqual([voice, 1]);
  expect(makeMusic).not.toHaveBeenCalled();
});

test.each<[string, ControllerArea[]]>([
  ['Two areas bring', [{ parts: { music: () => music } }, { parts: { music: () => music } }]],
  ['while it is being made', [{ parts: { music: (page) => page.music }, atStart: ['music'] }]],
])('a mistake in the parts is named: %s', (message, areas) => {
  expect(() => composePage(areas)).toThrow(message);
});
