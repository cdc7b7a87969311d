// Runs git in a folder that somebody else may have packed. The repository in it then names no program that git starts,
// and no place outside the opened folder that git reads.
import { readdir, readFile, realpath } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';

import { codedError } from '#shared/coded-error.ts';
import { isWithin, type WorkspacePath } from '../workspace-path.ts';
import { hardenedGitArgs, LIST_GIT_SETTINGS, withoutRepositoryPrograms } from './harden-git.ts';
import { executeFile, type ProgramOutput, type System } from './run-program.ts';

/** Parts of a repository's folder in which a link would lend it another repository's contents. */
const PARTS = ['objects', 'refs', 'info'];

export async function executeGit(
  args: readonly string[],
  { path: cwd, root }: WorkspacePath,
  system: System,
): Promise<ProgramOutput> {
  const run = (given: readonly string[], env?: NodeJS.ProcessEnv) =>
    executeFile('git', given, cwd, system, env);
  const settings = (await run(LIST_GIT_SETTINGS)).stdout;
  const programs = withoutRepositoryPrograms(settings);
  const ask = async (...given: string[]) => (await run(hardenedGitArgs(given), programs)).stdout;

  const folder = await realpath(root);
  const isInside = async (path: string) => isWithin(folder, await realpath(path));
  const found = await ask('rev-parse', '--absolute-git-dir', '--git-common-dir', '--show-toplevel');
  const [gitDir = '', commonDir = '', top = ''] = found
    .trim()
    .split('\n')
    .map((path) => resolve(cwd, path));
  const isConfined = (await isInside(gitDir))
    ? (await isInside(commonDir)) && !(await hasLinksOutside(commonDir, isInside))
    : await isWorktreeOf(gitDir, top);
  if (!isConfined || !(await isInside(top))) throw outside();

  const env = { ...programs, GIT_DIR: gitDir, GIT_WORK_TREE: top };
  const [subcommand] = args;
  if (subcommand === 'blame' && /^(?:local|worktree)\tblame\.ignorerevsfile$/im.test(settings)) {
    const files = await ask('config', '--type=path', '--get-all', 'blame.ignoreRevsFile');
    // A line that names no revision is repeated in the error.
    await refuseOutside(files.trim().split('\n'), top, isInside);
  }
  if (subcommand === 'grep') {
    // It would look for a tracked file also behind a link that has taken the place of the file's folder.
    const missing = await run(
      hardenedGitArgs(['diff-files', '--name-only', '--diff-filter=D', '-z', '--ignore-submodules']),
      env,
    );
    const folders = new Set(missing.stdout.split('\0').filter(Boolean).map(dirname));
    await refuseOutside([...folders], top, isInside);
  }
  return run(hardenedGitArgs(args), env);
}

type IsInside = (path: string) => Promise<boolean>;

const outside = () =>
  codedError(
    'workspace_path_not_allowed',
    'The Git repository of this folder leads to files outside the folder that was opened.',
  );

async function refuseOutside(paths: readonly string[], from: string, isInside: IsInside): Promise<void> {
  const checks = paths.map((path) => isInside(resolve(from, path)).catch(() => true));
  if ((await Promise.all(checks)).includes(false)) throw outside();
}

/** Git itself wrote the way back, which nobody can who only packed the folder. */
async function isWorktreeOf(gitDir: string, top: string): Promise<boolean> {
  const wayBack = await readFile(join(gitDir, 'gitdir'), 'utf8').catch(() => '');
  return (
    wayBack !== '' && (await realpath(dirname(wayBack.trim())).catch(() => '')) === (await realpath(top))
  );
}

async function hasLinksOutside(repository: string, isInside: IsInside): Promise<boolean> {
  const list = (folder: string, recursive: boolean) =>
    readdir(folder, { recursive, withFileTypes: true }).catch(() => []);
  const entries = [
    await list(repository, false),
    ...(await Promise.all(PARTS.map((part) => list(join(repository, part), true)))),
  ].flat();
  const links = entries.filter((entry) => entry.isSymbolicLink());
  const objects = join(repository, 'objects');
  const borrowed = await readFile(join(objects, 'info', 'alternates'), 'utf8').catch(() => '');
  const places = [
    ...links.map(({ parentPath, name }) => join(parentPath, name)),
    ...borrowed.split('\n').flatMap((line) => (line && !line.startsWith('#') ? resolve(objects, line) : [])),
  ];
  return (await Promise.all(places.map((place) => isInside(place).catch(() => false)))).includes(false);
}
