import { describe, expect, test } from 'vitest';

import { DEFAULT_BODY_LIMIT, VOICE_BODY_LIMIT } from './body-limits.ts';
import { readJsonRequest, readVoiceRequest } from './body-readers.ts';
import type { RouteRequest } from './route.ts';

const request = (body: unknown, headers: Record<string, string> = {}): RouteRequest => ({
  method: 'POST',
  url: '/api/voice/transcribe',
  headers,
  body,
  signal: new AbortController().signal,
});
const tooLarge = expect.objectContaining({ code: 'REQUEST_TOO_LARGE' });

describe('a JSON body', () => {
  test.each([
    [undefined, {}],
    [Buffer.from('{"a":1}'), { a: 1 }],
    ['', {}],
  ])('%j reads as %j', (body, expected) => {
    expect(readJsonRequest(request(body))).toEqual(expected);
  });

  test.each([
    ['{', 'Request body must contain valid JSON.'],
    ['null', 'Request body must be a JSON object.'],
    [[1, 2], 'Request body must be a JSON object.'],
  ])('%j is refused', (body, message) => {
    expect(() => readJsonRequest(request(body))).toThrow(message);
  });

  test.each([
    ['as a record', (size: number) => ({ a: 'x'.repeat(size - '{"a":""}'.length) })],
    ['as bytes', (size: number) => Buffer.from(`{"a":"${'x'.repeat(size - '{"a":""}'.length)}"}`)],
    ['in letters of several bytes', (size: number) => ({ a: `é${'x'.repeat(size - 10)}` })],
  ])('%s may be as large as the limit and no larger', (_, create) => {
    readJsonRequest(request(create(DEFAULT_BODY_LIMIT)));
    expect(() => readJsonRequest(request(create(DEFAULT_BODY_LIMIT + 1)))).toThrow(tooLarge);
  });
});

describe('a recording', () => {
  const audio = new Uint8Array(12 * 1024 * 1024).fill(7);

  test('counts as the bytes it has', async () => {
    const read = await readVoiceRequest(request({ audio, seconds: 3 }));
    expect(read.audio).toBe(audio);
    const large = new Uint8Array(VOICE_BODY_LIMIT);
    await expect(readVoiceRequest(request({ audio: large }))).rejects.toThrow(tooLarge);
  });

  test('arrives whole also from a channel that knew only JSON', async () => {
    const keyed = JSON.parse(JSON.stringify(audio.subarray(0, 1000)));
    const read = await readVoiceRequest(request({ audio: keyed, seconds: 3 }));
    expect(read).toEqual({ audio: audio.subarray(0, 1000), seconds: 3 });
  });

  test('may come as a form', async () => {
    const read = await readVoiceRequest(
      await form({ audio: new Blob([audio.subarray(0, 9)]), meetingId: 'm1' }),
    );
    expect(read).toEqual({
      audio: audio.subarray(0, 9),
      seconds: Number.NaN,
      meetingId: 'm1',
      mimeType: 'audio/webm',
    });
  });

  test.each<Record<string, string | Blob>>([
    { audio: new Blob([]) },
    { audio: 'text' },
    { audio: new Blob(['a']), other: 'field' },
  ])('is refused in the form %j', async (fields) => {
    await expect(readVoiceRequest(await form(fields))).rejects.toThrow(
      'Voice request must contain one audio file.',
    );
  });
});

async function form(fields: Record<string, string | Blob>): Promise<RouteRequest> {
  const data = new FormData();
  for (const [name, value] of Object.entries(fields)) data.set(name, value);
  const encoded = new Response(data);
  const contentType = encoded.headers.get('content-type') ?? '';
  return request(new Uint8Array(await encoded.arrayBuffer()), { 'content-type': contentType });
}
