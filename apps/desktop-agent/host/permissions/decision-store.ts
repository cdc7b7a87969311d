import { readFileSync } from 'node:fs';

import { atomicWriteSync } from '#common/storage/atomic-write-sync.ts';
import { isRecord, membersOf } from '#shared/checks.ts';
import { errorCode } from '#shared/coded-error.ts';
import { isSavedDecision, type SavedDecision } from '#shared/permissions/decisions.ts';

const STORE_VERSION = 1;
const MAX_REMEMBERED_ORIGINS = 500;

/** Remembered decisions by key. A `Map` is one, too: that of a private session. */
export interface DecisionStore {
  keys(): Iterable<string>;
  get(key: string): SavedDecision | undefined;
  set(key: string, decision: SavedDecision): unknown;
  delete(key: string): boolean;
}

/** A file of decisions, read anew for every operation. A damaged one is empty; one that can't be read fails. */
export function createNotificationPermissionStore(file: string): DecisionStore {
  function read(): Map<string, SavedDecision> {
    try {
      const { origins } = membersOf(JSON.parse(readFileSync(file, 'utf8')));
      const entries = Object.entries(isRecord(origins) ? origins : {});
      return new Map(entries.filter((entry): entry is [string, SavedDecision] => isSavedDecision(entry[1])));
    } catch (error) {
      if (error instanceof SyntaxError || errorCode(error) === 'ENOENT') return new Map();
      throw error;
    }
  }

  function write(decisions: Iterable<readonly [string, SavedDecision]>): void {
    const origins = Object.fromEntries(decisions);
    atomicWriteSync(file, `${JSON.stringify({ version: STORE_VERSION, origins }, null, 2)}\n`);
  }

  return Object.freeze({
    keys: () => read().keys(),
    get: (key) => read().get(key),
    set(key, decision) {
      if (!key) return;
      const decisions = read();
      decisions.delete(key);
      write([...decisions.set(key, decision)].slice(-MAX_REMEMBERED_ORIGINS));
    },
    delete(key) {
      const decisions = read();
      if (!decisions.delete(key)) return false;
      write(decisions);
      return true;
    },
  } satisfies DecisionStore);
}
