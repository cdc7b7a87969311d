import { mkdir, mkdtemp, readdir, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { beforeEach, expect, onTestFinished, test } from 'vitest';

import { copyImportFile, openImportFile, readImportFile } from './source-file.ts';
import { querySqliteSnapshot } from './sqlite-snapshot.ts';

let folder: string;
let file: string;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'source-'));
  file = join(folder, 'source');
  await writeFile(file, 'x'.repeat(100_000));
  return () => rm(folder, { recursive: true, force: true });
});

test('a file is read up to its budget, and never through a link', async () => {
  expect((await readImportFile(file, 100_000)).toString()).toBe('x'.repeat(100_000));
  await symlink(file, join(folder, 'link'));
  await mkdir(join(folder, 'inner'));
  const refusals = await Promise.allSettled([
    readImportFile(file, 99_999),
    readImportFile(file, 1.5),
    readImportFile(join(folder, 'link'), 100_000),
    readImportFile(join(folder, 'inner'), 100_000),
    readImportFile(join(folder, 'nothing'), 100_000),
  ]);
  expect(refusals.map((refusal) => refusal.status === 'rejected' && refusal.reason.code)).toEqual([
    'EFBIG',
    'EFBIG',
    'ELOOP',
    'ENOTFILE',
    'ENOENT',
  ]);
});

test('a file that outgrows its budget while it is copied is refused', async () => {
  const source = await openImportFile(file, 100_000);
  onTestFinished(() => source.close());
  await writeFile(file, 'more', { flag: 'a' });
  await expect(copyImportFile(source, join(folder, 'copy'), 100_000)).rejects.toMatchObject({
    code: 'EFBIG',
  });
  expect(await copyImportFile(source, join(folder, 'second'), 100_004)).toBe(100_004);
  await expect(copyImportFile(source, file, 200_000)).rejects.toMatchObject({ code: 'EEXIST' });
});

/** With one row in the database and one that is still in its log. */
function openDatabase(): string {
  const path = join(folder, 'History');
  const database = new DatabaseSync(path);
  onTestFinished(() => database.close());
  database.exec("CREATE TABLE sites (name); INSERT INTO sites VALUES ('one'); PRAGMA journal_mode = WAL;");
  database.exec("INSERT INTO sites VALUES ('two')");
  return path;
}

test('a database is asked with what its log holds, and leaves nothing behind', async () => {
  const path = openDatabase();
  const tempRoot = join(folder, 'temp');
  await mkdir(tempRoot);
  const ask = (sql: string, parameters: string[] = []) =>
    querySqliteSnapshot(path, sql, parameters, { tempRoot });
  expect(await ask('SELECT name FROM sites WHERE name <> ? ORDER BY name', ['three'])).toEqual([
    { name: 'one' },
    { name: 'two' },
  ]);
  await expect(ask('SELECT name FROM nothing')).rejects.toThrow(
    'Browser history snapshot could not be queried.',
  );
  expect(await readdir(tempRoot)).toEqual([]);
});

test.each([
  ['an empty one', '', true],
  ['one that has ended', '\0'.repeat(20), true],
  ['one under way', 'journal!', false],
  ['one that begins', '\0'.repeat(5), false],
])('a write journal decides whether the database can be copied: %s', async (_, journal, isReadable) => {
  const path = openDatabase();
  await writeFile(`${path}-journal`, journal);
  const rows = querySqliteSnapshot(path, 'SELECT name FROM sites');
  if (isReadable) expect(await rows).toHaveLength(2);
  else await expect(rows).rejects.toMatchObject({ code: 'SQLITE_SOURCE_BUSY' });
});
