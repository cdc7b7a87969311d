import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';

import { browserRoots, findImportBrowser, type HostSystem, importBrowsers } from './browsers.ts';
import { detectChromiumProfiles, normalizeProfileEmail, readChromeProfileIdentity } from './chromium.ts';
import { writeChromiumProfile, writeLocalState } from './testing/write-chromium-profile.ts';

test.each<[HostSystem, string, string[]]>([
  [{ platform: 'linux', home: '/home/ada', env: {} }, 'chrome', ['/home/ada/.config/google-chrome']],
  [{ platform: 'linux', home: '/home/ada', env: { XDG_CONFIG_HOME: '/c' } }, 'edge', ['/c/microsoft-edge']],
  [{ platform: 'linux', home: '/home/ada', env: {} }, 'safari', []],
  [{ platform: 'darwin', home: '/Users/ada', env: {} }, 'safari', ['/Users/ada/Library/Safari']],
  [
    { platform: 'darwin', home: '/Users/ada', env: {} },
    'dia',
    ['/Users/ada/Library/Application Support/Dia/User Data'],
  ],
  [
    { platform: 'win32', home: 'C:\\Users\\ada', env: { LOCALAPPDATA: 'D:\\Local' } },
    'comet',
    ['D:\\Local\\Perplexity\\Comet\\User Data', 'D:\\Local\\Comet\\User Data'],
  ],
  [
    { platform: 'win32', home: 'C:\\Users\\ada', env: {} },
    'chrome',
    ['C:\\Users\\ada\\AppData\\Local\\Google\\Chrome\\User Data'],
  ],
])('on %o %s is looked for in its places', (system, id, roots) => {
  expect(browserRoots(findImportBrowser(id, system), system)).toEqual(roots);
});

test('every system has its browsers', () => {
  const ids = (platform: NodeJS.Platform) => importBrowsers({ platform }).map(({ id }) => id);
  expect(ids('darwin')).toEqual(['chrome', 'edge', 'comet', 'dia', 'safari']);
  expect(ids('win32')).toEqual(['chrome', 'edge', 'comet']);
  expect(ids('freebsd')).toEqual([]);
});

let root: string;

beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), 'chromium-'));
  return () => rm(root, { recursive: true, force: true });
});

test('profiles come with the last used one first, and only those that are there', async () => {
  for (const id of ['Default', 'Profile 1', 'Profile 2']) await writeChromiumProfile(root, { id });
  const names = { 'Profile 1': { name: 'Home' }, '..': {}, '../outside': {}, Gone: {}, 'Profile 2': {} };
  await writeLocalState(root, names, 'Profile 2');
  const profiles = await detectChromiumProfiles([join(root, 'missing'), root]);
  expect(profiles.map(({ id, name }) => [id, name])).toEqual([
    ['Profile 2', 'Profile 2'],
    ['Default', 'Default'],
    ['Profile 1', 'Home'],
  ]);
});

const ACCOUNTS = [
  { email: 'not an address', given_name: 'Nobody' },
  { email: 'First@example.org', full_name: ' Grace  Hopper ' },
  { email: 'ada@example.org', given_name: 'Ada Augusta' },
];

test.each([
  [{ gaia_given_name: 'Anna Lena', user_name: 'ANNA@example.org' }, 'Anna', 'anna@example.org'],
  [{ user_name: 'ada@example.org' }, 'Ada', 'ada@example.org'],
  [{ gaia_name: 'Somebody Else' }, 'Grace', 'first@example.org'],
  [{ user_name: 'unknown@example.org' }, '', 'unknown@example.org'],
])('name and address of %o belong to one account', async (entry, displayName, email) => {
  const folder = await writeChromiumProfile(root, { accounts: ACCOUNTS });
  expect(await readChromeProfileIdentity(entry, folder)).toEqual({ displayName, email });
});

test.each([
  [' Ada@Example.org ', 'ada@example.org'],
  ['ada@example', ''],
  ['ada@.org', ''],
  ['ada@example.', ''],
  [`${'a'.repeat(250)}@b.org`, ''],
  [null, ''],
])('%j as an address is %j', (value, email) => {
  expect(normalizeProfileEmail(value)).toBe(email);
});
