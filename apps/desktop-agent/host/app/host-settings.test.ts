import { join, resolve } from 'node:path';
import { expect, test } from 'vitest';

import { BRAND_NAME } from '#shared/brand-config.ts';
import { type HostSettings, type Machine, settleHostSettings } from './host-settings.ts';
import type { Installation } from './installation.ts';
import type { ReleaseConfig } from './release-config.ts';

const machine: Machine = { env: {}, platform: 'linux', home: '/home/ada', random: () => 0 };
const source = { ORVAN_SOURCE_DESKTOP: '1' };

interface Case {
  packaged?: boolean;
  store?: Installation['store'];
  release?: ReleaseConfig;
  env?: Machine['env'];
  platform?: NodeJS.Platform;
  gives: Partial<HostSettings>;
}

const config = (name: string) => join('/home/ada/.config', name);

test.each<[string, Case]>([
  [
    'a packaged build without a configuration is the real thing',
    { packaged: true, gives: { orvanEnvironment: 'production', userDataFolder: config('Orvan') } },
  ],
  [
    'an unpackaged run is local',
    {
      gives: {
        orvanEnvironment: 'local',
        orvanProductName: BRAND_NAME,
        userDataFolder: config('Orvan-local'),
      },
    },
  ],
  [
    'a source run stays beside an installed build',
    {
      env: source,
      release: { productName: 'Other' },
      gives: { orvanProductName: `${BRAND_NAME} Dev`, userDataFolder: config('Orvan-local-dev') },
    },
  ],
  [
    'the variable wins over the file',
    {
      env: { ORVAN_ENV: 'test' },
      release: { environment: 'production' },
      gives: { orvanEnvironment: 'test' },
    },
  ],
  [
    'a wrong variable does not fall back on the file',
    {
      packaged: true,
      env: { ORVAN_ENV: 'staging' },
      release: { environment: 'test' },
      gives: { orvanEnvironment: 'production' },
    },
  ],
  [
    'tests of a source run have a folder of their own',
    { env: { ...source, ORVAN_E2E_USER_DATA_DIR: 'x' }, gives: { userDataFolder: resolve('x') } },
  ],
  [
    'no other run may be given that folder',
    {
      packaged: true,
      env: { ...source, ORVAN_E2E_USER_DATA_DIR: 'x' },
      gives: { isSourceDesktop: false, userDataFolder: config('Orvan') },
    },
  ],
  [
    'the store is known by the build or, on Windows, by its distribution',
    {
      packaged: true,
      platform: 'win32',
      release: { distribution: 'windows_store' },
      gives: { isWindowsStore: true, isMacAppStore: false },
    },
  ],
  [
    'the same distribution means nothing on macOS',
    {
      packaged: true,
      store: 'mac',
      platform: 'darwin',
      release: { distribution: 'windows_store' },
      gives: { isWindowsStore: false, isMacAppStore: true },
    },
  ],
  [
    'durations that are none give the default',
    {
      env: { ORVAN_LOCAL_SERVER_STARTUP_TIMEOUT_MS: '-5', ORVAN_REMOTE_DEBUGGING_PORT: '70000' },
      gives: { localServerStartupTimeoutMs: 45_000, requestedDebuggingPort: null },
    },
  ],
  [
    'durations are whole milliseconds',
    {
      env: { ORVAN_LOCAL_SERVER_STARTUP_TIMEOUT_MS: '99.5' },
      gives: { localServerStartupTimeoutMs: 100, requestedDebuggingPort: 49_152 },
    },
  ],
])('%s', (_, { packaged = false, store, release = {}, env = {}, platform = 'linux', gives }) => {
  const installation = {
    version: '1.0.0',
    packaged,
    store,
    applicationFolder: '/app',
    resourcesFolder: '/',
  };
  expect(settleHostSettings(installation, release, { ...machine, env, platform })).toMatchObject(gives);
});
