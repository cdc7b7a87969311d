import { mkdir, mkdtemp, readFile, rm, stat, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';

import type { JsonRecord } from '#shared/checks.ts';
import { createPermissions } from '../turns/permissions/permissions.ts';
import { createWorkspaceFile } from './create-workspace-file.ts';

async function openWorkspace() {
  const rootDir = await mkdtemp(join(tmpdir(), 'workspace-'));
  onTestFinished(() => rm(rootDir, { recursive: true, force: true }));
  const opened = join(rootDir, 'opened');
  const outside = join(rootDir, 'outside');
  await Promise.all([mkdir(opened), mkdir(outside)]);
  const permissions = createPermissions(rootDir);
  const create = (parameters: JsonRecord) =>
    createWorkspaceFile({ rootDir, permissions, env: { ORVAN_WORKSPACE_ROOTS: opened } }, parameters);
  return { rootDir, opened, outside, permissions, create };
}

test('a text is written once the user allowed this very text', async () => {
  const { rootDir, permissions, create } = await openWorkspace();
  const path = join(rootDir, 'workspace', 'lists', 'shopping.txt');
  const asked = await create({ path: 'lists/shopping.txt', content: 'Milk' });
  expect(asked).toMatchObject({
    ok: false,
    reason: 'permission_required',
    permission: { risk: 'state_change', domain: 'local', label: 'Create shopping.txt' },
    pendingTask: { action: 'create_workspace_file', path, content: 'Milk' },
  });

  await permissions.grantPermission(asked.permission!, { consumeOnUse: true });
  expect(await create({ path, content: 'Beer' })).toMatchObject({ reason: 'permission_required' });
  expect(await create({ path, content: 'Milk' })).toMatchObject({ ok: true, message: `Created ${path}.` });
  expect(await readFile(path, 'utf8')).toBe('Milk');
  expect((await stat(path)).mode & 0o777).toBe(0o600);

  const replacing = await create({ path, content: 'Milk' });
  expect(replacing).toMatchObject({ reason: 'workspace_file_exists', needsUserInput: true });
  expect(await create(replacing.pendingTask as JsonRecord)).toMatchObject({
    reason: 'permission_required',
    message: `Review and approve replacing ${path}.`,
    permission: { label: 'Replace shopping.txt' },
  });
});

test('nothing is written outside the folders that the user opened', async () => {
  const { opened, outside, create } = await openWorkspace();
  await writeFile(join(opened, 'real.txt'), '');
  await symlink(join(opened, 'real.txt'), join(opened, 'link.txt'));
  await symlink(outside, join(opened, 'exit'));
  const reasons: Readonly<Record<string, string>> = {
    [join(outside, 'a.txt')]: 'workspace_path_not_allowed',
    '../../a.txt': 'workspace_path_not_allowed',
    [join(opened, 'exit', 'a.txt')]: 'workspace_path_not_allowed',
    [join(opened, '.git', 'config')]: 'workspace_path_not_allowed',
    [join(opened, 'link.txt')]: 'workspace_symlink_not_allowed',
    'a\0.txt': 'workspace_path_invalid',
    [opened]: 'workspace_target_is_directory',
    [join(opened, '..data')]: 'permission_required',
  };
  for (const [path, reason] of Object.entries(reasons)) {
    expect(await create({ path, content: '' }), path).toMatchObject({ ok: false, reason });
  }
  const content = 'a'.repeat(2 * 1024 * 1024 + 1);
  expect(await create({ path: 'a.txt', content })).toMatchObject({ reason: 'workspace_file_too_large' });
});
