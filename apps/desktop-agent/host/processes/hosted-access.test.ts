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
