/*
 * Lets every capture fail and counts, on fake timers, how often a session tries before it ends.
 */
import { expect, test, vi } from 'vitest';
import type { AutoBrowseSources } from '../../../contracts/voice/auto-browse.ts';
import type { CaptureOptions } from '../../../contracts/voice/voice-input.ts';
import { createAutoBrowse } from './session.ts';

test.each([
  ['without a microphone it ends at once', true, 1],
  ['other failures are tried again, ever more rarely', false, 4],
])('%s', async (_name, lacksMicrophone, attempts) => {
  vi.useFakeTimers();
  const capture = vi.fn(({ onError }: CaptureOptions) => {
    // Fails only after `capture` has returned, as a real microphone would.
    queueMicrotask(() => onError('No sound', lacksMicrophone));
    return () => {};
  });
  const shown: unknown[] = [];
  const session = createAutoBrowse({
    voiceInput: { capture, isActive: () => false },
    apiRequest: async () => ({}),
    setPresentation: ({ state, message }: { state?: string; message?: string }) =>
      shown.push([state, message]),
  } as unknown as AutoBrowseSources);
  session.start();
  // The rests of 1, 3 and 9 seconds make 13, so the fourth failure has just happened and its
  // message still stands.
  await vi.advanceTimersByTimeAsync(13_500);
  expect([capture.mock.calls.length, session.isActive()]).toEqual([attempts, false]);
  expect(shown).toContainEqual(['error', 'No sound']);
  // A further minute shows that no attempt follows and that the message goes away.
  await vi.advanceTimersByTimeAsync(60_000);
  expect([capture.mock.calls.length, shown.at(-1)]).toEqual([attempts, ['inactive', '']]);
  vi.useRealTimers();
});
