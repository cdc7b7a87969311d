import { mkdir, mkdtemp, rename, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';

import { createInstallationOnboarding, directInstallationIdentity } from './installation-onboarding.ts';

const HOUR = 3600 * 1000;

let folder: string;
let time: number;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'orvan-fresh-'));
  time = 1_000_000;
});
afterEach(() => rm(folder, { recursive: true }));

function launch(identity: string, version: string) {
  return createInstallationOnboarding({ userDataFolder: folder, identity, version, now: () => time });
}

/** A profile whose person has been welcomed. */
function createProfile(name: string, state = 'completed') {
  const choices = new Map([['onboardingState', state]]);
  const preferences = {
    getUiPreference: (key: unknown) => choices.get(String(key)) ?? null,
    writeUiPreference: (key: unknown, value: unknown) => choices.set(String(key), String(value)).size > 0,
  };
  return {
    choices,
    open: (onboarding: ReturnType<typeof launch>) => onboarding.applyProfile(join(folder, name), preferences),
  };
}

test('a profile from before is kept, through later launches and updates', () => {
  const [old, seldom] = [createProfile('old'), createProfile('seldom')];
  expect(old.open(launch('a', '1.0.0'))).toBe(false);
  expect(old.open(launch('a', '1.0.0'))).toBe(false);
  expect(old.open(launch('b', '1.1.0'))).toBe(false);
  expect(seldom.open(launch('b', '1.1.0'))).toBe(false);
  expect(old.choices.get('onboardingState')).toBe('completed');
});

test('whoever installs the same version anew is welcomed again, once', () => {
  const profile = createProfile('profile');
  profile.open(launch('a', '1.0.0'));
  const again = launch('b', '1.0.0');
  expect(profile.open(again)).toBe(true);
  expect(profile.choices.get('onboardingState')).toBe('');
  expect(profile.open(again)).toBe(false);
});

test.each([
  ['in time', '1.0.0-rc.2', HOUR, false],
  ['a day too late', '1.0.0-rc.2', 25 * HOUR, true],
  ['as another version', '1.0.0-rc.3', HOUR, true],
])('an update that starts %s after it was handed over: welcomed anew %s', (_when, version, later, anew) => {
  const profile = createProfile('profile');
  const before = launch('a', '1.0.0-rc.1');
  profile.open(before);
  before.prepareUpdate('1.0.0-rc.2');
  time += later;
  expect(profile.open(launch('b', version))).toBe(anew);
});

test('a hand-over needs a version, and can be taken back', () => {
  const profile = createProfile('profile');
  const before = launch('a', '1.0.0');
  profile.open(before);
  expect(() => before.prepareUpdate(null)).toThrow('The update target version is unavailable.');
  expect(() => before.prepareUpdate('1'.repeat(65))).toThrow('The update target version is unavailable.');
  before.prepareUpdate('1.0.0');
  before.cancelUpdate();
  expect(profile.open(launch('b', '1.0.0'))).toBe(true);
});

test('an installation is the same after a move, and another after a copy', async () => {
  const bundle = join(folder, 'Orvanta.app');
  await mkdir(bundle);
  const first = directInstallationIdentity({ platform: 'darwin', folder: bundle });
  const moved = join(folder, 'Moved.app');
  await rename(bundle, moved);
  await mkdir(bundle);
  expect(directInstallationIdentity({ platform: 'darwin', folder: moved })).toBe(first);
  expect(directInstallationIdentity({ platform: 'darwin', folder: bundle })).not.toBe(first);

  const windows = { platform: 'win32', folder } as const;
  expect(() => directInstallationIdentity(windows)).toThrow();
  await writeFile(join(folder, 'installation-instance'), ' \n');
  expect(() => directInstallationIdentity(windows)).toThrow('Invalid installation receipt.');
  await writeFile(join(folder, 'installation-instance'), 'one\n');
  expect(directInstallationIdentity(windows)).toMatch(/^[0-9a-f]{64}$/);
});
