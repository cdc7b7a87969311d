import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';

/** An empty profile folder, for tests of the stores. */
export async function openTestProfile() {
  const rootDir = await mkdtemp(join(tmpdir(), 'home-'));
  onTestFinished(() => rm(rootDir, { recursive: true, force: true }));
  await mkdir(join(rootDir, 'data'));
  const file = (store: string) => join(rootDir, 'data', `${store}.local.json`);
  return {
    rootDir,
    read: async (store: string) => JSON.parse(await readFile(file(store), 'utf8')),
    write: (store: string, content: unknown) =>
      writeFile(file(store), typeof content === 'string' ? content : JSON.stringify(content)),
  };
}
