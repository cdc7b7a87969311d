import { chmod, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';

import { login, openTestRecords } from '../testing/open-test-records.ts';
import { createBrowserPasswordImporter } from './browser-import.ts';

const PROFILE = { id: 'Profile 2', name: 'Work', displayName: 'Ada', email: '' };

/** The importer with a program that prints `output`, after its own arguments as an account's name. */
async function open(output: string, exitCode = 0) {
  const folder = await mkdtemp(join(tmpdir(), 'passwords-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const helperPath = join(folder, 'reader');
  await writeFile(helperPath, `#!/bin/sh\nprintf '${output}' "$*"\nexit ${exitCode}\n`);
  await chmod(helperPath, 0o755);
  const records = openTestRecords(login('ada'));
  const confirm = vi.fn(async () => true);
  const run = createBrowserPasswordImporter({
    available: () => true,
    helperPath,
    detectProfiles: async () => [PROFILE as never],
    currentProfile: () => 'ada',
    confirm,
    enableStorage: () => {},
    records,
  });
  return { records, confirm, run };
}

const FOUND =
  '{"ok":true,"skipped":1,"records":[{"origin":"https://a.test","username":"ada","password":"new"},{"origin":"https://a.test","username":"%s","password":"x"}]}';

test.each([
  ['chrome', 'Profile 2'],
  ['comet', 'Profile 2 comet'],
])('takes over what the program reads of %s, and keeps what is there', async (browser, username) => {
  const { run, records, confirm } = await open(FOUND);
  expect(await run(browser, '', () => true, undefined)).toEqual({
    ok: true,
    imported: 1,
    replaced: 0,
    skipped: 1,
    total: 2,
    conflicts: 1,
  });
  expect(records.list).toMatchObject([login('ada'), { username, password: 'x' }]);
  expect(confirm).toHaveBeenCalledWith(expect.objectContaining({ profileName: 'Ada' }), undefined);
});

test.each([
  ['a reason', '{"ok":false,"reason":"locked"}', 0, 'locked', 'Close Chrome and try again.'],
  ['a reason and an error', '{"ok":false,"reason":"locked"}', 1, 'database', 'could not be read. Try again.'],
  ['no JSON', 'oops', 0, 'database', 'could not be read. Try again.'],
])('tells the person what went wrong: %s', async (_, output, exitCode, code, words) => {
  const { run, records } = await open(output, exitCode);
  expect(await run('chrome', 'Profile 2', () => true, undefined)).toEqual({
    ok: false,
    code,
    error: expect.stringContaining(words),
  });
  expect(records.list).toEqual([login('ada')]);
});

test('never reads another browser or profile than the one that was meant, nor without consent', async () => {
  const { run, records, confirm } = await open(FOUND);
  const ask = (browser: string, profile: string) => run(browser, profile, () => true, undefined);
  expect(await ask('edge', '')).toMatchObject({ error: 'Direct import is unavailable for this browser.' });
  expect(await ask('chrome', 'Default')).toMatchObject({
    error: 'Choose an available Chrome profile and try again.',
  });
  confirm.mockResolvedValue(false);
  expect(await ask('chrome', 'Profile 2')).toEqual({ ok: false, canceled: true });
  expect(records.list).toEqual([login('ada')]);
});
