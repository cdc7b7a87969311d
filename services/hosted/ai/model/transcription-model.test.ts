import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';

import { transcribe } from './transcription-model.ts';

/** A transcription server that answers every recording with the same status and body. */
async function startServer(status: number, body: object) {
  const asked: { path?: string; authorization?: string; form: FormData }[] = [];
  const server = createServer(async (request, response) => {
    const body_ = await new Response(request as never, {
      headers: { 'content-type': String(request.headers['content-type']) },
    }).formData();
    asked.push({
      path: String(request.url),
      authorization: String(request.headers.authorization),
      form: body_,
    });
    response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body));
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => void server.close());
  return { asked, url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1/` };
}

const question = () => ({
  operation: 'voice.transcription' as const,
  facts: { file: new File(['speech'], 'orvan-voice.webm', { type: 'audio/webm' }), prompt: null },
  signal: new AbortController().signal,
});

test('sends the recording in the common form and gives what was heard', async () => {
  const { asked, url } = await startServer(200, { text: ' Open my tasks. ' });
  const reply = await transcribe({ url, name: 'listener', key: 'k1' }, question());
  expect(reply).toEqual({ result: ' Open my tasks. ' });
  const [{ path, authorization, form } = { form: new FormData() }] = asked;
  expect([path, authorization]).toEqual(['/v1/audio/transcriptions', 'Bearer k1']);
  expect(form.get('model')).toBe('listener');
  expect(await (form.get('file') as File).text()).toBe('speech');
});

test.each([
  ['silence', 200, { text: ' ' }, 422, 'No speech was detected.'],
  ['a refusal, without the key', 401, { error: { message: 'Bad key k1' } }, 502, 'Bad key …'],
  ['an answer without text', 200, {}, 502, 'It answered with status 200.'],
])('says why there is no text after %s', async (_, status, body, given, message) => {
  const { url } = await startServer(status, body);
  const reply = await transcribe({ url, name: '', key: 'k1' }, question());
  expect(reply).toMatchObject({ status: given, error: { message: expect.stringContaining(message) } });
});

test('says how to connect a model when there is none', async () => {
  expect(await transcribe(undefined, question())).toMatchObject({
    error: { message: expect.stringContaining('docs/language-model.md') },
  });
});
