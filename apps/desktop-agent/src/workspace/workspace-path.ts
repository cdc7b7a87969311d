import { lstat, mkdir, realpath } from 'node:fs/promises';
import { homedir } from 'node:os';
import { delimiter, dirname, isAbsolute, relative, resolve, sep } from 'node:path';

import { BRAND_NAME } from '#shared/brand-config.ts';
import { codedError } from '#shared/coded-error.ts';

/** A place on the disk that the agent may use, and the folder that the user opened to it. */
export interface WorkspacePath {
  readonly path: string;
  readonly root: string;
}

export interface WorkspaceSettings {
  /** The folder of the profile, which holds the agent's own workspace. */
  readonly rootDir: string;
  readonly env?: NodeJS.ProcessEnv;
}

/** The folders that the agent may use. The last is its own, from which relative paths start. */
function workspaceRoots({ rootDir, env = process.env }: WorkspaceSettings): string[] {
  const own = resolve(rootDir, 'workspace');
  const opened = (env.ORVAN_WORKSPACE_ROOTS ?? '').split(delimiter).filter(Boolean);
  const others = new Set(opened.map((folder) => resolve(folder)));
  others.delete(own);
  return [...others, own];
}

/** Finds the place that a path means, and fails unless it lies in the workspace, links and all. */
export async function resolveWorkspacePath(
  requested: string,
  settings: WorkspaceSettings,
): Promise<WorkspacePath> {
  const roots = workspaceRoots(settings);
  const own = roots.at(-1) as string;
  const wanted = requested.trim();
  if (wanted.includes('\0')) throw codedError('workspace_path_invalid', 'The workspace path is invalid.');
  const path = resolve(own, wanted.replace(/^~(?=$|[/\\])/, homedir));

  const root = roots
    .filter((folder) => isWithin(folder, path))
    .sort(byLength)
    .at(-1);
  if (!root) throw notAllowed(OUTSIDE);
  if (relative(root, path).split(sep).includes('.git')) throw notAllowed(GIT);
  if (root === own) await mkdir(own, { recursive: true });
  if (!isWithin(await canonicalRoot(root), await realpath(await nearestExisting(path)))) {
    throw notAllowed('The requested path resolves outside the allowed workspace folder.');
  }
  return { path, root };
}

export function isWithin(root: string, path: string): boolean {
  const way = relative(root, path);
  return way === '' || (way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way));
}

const OUTSIDE = `Choose a path inside the ${BRAND_NAME} workspace or a folder explicitly listed in ORVAN_WORKSPACE_ROOTS.`;
const GIT = `${BRAND_NAME} does not write inside Git metadata folders.`;

const notAllowed = (message: string) => codedError('workspace_path_not_allowed', message);

async function canonicalRoot(root: string): Promise<string> {
  return realpath(root).catch(() => {
    throw codedError('workspace_root_missing', `The allowed workspace folder does not exist: ${root}`);
  });
}

/** A link counts as what it is, not as what it leads to. */
async function nearestExisting(path: string): Promise<string> {
  const exists = await lstat(path).then(
    () => true,
    () => false,
  );
  return exists || dirname(path) === path ? path : nearestExisting(dirname(path));
}

const byLength = (one: string, other: string) => one.length - other.length;
