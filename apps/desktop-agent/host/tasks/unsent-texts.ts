// What people have typed and not sent outlives its window and the application, and so do the files that go with it.
import { readdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';

import { scheduleQuietly } from '#common/schedule.ts';
import { atomicWrite } from '#common/storage/atomic-write.ts';
import { logFailure } from '#common/storage/storage-trouble.ts';
import {
  readVersionedStore,
  type VersionedStoreOptions,
  writeVersionedStore,
} from '#common/storage/versioned-store.ts';
import { isRandomUuid } from '#shared/checks.ts';
import { maskMessage } from '#shared/secrets/typed-secrets.ts';
import { createSequence } from '#shared/sequence.ts';
import {
  filesOf,
  isBesidePage,
  isInTask,
  type UnsentText,
  unsentTextsFrom,
  withoutQueue,
} from '#shared/tasks/unsent-text.ts';
import type { ShellWindow } from '#shell/types/index.ts';
import type { ProfileMember } from '../profile/local-profile.ts';
import { createTypedTextSaves } from '../profile/typed-text-saves.ts';
import { type OpenStorage, originalOf, withSealedOriginal } from './sealed-original.ts';

/**
 * How long a file stays that no text names. What is just on its way to a window is for a moment in nobody's
 * list.
 */
const TIDY_DELAY_MS = 10_000;
/** The most bytes that the files of all texts may have together. */
const MOST_BYTES = 100 * 1024 * 1024;
const STORE: VersionedStoreOptions<{ texts: unknown; sealed?: unknown }> = {
  version: 1,
  holds: 'unsent',
  keepsCopy: true,
  createDefault: () => ({ texts: [] }),
};

export interface UnsentTexts {
  /** All that waits in a window's page. Of what is private that is only the text beside pages, to go along with them. */
  keep(window: ShellWindow, texts: readonly UnsentText[]): void;
  /**
   * What windows have left that are gone, and what has come here with its page, from now on in the keeping of this one.
   * What belongs to a task waits for a window that has the task. Beside others a window in which something is written
   * gets only that and what belongs to pages that no other window has: the rest would mix with it. What was written in
   * a window, on Home or in a task, waits for that one for as long as it may come back.
   */
  take(window: ShellWindow, options: { readonly isAlone: boolean }): Promise<readonly UnsentText[]>;
  /** What is in a file of a text that is kept already. It goes when no text has it any more. */
  keepFile(id: string, dataUrl: string): Promise<void>;
  /** Null when it isn't there: there was no room for it, or the application ended first. */
  readFile(id: string): Promise<string | null>;
  /** Keeps what a window that has gone leaves for others. False when it leaves nothing. */
  windowClosed(window: ShellWindow): boolean;
  /** To be called when pages may have changed windows: what is written beside them goes along. */
  followPages(): void;
  /** Settles when everything is on the disk. */
  saved(): Promise<void>;
  readonly profileMember: ProfileMember;
}

/** What isn't written beside a page is found again in the window that had it, by the window's key. */
type Kept = UnsentText & { readonly windowKey?: string };

export function createUnsentTexts(parts: {
  readonly keyOf: (window: ShellWindow) => string;
  /** Whether another window has this key, also one that is still to come back. */
  readonly isKeyOfAnother: (window: ShellWindow, key: string) => boolean;
  /** The window that lists the page; undefined when none does. */
  readonly windowOf: (pageId: string) => ShellWindow | undefined;
  /** Whether the task's tab is in the window with this key, or in none: neither in an open one nor in one that may come back. */
  readonly mayHaveTask: (key: string, taskId: string) => boolean;
  /** The page has gone from this window, with what is written beside it. */
  readonly moved: (pageId: string, from: ShellWindow) => void;
  /** Hears beside which pages of the window something is written. */
  readonly noteWrittenBeside: (window: ShellWindow, pageIds: readonly string[]) => void;
  /** Something is there for this window to take. */
  readonly waits: (window: ShellWindow) => void;
  readonly tellPerson: (notice: string) => void;
  readonly storage: OpenStorage;
}): UnsentTexts {
  const held = new Map<ShellWindow, readonly Kept[]>();
  let file = '';
  /** The texts of windows that are gone; from the file once somebody needs it. */
  let left: Promise<readonly Kept[]> | undefined;
  let folder = '';
  let cancelTidying: (() => void) | undefined;
  const withFiles = createSequence();
  const saves = createTypedTextSaves({ write: save, tellPerson: parts.tellPerson });

  function ofOthers(): Promise<readonly Kept[]> {
    if (!left) {
      left = readVersionedStore(file, STORE)
        .then((stored) => originalOf(stored, parts.storage))
        .then(({ texts }) => unsentTextsFrom(texts));
      // It may be readable the next time, and until then nothing is written over it.
      left.catch(() => (left = undefined));
    }
    return left;
  }

  function save(): Promise<void> {
    cancelTidying?.();
    cancelTidying = scheduleQuietly(() => withFiles(removeFormerFiles).catch(logFailure), TIDY_DELAY_MS);
    return write(file, all(), parts.storage);
  }

  async function all(): Promise<readonly Kept[]> {
    const ofWindows = [...held.values()].flat();
    return [...(await ofOthers()), ...ofWindows];
  }

  async function removeFormerFiles(): Promise<void> {
    const there = folder;
    const ids = new Set((await all()).flatMap(filesOf).map(({ id }) => id));
    const names = await readdir(there).catch(() => []);
    await Promise.all(names.filter((name) => !ids.has(name)).map((name) => rm(join(there, name))));
  }

  async function keepFile(id: string, dataUrl: string): Promise<void> {
    const there = folder;
    const files = (await all()).flatMap(filesOf);
    const total = files.reduce((sum, { size }) => sum + size, 0);
    if (files.some((one) => one.id === id) && total <= MOST_BYTES)
      await atomicWrite(join(there, id), dataUrl);
  }

  function withKey(unsent: UnsentText, window: ShellWindow): Kept {
    return isBesidePage(unsent) ? unsent : { ...unsent, windowKey: parts.keyOf(window) };
  }

  function leave(texts: readonly Kept[]): void {
    // What was written beside a private page ends with it.
    const isOver = (unsent: UnsentText) =>
      isBesidePage(unsent) && unsent.isPrivate && !parts.windowOf(unsent.viewId);
    const lasting = texts.filter((unsent) => !isOver(unsent));
    if (lasting.length > 0) left = ofOthers().then((others) => [...others, ...lasting]);
  }

  function hold(window: ShellWindow, texts: readonly Kept[]): void {
    held.set(window, texts);
    parts.noteWrittenBeside(
      window,
      texts.filter(isBesidePage).map(({ viewId }) => viewId),
    );
  }

  /** The window to which the text's page has gone from this one. */
  function nextWindowOf(unsent: UnsentText, window: ShellWindow): ShellWindow | undefined {
    const owner = isBesidePage(unsent) ? parts.windowOf(unsent.viewId) : undefined;
    return owner === window ? undefined : owner;
  }

  const stayingIn = (window: ShellWindow, texts: readonly UnsentText[]) =>
    texts.filter((unsent) => !nextWindowOf(unsent, window));

  /**
   * Whether a text is written beside a page, and waits for that in this window. One whose page is closed
   * waits there for it to be reopened; without a site nobody would find it again.
   */
  function isBesidePageFor(unsent: UnsentText, window: ShellWindow): boolean {
    if (!isBesidePage(unsent)) return false;
    const owner = parts.windowOf(unsent.viewId);
    return owner ? owner === window : unsent.chatKey !== '';
  }

  function followPages(): void {
    for (const [window, texts] of held) {
      const leaving = texts.filter(isBesidePage).filter((unsent) => nextWindowOf(unsent, window));
      if (leaving.length === 0) continue;
      held.set(window, stayingIn(window, texts));
      leave(leaving);
      for (const { viewId } of leaving) parts.moved(viewId, window);
      tellOwners(leaving);
    }
  }

  function tellOwners(texts: readonly UnsentText[]): void {
    const owners = texts.filter(isBesidePage).map(({ viewId }) => parts.windowOf(viewId));
    for (const owner of new Set(owners)) if (owner) parts.waits(owner);
  }

  async function take(
    window: ShellWindow,
    { isAlone }: { readonly isAlone: boolean },
  ): Promise<readonly UnsentText[]> {
    const offered = ofOthers();
    const texts = await offered;
    // Somebody else was faster, or has left more; without any, another profile is there.
    if (left !== offered) return left ? take(window, { isAlone }) : [];
    const key = parts.keyOf(window);
    const isEmpty = !held.get(window)?.length && texts.every(({ windowKey }) => windowKey !== key);
    const isTaken = (unsent: Kept) => {
      const { windowKey } = unsent;
      const mayBeIn = (one: string) => !isInTask(unsent) || parts.mayHaveTask(one, unsent.taskId);
      if (!mayBeIn(key)) return false;
      if (windowKey === key) return true;
      // The same task may be open in both, with other words in each.
      if (windowKey && parts.isKeyOfAnother(window, windowKey) && mayBeIn(windowKey)) return false;
      return (
        isInTask(unsent) ||
        isAlone ||
        isBesidePageFor(unsent, window) ||
        (isEmpty && !nextWindowOf(unsent, window))
      );
    };
    const taken = texts.filter(isTaken).map(({ windowKey: _, ...unsent }) => unsent as UnsentText);
    const others = texts.filter((unsent) => !isTaken(unsent));
    left = Promise.resolve(others);
    // A window that is just coming back may have asked before it had its pages.
    tellOwners(others);
    hold(window, [...taken.map((unsent) => withKey(unsent, window)), ...(held.get(window) ?? [])]);
    return taken;
  }

  return Object.freeze({
    keep(window, texts) {
      followPages();
      // Its page may not know yet what has gone to another window.
      const staying = stayingIn(window, texts);
      const hasSent = staying.length < (held.get(window)?.length ?? 0);
      hold(
        window,
        staying.map((unsent) => withKey(unsent, window)),
      );
      saves.soon();
      // Were the application to die now, what was sent would be back as if it had not been.
      if (hasSent) void saves.finish();
    },
    take,
    keepFile: (id, dataUrl) => withFiles(() => keepFile(id, dataUrl)),
    readFile: (id) =>
      isRandomUuid(id)
        ? withFiles(() => readFile(join(folder, id), 'utf8').catch(() => null))
        : Promise.resolve(null),
    windowClosed(window) {
      const texts = held.get(window) ?? [];
      held.delete(window);
      leave(texts);
      return texts.length > 0;
    },
    followPages,
    async saved() {
      await saves.finish();
      await withFiles(() => {});
    },
    profileMember: {
      leave: () => void saves.finish(),
      enter({ data }) {
        file = join(data, 'unsent-texts.json');
        folder = join(data, 'unsent-files');
        left = undefined;
        held.clear();
      },
    },
  } satisfies UnsentTexts);
}

async function write(file: string, all: Promise<readonly Kept[]>, storage: OpenStorage): Promise<void> {
  const texts = (await all).filter((unsent) => !isPrivate(unsent)).map(withoutQueue);
  const masked = texts.map((unsent) => ({ ...unsent, text: maskMessage(unsent.text) }));
  await writeVersionedStore(file, await withSealedOriginal({ texts: masked }, { texts }, storage), STORE);
}

const isPrivate = (unsent: UnsentText) => isBesidePage(unsent) && unsent.isPrivate === true;
