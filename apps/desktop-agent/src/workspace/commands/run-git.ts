// Runs git in a folder that somebody else may have packed. Git never sees the repository itself, but a view of it: its
// contents, and settings that name no program and no other place.
import {
  copyFile,
  mkdtemp,
  readdir,
  readFile,
  realpath,
  rm,
  stat,
  symlink,
  writeFile,
} from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, dirname, join, resolve } from 'node:path';

import { codedError } from '#shared/coded-error.ts';
import { isWithin, type WorkspacePath } from '../workspace-path.ts';
import { hardenedGitArgs, neededSettings } from './harden-git.ts';
import { executeFile, type ProgramOutput, type System } from './run-program.ts';

/** What each working tree has of its own, and what all working trees of a repository share. */
const OF_TREE = /^(?:[A-Z_]*HEAD|index|AUTO_MERGE|BISECT_\w+|sharedindex\.\w+|rebase-\w+|sequencer)$/;
const SHARED = /^(?:objects|refs|packed-refs|reftable|info|logs|shallow)$/;

interface Repository {
  readonly gitDir: string;
  readonly commonDir: string;
  /** The folder of its working tree. */
  readonly top: string;
}

type IsInside = (path: string) => Promise<boolean>;
type RunGit = (args: readonly string[]) => Promise<ProgramOutput>;

/** Runs a command of git that only reads, and fails where that would lead out of the opened folder. */
export async function executeGit(
  args: readonly string[],
  { path: cwd, root }: WorkspacePath,
  system: System,
): Promise<ProgramOutput> {
  const folder = await realpath(root);
  const isInside: IsInside = async (path) => isWithin(folder, await realpath(path));
  const repository = await findRepository(cwd, system);
  const { gitDir, commonDir, top } = repository;
  const settings = await executeFile(
    'git',
    ['config', '--file', join(commonDir, 'config'), '--no-includes', '--list', '-z'],
    cwd,
    system,
  );

  const isPacked = await isInside(gitDir);
  const isAround = !isPacked && folder !== top && isWithin(top, folder);
  const isConfined = isPacked
    ? (await isInside(commonDir)) && (await isInside(top))
    : isAround
      ? // Whoever packed the folder put nothing above it.
        (await findRepository(dirname(folder), system).catch(() => null))?.gitDir === gitDir
      : (await isInside(top)) && (await isTreeOf(repository, settings.stdout));
  if (!isConfined) throw outside();

  const entries = [...(await entriesOf(gitDir, OF_TREE)), ...(await entriesOf(commonDir, SHARED))];
  if (isPacked && (await leadsOutside(entries, join(commonDir, 'objects'), isInside))) throw outside();

  const view = await realpath(await mkdtemp(join(tmpdir(), 'orvanta-git-')));
  try {
    await writeFile(join(view, 'config'), neededSettings(settings.stdout));
    await Promise.all(entries.map((entry) => showIn(view, entry)));
    const env = { GIT_DIR: view, GIT_INDEX_FILE: join(gitDir, 'index'), GIT_WORK_TREE: top };
    const run: RunGit = (given) => executeFile('git', hardenedGitArgs(given), cwd, system, env);
    if (args[0] === 'grep') await refuseMovedFolders(run, top, isInside);
    if (isAround) await refuseFilesByTheirId(run, args);
    const { stdout } = await run(isAround ? withinFolder(args) : args);
    // Without its advice, which it writes as errors.
    return { stdout, output: stdout.trim().replaceAll(view, gitDir) };
  } finally {
    await rm(view, { recursive: true, force: true }).catch(() => {});
  }
}

/**
 * Fails before a search that would lead outside. Git would look for a tracked file also behind a link that has taken the
 * place of the file's folder.
 */
async function refuseMovedFolders(run: RunGit, top: string, isInside: IsInside): Promise<void> {
  const changes = ['--name-only', '--diff-filter=D', '-z', '--ignore-submodules', '--', '.'];
  const missing = (await run(['diff-files', ...changes])).stdout.split('\0').filter(Boolean);
  const folders = [...new Set(missing.map((file) => resolve(top, dirname(file))))];
  const checks = folders.map((path) => isInside(path).catch(() => true));
  if ((await Promise.all(checks)).includes(false)) throw outside();
}

/** Fails for a file or folder that is named by its id: it may be one of those around the opened folder. */
async function refuseFilesByTheirId(run: RunGit, args: readonly string[]): Promise<void> {
  const types = revisionsOf(args).map((name) => run(['cat-file', '-t', `${name}^{}`]).catch(() => null));
  const named = (await Promise.all(types)).map((type) => type?.stdout.trim());
  if (named.includes('blob') || named.includes('tree')) throw notByItsId();
}

const outside = () =>
  codedError(
    'workspace_path_not_allowed',
    'The Git repository of this folder leads to files outside the folder that was opened.',
  );

const notByItsId = () =>
  codedError(
    'workspace_path_not_allowed',
    'Only a part of this repository is open. Name its files by a revision and a path, as in HEAD:./file.',
  );

async function findRepository(cwd: string, system: System): Promise<Repository> {
  const question = ['rev-parse', '--absolute-git-dir', '--git-common-dir', '--show-toplevel'];
  const { stdout } = await executeFile('git', hardenedGitArgs(question), cwd, system);
  const [gitDir = '', commonDir = '', top = ''] = await Promise.all(
    stdout
      .trim()
      .split('\n')
      .map((path) => realpath(resolve(cwd, path))),
  );
  return { gitDir, commonDir, top };
}

/**
 * Whether a folder belongs to the repository. Git itself wrote the way back to a linked working tree or a
 * submodule, which nobody can who only packed the folder.
 */
async function isTreeOf({ gitDir, top }: Repository, settings: string): Promise<boolean> {
  const linked = await readFile(join(gitDir, 'gitdir'), 'utf8').catch(() => '');
  const submodule = /(?:^|\0)core\.worktree\n([^\0]+)/.exec(settings)?.[1];
  const wayBack = linked ? dirname(linked.trim()) : submodule;
  return wayBack !== undefined && (await realpath(resolve(gitDir, wayBack)).catch(() => '')) === top;
}

async function entriesOf(folder: string, names: RegExp): Promise<string[]> {
  return (await readdir(folder)).filter((name) => names.test(name)).map((name) => join(folder, name));
}

/** Whether a link among these or in them, or a list of borrowed objects, lends another repository's contents. */
async function leadsOutside(
  entries: readonly string[],
  objects: string,
  isInside: IsInside,
): Promise<boolean> {
  const inner = entries.map((entry) =>
    readdir(entry, { recursive: true, withFileTypes: true }).catch(() => []),
  );
  const links = (await Promise.all(inner)).flat().filter((entry) => entry.isSymbolicLink());
  const borrowed = await readFile(join(objects, 'info', 'alternates'), 'utf8').catch(() => '');
  const places = [
    ...entries,
    ...links.map(({ parentPath, name }) => join(parentPath, name)),
    ...borrowed.split('\n').flatMap((line) => (line && !line.startsWith('#') ? resolve(objects, line) : [])),
  ];
  return (await Promise.all(places.map((place) => isInside(place).catch(() => false)))).includes(false);
}

async function showIn(view: string, entry: string): Promise<void> {
  const place = join(view, basename(entry));
  if ((await stat(entry)).isDirectory()) await symlink(entry, place, 'junction');
  // The index is read where it is: by its time git tells which files may have changed since.
  else if (basename(entry) !== 'index') await copyFile(entry, place);
}

/**
 * The arguments that git may take for a revision or an object. `HEAD:./file` counts by its revision, `a..b`
 * by both ends.
 */
function revisionsOf(args: readonly string[]): string[] {
  const end = args.indexOf('--');
  return args
    .slice(1, end < 0 ? undefined : end)
    .filter((argument) => !argument.startsWith('-'))
    .flatMap((argument) => argument.replace(/:.*/s, '').split(/\.{2,3}/))
    .map((name) => name.replace(/^\^/, ''))
    .filter(Boolean);
}

/** Arguments that name every reference. A tag may stand for a single file. */
const EVERY_REFERENCE = ['--all', '--tags', '--branches', '--remotes'];

/** A command of git for the opened folder's own files only, where the repository begins above that. */
function withinFolder([subcommand = '', ...args]: readonly string[]): string[] {
  if (['log', 'show', 'diff'].includes(subcommand)) {
    // Followed to where it was before, a file that was moved here would show what it said there. And only while it looks
    // for renames does git keep to the folder when it shows a merge.
    const left = ['--follow', '--no-renames', ...(subcommand === 'show' ? EVERY_REFERENCE : [])];
    const kept = args.filter((argument) => !left.includes(argument));
    return [subcommand, '--relative', '--no-follow', '--find-renames', ...kept];
  }
  // Lines that were copied from another file would be told with its name.
  if (subcommand === 'blame') return [subcommand, ...args.filter((argument) => !/^-\w*C/.test(argument))];
  const namesFiles = args.some((argument) => !/^(?:-|:[!^])/.test(argument));
  return [subcommand, ...args, ...(subcommand === 'status' && !namesFiles ? ['.'] : [])];
}
