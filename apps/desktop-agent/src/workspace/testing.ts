import { mkdir, mkdtemp, realpath, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';

import { createPermissions } from '../turns/permissions/permissions.ts';

/** A folder that is opened to the agent, with a link `exit` to one that is not, which holds `secret.txt`. */
export async function openTestWorkspace(env: NodeJS.ProcessEnv = {}) {
  const rootDir = await realpath(await mkdtemp(join(tmpdir(), 'workspace-')));
  onTestFinished(() => rm(rootDir, { recursive: true, force: true }));
  const [opened, outside] = [join(rootDir, 'opened'), join(rootDir, 'outside')];
  await Promise.all([mkdir(opened), mkdir(outside)]);
  await writeFile(join(outside, 'secret.txt'), 'classified');
  await symlink(outside, join(opened, 'exit'));
  const permissions = createPermissions(rootDir);
  const workspace = {
    rootDir,
    permissions,
    env: { PATH: process.env.PATH, ORVAN_WORKSPACE_ROOTS: opened, ...env },
  };
  return { ...workspace, workspace, opened, outside };
}
