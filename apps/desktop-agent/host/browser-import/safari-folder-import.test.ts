import { cp, mkdir, mkdtemp, readFile, realpath, rename, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { expect, onTestFinished, test } from 'vitest';

import type { ShellWindow } from '#shell/types/index.ts';
import { createSafariFolderImport } from './safari-folder-import.ts';

const FIXTURES = join(import.meta.dirname, 'fixtures');
const window = {} as ShellWindow;

/** A home folder with Safari's data, and a person who chooses in the dialog what the test says. */
async function open({ withData = true } = {}) {
  const home = await realpath(await mkdtemp(join(tmpdir(), 'safari-')));
  onTestFinished(() => rm(home, { recursive: true, force: true }));
  const folder = join(home, 'Library/Safari');
  const profileRoot = join(home, 'profile');
  await mkdir(folder, { recursive: true });
  if (withData) await writeSafariData(folder);

  const state = { active: profileRoot as string | undefined, chosen: folder as string | undefined };
  const start = () =>
    createSafariFolderImport({
      isAvailable: true,
      home,
      activeProfileRoot: () => state.active,
      dialogs: { openFolder: async () => state.chosen },
    });
  const ask = async (
    safari: ReturnType<typeof start>,
    action: 'status' | 'read',
    { limit = 25, includeOpenTabs = true } = {},
  ) => {
    const request = { type: 'orvan-safari-import:request', requestId: '1', action, profileRoot } as const;
    return (await safari.answer({ ...request, limit, includeOpenTabs }))?.result;
  };
  return { home, folder, state, start, ask, grant: join(profileRoot, 'data/safari-folder-consent.json') };
}

async function writeSafariData(folder: string): Promise<void> {
  for (const name of ['Bookmarks.plist', 'LastSession.plist'])
    await cp(join(FIXTURES, name), join(folder, name));
  const database = new DatabaseSync(join(folder, 'History.db'));
  database.exec(`
    CREATE TABLE history_items (id INTEGER PRIMARY KEY, url, visit_count);
    CREATE TABLE history_visits (history_item, visit_time, title);
    INSERT INTO history_items VALUES (1, 'https://often.example/', 9), (2, 'https://never.example/', 1);
    INSERT INTO history_visits VALUES (1, 10.5, 'Old title'), (1, 86400, 'New title');`);
  database.close();
}

test('the chosen folder gives bookmarks, history and tabs, also after a restart', async () => {
  const { start, ask, home } = await open();
  const first = start();
  expect(await ask(first, 'status')).toMatchObject({ ok: false, reason: 'safari_folder_required' });
  expect(await first.choose(() => true, window)).toEqual({ ok: true });

  const restarted = start();
  expect(await ask(restarted, 'status')).toEqual({ ok: true, hasBookmarks: true, hasHistory: true });
  expect(await ask(restarted, 'read')).toMatchObject({
    ok: true,
    bookmarks: [
      { title: 'Grüße 🍏', folder: 'Favorites' },
      { title: 'plans.example', folder: 'Favorites / Work' },
      { title: 'Later', folder: 'Reading List' },
    ],
    history: [
      { title: 'New title', visitCount: 9, lastVisitedAt: '2001-01-02T00:00:00.000Z' },
      { title: '', visitCount: 1, lastVisitedAt: null },
    ],
    historyUnreadable: false,
    openTabs: [
      { url: 'https://one.example/', title: 'One' },
      { url: 'https://two.example/', title: 'two.example' },
    ],
    openTabsUnreadable: false,
  });
  expect(await ask(restarted, 'read', { limit: 0 })).toMatchObject({ reason: 'native_unavailable' });

  await rename(join(home, 'Library/Safari'), join(home, 'Library/Old'));
  await cp(join(home, 'Library/Old'), join(home, 'Library/Safari'), { recursive: true });
  expect(await ask(start(), 'status')).toMatchObject({ reason: 'safari_folder_required' });
});

test('a damaged file costs its own part of the import', async () => {
  const { start, ask, folder } = await open();
  const safari = start();
  await safari.choose(() => true, window);
  await writeFile(join(folder, 'History.db'), 'cut');
  await writeFile(join(folder, 'LastSession.plist'), await readFile(join(FIXTURES, 'every-kind.plist')));
  expect(await ask(safari, 'read')).toMatchObject({
    ok: true,
    bookmarks: { length: 3 },
    historyUnreadable: true,
    openTabsUnreadable: true,
  });
  await writeFile(join(folder, 'Bookmarks.plist'), 'bplist00 and then nothing that anybody could read');
  expect(await ask(safari, 'read')).toMatchObject({ ok: false, reason: 'bookmarks_unreadable' });
});

test('only the Safari folder itself is accepted, and only for the profile and page that asked', async () => {
  const { start, state, home, folder, grant } = await open();
  const safari = start();
  const choose = async () => {
    const choice = await safari.choose(() => true, window);
    return choice.ok || choice.reason;
  };
  const chosen = state.chosen;
  state.chosen = join(home, 'Library');
  expect(await choose()).toBe('wrong_safari_folder');
  state.chosen = undefined;
  expect(await choose()).toBe('selection_canceled');
  state.chosen = chosen;
  expect(await safari.choose(() => false, window)).toMatchObject({ canceled: true });

  const answers = await Promise.all([choose(), choose()]);
  expect(answers).toEqual([true, 'picker_busy']);
  await rm(grant);

  await rename(join(folder, 'History.db'), join(home, 'elsewhere.db'));
  await symlink(join(home, 'elsewhere.db'), join(folder, 'History.db'));
  expect(await choose()).toBe('safari_folder_unreadable');
  state.active = undefined;
  expect(await choose()).toBe('native_unavailable');
  await expect(readFile(grant)).rejects.toThrow('ENOENT');
});

test('a folder without data says so', async () => {
  const { start } = await open({ withData: false });
  expect(await start().choose(() => true, window)).toMatchObject({ reason: 'safari_data_missing' });
});
