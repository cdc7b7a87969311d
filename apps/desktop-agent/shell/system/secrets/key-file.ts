import { link, mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import type { Outcome } from '../../types/index.ts';
import { KEY_BYTES, type KeyKeeper } from './key-keeper.ts';

/** A file that only the person can read. It protects against other accounts, not against other programs. */
export function createKeyFile(path: string): KeyKeeper {
  async function read(): Promise<Outcome<Buffer | undefined>> {
    try {
      const key = await readFile(path);
      if (key.length === KEY_BYTES) return { ok: true, value: key };
      // Nothing that it has sealed can be opened any more, and nothing new could be sealed.
      await rename(path, `${path}.corrupt-${Date.now()}`);
      return { ok: true, value: undefined };
    } catch (error) {
      return isMissing(error) ? { ok: true, value: undefined } : failure(error);
    }
  }

  async function keep(key: Buffer): Promise<Outcome<undefined>> {
    const draft = `${path}.${process.pid}`;
    try {
      await mkdir(dirname(path), { recursive: true });
      await writeFile(draft, key, { mode: 0o600, flush: true });
      // Appears whole or not at all, and never replaces a key.
      await link(draft, path).catch(ignoreExisting);
      return { ok: true, value: undefined };
    } catch (error) {
      return failure(error);
    } finally {
      await rm(draft, { force: true });
    }
  }

  return Object.freeze({ backend: 'key-file', mark: 1, isThere: async () => true, read, keep });
}

function failure(error: unknown): Outcome<never> {
  return { ok: false, code: 'failed', message: error instanceof Error ? error.message : String(error) };
}

function isMissing(error: unknown): boolean {
  return error instanceof Error && 'code' in error && error.code === 'ENOENT';
}

function ignoreExisting(error: NodeJS.ErrnoException): void {
  if (error.code !== 'EEXIST') throw error;
}
