// The repository folder that the user chose for Codex. The host's picker writes it, the runtime reads it.
import { realpath, stat } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';

import { isFilledText } from '#shared/checks.ts';
import {
  readVersionedStore,
  type VersionedStoreOptions,
  writeVersionedStore,
} from './storage/versioned-store.ts';

const STORE: VersionedStoreOptions<{ cwd: string | null }> = {
  version: 1,
  holds: null,
  createDefault: () => ({ cwd: null }),
  validate({ cwd }) {
    if (cwd !== null && !(isFilledText(cwd, 4096) && isAbsolute(cwd)))
      throw new Error('Invalid repository preference.');
  },
};

const fileOf = (rootDir: string) => join(rootDir, 'data', 'codex-repository.json');

/** The folder's path with every link resolved. Null for what is no folder; fails for what does not exist. */
export async function canonicalFolder(path: string): Promise<string | null> {
  const canonical = await realpath(path);
  return (await stat(canonical)).isDirectory() ? canonical : null;
}

export async function rememberCodexRepository(rootDir: string, folder: string): Promise<void> {
  const cwd = await canonicalFolder(folder);
  if (!cwd) throw new Error('Repository is unavailable.');
  await writeVersionedStore(fileOf(rootDir), { cwd }, STORE);
}

/** The chosen repository, as long as that path still is the folder and no link to another. */
export async function rememberedCodexRepository(rootDir: string): Promise<string | null> {
  try {
    const { cwd } = await readVersionedStore(fileOf(rootDir), STORE);
    return cwd && (await canonicalFolder(cwd)) === cwd ? cwd : null;
  } catch {
    return null;
  }
}
