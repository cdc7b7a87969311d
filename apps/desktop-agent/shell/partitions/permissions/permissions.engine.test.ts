import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { createPerson } from '../../testing/person.ts';
import { startTestShell, type TestShell } from '../../testing/test-shell.ts';
import { startTestSite, type TestSite } from '../../testing/test-site.ts';
import type { PageView, Permissions, ShellWindow } from '../../types/index.ts';

let started: TestShell;
let site: TestSite;
let window: ShellWindow;
let permissions: Permissions;
let folder: string;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'orvanta-permissions-'));
  site = await startTestSite({
    '/closed': ({ headers }, response) => {
      const knows = headers.authorization === `Basic ${btoa('ada:secret')}`;
      response.writeHead(knows ? 200 : 401, {
        'www-authenticate': 'Basic realm="Door"',
        'content-type': 'text/html',
      });
      response.end(knows ? '<title>Inside</title>' : '<title>Outside</title>');
    },
    '/files': '<title>Files</title><input type="file" accept=".txt">',
  });
  started = await startTestShell();
  permissions = started.shell.partitions.get('web').permissions;
  window = await started.openWindow();
});

afterAll(async () => {
  await started?.[Symbol.asyncDispose]();
  await site?.[Symbol.asyncDispose]();
  await rm(folder, { recursive: true, force: true });
});

test('a page may what the host allows, and is told so before', async () => {
  const asked: string[] = [];
  const allowed = new Set(['notifications', 'local-fonts', 'pointer-lock']);
  const offs = [
    permissions.answerCheck(({ permission }) => allowed.has(permission)),
    permissions.answerRequest(async ({ permission, origin }) => {
      asked.push(`${permission} ${origin}`);
      return allowed.has(permission);
    }),
  ];
  const view = await openView('/');
  const inPage = (script: string) => view.evaluate(script, { world: 'page', userGesture: true });
  expect(await inPage('Notification.permission')).toBe('granted');
  expect(await inPage('Notification.requestPermission()')).toBe('granted');
  expect(await inPage('queryLocalFonts().then(({ length }) => length > 0)')).toBe(true);
  expect(await inPage('getScreenDetails().catch(({ name }) => name)')).toBe('NotAllowedError');
  const position =
    'new Promise((done) => navigator.geolocation.getCurrentPosition(() => done(0), ({ code }) => done(code)))';
  const denied = 1;
  expect(await inPage(position)).toBe(denied);
  const lock =
    'document.body.requestPointerLock().then(() => document.pointerLockElement.tagName, String).finally(() => document.exitPointerLock())';
  expect(await inPage(lock)).toBe('BODY');
  const names = ['notifications', 'local-fonts', 'window-management', 'geolocation', 'pointer-lock'];
  expect(asked).toEqual(names.map((name) => `${name} ${site.origin}`));
  expect(
    await inPage("navigator.permissions.query({ name: 'geolocation' }).then(({ state }) => state)"),
  ).toBe('prompt');
  for (const off of offs) off();
  await view.close();
});

test('a page reads the clipboard only as long as the host allows it', async () => {
  let isAllowed = true;
  const off = permissions.answerRequest(({ permission }) => permission === 'clipboard-read' && isAllowed);
  const view = await openView('/');
  await view.focus();
  const read = () =>
    view.evaluate("navigator.clipboard.readText().then(() => 'read', ({ name }) => name)", {
      world: 'page',
      userGesture: true,
    });
  expect(await read()).toBe('read');
  isAllowed = false;
  expect(await read()).toBe('NotAllowedError');
  isAllowed = true;
  expect(await read()).toBe('read');
  off();
  await view.close();
});

test('a server that asks for a password gets it from the host, and without one nothing', async () => {
  const view = await openView('/closed');
  expect(view.state.title).toBe('Outside');
  const off = permissions.answerSignIn(async ({ realm, proxy }) =>
    realm === 'Door' && !proxy ? { username: 'ada', password: 'secret' } : undefined,
  );
  await view.load(`${site.origin}/closed`);
  expect(view.state.title).toBe('Inside');
  off();
  await view.close();
});

test('a page gets the files that the host names, or else the person', async () => {
  const file = join(folder, 'note.txt');
  await writeFile(file, 'Hello');
  const view = await openView('/files');
  const choose = () =>
    view.evaluate('document.querySelector("input").click()', { world: 'page', userGesture: true });
  const read = () => view.evaluate('document.querySelector("input").files[0]?.text()');
  const off = permissions.answerFileChooser(({ accept }) => (accept.includes('.txt') ? [file] : []));
  await choose();
  await expect.poll(read).toBe('Hello');
  off();

  await view.load(`${site.origin}/files`);
  await choose();
  const person = createPerson(started.shell);
  await expect.poll(person.read).toContain('Suitable files');
  await person.press('Cancel');
  expect(await read()).toBeUndefined();

  // Sites that find the engine's own dialogs would use them, and those never open.
  const engineDialogs =
    "isSecureContext && ['showOpenFilePicker', 'showSaveFilePicker'].filter((name) => name in window)";
  expect(await view.evaluate(engineDialogs, { world: 'page' })).toEqual([]);
  await view.close();
});

async function openView(path: string): Promise<PageView> {
  const bounds = { x: 0, y: 0, width: 400, height: 300 };
  const view = await started.shell.views.create({ window, partition: 'web', visible: true, bounds });
  await view.load(`${site.origin}${path}`);
  return view;
}
