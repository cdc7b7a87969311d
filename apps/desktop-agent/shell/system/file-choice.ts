import { readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, extname, join, resolve } from 'node:path';
import type { Dialogs, FileFilter, OpenFilesOptions, SaveFileOptions } from '../types/index.ts';
import { type FilePanelAct, type FilePanelView, showFilePanel } from './panels/file-panel.in-page.ts';
import type { PanelPlace, Panels } from './panels/panels.ts';

type FileDialogs = Pick<Dialogs, 'openFiles' | 'openFolder' | 'saveFile'>;
type Chosen = { readonly paths: readonly string[] } | { readonly problem: string };

interface Choice extends PanelPlace {
  readonly purpose: FilePanelView['purpose'];
  readonly title: string;
  readonly message?: string | undefined;
  readonly buttonLabel: string;
  readonly defaultPath?: string | undefined;
  readonly multiple?: boolean | undefined;
  readonly filters?: readonly FileFilter[] | undefined;
  /** Accepts what was chosen, or says why not. */
  readonly accept: (paths: readonly string[], filter: number) => Promise<Chosen>;
}

/** The shell's own chooser of files. The engine's tell no paths for folders and new files. */
export function createFileChoice(panels: Panels, ask: Dialogs['message']): FileDialogs {
  async function choose(choice: Choice): Promise<readonly string[]> {
    const { purpose, title, message = '', buttonLabel, multiple = false, filters = [], accept } = choice;
    const start = await startingPoint(choice.defaultPath, purpose);
    let { folder, name } = start;
    let filter = 0;
    let problem = '';
    for (;;) {
      const entries = await listFolder(folder).catch(() => {
        problem = 'That folder can’t be opened.';
        return [];
      });
      const view = {
        title,
        message,
        purpose,
        buttonLabel,
        multiple,
        filters,
        folder,
        places: await places(),
      };
      const act: FilePanelAct | undefined = await panels.show(
        choice,
        (page, id) => page.call(showFilePanel, { ...view, id, entries, filter, name, problem }),
        { receivesTyping: true },
      );
      if (!act) return [];
      filter = act.filter;
      problem = '';
      const paths = act.paths.map((path) => resolve(folder, path.replace(/^~(?=$|\/)/, homedir())));
      const [first = folder] = paths;
      if (act.act === 'open' || (purpose !== 'folder' && paths.length === 1 && (await isFolder(first)))) {
        folder = first;
        name = purpose === 'save' ? (act.name ?? name) : '';
        continue;
      }
      const chosen = await accept(paths, filter);
      if ('paths' in chosen) return chosen.paths;
      problem = chosen.problem;
      if (purpose === 'save') name = basename(first);
      else name = act.paths.length === 1 ? (act.paths[0] ?? '') : '';
    }
  }

  async function acceptExisting(paths: readonly string[]): Promise<Chosen> {
    const missing = await findMissing(paths);
    return missing ? { problem: `“${basename(missing)}” is not there.` } : { paths };
  }

  async function acceptNew(
    [path = '']: readonly string[],
    filter: FileFilter | undefined,
    place: PanelPlace,
  ): Promise<Chosen> {
    const extension = filter?.extensions.find((one) => one !== '*');
    const full = extension && extname(path) === '' ? `${path}.${extension}` : path;
    if (!(await isFolder(dirname(full)))) return { problem: 'That folder is not there.' };
    if (await findMissing([full])) return { paths: [full] };
    const { button } = await ask({
      ...(place.window && { window: place.window }),
      kind: 'warning',
      message: `“${basename(full)}” is there already. Replace it?`,
      buttons: ['Cancel', 'Replace'],
      cancelButton: 0,
    });
    return button === 1 ? { paths: [full] } : { problem: '' };
  }

  return {
    openFiles: (options: OpenFilesOptions) =>
      choose({
        ...options,
        purpose: 'files',
        title: options.title ?? 'Open',
        buttonLabel: options.buttonLabel ?? 'Open',
        accept: acceptExisting,
      }),
    async openFolder(options) {
      const [folder] = await choose({
        ...options,
        purpose: 'folder',
        title: options.title ?? 'Choose a folder',
        buttonLabel: options.buttonLabel ?? 'Choose',
        accept: acceptExisting,
      });
      return folder;
    },
    async saveFile(options: SaveFileOptions) {
      const [file] = await choose({
        ...options,
        purpose: 'save',
        title: options.title ?? 'Save',
        buttonLabel: options.buttonLabel ?? 'Save',
        accept: (paths, filter) => acceptNew(paths, options.filters?.[filter], options),
      });
      return file;
    },
  };
}

/** The folder in which a choice begins. The one proposed need not be there: a new person has no Downloads yet. */
async function startingPoint(path = homedir(), purpose: Choice['purpose']) {
  const whole = resolve(homedir(), path);
  if (await isFolder(whole)) return { folder: whole, name: '' };
  let folder = dirname(whole);
  while (folder !== dirname(folder) && !(await isFolder(folder))) folder = dirname(folder);
  return { folder, name: purpose === 'save' ? basename(whole) : '' };
}

async function listFolder(folder: string): Promise<FilePanelView['entries']> {
  const found = await readdir(folder, { withFileTypes: true });
  const entries = await Promise.all(
    found
      .filter(({ name }) => !name.startsWith('.'))
      .map(async (entry) => ({
        name: entry.name,
        isFolder: entry.isSymbolicLink() ? await isFolder(join(folder, entry.name)) : entry.isDirectory(),
      })),
  );
  return entries.sort(
    (one, other) =>
      Number(other.isFolder) - Number(one.isFolder) ||
      one.name.localeCompare(other.name, undefined, { numeric: true }),
  );
}

async function places(): Promise<FilePanelView['places']> {
  const home = homedir();
  const usual = ['Desktop', 'Documents', 'Downloads', 'Pictures'].map((name) => ({
    name,
    path: join(home, name),
  }));
  const there = await Promise.all(usual.map(({ path }) => isFolder(path)));
  return [{ name: 'Home', path: home }, ...usual.filter((_, index) => there[index])];
}

function isFolder(path: string): Promise<boolean> {
  return stat(path).then(
    (found) => found.isDirectory(),
    () => false,
  );
}

async function findMissing(paths: readonly string[]): Promise<string | undefined> {
  const found = await Promise.all(
    paths.map((path) =>
      stat(path).then(
        () => true,
        () => false,
      ),
    ),
  );
  return paths.find((_, index) => !found[index]);
}
