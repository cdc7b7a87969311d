import { lstat, mkdir, realpath } from 'node:fs/promises';
import { homedir } from 'node:os';
import { delimiter, dirname, isAbsolute, relative, resolve, sep } from 'node:path';
import { rememberedCodexRepository } from '#common/codex-repository.ts';
import { BRAND_NAME } from '#shared/brand-config.ts';
import { textOf } from '#shared/checks.ts';
import { codedError } from '#shared/coded-error.ts';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import type { TaskInputs } from '#shared/turns/plan.ts';

/** A place on the disk that the agent may use, and the folder that the user opened to it. */
export interface WorkspacePath {
  readonly path: string;
  readonly root: string;
}

export interface WorkspaceSettings {
  /** The folder of the profile, which holds the agent's own workspace. */
  readonly rootDir: string;
  readonly env?: NodeJS.ProcessEnv;
  /** The working folder of a run of the agent, which is then the only one that may be used. */
  readonly confinedTo?: string;
}

/** The folders that the agent may use, and the one of them from which relative paths start. */
async function workspaceRoots({ rootDir, env = process.env, confinedTo }: WorkspaceSettings) {
  if (confinedTo) return { own: confinedTo, roots: [confinedTo] };
  const own = resolve(rootDir, 'workspace');
  const { ORVAN_WORKSPACE_ROOTS: named = '' }: EnvironmentVariables = env;
  const opened = [await rememberedCodexRepository(rootDir), ...named.split(delimiter)];
  return { own, roots: [...opened.flatMap((folder) => (folder ? resolve(folder) : [])), own] };
}

/** What a path means, and the folder of the workspace in which that lies, if it does. */
async function findPlace(requested: string, settings: WorkspaceSettings, from?: string) {
  const { own, roots } = await workspaceRoots(settings);
  const wanted = requested.trim();
  if (wanted.includes('\0')) throw codedError('workspace_path_invalid', 'The workspace path is invalid.');
  const path = resolve(from ?? own, wanted.replace(/^~(?=$|[/\\])/, homedir));
  const root = roots
    .filter((folder) => isWithin(folder, path))
    .sort(byLength)
    .at(-1);
  return { own, path, root };
}

/** Whether a path is refused with the offer to use the agent's own folder instead. */
export async function isElsewhere(requested: string, settings: WorkspaceSettings): Promise<boolean> {
  return !(await findPlace(requested, settings)).root;
}

/** Finds the place that a path means, and fails unless it lies in the workspace, links and all. */
export async function resolveWorkspacePath(
  requested: string,
  settings: WorkspaceSettings,
  from?: string,
): Promise<WorkspacePath> {
  const { own, path, root } = await findPlace(requested, settings, from);
  if (!root) throw notAllowed(outside(own));
  refuseGitMetadata(root, path);
  if (root === own && !settings.confinedTo) await mkdir(own, { recursive: true });
  const [realRoot, realPath] = [await canonicalRoot(root), await canonicalAncestor(path)];
  if (!isWithin(realRoot, realPath)) {
    throw notAllowed('The requested path resolves outside the allowed workspace folder.');
  }
  refuseGitMetadata(realRoot, realPath);
  return { path, root };
}

/** The place that a tool's `path` means, seen from its `cwd`. Both must lie in the workspace. */
export async function resolveOperationPath({ path, cwd }: TaskInputs, settings: WorkspaceSettings) {
  const from = cwd && !isAbsolute(textOf(path)) ? await resolveWorkspacePath(textOf(cwd), settings) : null;
  return resolveWorkspacePath(textOf(path), settings, from?.path);
}

export function isWithin(root: string, path: string): boolean {
  const way = relative(root, path);
  return way === '' || (way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way));
}

const outside = (own: string) =>
  `${BRAND_NAME} can’t use files there. Its own folder is ${own}: say so if that will do instead.`;

/**
 * Fails for a path into git's own folder. What lies there decides which programs git starts. Some systems
 * ignore case, and dots and spaces at the end.
 */
export function refuseGitMetadata(root: string, path: string): void {
  if (
    !relative(root, path)
      .split(sep)
      .some((name) => /^\.git[. ]*(:.*)?$/i.test(name))
  )
    return;
  throw notAllowed(`${BRAND_NAME} does not write inside Git metadata folders.`);
}

const notAllowed = (message: string) => codedError('workspace_path_not_allowed', message);

async function canonicalRoot(root: string): Promise<string> {
  return realpath(root).catch(() => {
    throw codedError('workspace_root_missing', `The allowed workspace folder does not exist: ${root}`);
  });
}

/** Where as much of a path as exists really leads. A link that leads nowhere fails. */
export async function canonicalAncestor(path: string): Promise<string> {
  const exists = (await lstat(path).catch(() => null)) !== null;
  return exists || dirname(path) === path ? realpath(path) : canonicalAncestor(dirname(path));
}

const byLength = (one: string, other: string) => one.length - other.length;
