import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';

import type { Installation } from '../app/installation.ts';
import { createHostedAccess } from './hosted-access.ts';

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

test('gives a source checkout a hosted service of its own, one for all starts of the runtime', async () => {
  const access = await accessIn({});
  const broker = await access.broker();
  const response = await fetch(`${broker.url}/public/v1/default-browser-offer`);
  expect(await response.json()).toMatchObject({ ok: true });
  expect(broker.configSigningPublicKey).toMatch(/^[\w+/]+=*$/);
  expect(await access.broker()).toEqual(broker);
});

test('starts none where another is named, and none in a release', async () => {
  const named = await accessIn({}, { ORVAN_AI_BROKER_URL: 'https://service.example/v1' });
  expect(await named.broker()).toEqual({ url: 'https://service.example/v1', token: '' });
  const released = await accessIn({ packaged: true });
  expect(await released.broker()).toEqual({ url: '', token: '' });
});
