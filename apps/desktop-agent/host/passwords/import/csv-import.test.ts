import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';

import { codedError } from '#shared/coded-error.ts';
import type { WebsitePasswordRecord } from '../records.ts';
import { login, openTestRecords } from '../testing/open-test-records.ts';
import { createPasswordCsvImporter } from './csv-import.ts';

const [CANCEL, KEEP, REPLACE] = [0, 1, 2];
const HEADER = 'url,username,password\n';

/** The importer with a person who chooses the file and then the button. */
async function open(csv: string, button: number, list: readonly WebsitePasswordRecord[] = []) {
  const folder = await mkdtemp(join(tmpdir(), 'passwords-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const path = join(folder, 'export.csv');
  await writeFile(path, csv);
  const records = openTestRecords(...list);
  const world = { profile: 'ada', isPageThere: true, isOwner: true };
  const dialogs = {
    openFiles: vi.fn(async () => [path]),
    message: vi.fn(async () => ({ button, checked: false })),
  };
  const enableStorage = vi.fn();
  const importCsv = createPasswordCsvImporter({
    available: () => true,
    storageAvailable: () => true,
    hasFileProtectionOnly: async () => true,
    enableStorage,
    currentProfile: () => world.profile,
    authorize: async () => world.isOwner,
    dialogs,
    records,
  });
  return { records, world, dialogs, enableStorage, run: () => importCsv(() => world.isPageThere, undefined) };
}

type Opened = Awaited<ReturnType<typeof open>>;

const FILE = `${HEADER}https://a.test/login,ada,new\nhttps://never.test,ada,x\nhttp://b.test,ada,x\nhttps://b.test,bob,1\nhttps://b.test,bob,2`;
const LIST: readonly WebsitePasswordRecord[] = [
  login('ada'),
  { ...login('ada', 'draft'), generatedDraft: true, draftId: 'd' },
  { origin: 'https://never.test', neverSave: true },
];

test.each([
  ['kept', KEEP, 'old', { imported: 1, replaced: 0, conflicts: 1 }],
  ['replaced in their place', REPLACE, 'new', { imported: 2, replaced: 1 }],
])('existing accounts are %s, as the person chose', async (_, button, password, counts) => {
  const { run, records, dialogs } = await open(FILE, button, LIST);
  expect(await run()).toEqual({
    ok: true,
    skipped: 2,
    skippedSites: ['b.test', 'never.test'],
    total: 4,
    ...counts,
  });
  // Without a keyring the key lies beside the passwords.
  const detail = expect.stringMatching(/Protected by this computer’s file permissions only\. Delete/);
  expect(dialogs.message).toHaveBeenCalledWith(expect.objectContaining({ detail }));
  const isLogin = (username: string, secret: string) =>
    expect.objectContaining({ username, password: secret });
  expect(records.list).toEqual([isLogin('ada', password), LIST[1], LIST[2], isLogin('bob', '2')]);
});

test.each<[string, (opened: Opened) => void, object]>([
  [
    'the owner is not there',
    ({ world }) => {
      world.isOwner = false;
    },
    { ok: false, canceled: true },
  ],
  [
    'the page has gone while the person chose',
    ({ world, dialogs }) =>
      dialogs.message.mockImplementation(async () => {
        world.isPageThere = false;
        return { button: KEEP, checked: false };
      }),
    { ok: false, canceled: true },
  ],
  [
    'another profile has taken over',
    ({ world, dialogs }) =>
      dialogs.message.mockImplementation(async () => {
        world.profile = 'bob';
        return { button: KEEP, checked: false };
      }),
    { ok: false, canceled: true },
  ],
  [
    'the storage needs a restart',
    ({ enableStorage }) =>
      enableStorage.mockImplementation(() => {
        throw codedError('SECURE_STORAGE_UNAVAILABLE', 'Restart first.');
      }),
    { ok: false, code: 'SECURE_STORAGE_UNAVAILABLE', error: 'Restart first.' },
  ],
])('nothing changes when %s', async (_, arrange, answer) => {
  const opened = await open(FILE, KEEP, LIST);
  arrange(opened);
  expect(await opened.run()).toEqual(answer);
  expect(opened.records.list).toEqual(LIST);
});

test('a broken file is refused before the person is asked, and changes nothing', async () => {
  const { run, records, dialogs } = await open(`${FILE}\nhttps://c.test,short`, REPLACE, LIST);
  expect(await run()).toMatchObject({
    ok: false,
    error: expect.stringContaining('No passwords were imported.'),
  });
  expect(dialogs.message).not.toHaveBeenCalled();
  expect(records.list).toEqual(LIST);
});

test('a profile that would get too full stays as it is', async () => {
  const full = Array.from({ length: 4_999 }, (_, index) => login(`user ${index}`));
  const { run, records } = await open(`${HEADER}https://b.test,a,1\nhttps://b.test,b,2`, KEEP, full);
  expect(await run()).toEqual({
    ok: false,
    error: 'This profile can store up to 5,000 website passwords. No passwords were imported.',
  });
  expect(records.list).toHaveLength(4_999);
});

test('there is one import at a time', async () => {
  const { run, dialogs } = await open(FILE, CANCEL);
  const answers = await Promise.all([run(), run()]);
  expect(answers).toEqual([
    { ok: false, canceled: true },
    { ok: false, error: 'A password import is already waiting. Finish or cancel it first.' },
  ]);
  expect(dialogs.openFiles).toHaveBeenCalledOnce();
});
