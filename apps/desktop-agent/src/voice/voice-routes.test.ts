/*
 * Runs transcription against a test runtime whose hosted service gives scripted replies, and
 * checks the status and the words that the person gets for a success and four kinds of failure.
 */
import { expect, test } from 'vitest';

import { startTestRuntime } from '../testing/start-test-runtime.ts';

test('the runtime writes down speech, and tells in words that help why it could not', async () => {
  const runtime = await startTestRuntime();
  const { service } = runtime;
  const audio = new Uint8Array(3 * 1024 * 1024).fill(7);
  const speak = () =>
    runtime.call('POST', '/api/voice/transcribe', { audio, seconds: 3, mimeType: 'audio/ogg' });

  // The replies are used up in order, one for each speak(), so their order must match the success
  // followed by the refusals below. The first one returns the size of the file it received, which
  // shows that all 3 MiB arrived.
  service.reply(
    'voice.transcription',
    ({ facts }) => ({ result: `${(facts as { file: File }).file.size} bytes` }),
    { status: 422, error: { message: 'No speech was detected.' } },
    { status: 402, error: { message: 'Add credits to go on.' } },
    { status: 502, error: { message: 'Set the name of a model.', code: 'AI_MODEL_FAILED' } },
    { status: 500, error: { message: 'Stack trace' } },
  );
  expect(await speak()).toMatchObject({ status: 200, body: { ok: true, text: `${audio.length} bytes` } });
  const refusals = [
    [422, 'We couldn’t hear speech in that recording. Check your microphone input, then try again.'],
    [402, 'Add credits to go on.'],
    [502, 'Set the name of a model.'],
    [500, expect.stringMatching(/ could not process that recording\. Try again in a moment\.$/)],
  ];
  for (const [status, error] of refusals) {
    // Only silence carries a code, by which a client can tell it from other failures.
    const code = status === 422 ? 'NO_SPEECH' : undefined;
    expect(await speak()).toEqual(expect.objectContaining({ status, body: { ok: false, error, code } }));
  }
});
