// macOS lets only that process read Safari's folder in which the person chose it. So the host asks for it, and reads
// it for the runtime.
import { lstat, realpath } from 'node:fs/promises';
import { join } from 'node:path';

import { unlessMissing } from '#common/storage/unless-missing.ts';
import type {
  SafariData,
  SafariFolderChoice,
  SafariReply,
  SafariStatus,
} from '#shared/browser-import/contract.ts';
import type { RuntimeRequest } from '#shared/processes/messages.ts';
import type { Dialogs, ShellWindow } from '#shell/types/index.ts';
import {
  BOOKMARKS_UNREADABLE,
  probeSafariFolder,
  readSafariProfile,
  SAFARI_FILES,
  UNREADABLE,
} from './safari.ts';
import { loadSafariGrant, saveSafariGrant } from './safari-grants.ts';

interface Selection {
  readonly profileRoot: string;
  readonly path: string;
  readonly dev: bigint;
  readonly ino: bigint;
}

type Identity = Pick<Selection, 'dev' | 'ino'>;

const UNAVAILABLE = refusal(
  'native_unavailable',
  'Safari folder access is unavailable. Try again in the desktop app.',
);
const REQUIRED = refusal(
  'safari_folder_required',
  'Choose the Safari folder to allow access to its bookmarks and history.',
);
const CANCELED = Object.freeze({ ok: false, canceled: true, reason: 'selection_canceled' } as const);
const DATA_FILES = [SAFARI_FILES.bookmarks, SAFARI_FILES.history, `${SAFARI_FILES.history}-wal`];
const LONGEST_REQUEST_ID = 128;

export function createSafariFolderImport({
  isAvailable,
  home,
  activeProfileRoot,
  dialogs,
}: {
  /** False where there is no Safari, or where this edition may not read its data. */
  readonly isAvailable: boolean;
  readonly home: string;
  readonly activeProfileRoot: () => string | undefined;
  readonly dialogs: Pick<Dialogs, 'openFolder'>;
}) {
  let selection: Selection | undefined;
  let isChooserOpen = false;
  const isActive = (profileRoot: string) => activeProfileRoot() === profileRoot;

  /** `ownsPage` fails once the page that asked is gone. */
  async function choose(ownsPage: () => boolean, window: ShellWindow): Promise<SafariFolderChoice> {
    const profileRoot = activeProfileRoot();
    if (!isAvailable || !profileRoot) return UNAVAILABLE;
    if (isChooserOpen) {
      const message = 'A Safari folder chooser is already open. Finish or cancel it first.';
      return refusal('picker_busy', message);
    }
    isChooserOpen = true;
    try {
      const chosen = await dialogs.openFolder({
        window,
        title: 'Choose the Safari folder',
        message: 'Select the Safari folder in your Library to import bookmarks and history.',
        buttonLabel: 'Allow Safari folder',
        defaultPath: join(home, 'Library', 'Safari'),
      });
      const isWanted = () => isActive(profileRoot) && ownsPage();
      return chosen && isWanted() ? await accept(chosen, profileRoot, isWanted) : CANCELED;
    } catch {
      return UNREADABLE;
    } finally {
      isChooserOpen = false;
    }
  }

  async function accept(
    chosen: string,
    profileRoot: string,
    isWanted: () => boolean,
  ): Promise<SafariFolderChoice> {
    const [path, expected] = [await realpath(chosen), await safariFolder()];
    if (path !== expected) {
      const message = 'Choose the Safari folder inside your home Library, then try again.';
      return refusal('wrong_safari_folder', message);
    }
    const identity = await identifyFolder(expected);
    const data = await checkFiles(path, identity);
    if (!isWanted()) return CANCELED;
    if (!data) {
      const message =
        'No Safari bookmarks or history were found. Open Safari once, then choose its folder again.';
      return refusal('safari_data_missing', message);
    }
    if (data.accessRequired) return UNREADABLE;

    selection = { ...identity, path, profileRoot };
    const grant = { version: 1, dev: String(identity.dev), ino: String(identity.ino) } as const;
    // Without the file the choice holds until the application ends.
    await saveSafariGrant(profileRoot, grant).catch(() => {});
    if (isWanted()) return { ok: true };
    await forget(profileRoot);
    return CANCELED;
  }

  /**
   * The path of Safari's folder. One that is reached through a link in the home folder's own path is the same
   * folder.
   */
  const safariFolder = async () => join(await realpath(home), 'Library', 'Safari');

  async function forget(profileRoot: string): Promise<void> {
    if (selection?.profileRoot === profileRoot) selection = undefined;
    await saveSafariGrant(profileRoot).catch(() => {});
  }

  /** Takes up the choice of an earlier run, if the folder is still that one. */
  async function restore(profileRoot: string): Promise<void> {
    const grant = await loadSafariGrant(profileRoot);
    if (!grant || !isActive(profileRoot)) return;
    try {
      const path = await safariFolder();
      const identity = await identifyFolder(path);
      if (String(identity.dev) !== grant.dev || String(identity.ino) !== grant.ino) throw folderChanged();
      if (isActive(profileRoot)) selection = { ...identity, path, profileRoot };
    } catch {
      await forget(profileRoot);
    }
  }

  /**
   * Whether Safari's folder can be read. The folder's files are never touched before the person has chosen
   * it.
   */
  async function status(profileRoot: string): Promise<SafariReply<SafariStatus>> {
    if (!isAvailable || !isActive(profileRoot)) return UNAVAILABLE;
    if (selection?.profileRoot !== profileRoot) await restore(profileRoot);
    if (!isActive(profileRoot)) return UNAVAILABLE;
    if (selection?.profileRoot !== profileRoot) return REQUIRED;
    try {
      const data = await checkFiles(selection.path, selection);
      if (!isActive(profileRoot)) return UNAVAILABLE;
      if (data && !data.accessRequired) {
        return { ok: true, hasBookmarks: data.hasBookmarks, hasHistory: data.hasHistory };
      }
      await forget(profileRoot);
      return REQUIRED;
    } catch {
      await forget(profileRoot);
      return UNREADABLE;
    }
  }

  async function readSource(
    profileRoot: string,
    options: { limit: number; includeOpenTabs: boolean },
  ): Promise<SafariReply<SafariData>> {
    const current = await status(profileRoot);
    if (!current.ok) return current;
    const chosen = selection;
    if (!chosen) return UNAVAILABLE;
    try {
      const data = await readSafariProfile(chosen.path, options);
      if (!isSame(await identifyFolder(chosen.path), chosen)) return UNREADABLE;
      if (!isActive(profileRoot) || selection?.profileRoot !== profileRoot) return UNAVAILABLE;
      if (!data.ok && data.reason === UNREADABLE.reason) await forget(profileRoot);
      return data;
    } catch {
      return BOOKMARKS_UNREADABLE;
    }
  }

  return Object.freeze({
    choose,

    /** Answers the runtime. A request that can't be told apart from others gets no answer. */
    async answer(
      request: RuntimeRequest<'orvan-safari-import:request'>,
    ): Promise<{ result: object } | undefined> {
      const { requestId, action, profileRoot, limit, includeOpenTabs } = request;
      if (typeof requestId !== 'string' || requestId.length > LONGEST_REQUEST_ID) return undefined;
      if (action === 'status') return { result: await status(profileRoot) };
      if (action !== 'read' || !Number.isSafeInteger(limit) || limit! <= 0) return { result: UNAVAILABLE };
      const options = { limit: limit!, includeOpenTabs: includeOpenTabs === true };
      return { result: await readSource(profileRoot, options) };
    },
  });
}

/** Fails when the folder isn't the one that was chosen, or when a file in it is something else than a file. */
async function checkFiles(folder: string, expected: Identity) {
  if (!isSame(await identifyFolder(folder), expected)) throw folderChanged();
  for (const name of DATA_FILES) {
    const found = await unlessMissing(lstat(join(folder, name)));
    if (found && !found.isFile()) throw new Error('Unsafe Safari data file.');
  }
  return probeSafariFolder(folder);
}

async function identifyFolder(path: string): Promise<Identity> {
  const found = await lstat(path, { bigint: true });
  if (!found.isDirectory()) throw folderChanged();
  return { dev: found.dev, ino: found.ino };
}

const isSame = (one: Identity, other: Identity) => one.dev === other.dev && one.ino === other.ino;
const folderChanged = () => new Error('Safari folder changed.');

function refusal<Reason extends string>(reason: Reason, message: string) {
  return Object.freeze({ ok: false, reason, message } as const);
}
