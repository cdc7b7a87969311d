// The engine deletes the cookies that it can't read, and when a person doesn't unlock the system's keyring it can read
// none that it has sealed with its key there. They would be signed out everywhere, also once the keyring is open again.
import { existsSync } from 'node:fs';
import { glob, rm } from 'node:fs/promises';
import { join } from 'node:path';

import type { EngineSession } from './connection.ts';
import { ENGINE_FOLDER } from './launch.ts';

const COPY_ENDING = '-unread';

/**
 * The condition for a cookie that needs a key of the system's: `v10` stands before those that anybody can
 * read, and later versions before these.
 */
const NEEDS_KEY = `encrypted_value >= CAST('v11' AS BLOB)`;

/**
 * Puts back what the last run could not read, and copies what this one may not be able to. The engine must not be
 * running.
 */
export async function keepUnreadCookies(folder: string): Promise<void> {
  for await (const file of filesIn(folder, 'Cookies')) {
    try {
      keepUnread(file);
    } catch {
      // Damaged, or the disk is full: the engine does what it can with it, and the others are none the worse.
    }
  }
}

/** Deletes the copies, for when the person deletes what websites have stored. */
export async function forgetUnreadCookies(folder: string): Promise<void> {
  for await (const copy of filesIn(folder, `Cookies${COPY_ENDING}`)) await rm(copy, { force: true });
}

/**
 * Deletes the copies as soon as the engine can read everything, which may take until the person has unlocked
 * the keyring.
 */
export async function forgetReadCookies(folder: string, root: Pick<EngineSession, 'send'>): Promise<void> {
  // It answers when it has its keys, or knows that it gets none.
  await root.send('Storage.getCookies');
  const { histograms } = await root.send('Browser.getHistograms', {
    query: 'OSCrypt.EncryptorKeyCount.PermanentlyUnavailable',
  });
  if (histograms[0]?.sum === 0) await forgetUnreadCookies(folder);
}

async function* filesIn(folder: string, name: string): AsyncGenerator<string> {
  const profile = join(folder, ENGINE_FOLDER, 'Default');
  // Each partition has a folder inside the application's, whose name has a slash in it.
  for await (const file of glob([name, `Storage/ext/*/*/*/${name}`], { cwd: profile }))
    yield join(profile, file);
}

function keepUnread(file: string): void {
  const { DatabaseSync } = process.getBuiltinModule('node:sqlite');
  const copy = `${file}${COPY_ENDING}`;
  const database = new DatabaseSync(file);
  try {
    const hasSealed = () => database.prepare(`SELECT 1 FROM main.cookies WHERE ${NEEDS_KEY} LIMIT 1`).get();
    if (!hasSealed() && !existsSync(copy)) return;
    database.prepare('ATTACH ? AS copy').run(copy);
    database.exec('PRAGMA copy.synchronous = OFF; BEGIN');
    const hasCopy = database.prepare(`SELECT 1 FROM copy.sqlite_schema WHERE name = 'cookies'`).get();
    // Where some are left, they could be read, and what is missing was deleted by a site or by the person.
    if (hasCopy && !hasSealed())
      database.exec('INSERT OR IGNORE INTO main.cookies SELECT * FROM copy.cookies');
    database.exec(`
      DROP TABLE IF EXISTS copy.cookies;
      CREATE TABLE copy.cookies AS SELECT * FROM main.cookies WHERE ${NEEDS_KEY};
      COMMIT`);
  } finally {
    database.close();
  }
}
