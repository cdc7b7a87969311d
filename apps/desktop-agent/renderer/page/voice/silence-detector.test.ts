/*
 * Feeds made-up loudness with its times to the judge of speech, so no microphone or real clock is
 * needed. The times expected follow from steps of 50 ms and the usual settings: three loud steps
 * begin speech, 600 ms of quiet make a pause and 3000 ms end the listening.
 */
import { expect, test } from 'vitest';

import type { SilenceDetectorOptions } from '../../contracts/voice/voice-capture.ts';
import { createSpeechJudge } from './silence-detector.ts';

const NOISE = 0.002;
const SPEECH = 0.05;

/** Plays levels, each for so many milliseconds, and gives what was heard with its time. */
function listen(options: SilenceDetectorOptions, ...sounds: readonly (readonly [number, number])[]) {
  const heed = createSpeechJudge(options, 0);
  const heard: (string | number)[][] = [];
  let now = 0;
  for (const [level, duration] of sounds) {
    for (const end = now + duration; now < end; ) {
      now += 50;
      for (const event of heed(level, now)) heard.push([event, now]);
      if (heard.some(([event]) => event === 'onSilence' || event === 'onNoSpeech')) return heard;
    }
  }
  return heard;
}

// Loud steps come at 550, 600 and 650, hence the start at 650. The last loud one is at 1500, so
// the pause falls at 2100; after the one at 3000 they are 3600 and 6000.
test('a pause is told once, speech makes it ready again, and a long silence ends it all', () => {
  const heard = listen({}, [NOISE, 500], [SPEECH, 1000], [NOISE, 1000], [SPEECH, 500], [NOISE, 9000]);
  expect(heard).toEqual([
    ['onSpeechStart', 650],
    ['onPause', 2100],
    ['onSpeechStart', 2650],
    ['onPause', 3600],
    ['onSilence', 6000],
  ]);
});

test('what is as short as a click is no speech, and quieter syllables belong to it', () => {
  expect(listen({}, [NOISE, 500], [SPEECH, 100], [NOISE, 50], [SPEECH, 100], [NOISE, 2000])).toEqual([]);
  // A floor of 0.004 asks for 0.0068 to begin (times 1.7) but 0.0052 to go on (times 1.3), so
  // 0.0055 keeps the word alive.
  const word = listen({}, [0.004, 500], [SPEECH, 200], [0.0055, 2000]);
  expect(word).toEqual([['onSpeechStart', 650]]);
});

// The bar is 0.03 times 1.7, or 0.051, between the two levels played.
test('a noisy room raises what counts as speech', () => {
  expect(listen({}, [0.03, 500], [0.045, 1000])).toEqual([]);
  expect(listen({}, [0.03, 500], [0.06, 1000])).toEqual([['onSpeechStart', 650]]);
});

test('it gives up on somebody who says nothing, unless it may wait for ever', () => {
  expect(listen({ noSpeechTimeoutMs: 12_000 }, [NOISE, 60_000])).toEqual([['onNoSpeech', 12_000]]);
  expect(listen({ noSpeechTimeoutMs: 0 }, [NOISE, 60_000])).toEqual([]);
});

// The 100 ms are raised to 250, counted from the last loud step at 1000.
test('limits that make no sense are raised', () => {
  const heard = listen({ calibrationMs: 0, silenceMs: 100 }, [NOISE, 500], [SPEECH, 500], [NOISE, 5000]);
  expect(heard.at(-1)).toEqual(['onSilence', 1250]);
});
