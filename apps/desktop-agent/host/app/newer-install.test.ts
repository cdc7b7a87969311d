import { expect, test, vi } from 'vitest';

import {
  isNewerReleaseVersion,
  newerMacOSInstallCandidate,
  type RunningBuild,
  replaceOlderRunningMacOSInstance,
} from './newer-install.ts';

const BUILD: RunningBuild = {
  platform: 'darwin',
  packaged: true,
  version: '1.3.1',
  executablePath: '/Applications/Orvanta.app/Orvanta',
  pid: 7,
  fileExists: () => true,
  runAppleScript: async () => '',
  relaunch: () => {},
};
const NEWER = { orvanPackaged: true, orvanVersion: '1.4.0', orvanExecutablePath: '/New/x/../Orvanta' };

test.each([
  ['1.3.1', '1.3.1-beta.4', true],
  ['1.3.1-beta.10', '1.3.1-beta.9', true],
  ['1.3.2-beta.1', '1.3.1', true],
  ['1.10.0', '1.9.9', true],
  ['1.3.01', '1.3.1', false],
  ['1.3.1-beta.4', '1.3.1', false],
  ['v2.0.0', '1.3.1', false],
  ['2.0.0', '1.3.1-rc.1', false],
  ['9007199254740993.0.0', '1.3.1', false],
])('%s is newer than %s: %s', (candidate, current, isNewer) => {
  expect(isNewerReleaseVersion(candidate, current)).toBe(isNewer);
});

test('a newer build is taken only on macOS, between packaged programs of one name', () => {
  expect(newerMacOSInstallCandidate(BUILD, NEWER)).toEqual({
    version: '1.4.0',
    executablePath: '/New/Orvanta',
  });
  for (const change of [{ platform: 'win32' as const }, { packaged: false }, { fileExists: () => false }])
    expect(newerMacOSInstallCandidate({ ...BUILD, ...change }, NEWER)).toBeUndefined();
  for (const change of [
    { orvanPackaged: 'true' },
    { orvanVersion: '1.3.1' },
    { orvanExecutablePath: '/bin/sh' },
    { orvanExecutablePath: 'New/Orvanta' },
  ])
    expect(newerMacOSInstallCandidate(BUILD, { ...NEWER, ...change })).toBeUndefined();
});

test.each([
  ['an older one that stops', ['1.3.0', 'stopped'], true],
  ['an older one that stays', ['1.3.0', 'active'], false],
  ['one of the same version', ['1.3.1', 'stopped'], false],
  ['one that does not answer', [], false],
])('a later launch finds %s', async (_name, answers: string[], replaces) => {
  const relaunch = vi.fn();
  const runAppleScript = async () => answers.shift() ?? Promise.reject(new Error('timed out'));
  expect(await replaceOlderRunningMacOSInstance({ ...BUILD, runAppleScript, relaunch })).toBe(replaces);
  expect(relaunch.mock.calls).toEqual(replaces ? [[BUILD.executablePath]] : []);
});
