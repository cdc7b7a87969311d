import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';

import type { Installation } from '../app/installation.ts';
import { createHostedAccess, localServiceSettings } from './hosted-access.ts';

async function accessIn(installation: Partial<Installation>, env: Record<string, string> = {}) {
  const folder = await mkdtemp(join(tmpdir(), 'access-'));
  const access = createHostedAccess(
    {
      version: '1.0.0',
      packaged: false,
      store: undefined,
      applicationFolder: folder,
      resourcesFolder: folder,
      ...installation,
    },
    { orvanEnvironment: 'local', userDataFolder: folder },
    env,
  );
  onTestFinished(async () => {
    await access.stop();
    await rm(folder, { recursive: true });
  });
  return access;
}

test.each([false, true])(
  'gives the application a hosted service of its own, one for all starts of the runtime (packaged: %s)',
  async (packaged) => {
    const access = await accessIn({ packaged });
    const broker = await access.broker();
    const response = await fetch(`${broker.url}/public/v1/default-browser-offer`);
    expect(await response.json()).toMatchObject({ ok: true });
    expect(broker.configSigningPublicKey).toMatch(/^[\w+/]+=*$/);
    expect(await access.broker()).toEqual(broker);
    expect(access.languageModel).toBe('none');
  },
);

test('starts none where another is named', async () => {
  const named = await accessIn({}, { ORVAN_AI_BROKER_URL: 'https://service.example/v1' });
  expect(await named.broker()).toEqual({ url: 'https://service.example/v1', token: '' });
  expect(named.languageModel).toBe('service');
});

test('what people set reaches the part that it is for, and the key no other server', () => {
  expect(
    localServiceSettings({
      ORVAN_MODEL_URL: 'http://models.example/v1',
      ORVAN_MODEL_NAME: 'words',
      ORVAN_MODEL_KEY: 'key',
      ORVAN_MODEL_CONTEXT: '8192',
      ORVAN_IMAGE_MODEL_URL: 'http://images.example/v1',
      ORVAN_IMAGE_MODEL_NAME: 'pictures',
      ORVAN_TRANSCRIPTION_URL: 'http://models.example/speech',
      ORVAN_TRANSCRIPTION_NAME: 'speech',
      ORVAN_JOB_LISTS: 'https://jobs.example/list.json',
    }),
  ).toEqual({
    model: { url: 'http://models.example/v1', name: 'words', key: 'key', contextTokens: 8192 },
    imageModel: { url: 'http://images.example/v1', name: 'pictures', key: undefined },
    transcriptionModel: { url: 'http://models.example/speech', name: 'speech', key: 'key' },
    jobLists: 'https://jobs.example/list.json',
  });
});
