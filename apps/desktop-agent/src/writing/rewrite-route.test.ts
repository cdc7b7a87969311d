/*
 * Starts a test runtime and sends requests to the rewriting route over its API. The test service
 * holds two queued replies, a text and then a spent quota, so the two valid requests come first
 * and in this order.
 */
import { expect, test } from 'vitest';
import { startTestRuntime } from '../testing/start-test-runtime.ts';

test('a text is rewritten on the first request of a new profile, and a request that makes no sense asks nobody', async () => {
  const { service, call } = await startTestRuntime();
  const rewrite = (facts: object) => call('POST', '/api/writing/rewrite', facts);
  service.reply(
    'rewriteWritingWithAI',
    { result: { ok: true, data: { text: 'Hola.' } } },
    { status: 429, error: { message: 'Today is over.', code: 'WRITING_QUOTA_EXCEEDED', scope: 'daily' } },
  );
  const facts = { action: 'translate', text: 'Hello.', language: 'es', room: 120 };
  expect(await rewrite(facts)).toMatchObject({
    status: 200,
    body: { ok: true, result: { ok: true, data: { text: 'Hola.' } } },
  });
  // A spent quota still gives status 200: the outer `ok` says that the route has answered, the
  // inner one how the rewriting went.
  expect(await rewrite(facts)).toMatchObject({
    status: 200,
    body: { ok: true, result: { ok: false, failure: { kind: 'quota', scope: 'daily' } } },
  });
  for (const wrong of [
    { ...facts, language: 'nl' },
    { ...facts, editorId: 'a' },
    { ...facts, text: ' ' },
  ])
    expect(await rewrite(wrong)).toMatchObject({ status: 400, body: { error: 'Invalid writing request.' } });
  // 70,000 letters exceed the route's limit of 64 × 1024 = 65,536 bytes, hence 413 and not 400.
  expect(await rewrite({ ...facts, text: 'x'.repeat(70_000) })).toMatchObject({ status: 413 });
  // Only the two valid requests count here; the four refused ones were stopped before the service.
  expect(service.requestsTo('/ai/operations/rewriteWritingWithAI')).toHaveLength(2);
});
