import { mkdir, mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { expect, test } from 'vitest';
import { forgetReadCookies, keepUnreadCookies } from './unread-cookies.ts';

const PARTITION = 'engine/Default/Storage/ext/application/name=/D4F384919FFE';

/** A run of the engine: what it does to its cookies while nobody else may touch them. */
type Run = readonly [keyring: 'open' | 'locked', change?: string];

const signIn = (name: string, seal: 'v10' | 'v11') =>
  `INSERT OR REPLACE INTO cookies VALUES ('${name}', CAST('${seal}...' AS BLOB))`;

test.each<[string, Run[], string[]]>([
  [
    'sign-ins are back once the keyring is open, beside those made meanwhile',
    [['open', signIn('old', 'v11')], ['locked', signIn('new', 'v10')], ['locked'], ['open']],
    ['new', 'old'],
  ],
  [
    'a newer sign-in to the same site stays',
    [['open', signIn('site', 'v11')], ['locked', signIn('site', 'v10')], ['open']],
    ['site'],
  ],
  [
    'who has signed out of the only site stays so',
    [['open', signIn('site', 'v11')], ['open', 'DELETE FROM cookies'], ['open']],
    [],
  ],
])('%s', async (_, runs, left) => {
  const folder = await mkdtemp(join(tmpdir(), 'orvanta-cookies-'));
  try {
    await mkdir(join(folder, PARTITION), { recursive: true });
    using database = openCookies(folder);
    database.exec('CREATE TABLE cookies (name TEXT PRIMARY KEY, encrypted_value BLOB NOT NULL)');
    for (const [keyring, change = ''] of runs) {
      await keepUnreadCookies(folder);
      if (keyring === 'locked')
        database.exec(`DELETE FROM cookies WHERE encrypted_value = CAST('v11...' AS BLOB)`);
      await forgetReadCookies(folder, engineWith(keyring));
      database.exec(change);
    }
    const names = database.prepare('SELECT name FROM cookies ORDER BY name').all();
    expect(names.map(({ name }) => name)).toEqual(left);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
});

const openCookies = (folder: string) => new DatabaseSync(join(folder, PARTITION, 'Cookies'));

function engineWith(keyring: Run[0]) {
  const send = async () => ({ histograms: [{ sum: keyring === 'locked' ? 1 : 0 }] });
  return { send } as unknown as Parameters<typeof forgetReadCookies>[1];
}
