import { chmod, chown, mkdir, readFile, stat, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';

import type { JsonRecord } from '#shared/checks.ts';
import { codedError } from '#shared/coded-error.ts';
import type { BrowserPage } from '../runtime/browser-runtimes.ts';
import { listWorkspaceDirectory, readWorkspaceFile } from './read-files.ts';
import { savePageScreenshot } from './screenshot.ts';
import { openTestWorkspace } from './testing.ts';
import { answering } from './tool-results.ts';
import { applyWorkspacePatch, createWorkspaceFile, writeInside, writeWorkspaceFile } from './write-files.ts';

async function openWorkspace() {
  const opened = await openTestWorkspace();
  return { ...opened, create: (parameters: JsonRecord) => createWorkspaceFile(opened.workspace, parameters) };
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
  await writeFile(`${path}.other`, '');
  expect((await stat(path)).mode).toBe((await stat(`${path}.other`)).mode);

  const replacing = await create({ path, content: 'Milk' });
  expect(replacing).toMatchObject({
    reason: 'workspace_file_exists',
    needsUserInput: true,
    nextActions: [{ command: 'Yes, replace it' }],
  });
  expect(await create(replacing.pendingTask as JsonRecord)).toMatchObject({
    reason: 'permission_required',
    message: `Review and approve replacing ${path}.`,
    permission: { label: 'Replace shopping.txt' },
  });
});

test('a new file has the name that was shown, without signs that turn its letters around', async () => {
  const { rootDir, permissions, create } = await openWorkspace();
  const file = { path: 'invoice\u202efdp.sh', content: 'Tea' };
  await permissions.grantPermission((await create(file)).permission!, { consumeOnUse: true });
  const path = join(rootDir, 'workspace', 'invoicefdp.sh');
  expect(await create(file)).toMatchObject({ ok: true, path });
  expect(await readFile(path, 'utf8')).toBe('Tea');
});

test('of two files of one name that are allowed at the same moment one asks before it replaces the other', async () => {
  const { rootDir, permissions, create } = await openWorkspace();
  const guests = ['Ana', 'Ben'].map((content) => ({ path: 'guests.txt', content }));
  for (const file of guests) {
    await permissions.grantPermission((await create(file)).permission!, { consumeOnUse: true });
  }
  const results = await Promise.all(guests.map(create));
  const written = results.findIndex(({ ok }) => ok);
  expect(results[1 - written]).toMatchObject({ ok: false, reason: 'workspace_file_exists' });
  const text = await readFile(join(rootDir, 'workspace', 'guests.txt'), 'utf8');
  expect(text).toBe(guests[written]?.content);
});

test.each([
  ['list.csv', '```csv\nName,Age\nAda,36\n```', 'Name,Age\nAda,36\n'],
  ['notes.md', '```markdown\n# Notes\n```', '# Notes\n'],
  ['notes.md', '```sh\nls\n```', '```sh\nls\n```'],
  ['two.txt', '```\na\n```\nand\n```\nb\n```', '```\na\n```\nand\n```\nb\n```'],
])('the code block around a text stays out of %s', async (path, content, text) => {
  const { create } = await openWorkspace();
  expect(await create({ path, content })).toMatchObject({ approvalPreview: { text } });
});

test('nothing is written outside the folders that the user opened', async () => {
  const { opened, outside, create } = await openWorkspace();
  await writeFile(join(opened, 'real.txt'), '');
  await symlink(join(opened, 'real.txt'), join(opened, 'link.txt'));
  await mkdir(join(opened, '.git'));
  await symlink(join(opened, '.git'), join(opened, 'meta'));
  const reasons: Readonly<Record<string, string>> = {
    [join(outside, 'a.txt')]: 'workspace_path_not_allowed',
    '../../a.txt': 'workspace_path_not_allowed',
    [join(opened, 'exit', 'a.txt')]: 'workspace_path_not_allowed',
    [join(opened, '.git', 'config')]: 'workspace_path_not_allowed',
    [join(opened, '.GIT', 'hooks', 'x')]: 'workspace_path_not_allowed',
    [join(opened, 'meta', 'hooks', 'x')]: 'workspace_path_not_allowed',
    [join(opened, 'link.txt')]: 'workspace_symlink_not_allowed',
    'a\0.txt': 'workspace_path_invalid',
    [opened]: 'workspace_target_is_directory',
    'letter.DOCX': 'workspace_file_not_text',
    [join(opened, '..data')]: 'permission_required',
  };
  for (const [path, reason] of Object.entries(reasons)) {
    expect(await create({ path, content: '' }), path).toMatchObject({ ok: false, reason });
  }
  const content = 'a'.repeat(2 * 1024 * 1024 + 1);
  expect(await create({ path: 'a.txt', content })).toMatchObject({ reason: 'workspace_file_too_large' });
});

test('only text of the workspace is read, and no link is entered', async () => {
  const { workspace, opened: cwd } = await openWorkspace();
  await mkdir(join(cwd, 'docs'));
  await writeFile(join(cwd, 'docs', 'full.txt'), 'a'.repeat(2 * 1024 * 1024));
  await writeFile(join(cwd, 'over.txt'), 'a'.repeat(2 * 1024 * 1024 + 1));
  await writeFile(join(cwd, 'image'), 'a\0b');
  const paths = ['docs/full.txt', 'over.txt', 'image', 'docs', 'exit/secret.txt'];
  const read = await Promise.all(paths.map((path) => readWorkspaceFile(workspace, { path, cwd })));
  expect(read.map(({ ok, reason }) => ok || reason)).toEqual([
    true,
    'workspace_file_too_large',
    'workspace_binary_file',
    'workspace_target_not_file',
    'workspace_path_not_allowed',
  ]);
  expect((await listWorkspaceDirectory(workspace, { cwd, recursive: true })).output).toBe(
    'directory\tdocs\nfile\tdocs/full.txt\nsymlink\texit\nfile\timage\nfile\tover.txt',
  );
});

test('a patch changes nothing but what it names, in the file that the user saw', async () => {
  const { workspace, permissions, opened } = await openWorkspace();
  const path = join(opened, 'a.txt');
  const patch = (more: JsonRecord) =>
    applyWorkspacePatch(workspace, { path, expected: 'x', replacement: '$&', ...more });
  await writeFile(path, Buffer.from('caf\xe9 x', 'latin1'));
  expect(await patch({})).toMatchObject({ reason: 'workspace_file_not_utf8' });
  const readBack = { path, content: 'caf\ufffd y', overwrite: true };
  expect(await writeWorkspaceFile(workspace, readBack)).toMatchObject({ reason: 'workspace_file_not_utf8' });
  await writeFile(path, '\ufeffx é\r\nx');
  expect(await patch({})).toMatchObject({ reason: 'workspace_patch_ambiguous' });
  expect(await patch({ expected: 'y' })).toMatchObject({ reason: 'workspace_patch_no_match' });
  await permissions.grantPermission((await patch({ replace_all: true })).permission!, { consumeOnUse: true });

  await writeFile(path, '\ufeff$& é\r\nx');
  expect(await patch({ replace_all: true })).toMatchObject({ reason: 'permission_required' });
  await writeFile(path, '\ufeffx é\r\nx');
  // Another group may read it, such as that of a web server. Only root and its members may choose that.
  const { uid, gid } = await stat(path);
  const group = uid === 0 ? 33 : (process.getgroups?.().find((id) => id !== gid) ?? gid);
  await chown(path, uid, group);
  await chmod(path, 0o754);
  expect(await patch({ replace_all: true })).toMatchObject({ ok: true });
  expect(await stat(path)).toMatchObject({ mode: 0o100754, gid: group });
  expect(await readFile(path, 'utf8')).toBe('\ufeff$& é\r\n$&');
});

test.each([
  ['the whole text', { content: 'a\nB\nc\n' }, 'a\r\nB\r\nc\r\n'],
  ['a patch', { expected: 'a\nb', replacement: 'a\nB' }, 'a\r\nB\r\nc\r\n'],
  ['a patch of one line', { expected: 'b', replacement: 'B\nB' }, 'a\r\nB\r\nB\r\nc\r\n'],
  ['other line ends', { content: 'a\nb\nc\n' }, 'a\nb\nc\n'],
  ['a patch of line ends', { expected: '\r\n', replacement: '\n', replace_all: true }, 'a\nb\nc\n'],
])('a file of Windows keeps its line ends unless they are what changes: %s', async (_what, change, text) => {
  const { workspace, permissions, opened } = await openWorkspace();
  const path = join(opened, 'a.txt');
  await writeFile(path, 'a\r\nb\r\nc\r\n');
  const tool = 'content' in change ? writeWorkspaceFile : applyWorkspacePatch;
  const make = () => tool(workspace, { path, overwrite: true, ...change });
  const asked = await make();
  expect(asked.approvalPreview).toMatchObject({ text });
  await permissions.grantPermission(asked.permission!, { consumeOnUse: true });
  expect(await make()).toMatchObject({ ok: true, bytes: text.length });
  expect(await readFile(path, 'utf8')).toBe(text);
});

test('a full disk is told in words that help', async () => {
  const full = () => Promise.reject(codedError('ENOSPC', 'ENOSPC: no space left on device, write'));
  const message = 'There is no space left on the disk. Free some, then try again.';
  expect(await answering('workspace_read_failed', full)).toMatchObject({ ok: false, message });
});

// There nobody may create a file, not even root.
test.runIf(process.platform === 'linux')(
  'a folder that refuses a file is named, without the system’s words',
  async () => {
    const refused = writeInside({ root: '/sys', path: '/sys/list.txt' }, 'Milk');
    await expect(refused).rejects.toThrow(/can’t use the folder \/sys\./);
  },
);

test('a screenshot is of the page with exactly that address', async () => {
  const { workspace } = await openWorkspace();
  const pageAt = (url: string, title: string) =>
    ({ url: () => url, isClosed: () => false, title: async () => title }) as BrowserPage;
  const pages = async () => [
    pageAt('https://a.example/menu/old', 'Old'),
    pageAt('https://a.example/menu', 'Café: Menu'),
  ];
  const asked = await savePageScreenshot(
    { ...workspace, pages, withBrowserPageLock: (_page, work) => work() },
    { url: 'https://a.example/menu' },
  );
  expect(asked.permission?.label).toMatch(/^Save screenshot as Cafe-Menu-[\dTZ-]+\.png$/);
});
