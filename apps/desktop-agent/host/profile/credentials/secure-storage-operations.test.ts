import { expect, test } from 'vitest';

import type { Outcome, Secrets } from '#shell/types/index.ts';
import { createSecureStorageOperations } from './secure-storage-operations.ts';

test('a success that began before a failure does not hide it, and the person can try again', async () => {
  const waiting: ((outcome: Outcome<Uint8Array>) => void)[] = [];
  const secrets = {
    backend: async () => 'keychain',
    encrypt: () => new Promise((answer) => waiting.push(answer)),
  } as unknown as Secrets;
  const storage = createSecureStorageOperations(secrets, 'darwin');
  expect(storage.state()).toBe('ready');

  const [early, failing] = [storage.encryptString('a'), storage.encryptString('b')];
  waiting[1]?.({ ok: false, code: 'denied', message: 'No.' });
  await expect(failing).rejects.toMatchObject({ secureStorageRecoveryAction: 'restart' });
  expect(storage.state()).toBe('checking');
  waiting[0]?.({ ok: true, value: Uint8Array.of(1) });
  await early;
  expect(storage.state()).toBe('waiting_for_storage');
  storage.forgetFailure();
  expect(storage.state()).toBe('ready');
});

test('a computer without a place for secrets is never ready', async () => {
  const secrets = { backend: async () => 'none' } as unknown as Secrets;
  const storage = createSecureStorageOperations(secrets);
  await expect.poll(storage.isReady).toBe(false);
});
