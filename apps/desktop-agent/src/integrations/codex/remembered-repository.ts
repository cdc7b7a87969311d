import { realpath, stat } from 'node:fs/promises';
import { join } from 'node:path';

import { readVersionedStore, type VersionedStoreOptions } from '#common/storage/versioned-store.ts';
import { isFilledText } from '#shared/checks.ts';

const STORE: VersionedStoreOptions<{ cwd: string | null }> = {
  version: 1,
  createDefault: () => ({ cwd: null }),
};

/** The repository that the user chose for Codex, as long as that path still is the folder and no link to another. */
export async function rememberedCodexRepository(rootDir: string): Promise<string | null> {
  try {
    const { cwd } = await readVersionedStore(join(rootDir, 'data', 'codex-repository.json'), STORE);
    return isFilledText(cwd, 4096) && (await realpath(cwd)) === cwd && (await stat(cwd)).isDirectory()
      ? cwd
      : null;
  } catch {
    return null;
  }
}
