/*
 * Drives the credential broker as a runtime would, over a real file in a temporary folder and a
 * fake protected storage. Each test starts a host, sends it requests through ask, and checks the
 * answers, what lies in the file or how often the fake was used. The file, the fake and the
 * enabled setting live outside the host, so a second startHost in one test plays a restart that
 * finds them as they were left.
 */
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';

import { localProfileId } from '#common/local-profile.ts';
import type { CredentialOperation } from '#shared/processes/credentials.ts';
import { createCredentialBroker } from './credential-broker.ts';
import { createCredentialFile } from './credential-file.ts';
import { createFakeSecrets, type FakeSecrets } from './fake-secrets.ts';
import { createCredentialFollowUp, createSecureStorage } from './secure-storage.ts';

const profileId = localProfileId('joe');
const otherProfileId = localProfileId('ann');
const setUpRequired = { ok: false, code: 'SECURE_STORAGE_SETUP_REQUIRED', retryable: false };

let folder: string;
let path: string;
let secrets: FakeSecrets;
/**
 * Stands in for the saved preference. Undefined means that nobody has decided yet, which is not
 * the same as false.
 */
let enabled: boolean | undefined;
let serving: boolean;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'credentials-'));
  // Only the outer folder exists at this point. The data folder has to come from the store itself.
  path = join(folder, 'data', 'credentials.secure.json');
  secrets = createFakeSecrets();
  enabled = undefined;
  serving = true;
});

afterEach(() => rm(folder, { recursive: true }));

/** A host that has just started and whose profile is active. */
async function startHost({ enrollmentDebug = false, platform = 'linux' as NodeJS.Platform } = {}) {
  const file = createCredentialFile(path);
  const activeLocalProfileId = () => profileId;
  const storage = createSecureStorage({
    secrets,
    platform,
    readEnabled: () => enabled,
    writeEnabled: (value) => {
      enabled = value;
    },
  });
  const handle = createCredentialBroker({
    file,
    storage,
    backend: secrets.backend,
    activeLocalProfileId,
    serving: () => serving,
    appVersion: '1.0',
    enrollmentDebug,
  });
  // Awaited before the first request, so that secrets without a profile have already moved to the
  // active one when a test asks for them.
  await createCredentialFollowUp({ file, setup: storage.setup, activeLocalProfileId })();

  function ask(operation: CredentialOperation, service: string, value: unknown = null, profile = profileId) {
    const type = 'orvan-credentials:request' as const;
    return handle({ type, requestId: 'r', operation, service, value, profileId: profile });
  }
  return { ask, file };
}

const itemsInFile = async () => JSON.parse(await readFile(path, 'utf8')).items;

test('what people tell in passing is sealed before protected storage is set up, and nobody is asked for it', async () => {
  const { ask } = await startHost();
  await ask('set', 'told_secrets', { files: 'garage 4711' });
  expect(await readFile(path, 'utf8')).not.toContain('4711');
  const next = await startHost();
  expect(await next.ask('get', 'told_secrets')).toEqual({ ok: true, value: { files: 'garage 4711' } });
  expect(await next.ask('set', 'github', { token: 'secret' })).toMatchObject(setUpRequired);
  // Both hosts have sealed or opened the told secret by now, but through the unasked pair, which
  // the fake does not count. The refused set never got as far as the fake either.
  expect(secrets.uses).toBe(0);

  await next.ask('setup-enable', 'orvan_broker');
  expect(await next.ask('get', 'told_secrets')).toEqual({ ok: true, value: { files: 'garage 4711' } });
});

test('secrets are sealed in the file, belong to their profile and outlive the host', async () => {
  const { ask } = await startHost();
  expect(await ask('setup-enable', 'orvan_broker')).toEqual({ ok: true, value: { enabled: true } });
  await ask('set', 'github', { token: 'top secret' });
  await ask('set', 'orvan_broker', { refresh: 'device secret' });
  // Both values end in this word, so one check with the closing quote covers the two of them.
  expect(await readFile(path, 'utf8')).not.toContain('secret"');
  expect(Object.keys(await itemsInFile())).toEqual([`${profileId}:github`, 'orvan_broker']);

  const next = await startHost();
  expect(await next.ask('get', 'github')).toEqual({ ok: true, value: { token: 'top secret' } });
  expect(await next.ask('has', 'github')).toEqual({ ok: true, value: true });
  await next.ask('delete', 'github');
  expect(await next.ask('get', 'github')).toEqual({ ok: true, value: null });
  // The account's secret is stored under its bare service name, so the profile in the request
  // plays no part in finding it.
  expect(await next.ask('get', 'orvan_broker', null, otherProfileId)).toMatchObject({
    value: { refresh: 'device secret' },
  });
});

test('requests for one secret take effect in the order of their arrival', async () => {
  const { ask } = await startHost();
  await ask('setup-enable', 'orvan_broker');
  // The set is still sealing when the get arrives. If the get did not wait for it, it would find
  // nothing in the file and answer null.
  const [, found] = await Promise.all([ask('set', 'github', { token: 'first' }), ask('get', 'github')]);
  expect(found).toEqual({ ok: true, value: { token: 'first' } });
  await Promise.all([ask('set', 'github', { token: 'second' }), ask('delete', 'github')]);
  expect(await itemsInFile()).toEqual({});
});

test('the protected storage is left alone until the person wants something of it', async () => {
  const { ask } = await startHost();
  expect(await ask('get', 'github')).toEqual({ ok: true, value: null });
  expect(await ask('has', 'github')).toEqual({ ok: true, value: false });
  expect(await ask('set', 'github', 'secret')).toMatchObject(setUpRequired);
  expect(await ask('setup-verify', 'orvan_broker')).toMatchObject(setUpRequired);
  expect(await ask('setup-status', 'orvan_broker')).toEqual({ ok: true, value: { enabled: false } });
  expect(secrets.uses).toBe(0);

  await ask('setup-enable', 'orvan_broker');
  expect(await ask('setup-verify', 'orvan_broker')).toEqual({ ok: true, value: { ready: true } });
  await ask('setup-verify', 'orvan_broker');
  // The fake counts every sealing and opening that it attempts, failed ones included. Enabling and
  // both verifications together come to two.
  expect(secrets.uses).toBe(2);
});

test('without a value an empty record is kept', async () => {
  enabled = true;
  const { ask } = await startHost();
  // The value defaults to null here, which the broker replaces with an empty object before
  // sealing.
  await ask('set', 'stripe');
  expect(await ask('get', 'stripe')).toEqual({ ok: true, value: {} });
});

test('what cannot be read any more is told and kept', async () => {
  enabled = true;
  const { ask, file } = await startHost();
  // The fake takes the first byte for the key number and opens the rest into text that is not
  // JSON. So opening works and parsing fails, and the item must stay in the file unchanged.
  const item = Buffer.from('Zbroken').toString('base64');
  await file.updateSecureCredentials(() => ({ items: { [`${profileId}:jira`]: item } }));
  expect(await ask('get', 'jira')).toEqual({ ok: true, value: null, credentialInvalid: true });
  expect(await itemsInFile()).toEqual({ [`${profileId}:jira`]: item });
});

test('a secret whose key is gone is told as that, and can be had anew, without a word about the storage', async () => {
  enabled = true;
  const { ask } = await startHost();
  await ask('set', 'orvan_broker', { refresh: 'old' });
  // The stored item carries key 1, which is now lost, while new sealing uses key 2. That is why
  // the old value cannot be opened and the one set afterwards can.
  secrets.key = 2;
  secrets.lost.add(1);
  expect(await ask('get', 'orvan_broker')).toEqual({ ok: true, value: null, credentialInvalid: true });
  await ask('set', 'orvan_broker', { refresh: 'new' });
  expect(await ask('get', 'orvan_broker')).toEqual({ ok: true, value: { refresh: 'new' } });
});

test('a secret sealed with an old key is sealed again, unless it was replaced meanwhile', async () => {
  enabled = true;
  const { ask } = await startHost();
  await ask('set', 'jira', 'old');
  // The key number is the first byte of what the fake seals, so the same text gives a different
  // item once it is sealed with key 2.
  const before = await itemsInFile();
  secrets.key = 2;
  expect(await ask('get', 'jira')).toEqual({ ok: true, value: 'old' });
  expect(await itemsInFile()).not.toEqual(before);

  secrets.key = 3;
  const { decrypt } = secrets;
  // Removes the secret after it was opened but before it is sealed again. The get still answers
  // with what it read, yet must not write the item back. This also shows that a get does not hold
  // up changes to its key while it decrypts: the delete awaited in here would otherwise wait for
  // the get, and the get for the delete.
  secrets.decrypt = async (sealed) => {
    const outcome = await decrypt(sealed);
    await ask('delete', 'jira');
    return outcome;
  };
  expect(await ask('get', 'jira')).toEqual({ ok: true, value: 'old' });
  expect(await itemsInFile()).toEqual({});
});

describe('a refusal', () => {
  const failed = { ok: false, code: 'SECURE_STORAGE_FAILED', retryable: true };

  // The rows fail at different checks: the profile, the service, a set-up operation asked of a
  // service other than the account, and an operation name that every object inherits.
  test.each([
    ['get', 'github', otherProfileId, 'Credential access does not match the active local profile.'],
    ['get', 'constructor', profileId, 'Unsupported credential service.'],
    ['setup-status', 'github', profileId, 'Unsupported credential operation.'],
    ['toString', 'github', profileId, 'Unsupported credential operation.'],
  ])('%s for %s of %s', async (operation, service, profile, error) => {
    enabled = true;
    const { ask } = await startHost();
    expect(await ask(operation as CredentialOperation, service, null, profile)).toEqual({ ...failed, error });
    // The setting was true before the request. A refusal defers the storage even when the request
    // itself was at fault.
    expect(enabled).toBe(false);
  });

  test('of the file itself is told in words that help', async () => {
    enabled = true;
    const { ask } = await startHost();
    await ask('set', 'jira', 'secret');
    // The store is at version 1, so a file that says 2 is refused rather than read or replaced.
    await writeFile(path, '{"version":2}');
    const error = expect.stringContaining('newer version of Orvanta');
    expect(await ask('get', 'jira')).toEqual({ ...failed, code: 'SECURE_STORAGE_DISK', error });
  });

  test('by the person puts the storage off until they want it again', async () => {
    enabled = true;
    const { ask } = await startHost();
    secrets.failure = 'denied';
    expect(await ask('set', 'github', 'x')).toEqual({
      ok: false,
      code: 'SECURE_STORAGE_DENIED',
      error: 'Storage denied.',
      retryable: false,
      secureStorageRecoveryAction: 'retry',
    });
    secrets.failure = undefined;
    // The fake works again, but the denial has switched the setting off. The answer therefore asks
    // for set-up until someone enables the storage anew.
    expect(await ask('set', 'github', 'x')).toMatchObject(setUpRequired);
    await ask('setup-enable', 'orvan_broker');
    expect(await ask('set', 'github', 'x')).toEqual({ ok: true });
  });

  test('lasts as long as the process where the system asks only once', async () => {
    enabled = true;
    const { ask } = await startHost({ platform: 'darwin' });
    secrets.failure = 'failed';
    await ask('set', 'github', 'x');
    const restart = { code: 'SECURE_STORAGE_UNAVAILABLE', secureStorageRecoveryAction: 'restart' };
    expect(await ask('setup-enable', 'orvan_broker')).toMatchObject(restart);
    expect(await ask('setup-enable', 'orvan_broker')).toMatchObject(restart);
    // The failure is still set on the fake, so the success shows that the block was kept in the
    // memory of the earlier host and not in the file or the setting.
    const next = await startHost({ platform: 'darwin' });
    expect(await next.ask('setup-enable', 'orvan_broker')).toMatchObject({ ok: true });
  });

  test('comes at once while no runtime is served', async () => {
    serving = false;
    const { ask } = await startHost();
    expect(await ask('has', 'github')).toMatchObject({ code: 'SECURE_STORAGE_STARTING', retryable: true });
  });

  test('about the account carries a report without the secret when the build wants one', async () => {
    enabled = true;
    const { ask } = await startHost({ enrollmentDebug: true });
    // The failure message quotes the whole text to be sealed, which is the worst case for a
    // report: the secret has to be struck out of both the message and the diagnostic.
    secrets.encrypt = async (text) => ({ ok: false, code: 'failed', message: `Cannot seal ${text}` });
    const answer = await ask('set', 'orvan_broker', { refresh: 'device secret' });
    expect(answer).toMatchObject({
      error: 'Cannot seal {"refresh":"[redacted]"}',
      nativeDiagnostic: { operation: 'set.encrypt', storageBackend: 'key-file', appVersion: '1.0' },
    });
    expect(JSON.stringify(answer)).not.toContain('device secret');
  });
});

test('secrets from before there were profiles go to the first profile, which keeps its own', async () => {
  // The letters only mark which item ends up where, as moving changes keys and opens nothing. The
  // profile has no github of its own and takes a. It has its own jira, so c stays and b is
  // dropped. The account's secret is shared by all profiles, and other is no known service, so
  // both stay put.
  const items = { github: 'a', jira: 'b', [`${profileId}:jira`]: 'c', orvan_broker: 'd', other: 'e' };
  await createCredentialFile(path).updateSecureCredentials(() => ({ items }));
  const { ask } = await startHost();
  expect(await itemsInFile()).toEqual({
    [`${profileId}:github`]: 'a',
    [`${profileId}:jira`]: 'c',
    orvan_broker: 'd',
    other: 'e',
  });
  // No request has enabled the storage here and the setting started undefined. With an empty file
  // the same question is answered with false.
  expect(await ask('setup-status', 'orvan_broker')).toEqual({ ok: true, value: { enabled: true } });
});
