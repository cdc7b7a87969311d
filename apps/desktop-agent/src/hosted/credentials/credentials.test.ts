import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';

import { localProfileId } from '#common/local-profile.ts';
import { HOST_CREDENTIAL_STORE } from '#shared/processes/credentials.ts';
import { createHostLink } from '../../runtime/host-link.ts';
import { createCredentials } from './credentials.ts';
import { createFakeCredentialHost } from './fake-credential-host.ts';

const PROFILE = localProfileId('ada');
const JIRA = { email: 'ada@example.com', siteUrl: 'ada.atlassian.net', apiToken: 'x'.repeat(12) };
const BROKER = { deviceId: 'd1', refreshToken: 'r1' };

beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));
afterEach(() => vi.restoreAllMocks());

test('a secret is read once, also one that is not there, until it changes', async () => {
  const { credentials, host } = await open();
  const readings = await Promise.all([credentials.getCredential('jira'), credentials.getCredential('jira')]);
  expect(readings).toEqual([null, null]);
  expect(await credentials.hasCredential('jira')).toBe(false);
  await credentials.saveJiraCredential(JIRA);
  const jira = await credentials.getCredential('jira');
  expect(jira).toMatchObject({ siteUrl: 'https://ada.atlassian.net', apiToken: JIRA.apiToken });
  Object.assign(jira!, { apiToken: 'changed by the caller' });
  expect(await credentials.getCredential('jira')).toMatchObject({ apiToken: JIRA.apiToken });
  expect(await credentials.hasCredential('jira')).toBe(true);
  await credentials.deleteCredential('jira');
  expect(await credentials.getCredential('jira')).toBeNull();
  expect(host.asked).toEqual(['get jira', 'has jira', 'set jira', 'delete jira', 'get jira']);
  expect(host.of('orvan-credentials:request')[0]).toMatchObject({ profileId: PROFILE, value: null });
});

test('what was saved meanwhile is newer than the answer to an earlier question', async () => {
  const { credentials, host } = await open();
  const { answer } = host;
  host.answer = (request) => (request.operation === 'get' ? null : answer(request));
  const reading = credentials.getCredential('orvan_broker');
  await vi.waitFor(() => expect(host.asked).toEqual(['get orvan_broker']));
  await credentials.saveBrokerCredential(BROKER);
  host.reply(host.of('orvan-credentials:request')[0]!, { ok: true, value: null, credentialInvalid: true });
  expect(await reading).toMatchObject(BROKER);
  expect(await credentials.getCredential('orvan_broker')).toMatchObject(BROKER);
  expect(credentials.getCredentialHealth('orvan_broker')).toBe('available');
});

test('a secret that no longer decrypts has to be connected again, whatever else goes well', async () => {
  const { credentials, host } = await open();
  host.secrets.set('jira', undefined);
  expect(await credentials.hasCredential('jira')).toBe(true);
  expect(await credentials.getCredential('jira')).toBeNull();
  await credentials.verifySecureStorageAccess();
  expect(await credentials.hasCredential('jira')).toBe(false);
  expect(credentials.getCredentialHealth('jira')).toBe('reconnect_required');
  await credentials.saveJiraCredential(JIRA);
  expect(await credentials.hasCredential('jira')).toBe(true);
  expect(credentials.getCredentialHealth('jira')).toBe('available');
});

test('names that are no service have no secret', async () => {
  const { credentials, host } = await open();
  expect(await credentials.getCredential('passwd')).toBeNull();
  expect(await credentials.hasCredential('toString')).toBe(false);
  await credentials.deleteCredential('passwd');
  expect(credentials.getCredentialHealth('passwd')).toBe('available');
  expect(host.asked).toEqual([]);
});

test('a host that is still starting is asked again; its other failures are told', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const { credentials, host } = await open();
  const { answer } = host;
  const starting = {
    ok: false,
    code: 'SECURE_STORAGE_STARTING',
    error: 'Starting.',
    retryable: true,
  } as const;

  host.answer = (request) => (host.asked.length < 4 ? starting : answer(request));
  const reading = credentials.getCredential('jira');
  const fourthQuestion = () => {
    vi.advanceTimersByTime(500);
    expect(host.asked).toHaveLength(4);
  };
  await vi.waitFor(fourthQuestion, { interval: 1 });
  expect(await reading).toBeNull();

  host.answer = () => ({
    ok: false,
    code: 'SECURE_STORAGE_DENIED',
    error: 'Denied.',
    retryable: false,
    secureStorageRecoveryAction: 'retry',
  });
  await expect(credentials.getCredential('github')).rejects.toMatchObject({
    code: 'SECURE_STORAGE_DENIED',
    secureStorageRecoveryAction: 'retry',
    automaticRetryAllowed: false,
  });

  host.answer = () => null;
  const silent = expect(credentials.deleteCredential('github')).rejects.toMatchObject({
    code: 'SECURE_STORAGE_TIMEOUT',
    retryable: true,
  });
  await vi.waitFor(() => expect(host.asked.at(-1)).toBe('delete github'));
  vi.advanceTimersByTime(30_000);
  await silent;

  const patient = expect(credentials.getCredential('github')).rejects.toMatchObject({
    code: 'SECURE_STORAGE_UNAVAILABLE',
  });
  await vi.waitFor(() => expect(host.asked.at(-1)).toBe('get github'));
  vi.advanceTimersByTime(3_600_000);
  host.leave();
  await patient;
});

test('secrets in the files of earlier versions move into the protected storage', async () => {
  const shared = 'data/credentials.local.json';
  const personal = `profiles/${PROFILE}/${shared}`;
  const { credentials, host, read } = await open({
    files: {
      [shared]: { version: 1, items: { orvan_broker: BROKER, orvan_installation: 'i', jira: { old: true } } },
      [personal]: { jira: { old: true }, github: { old: true }, gmail: { old: true } },
      'local-profile-migration.json': { legacyAssignedTo: PROFILE },
    },
  });
  host.secrets.set('jira', { newer: true });
  await credentials.deleteCredential('gmail');
  expect(await credentials.getCredential('orvan_broker')).toEqual(BROKER);
  expect(await credentials.getCredential('jira')).toEqual({ newer: true });
  expect(Object.fromEntries(host.secrets)).toEqual({
    jira: { newer: true },
    github: { old: true },
    orvan_broker: BROKER,
  });
  expect(await read(shared)).toEqual({ version: 1, items: { orvan_installation: 'i' } });
  await expect(read(personal)).rejects.toThrow('ENOENT');
});

test('a move that failed is tried again by the next who needs a secret', async () => {
  const file = 'data/credentials.local.json';
  const { credentials, host, read } = await open({
    files: { [file]: { version: 1, items: { orvan_broker: BROKER, jira: { of: 'another profile' } } } },
  });
  const { answer } = host;
  host.answer = () => ({ ok: false, code: 'SECURE_STORAGE_FAILED', error: 'Full.', retryable: true });
  await expect(credentials.getCredential('orvan_broker')).rejects.toThrow('Full.');
  expect(await read(file)).toHaveProperty('items.orvan_broker');
  host.answer = answer;
  expect(await credentials.getCredential('orvan_broker')).toEqual(BROKER);
  expect(await read(file)).toEqual({ version: 1, items: { jira: { of: 'another profile' } } });
});

test('without a host a file keeps the secrets, and the account is shared by all profiles', async () => {
  const file = `profiles/${PROFILE}/data/credentials.local.json`;
  const { credentials, read, root } = await open({ env: {}, files: { [file]: { jira: { flat: true } } } });
  expect(await credentials.getCredential('jira')).toEqual({ flat: true });
  await credentials.saveBrokerCredential({ ...BROKER, email: ' Ada@Example.com ', userId: '' });
  await credentials.deleteCredential('jira');
  expect(await read(file)).toEqual({ version: 1, items: {} });
  expect(await read('data/credentials.local.json')).toMatchObject({
    items: { orvan_broker: { ...BROKER, email: 'ada@example.com', userId: null } },
  });
  expect(await readdir(join(root, 'data'))).toHaveLength(1);
  expect(await credentials.secureStorageSetupStatus()).toEqual({ enabled: true });
});

test('a source build keeps the account of its own service apart', async () => {
  const local = { ORVAN_SOURCE_DESKTOP: '1', ORVAN_ENV: 'local', ORVAN_AI_BROKER_URL: 'http://127.0.0.1:1' };
  const { credentials, host, env } = await open({
    env: { ...HOSTED, ...local },
    files: { 'data/credentials.local.json': { items: { orvan_broker: BROKER } } },
  });
  expect(await credentials.getCredential('orvan_broker')).toBeNull();
  await credentials.saveBrokerCredential(BROKER);
  expect([...host.secrets.keys()]).toEqual(['orvan_broker_local']);
  env.ORVAN_AI_BROKER_URL = 'https://127.0.0.1:1';
  expect(await credentials.hasCredential('orvan_broker')).toBe(false);
});

test('secure storage is asked for only when it is off, and may be refused', async () => {
  const { credentials, host } = await open();
  await credentials.requestSecureStorageAccess();
  expect(host.asked).toEqual(['setup-status orvan_broker']);
  host.answer = () => ({ ok: true, value: { enabled: false } });
  await expect(credentials.requestSecureStorageAccess()).rejects.toMatchObject({
    code: 'SECURE_STORAGE_SETUP_REQUIRED',
    status: 409,
  });
});

test.each([
  ['an address without an account', { email: 'ada' }, 'A valid Atlassian account email is required.'],
  ['another site', { siteUrl: 'https://atlassian.net.example.com' }, /^Jira site URL must look like /],
  ['a page of the site', { siteUrl: 'https://ada.atlassian.net/jira' }, /^Jira site URL must look like /],
  ['a short token', { apiToken: `${'x'.repeat(11)} ` }, 'A valid Atlassian API token is required.'],
])('Jira is not connected with %s', async (_, change, message) => {
  const { credentials, host } = await open();
  await expect(credentials.saveJiraCredential({ ...JIRA, ...change })).rejects.toThrow(message);
  expect(host.secrets.size).toBe(0);
});

test('the calendar sign-in of earlier versions serves until there is a newer one', async () => {
  const { credentials, host } = await open();
  host.secrets.set('google_calendar', { refreshToken: 'old' });
  expect(await credentials.getGoogleWorkspaceOAuthCredential()).toEqual({ refreshToken: 'old' });
  await expect(credentials.saveGoogleWorkspaceOAuthCredential({ accessToken: ' ' })).rejects.toThrow(
    'Google Workspace OAuth tokens are incomplete.',
  );
  await credentials.saveGoogleWorkspaceOAuthCredential({ refreshToken: 'new', expiresAt: 'soon' });
  expect(await credentials.getGoogleWorkspaceOAuthCredential()).toMatchObject({
    accessToken: null,
    refreshToken: 'new',
    tokenType: 'Bearer',
    expiresAt: 0,
  });
  await credentials.deleteGoogleWorkspaceOAuthCredential();
  expect(host.secrets.size).toBe(0);
});

test('connections saved at once keep their secrets', async () => {
  const { credentials } = await open();
  await Promise.all([
    credentials.saveExternalIntegrationCredential(' one ', { token: 1 }),
    credentials.saveExternalIntegrationCredential('two', { token: 2 }),
  ]);
  await credentials.deleteExternalIntegrationCredential('one');
  expect(await credentials.getExternalIntegrationCredential('one')).toBeNull();
  expect(await credentials.getExternalIntegrationCredential('two')).toEqual({ token: 2 });
  await expect(credentials.saveExternalIntegrationCredential(' ', {})).rejects.toThrow(
    'Connection identity is required.',
  );
});

const HOSTED: NodeJS.ProcessEnv = {
  ORVAN_SECURE_CREDENTIAL_STORE: HOST_CREDENTIAL_STORE,
  ORVAN_LOCAL_PROFILE_ID: PROFILE,
};

async function open({
  env: given = HOSTED,
  files = {},
}: {
  env?: NodeJS.ProcessEnv;
  files?: Record<string, object>;
} = {}) {
  const root = await mkdtemp(join(tmpdir(), 'credentials-'));
  onTestFinished(() => rm(root, { recursive: true, force: true }));
  for (const [name, content] of Object.entries(files)) {
    await mkdir(dirname(join(root, name)), { recursive: true });
    await writeFile(join(root, name), JSON.stringify(content));
  }
  const env: NodeJS.ProcessEnv = { ORVAN_LOCAL_PROFILE_ID: PROFILE, ...given };
  const host = createFakeCredentialHost();
  const credentials = createCredentials({
    settings: { baseRootDir: root, sharedRootDir: root },
    host: createHostLink(host.channel),
    env,
  });
  const read = async (file: string): Promise<unknown> => JSON.parse(await readFile(join(root, file), 'utf8'));
  return { credentials, host, env, root, read };
}
