/*
 * Checks how an installation gets its identity, which profile it opens when its record is missing,
 * and what the first profile takes over from older data. Each test lays out the files it needs in
 * a temporary folder and then calls the real functions on it, so the outcome rests on the files
 * alone.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';

import { localProfileId } from '#common/local-profile.ts';
import { getOrCreateLocalInstallation } from './local-installation.ts';
import { initializeLocalProfile } from './local-profile.ts';

const PROFILE = localProfileId('ada');

test('an installation keeps its identity and its profile', async () => {
  const root = await createRoot();
  // Both calls start before any record exists. Without updates in turn, each could make up an id
  // of its own.
  const [first, other] = await Promise.all([
    getOrCreateLocalInstallation(root),
    getOrCreateLocalInstallation(root),
  ]);
  // An empty root offers no profile to find, so the profile's id is derived from the new
  // installation's.
  expect(first.profileId).toBe(localProfileId(first.installationId));
  expect(other).toEqual(first);
  expect(await getOrCreateLocalInstallation(root)).toEqual(first);
});

// Null stands for a profile derived from the new id. A profile that holds just
// `data/ui-preferences.json` counts as unused, which settles the fourth case. In the last one both
// profiles have a file `a`, so both count as used and neither is chosen.
test.each([
  [
    'the only profile there is, also one in which nothing was done yet',
    { [`profiles/${PROFILE}/data/ui-preferences.json`]: {} },
    PROFILE,
  ],
  ['the only profile there is', { [`profiles/${PROFILE}/data/todos.json`]: {} }, PROFILE],
  [
    'the profile that took the old data',
    { 'local-profile-migration.json': { legacyAssignedTo: PROFILE } },
    PROFILE,
  ],
  [
    'the only one that was ever used',
    {
      [`profiles/${PROFILE}/data/todos.json`]: {},
      [`profiles/${localProfileId('eda')}/data/ui-preferences.json`]: {},
    },
    PROFILE,
  ],
  ['none of several', { [`profiles/${PROFILE}/a`]: {}, [`profiles/${localProfileId('eda')}/a`]: {} }, null],
])('without a record it opens %s', async (_, files, expected) => {
  const { installationId, profileId } = await getOrCreateLocalInstallation(await createRoot(files));
  expect(profileId).toBe(expected ?? localProfileId(installationId));
});

test('the first profile takes over what was kept before there were profiles', async () => {
  const root = await createRoot({
    'data/todos.json': { old: true },
    'data/notes/one.json': { old: true },
    'data/local-installation.json': {},
    'data/credentials.local.json.backup-v0-to-v1': {},
    'data/credentials.local.json': { version: 2, items: { orvan_broker: 'b', jira: 'old', gmail: 'g' } },
    [`profiles/${PROFILE}/data/todos.json`]: { new: true },
    [`profiles/${PROFILE}/data/credentials.local.json`]: { version: 2, items: { jira: 'new' } },
  });
  const { profileRoot } = await initializeLocalProfile(root, PROFILE);
  const read = async (file: string) => JSON.parse(await readFile(join(profileRoot, 'data', file), 'utf8'));

  expect(await read('todos.json')).toEqual({ new: true });
  expect(await read('notes/one.json')).toEqual({ old: true });
  // The profile's own `jira` wins over the old one, `gmail` is added, and `orvan_broker` stays
  // behind because it belongs to the whole installation.
  expect(await read('credentials.local.json')).toEqual({ version: 2, items: { jira: 'new', gmail: 'g' } });
  // The installation's record and the credentials backup are missing here: names that begin like a
  // global file are not copied.
  expect((await readdir(join(profileRoot, 'data'))).sort()).toEqual([
    'credentials.local.json',
    'notes',
    'todos.json',
  ]);

  // The old data already went to the first profile, so a second one starts without it.
  const second = await initializeLocalProfile(root, localProfileId('eda'));
  await expect(readFile(join(second.profileRoot, 'data/notes/one.json'))).rejects.toThrow('ENOENT');
});

async function createRoot(files: Record<string, object> = {}): Promise<string> {
  const root = await mkdtemp(join(tmpdir(), 'installation-'));
  // Registered before any file is written, so the folder also goes when the setup fails.
  onTestFinished(() => rm(root, { recursive: true, force: true }));
  for (const [name, content] of Object.entries(files)) {
    await mkdir(dirname(join(root, name)), { recursive: true });
    await writeFile(join(root, name), JSON.stringify(content));
  }
  return root;
}
