import { expect, test, vi } from 'vitest';

import { installBridgeCalls } from './bridge-calls.ts';
import type { RequestHandler } from './dispatch.ts';
import { createFakeHost } from './fake-host.ts';
import { createHostLink } from './host-link.ts';

const CALL = {
  type: 'orvan-api:dispatch',
  requestId: 'bridge:main:1',
  method: 'POST',
  url: '/api/x?a=1',
  headers: {},
} as const;

test('progress comes before the answer, and only the first answer counts', async () => {
  const { fake, answered } = install(async ({ url, body, onProgress, bridgeAuthorized }, reply) => {
    onProgress?.({ text: 'a' });
    onProgress?.({ text: 'ab' });
    reply
      .code(201)
      .type('text/plain')
      .header('Content-Type', 'text/html')
      .send({ url, body, bridgeAuthorized });
    reply.code(500).send('late');
  });
  fake.say({ ...CALL, body: { bytes: Uint8Array.of(1, 2) } });
  await answered();
  const { requestId } = CALL;
  expect(fake.heard).toEqual([
    { type: 'orvan-api:progress', requestId, progress: { text: 'a' } },
    { type: 'orvan-api:progress', requestId, progress: { text: 'ab' } },
    {
      type: 'orvan-api:dispatch-result',
      requestId,
      status: 201,
      headers: { 'content-type': 'text/plain' },
      body: { url: '/api/x?a=1', body: { bytes: Uint8Array.of(1, 2) }, bridgeAuthorized: true },
    },
  ]);
});

test('a call that is given up learns of it and is answered all the same', async () => {
  const { fake, answered } = install(async ({ signal }, reply) => {
    await new Promise((resolve) => signal.addEventListener('abort', resolve));
    reply.send(signal.reason.message);
  });
  fake.say(CALL);
  fake.say({ type: 'orvan-api:cancel', requestId: 'bridge:main:2' });
  expect(fake.heard).toEqual([]);
  fake.say({ type: 'orvan-api:cancel', requestId: CALL.requestId });
  expect(await answered()).toMatchObject({ status: 200, body: 'The request was cancelled.' });
});

test.each<[string, RequestHandler, string]>([
  ['throws', () => Promise.reject(new Error('Out of memory.')), 'Out of memory.'],
  ['forgets to answer', async () => {}, 'The request was not answered.'],
])('a handler that %s leaves no caller waiting', async (_, handler, error) => {
  const { fake, answered } = install(handler);
  fake.say(CALL);
  expect(await answered()).toMatchObject({ status: 500, headers: {}, body: { ok: false, error } });
});

function install(handler: RequestHandler) {
  const fake = createFakeHost();
  installBridgeCalls(createHostLink(fake.channel), handler);
  const answered = () => vi.waitFor(() => fake.of('orvan-api:dispatch-result')[0] ?? expect.unreachable());
  return { fake, answered };
}
