import { beforeEach, expect, test, vi } from 'vitest';

import type { UpdaterState } from '#shared/installation/contract.ts';
import { createAppUpdaterController, type UpdateClient, type UpdateNotice } from './app-updater.ts';
import type { UpdateConfiguration } from './update-configuration.ts';

const configuration: UpdateConfiguration = {
  url: 'https://downloads.test/app',
  channel: 'latest',
  publicKey: '',
};

let notify: (notice: UpdateNotice) => void;
let checks: Array<() => void | Promise<void>>;
let states: UpdaterState[];
let lines: string[];
let recoveries: number;

beforeEach(() => {
  checks = [];
  states = [];
  lines = [];
  recoveries = 0;
});

const offline = () => {
  throw new Error('fetch of https://downloads.test/app/latest.yml failed');
};

function createUpdater(options: Partial<Parameters<typeof createAppUpdaterController>[0]> = {}) {
  const client: UpdateClient = {
    listen(listener) {
      notify = listener;
    },
    checkForUpdates: async () => checks.shift()?.(),
    quitAndInstall: async () => {},
  };
  return createAppUpdaterController({
    name: 'Orvanta',
    configuration,
    manager: null,
    createUpdater: () => client,
    onStatus: (state) => states.push(state),
    afterInstallFailure: async () => {
      recoveries += 1;
    },
    logger: { warn: (line) => lines.push(line), error: (line) => lines.push(line) },
    ...options,
  });
}

test('a build without a feed says why and never looks for one', async () => {
  const createClient = vi.fn();
  const none = { configuration: null, createUpdater: createClient };
  const updater = createUpdater(none);
  expect(updater.start()).toMatchObject({ enabled: false, status: 'unavailable' });
  expect(await updater.check()).toMatchObject({ ok: false, state: { status: 'unavailable' } });
  expect(createUpdater({ ...none, manager: 'microsoft-store' }).getState()).toMatchObject({
    status: 'managed',
    message: 'Updates are installed through the Microsoft Store.',
  });
  expect(createClient).not.toHaveBeenCalled();
});

test('the person reads how far the download is', async () => {
  const updater = createUpdater();
  await updater.check();
  notify({ type: 'available', version: '2.0.0' });
  notify({ type: 'progress', percent: 41.6 });
  notify({ type: 'progress', percent: 130 });
  notify({ type: 'progress', percent: Number.NaN });
  notify({ type: 'downloaded', version: 'not a version' });
  expect(states.map(({ message, progressPercent }) => [message, progressPercent])).toEqual([
    ['Checking for updates…', null],
    ['Downloading Orvanta 2.0.0…', null],
    ['Downloading update… 42%', 42],
    ['Downloading update… 100%', 100],
    ['Downloading the update…', null],
    ['Orvanta 2.0.0 is ready to install.', 100],
  ]);
});

test('a check is tried twice before it fails, and its log names no address', async () => {
  const updater = createUpdater();
  checks = [offline, () => {}, offline, offline];
  expect(await updater.check()).toMatchObject({ ok: true });
  expect(states.map(({ status }) => status)).toEqual(['checking']);
  expect(await updater.check()).toMatchObject({ ok: false, state: { status: 'error' } });
  const reason = 'fetch of [update-url] failed';
  expect(lines).toEqual([
    `Update check will retry after a temporary failure: ${reason}`,
    `Update check will retry after a temporary failure: ${reason}`,
    `Update check failed: ${reason}`,
  ]);
});

test('callers share the check that runs', async () => {
  const updater = createUpdater();
  const answer = Promise.withResolvers<void>();
  checks = [() => answer.promise, offline];
  const both = Promise.all([updater.check(), updater.check()]);
  answer.resolve();
  expect(await both).toMatchObject([{ ok: true }, { ok: true }]);
  expect(checks).toHaveLength(1);
});

test('an update that is ready stays so when a later check fails', async () => {
  const updater = createUpdater();
  await updater.check();
  notify({ type: 'downloaded', version: '2.0.0' });
  checks = [offline, offline];
  expect(await updater.check()).toMatchObject({
    ok: false,
    state: { status: 'ready', availableVersion: '2.0.0' },
  });
  notify({ type: 'available', version: '3.0.0' });
  notify({ type: 'error', error: new Error('cut') });
  expect(updater.getState()).toMatchObject({ status: 'ready', availableVersion: '2.0.0' });
  // The publisher took it back.
  notify({ type: 'current' });
  checks = [offline, offline];
  expect(await updater.check()).toMatchObject({ state: { status: 'error' } });
});

test('an installation that fails leaves the update ready and recovers once', async () => {
  const beforeInstall = vi.fn().mockRejectedValueOnce(new Error('disk full')).mockResolvedValue(undefined);
  const updater = createUpdater({ beforeInstall });
  expect(await updater.install()).toMatchObject({ ok: false, state: { status: 'idle' } });
  await updater.check();
  notify({ type: 'downloaded', version: '2.0.0' });
  expect(await updater.install()).toMatchObject({
    ok: false,
    state: { status: 'ready', message: 'The update is ready. Restart Orvanta to try again.' },
  });
  expect(recoveries).toBe(1);
  const installing = updater.install();
  notify({ type: 'available', version: '3.0.0' });
  expect(await updater.check()).toMatchObject({ ok: false, state: { status: 'installing' } });
  notify({ type: 'error', error: 'the system refused' });
  notify({ type: 'error', error: 'the system refused' });
  await installing;
  expect(recoveries).toBe(2);
  expect(beforeInstall).toHaveBeenLastCalledWith({ targetVersion: '2.0.0' });
});
