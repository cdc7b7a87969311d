import { expect, test } from 'vitest';

import type { ReleaseConfig } from '../../app/release-config.ts';
import {
  directDesktopUpdateConfiguration,
  updateManagerOf,
  validPublicUpdateUrl,
} from './update-configuration.ts';

test.each([
  ['https://downloads.test/app/', 'https://downloads.test/app'],
  ['HTTPS://Downloads.Test', 'https://downloads.test'],
  ['http://downloads.test/app', null],
  ['https://me:secret@downloads.test/app', null],
  ['https://downloads.test/app?channel=beta', null],
  ['https://downloads.test/app#', null],
  ['https://downloads.EXAMPLE/app', null],
  ['downloads', null],
  [undefined, null],
])('the feed %s is used as %s', (given, used) => expect(validPublicUpdateUrl(given)).toBe(used));

const release: ReleaseConfig = {
  updateUrl: 'https://downloads.test/app/',
  updateChannel: ' Beta ',
  configSigningPublicKey: 'key',
};
const build = {
  platform: 'darwin',
  packaged: true,
  manager: null,
  environment: 'production',
  releaseConfig: release,
} as const;

test('a production build takes the feed of its release', () => {
  const configuration = { url: 'https://downloads.test/app', channel: 'beta', publicKey: 'key' };
  for (const platform of ['darwin', 'win32', 'linux'] as const)
    expect(directDesktopUpdateConfiguration({ ...build, platform })).toEqual(configuration);
});

test.each([
  { packaged: false },
  { platform: 'freebsd' },
  { environment: 'test' },
  { manager: 'mac-app-store' },
  { releaseConfig: { ...release, updateChannel: 'stable' } },
  // Nothing could tell whose update it is.
  { releaseConfig: { ...release, configSigningPublicKey: '' } },
] as const)('a build with %j does not update itself', (change) =>
  expect(directDesktopUpdateConfiguration({ ...build, ...change })).toBeNull(),
);

test('an installation that belongs to the system is left to it', () => {
  const stores = { isMacAppStore: false, isWindowsStore: false };
  const installed = (resourcesFolder: string) => ({
    version: '1.0.0',
    packaged: true,
    store: undefined,
    applicationFolder: `${resourcesFolder}/app`,
    resourcesFolder,
  });
  expect(updateManagerOf(installed('/proc/orvanta/resources'), stores, 'linux')).toBe('administrator');
  expect(updateManagerOf(installed('/proc/orvanta/resources'), stores, 'darwin')).toBeNull();
  expect(updateManagerOf(installed(import.meta.dirname), stores, 'linux')).toBeNull();
  expect(updateManagerOf(installed('C:/x'), { ...stores, isWindowsStore: true }, 'win32')).toBe(
    'microsoft-store',
  );
});
