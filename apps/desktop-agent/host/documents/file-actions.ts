import { readFile, realpath } from 'node:fs/promises';
import { basename, dirname, join, sep } from 'node:path';

import { documentsFolder, resolveDocumentFile, resumesFolder } from '#common/documents/saved-files.ts';
import { atomicWrite } from '#common/storage/atomic-write.ts';
import { membersOf, textOf } from '#shared/checks.ts';
import type { MethodArgument, MethodResult } from '#shared/contracts/host.ts';
import type { Shell, ShellWindow } from '#shell/types/index.ts';

export interface FileActionSources {
  readonly profileRoot: () => string;
  readonly openFile: Shell['system']['openFile'];
  readonly saveFile: Shell['dialogs']['saveFile'];
  readonly downloadsDir: () => Promise<string>;
  readonly recordDownload: (copy: {
    filename: string;
    savePath: string;
    totalBytes: number;
  }) => Promise<void>;
}

/** Opens a saved document with the system's program, or saves a copy of it where the person chooses. */
export function createDocumentFileActions(sources: FileActionSources) {
  return async (
    request: MethodArgument<'documentFile'>,
    window?: ShellWindow,
  ): Promise<MethodResult<'documentFile'>> => {
    const { id, action } = membersOf(request);
    if (action !== 'view' && action !== 'download') throw new Error('Choose View or Download.');
    const root = sources.profileRoot();
    const requireSameProfile = () => {
      if (sources.profileRoot() !== root) throw new Error('The active profile changed. Try again.');
    };
    const { filePath, filename, extension } = await resolveDocumentFile(root, id);
    requireSameProfile();

    if (action === 'view') {
      const opened = await sources.openFile(filePath).catch(() => null);
      if (!opened?.ok) throw new Error('Could not open this document. Try Download instead.');
      return { ok: true };
    }

    const savePath = await sources.saveFile({
      window,
      title: 'Download document',
      defaultPath: join(await sources.downloadsDir(), filename),
      filters: [{ name: 'Document', extensions: [extension.slice(1)] }],
    });
    if (!savePath) return { ok: false, canceled: true };
    requireSameProfile();
    if (await isInLibrary(root, savePath)) throw new Error('Choose a location outside the document library.');
    const bytes = await readFile(filePath);
    // This replaces a link at that place and does not follow it. The copy is its owner's alone.
    await atomicWrite(savePath, bytes);
    await sources.recordDownload({ filename: basename(savePath), savePath, totalBytes: bytes.length });
    return { ok: true };
  };
}

/** What a system's programs only show. Anything else might be started by them. */
const READABLE = /\.(txt|md|markdown|csv|tsv|json|xml|ya?ml|log|html?|css|svg|ics)$/i;

/** Opens a file of the agent's workspace with the system's program, or shows it in its folder. */
export function createWrittenFileActions({
  profileRoot,
  openFile,
  showInFolder,
}: Pick<FileActionSources, 'profileRoot' | 'openFile'> & Pick<Shell['system'], 'showInFolder'>) {
  return async (request: MethodArgument<'writtenFile'>): Promise<MethodResult<'writtenFile'>> => {
    const { path, action } = membersOf(request);
    const workspace = await realpath(join(profileRoot(), 'workspace')).catch(() => null);
    const file = await realpath(textOf(path)).catch(() => null);
    if (!workspace || !file?.startsWith(workspace + sep)) return { ok: false };
    return action === 'open' && READABLE.test(file) ? openFile(file) : showInFolder(file);
  };
}

async function isInLibrary(root: string, path: string): Promise<boolean> {
  const real = async (folder: string) => `${await realpath(folder).catch(() => folder)}${sep}`;
  const target = await real(dirname(path));
  const library = await Promise.all([documentsFolder(root), resumesFolder(root)].map(real));
  return library.some((folder) => target.startsWith(folder));
}
