import { readFileSync } from 'node:fs';

import { atomicWriteSync } from '#common/storage/atomic-write-sync.ts';
import { logFailure } from '#common/storage/storage-trouble.ts';
import { parseJson } from '#shared/parse-json.ts';

/** A small JSON file of a profile, held in memory by whoever opened it. */
export interface ProfileFile {
  /** Nothing when the file is missing or broken. */
  load(): unknown;
  /** When the disk refuses, the value lives on in memory until the application ends. */
  save(value: object): void;
}

export function createProfileFile(path: string): ProfileFile {
  return Object.freeze({
    load() {
      try {
        return parseJson(readFileSync(path, 'utf8'));
      } catch {
        return undefined;
      }
    },
    save(value) {
      try {
        atomicWriteSync(path, JSON.stringify(value));
      } catch (error) {
        logFailure(error);
      }
    },
  } satisfies ProfileFile);
}
