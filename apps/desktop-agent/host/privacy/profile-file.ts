import { readFileSync } from 'node:fs';

import { atomicWrite } from '#common/storage/atomic-write.ts';
import { setAsideSync } from '#common/storage/damage-reports.ts';
import { logFailure } from '#common/storage/storage-trouble.ts';
import type { PersonalData } from '#shared/damaged-data.ts';
import { parseJson } from '#shared/parse-json.ts';

/** A small JSON file of a profile, held in memory by whoever opened it. */
export interface ProfileFile {
  /** Nothing when the file is missing or damaged. A damaged one is set aside. */
  load(): unknown;
  /** Writes in the background. When the disk refuses, the value lives on in memory until the application ends. */
  save(value: object): void;
}

export interface ProfileFiles {
  /** `holds` names what the person misses when the file is damaged; null for what can be had again. */
  open(path: string, holds: PersonalData | null): ProfileFile;
  /** Settles when everything that was saved is on the disk. */
  written(): Promise<unknown>;
}

export function createProfileFiles(): ProfileFiles {
  /** What each file is to hold; only the latest value is worth writing. */
  const waiting = new Map<string, object>();
  const writing = new Map<string, Promise<void>>();

  async function write(path: string): Promise<void> {
    for (let value = waiting.get(path); value; value = waiting.get(path)) {
      waiting.delete(path);
      await atomicWrite(path, JSON.stringify(value)).catch(logFailure);
    }
    writing.delete(path);
  }

  return Object.freeze({
    open: (path, holds) => ({
      load() {
        try {
          const stored = parseJson(readFileSync(path, 'utf8'));
          if (stored === undefined) setAsideSync(path, holds);
          return stored;
        } catch {
          return undefined;
        }
      },
      save(value) {
        waiting.set(path, value);
        if (!writing.has(path)) writing.set(path, write(path));
      },
    }),
    written: () => Promise.all(writing.values()),
  } satisfies ProfileFiles);
}
