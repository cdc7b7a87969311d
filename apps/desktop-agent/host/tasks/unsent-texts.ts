// What people have typed and not sent outlives its window and the application.
import { join } from 'node:path';

import { scheduleQuietly } from '#common/schedule.ts';
import { logFailure } from '#common/storage/storage-trouble.ts';
import { readVersionedStore, writeVersionedStore } from '#common/storage/versioned-store.ts';
import { maskTypedSecrets } from '#shared/secrets/typed-secrets.ts';
import { isInTask, type UnsentText, unsentTextsFrom } from '#shared/tasks/unsent-text.ts';
import type { ShellWindow } from '#shell/types/index.ts';
import type { ProfileMember } from '../profile/local-profile.ts';

const SAVE_DELAY_MS = 500;
const STORE = { version: 1, createDefault: (): { texts: unknown } => ({ texts: [] }) };

export interface UnsentTexts {
  /** All that waits in a window's page, which leaves out what is private. */
  keep(window: ShellWindow, texts: readonly UnsentText[]): void;
  /**
   * What windows have left that are gone, from now on in the keeping of this one. Beside others a window gets only what
   * belongs to tasks: the rest would mix with what is written in it.
   */
  take(window: ShellWindow, options: { readonly isAlone: boolean }): Promise<readonly UnsentText[]>;
  /** Whether it has left any for tasks. */
  windowClosed(window: ShellWindow): boolean;
  /** Settles when everything is on the disk. */
  saved(): Promise<void>;
  readonly profileMember: ProfileMember;
}

export function createUnsentTexts(): UnsentTexts {
  const held = new Map<ShellWindow, readonly UnsentText[]>();
  let file = '';
  /** Of windows that are gone; from the file once somebody needs it. */
  let left: Promise<readonly UnsentText[]> | undefined;
  let cancelSave: (() => void) | undefined;
  let written: Promise<unknown> = Promise.resolve();

  function ofOthers(): Promise<readonly UnsentText[]> {
    if (!left) {
      left = readVersionedStore(file, STORE).then(({ texts }) => unsentTextsFrom(texts));
      // It may be readable the next time, and until then nothing is written over it.
      left.catch(() => (left = undefined));
    }
    return left;
  }

  function scheduleSave(): void {
    cancelSave?.();
    cancelSave = scheduleQuietly(save, SAVE_DELAY_MS);
  }

  function save(): void {
    cancelSave?.();
    cancelSave = undefined;
    written = write(file, ofOthers(), [...held.values()].flat()).catch(logFailure);
  }

  return Object.freeze({
    keep(window, texts) {
      held.set(window, texts);
      scheduleSave();
    },
    async take(window, { isAlone }) {
      const offered = ofOthers();
      const texts = await offered;
      // Somebody else was faster.
      if (left !== offered) return [];
      const isTaken = (unsent: UnsentText) => isAlone || isInTask(unsent);
      const taken = texts.filter(isTaken);
      left = Promise.resolve(texts.filter((unsent) => !isTaken(unsent)));
      held.set(window, [...taken, ...(held.get(window) ?? [])]);
      return taken;
    },
    windowClosed(window) {
      const texts = held.get(window) ?? [];
      held.delete(window);
      if (texts.length > 0) left = ofOthers().then((others) => [...others, ...texts]);
      return texts.some(isInTask);
    },
    async saved() {
      if (cancelSave) save();
      await written;
    },
    profileMember: {
      leave() {
        if (cancelSave) save();
      },
      enter({ data }) {
        file = join(data, 'unsent-texts.json');
        left = undefined;
        held.clear();
      },
    },
  } satisfies UnsentTexts);
}

/** As a conversation is saved: without the secrets in it. */
async function write(
  file: string,
  ofOthers: Promise<readonly UnsentText[]>,
  ofWindows: readonly UnsentText[],
): Promise<void> {
  const texts = [...(await ofOthers), ...ofWindows];
  const masked = texts.map((unsent) => ({ ...unsent, text: maskTypedSecrets(unsent.text) }));
  await writeVersionedStore(file, { texts: masked }, STORE);
}
