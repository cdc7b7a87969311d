import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';

import { type HostedServiceOptions, startHostedService } from '../start-hosted-service.ts';
import { call, eventsIn } from '../test-client.ts';
import type { OperationReply } from './operation.ts';

async function startWithAsker(options: HostedServiceOptions = {}) {
  const service = await startHostedService(options);
  onTestFinished(() => service.close().catch(() => {}));
  const { accessToken: token } = service.enroll();
  const ask = (facts: unknown, path = '/ai/operations/selectMediaResult') =>
    call(service, `POST ${path}`, { token, body: { schemaVersion: 1, facts } });
  return { service, ask };
}

const FACTS = { query: 'jazz', candidates: [] };

test('answers with the replies that were laid ready, one after the other, under either address', async () => {
  const { service, ask } = await startWithAsker();
  service.reply('selectMediaResult', { result: 1, snapshots: ['a', 'ab'] }, ({ facts }) => ({
    result: facts,
  }));

  const first = await ask(FACTS);
  expect(first.headers.get('content-type')).toBe('text/event-stream');
  expect(eventsIn(first.text)).toEqual([
    {
      type: 'operation.completed',
      schemaVersion: 1,
      result: 1,
      events: ['a', 'ab'].map((text) => ({ type: 'display.snapshot', text })),
    },
  ]);
  for (const path of ['/v1/ai/operations/selectMediaResult', '/ai/operations/selectMediaResult']) {
    expect(eventsIn((await ask(FACTS, path)).text)).toMatchObject([{ result: FACTS }]);
  }
  expect(service.requestsTo('/ai/operations/selectMediaResult').map(({ body }) => body)).toHaveLength(3);
});

test('refuses with a status and a record that says why', async () => {
  const { service, ask } = await startWithAsker();
  service.reply('selectMediaResult', {
    status: 429,
    error: { message: 'Enough.', code: 'AI_SPEND_BUDGET_EXCEEDED', retryAfterSeconds: 90 },
  });

  const refused = await ask(FACTS);
  expect(refused).toMatchObject({ status: 429, body: { ok: false, error: { message: 'Enough.' } } });
  expect(refused.headers.get('retry-after')).toBe('90');
  expect(await ask({ query: 'jazz', model: 'x' })).toMatchObject({ status: 400 });
  expect(await ask(FACTS, '/ai/operations/toString')).toMatchObject({ status: 400 });
});

test('answers also while the disk takes nothing, where whoever enrols is refused', async () => {
  const parent = await mkdtemp(join(tmpdir(), 'hosted-'));
  onTestFinished(() => rm(parent, { recursive: true }));
  const folder = join(parent, 'file');
  await writeFile(folder, '');
  const { service, ask } = await startWithAsker({ folder });
  service.reply('selectMediaResult', { result: 1 });

  expect(eventsIn((await ask(FACTS)).text)).toMatchObject([{ result: 1 }]);
  expect(await call(service, 'POST /auth/v1/enroll', { body: {} })).toMatchObject({ status: 500 });
});

test('breaks a reply off where a test wants it', async () => {
  const { service, ask } = await startWithAsker();
  const cut: OperationReply = { pieces: ['data: {"type":'], breaksOff: true };
  service.reply('selectMediaResult', cut, { pieces: ['data: 1\n', '\n'] });

  await expect(ask(FACTS)).rejects.toThrow('terminated');
  expect((await ask(FACTS)).text).toBe('data: 1\n\n');
});

test('takes a recording as a form and answers with the words', async () => {
  const { service } = await startWithAsker();
  service.reply('voice.transcription', ({ facts }) => ({ result: (facts as { file: File }).file.name }));
  const form = new FormData();
  form.set('schemaVersion', '1');
  form.set('file', new Blob(['sound']), 'voice.webm');
  const { accessToken } = service.enroll();
  const response = await fetch(`${service.url}/v1/capabilities/voice.transcription`, {
    method: 'POST',
    headers: { authorization: `Bearer ${accessToken}` },
    body: form,
  });
  expect(await response.json()).toEqual({ transcript: 'voice.webm' });
});
