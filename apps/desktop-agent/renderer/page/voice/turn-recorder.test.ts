/*
 * Runs whole turns of two parts against a recorder and a service made of a few lines. Both parts
 * are handed over for sending as they close, so the first two replies belong to them and later
 * ones to a second try.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { createTurnRecorder } from './turn-recorder.ts';

class Recorder extends EventTarget {
  state = 'inactive';
  mimeType = 'audio/webm';
  start(): void {
    this.state = 'recording';
  }
  /**
   * Sound comes before the end, as from a real MediaRecorder, but at once, so a part is closed
   * when stop() returns.
   */
  stop(): void {
    this.state = 'inactive';
    this.dispatchEvent(Object.assign(new Event('dataavailable'), { data: new Blob(['sound']) }));
    this.dispatchEvent(new Event('stop'));
  }
}

/** A turn of two parts, which are answered in order. */
function speak(...replies: object[]) {
  vi.stubGlobal('MediaRecorder', Recorder);
  onTestFinished(() => void vi.unstubAllGlobals());
  const request = vi.fn(async () => {
    const reply = replies.shift() ?? {};
    return { ok: 'text' in reply, status: 200, text: async () => JSON.stringify({ ok: true, ...reply }) };
  });
  const recorder = createTurnRecorder({} as MediaStream, request);
  recorder.start();
  // Without this the flush would do nothing, for a part without speech isn't split off.
  recorder.markSpeech();
  recorder.flushSegment();
  recorder.markSpeech();
  recorder.stop();
  return { recorder, request };
}

const SILENCE = { error: 'Nobody speaks.', code: 'NO_SPEECH' };

test('a cough takes nothing from the question before it', async () => {
  expect(await speak({ text: 'How long?' }, SILENCE).recorder.transcribe()).toEqual({ text: 'How long?' });
  await expect(speak(SILENCE, SILENCE).recorder.transcribe()).rejects.toThrow('Nobody speaks.');
});

// The second part keeps its "is it?", and the third reply fills the first place, so three requests
// are enough.
test('what could not be written down is sent again, and only that', async () => {
  const { recorder, request } = speak({ error: 'Busy.' }, { text: 'is it?' }, { text: 'How late' });
  await expect(recorder.transcribe()).rejects.toThrow('Busy.');
  expect(await recorder.transcribe()).toEqual({ text: 'How late is it?' });
  expect(request).toHaveBeenCalledTimes(3);
});

// Giving up aborts the first requests, and the next call starts with a fresh controller; cancel()
// rules that out for good.
test('whoever gave up waiting can still have it written down, but not whoever threw it away', async () => {
  const { recorder } = speak({ error: 'Late.' }, { error: 'Late.' }, { text: 'How' }, { text: 'late?' });
  await expect(recorder.transcribe({ signal: AbortSignal.abort() })).rejects.toThrow('cancelled');
  expect(await recorder.transcribe()).toEqual({ text: 'How late?' });
  const thrown = speak({ text: 'How' }, { text: 'late?' }).recorder;
  thrown.cancel();
  await expect(thrown.transcribe()).rejects.toThrow('cancelled');
});
