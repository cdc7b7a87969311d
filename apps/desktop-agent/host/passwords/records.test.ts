import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

import { onDamage } from '#common/storage/damage-reports.ts';
import { createCredentialFile } from '../profile/credentials/credential-file.ts';
import { createFakeSecrets } from '../profile/credentials/fake-secrets.ts';
import { createSealedTexts } from '../profile/credentials/sealed-texts.ts';
import { createSecureStorage } from '../profile/credentials/secure-storage.ts';
import { createStorageTest, passwordManagerRelease } from './availability.ts';
import { createPasswordRecords, normalizePasswordOrigin, type WebsitePasswordRecord } from './records.ts';

const [ada, bea] = [`user_${'a'.repeat(24)}`, `user_${'b'.repeat(24)}`];
const login = { origin: 'https://a.test', username: ' ada ', password: 'pass word', createdAt: 1 };
const draft = { ...login, generatedDraft: true, draftId: 'd', createdAt: 2 } as const;
const marker = { origin: 'https://a.test', neverSave: true } as const;

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvan-passwords-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

function open() {
  const path = join(folder, 'credentials.json');
  const secrets = createFakeSecrets();
  const storage = createSecureStorage({ secrets, readEnabled: () => undefined, writeEnabled: () => {} });
  const active = { profile: ada };
  const release = passwordManagerRelease({ platform: 'linux', isMacAppStore: false, env: {} });
  const file = createCredentialFile(path);
  const texts = createSealedTexts({ file, storage, activeLocalProfileId: () => active.profile });
  const available = createStorageTest(release, storage);
  storage.setup.enable();
  return { records: createPasswordRecords(texts, available), storage, secrets, active, available, path };
}

test.each([
  ['https://Shop.TEST:443/login?next=1', 'https://shop.test'],
  ['https://bücher.test:8443/', 'https://xn--bcher-kva.test:8443'],
  ['http://shop.test', null],
  ['https://ada:secret@shop.test', null],
  ['shop.test', null],
  [undefined, null],
])('%s belongs to %s', (address, origin) => {
  expect(normalizePasswordOrigin(address)).toBe(origin);
});

test('passwords whose key is gone are set aside, and others can be saved; they are back with their key', async () => {
  const { records, secrets, storage } = open();
  const told = vi.fn();
  onDamage(told);
  await records.change(ada, () => [login]);
  secrets.key = 2;
  secrets.lost.add(1);
  expect(await records.read(ada)).toEqual([]);
  expect([told.mock.calls, storage.isReady()]).toEqual([[['credentials']], true]);
  const other = { ...login, username: 'eve' };
  await records.change(ada, (list) => [...list, other]);
  expect(await records.read(ada)).toEqual([other]);

  secrets.lost.clear();
  secrets.lost.add(2);
  expect(await records.read(ada)).toEqual([login]);
  secrets.lost.clear();
  secrets.lost.add(1);
  expect(await records.read(ada)).toEqual([other]);
  expect(told).toHaveBeenCalledOnce();
});

test('the list comes back as it was written, sealed, and belongs to one profile', async () => {
  const { records, active, path } = open();
  expect(await records.read(ada)).toEqual([]);
  await records.change(ada, () => [login, marker, draft]);
  expect(await records.read(ada)).toEqual([login, marker, draft]);
  expect(readFileSync(path, 'utf8')).not.toContain('pass word');

  active.profile = bea;
  const other = 'Credential access does not match the active local profile.';
  await expect(records.read(ada)).rejects.toThrow(other);
  await expect(records.change(ada, () => [])).rejects.toThrow(other);
  expect(await records.read(bea)).toEqual([]);
});

test('changes wait for each other, and one that fails harms no other', async () => {
  const { records } = open();
  const add = (username: string) => (list: readonly WebsitePasswordRecord[]) => [
    ...list,
    { ...login, username },
  ];
  const refuse = () => {
    throw new Error('Full.');
  };
  const changes = [add('1'), refuse, add('2')].map((change) => records.change(ada, change));
  expect((await Promise.allSettled(changes)).map(({ status }) => status)).toEqual([
    'fulfilled',
    'rejected',
    'fulfilled',
  ]);
  expect(await records.read(ada)).toMatchObject([{ username: '1' }, { username: '2' }]);
});

test('a list that is locked reads as empty, but is never changed as if it were', async () => {
  const { records, storage, secrets, available } = open();
  await records.change(ada, () => [login]);

  secrets.failure = 'unavailable';
  await expect(records.read(ada)).rejects.toThrow('Storage unavailable.');
  expect(available()).toBe(false);
  expect(await records.read(ada)).toEqual([]);
  const change = records.change(ada, (list) => [...list, marker]);
  await expect(change).rejects.toThrow('OS-protected password storage is unavailable.');

  // The person wants it again.
  secrets.failure = undefined;
  storage.setup.enable();
  expect(available()).toBe(true);
  expect(await records.read(ada)).toEqual([login]);
});

test('a build without a Password Manager stores nothing', () => {
  const build = { platform: 'darwin', isMacAppStore: false, env: {} } as const;
  expect(passwordManagerRelease(build).enabled).toBe(true);
  for (const change of [
    { platform: 'freebsd' },
    { isMacAppStore: true },
    { env: { ORVAN_MAC_APP_STORE: '1' } },
  ] as const) {
    const release = passwordManagerRelease({ ...build, ...change });
    expect(release.enabled).toBe(false);
    expect(createStorageTest(release, open().storage)()).toBe(false);
  }
});
