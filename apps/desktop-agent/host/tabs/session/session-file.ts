import { copyFileSync, lstatSync, readFileSync, renameSync } from 'node:fs';
import { mkdir, rm, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';

import { atomicWriteSync, temporaryNameFor } from '#common/storage/atomic-write-sync.ts';
import { setAsideSync } from '#common/storage/damage-reports.ts';
import { keepCopySync } from '#common/storage/second-copy.ts';
import { isIntegerWithin, membersOf } from '#shared/checks.ts';
import { errorCode } from '#shared/coded-error.ts';
import { createSequence } from '#shared/sequence.ts';
import type { AddressSecrets } from './address-secrets.ts';
import { type BrowserSessionState, sanitizeState } from './saved-session.ts';

export const BROWSER_SESSION_STATE_VERSION = 5;

/** The file of one profile's open tabs. A crash at any moment leaves one whole session in it. */
export interface BrowserSessionStateStore {
  /** Never fails: a file that cannot be read is set aside, and counts as empty when its copy is damaged, too. */
  read(): BrowserSessionState;
  /** The file is in place when it returns. Every save still under way is given up. */
  write(state: BrowserSessionState): void;
  /** Settles when this state, or a later one, is on the disk. */
  writeAsync(state: BrowserSessionState): Promise<void>;
  /** Saves fail from now on, those under way too: the file may be another store's by then. */
  close(): void;
}

export function createBrowserSessionStateStore(
  file: string,
  secrets: Pick<AddressSecrets, 'hide' | 'show'>,
): BrowserSessionStateStore {
  let closed = false;
  const inTurn = createSequence();
  let lastWrite: { failure?: unknown } = {};
  let committed: { readonly text: string; readonly identity: string } | undefined;
  /** Whether the file is of a version that only a newer application can read. */
  let isForeign = false;

  function read(): BrowserSessionState {
    try {
      const found = membersOf(JSON.parse(readFileSync(file, 'utf8')));
      isForeign = !isIntegerWithin(Number(found.version), 1, BROWSER_SESSION_STATE_VERSION);
      if (!isForeign) return sanitizeState(secrets.show(found));
    } catch (error) {
      if (errorCode(error) !== 'ENOENT' && setAside()) return read();
    }
    return sanitizeState(undefined);
  }

  /** True when there is a copy to be read instead. */
  function setAside(): boolean {
    try {
      return setAsideSync(file, 'tabs');
    } catch {
      // The next save replaces it, or tells why it cannot.
      return false;
    }
  }

  function serialize(state: BrowserSessionState): string {
    const saved = { version: BROWSER_SESSION_STATE_VERSION, ...sanitizeState(state) };
    return `${secrets.hide(JSON.stringify(saved, null, 2))}\n`;
  }

  function write(state: BrowserSessionState): void {
    refuseWhenClosed();
    lastWrite = {};
    const text = serialize(state);
    try {
      if (!isInPlace(text)) commit(text, () => atomicWriteSync(file, text));
    } catch (error) {
      lastWrite.failure = error;
      throw error;
    }
  }

  async function writeAsync(state: BrowserSessionState): Promise<void> {
    refuseWhenClosed();
    const text = serialize(state);
    const writeBefore = lastWrite;

    function isSuperseded(): boolean {
      refuseWhenClosed();
      if (lastWrite === writeBefore) return false;
      if (lastWrite.failure) throw lastWrite.failure;
      return true;
    }

    return inTurn(async () => {
      if (isSuperseded() || isInPlace(text)) return;
      const temporary = temporaryNameFor(file);
      await mkdir(dirname(file), { recursive: true, mode: 0o700 });
      try {
        await writeFile(temporary, text, { flag: 'wx', mode: 0o600, flush: true });
        // In one breath with the check: a rename that took a moment could bury a newer `write`.
        if (!isSuperseded()) commit(text, () => renameSync(temporary, file));
      } finally {
        await rm(temporary, { force: true });
      }
    });
  }

  function commit(text: string, replaceFile: () => void): void {
    committed = undefined;
    if (isForeign && identityOf(file)) copyFileSync(file, `${file}.backup-${Date.now()}`);
    isForeign = false;
    replaceFile();
    keepCopySync(file);
    const identity = identityOf(file);
    if (identity) committed = { text, identity };
  }

  /** Whether the file still is the very one that this store wrote this text to. */
  function isInPlace(text: string): boolean {
    if (committed?.text !== text || committed.identity !== identityOf(file)) return false;
    try {
      return readFileSync(file, 'utf8') === text;
    } catch {
      return false;
    }
  }

  function refuseWhenClosed(): void {
    if (closed) throw new Error('The browser session store is closed.');
  }

  return Object.freeze({
    read,
    write,
    writeAsync,
    close() {
      closed = true;
    },
  });
}

/** Changes whenever anybody touches the file. Empty when there is no such file. */
function identityOf(file: string): string {
  try {
    const { dev, ino, size, mode, mtimeNs, ctimeNs } = lstatSync(file, { bigint: true });
    return [dev, ino, size, mode, mtimeNs, ctimeNs].join();
  } catch {
    return '';
  }
}
