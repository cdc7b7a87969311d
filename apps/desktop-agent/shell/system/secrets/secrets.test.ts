import { mkdtemp, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { ProgramEnd, runProgram } from '../run-program.ts';
import { createKeyFile } from './key-file.ts';
import { createSecretService } from './secret-service.ts';
import { createSecrets } from './secrets.ts';

let folder: string;
let keyPath: string;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'orvanta-secrets-'));
  keyPath = join(folder, 'secrets.key');
});
afterEach(() => rm(folder, { recursive: true }));

test('a secret is opened by the key that sealed it, and by nothing else', async () => {
  const secrets = createSecrets([createKeyFile(keyPath)]);
  const [sealed, again] = await Promise.all([secrets.encrypt('päss'), secrets.encrypt('päss')]);
  if (!sealed.ok || !again.ok) throw new Error('Not sealed.');
  expect(Buffer.from(sealed.value).includes('ss')).toBe(false);
  expect(sealed.value).not.toEqual(again.value);
  if (process.platform !== 'win32') expect((await stat(keyPath)).mode & 0o777).toBe(0o600);

  const opened = { ok: true, value: { text: 'päss', reencrypt: false } };
  const afterRestart = createSecrets([createKeyFile(keyPath)]);
  expect(await afterRestart.decrypt(sealed.value)).toEqual(opened);
  expect(await afterRestart.decrypt(again.value)).toEqual(opened);

  const changed = Uint8Array.from(sealed.value);
  changed[changed.length - 1] = (changed.at(-1) ?? 0) ^ 1;
  expect(await afterRestart.decrypt(changed)).toMatchObject({ ok: false, code: 'gone' });
  await rm(keyPath);
  const withoutKey = createSecrets([createKeyFile(keyPath)]);
  expect(await withoutKey.decrypt(sealed.value)).toMatchObject({ ok: false, code: 'gone' });
});

test('after a damaged key, as a full disk leaves one, secrets are sealed with a new one', async () => {
  await writeFile(keyPath, '');
  const secrets = createSecrets([createKeyFile(keyPath)]);
  const sealed = await secrets.encrypt('one');
  if (!sealed.ok) throw new Error('Not sealed.');
  expect(await secrets.decrypt(sealed.value)).toMatchObject({ value: { text: 'one' } });
});

test('a keyring that comes later takes the secrets over, and its key never lies in a file', async () => {
  const keyring = fakeKeyring();
  keyring.state = 'absent';
  const create = () => createSecrets([createSecretService('Orvanta', keyring.run), createKeyFile(keyPath)]);
  const before = await create().encrypt('one');
  expect(await create().backend()).toBe('key-file');

  keyring.state = 'open';
  const secrets = create();
  expect(await secrets.backend()).toBe('secret-service');
  if (!before.ok) throw new Error('Not sealed.');
  expect(await secrets.decrypt(before.value)).toEqual({ ok: true, value: { text: 'one', reencrypt: true } });
  const after = await secrets.encrypt('one');
  if (!after.ok) throw new Error('Not sealed.');
  expect(await create().decrypt(after.value)).toEqual({ ok: true, value: { text: 'one', reencrypt: false } });
  expect((await readFile(keyPath)).toString('base64')).not.toBe(keyring.key);

  // What the person or the system keeps closed is told as that, and never gets a new key.
  const kept = keyring.key;
  keyring.state = 'locked';
  expect(await create().decrypt(after.value)).toMatchObject({ ok: false, code: 'denied' });
  expect(await create().encrypt('two')).toMatchObject({ ok: false, code: 'denied' });
  keyring.state = 'absent';
  expect(await create().decrypt(after.value)).toMatchObject({ ok: false, code: 'unavailable' });
  expect(keyring.key).toBe(kept);
});

/** Answers like the keyring's tool does. */
function fakeKeyring() {
  const keyring = { state: 'open' as 'open' | 'locked' | 'absent', key: '', run: run as typeof runProgram };
  async function run(_: string, [command]: readonly string[], { input = '' } = {}): Promise<ProgramEnd> {
    const end = (exitCode: number, output = '', complaint = '') => ({ exitCode, output, complaint });
    if (keyring.state === 'absent') return end(1, '', 'secret-tool: no such service');
    if (command === 'search') return end(0, keyring.key && '[/1]\nlabel = Orvanta\n');
    if (keyring.state === 'locked') return end(1);
    if (command === 'store') keyring.key = input;
    return end(0, command === 'lookup' ? keyring.key : '');
  }
  return keyring;
}
