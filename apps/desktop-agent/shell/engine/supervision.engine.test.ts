import { readFileSync } from 'node:fs';
import { mkdir, mkdtemp, readdir, readFile, readlink, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { PNG } from 'pngjs';
import { expect, test, vi } from 'vitest';
import { findBrowser } from '../find-browser.mjs';
import { createShell } from '../shell.ts';
import { startTestCore } from '../testing/test-shell.ts';
import { startTestSite } from '../testing/test-site.ts';
import type { EngineLoss } from '../types/index.ts';
import { createEngine } from './engine.ts';

/** For an engine to be on its way, on a busy machine. */
const PATIENCE = { timeout: 60_000 };

const WRITE = `new Promise((resolve) => {
  const request = indexedDB.open('kept', 1);
  request.onupgradeneeded = () => request.result.createObjectStore('notes').put('still here', 'note');
  request.onsuccess = () => resolve(request.result.close());
})`;

const READ = `new Promise((resolve) => {
  const request = indexedDB.open('kept', 1);
  request.onsuccess = () => {
    const note = request.result.transaction('notes').objectStore('notes').get('note');
    note.onsuccess = () => resolve(note.result);
  };
})`;

test('a killed engine is noticed at once and starts again with everything it kept', async () => {
  await using site = await startTestSite();
  await using core = await startTestCore();
  const { application, windows, views } = core.parts;
  const page = async () => {
    const window = await windows.open({ title: 'Kept', page: { partition: 'persist:kept' } });
    await window.page.load(`${site.origin}/`);
    return window.page;
  };
  await (await page()).evaluate(WRITE);

  const lost = new Promise<EngineLoss>((resolve) => application.on('engine-lost', resolve));
  const { processInfo } = await core.internals.engine.connection.root.send('SystemInfo.getProcessInfo');
  const browser = processInfo.find(({ type }) => type === 'browser');
  const killedAt = performance.now();
  process.kill(browser?.id ?? 0, 'SIGKILL');
  expect(await lost).toEqual({ exitCode: null, signal: 'SIGKILL' });
  // Some 30 ms, unless the machine is busy. Were it noticed by a missed sign of life, it would take half a minute.
  expect(performance.now() - killedAt).toBeLessThan(15_000);
  expect([windows.all, views.all]).toEqual([[], []]);

  await application.start();
  expect(await (await page()).evaluate(READ)).toBe('still here');
});

test('a crashed page is told of and lives again when it is loaded', async () => {
  await using site = await startTestSite();
  await using core = await startTestCore();
  const { page } = await core.parts.windows.open({ title: 'Crash', page: { partition: 'web' } });
  await page.load(`${site.origin}/`);
  const crashed = new Promise((resolve) => page.on('crashed', resolve));
  core.internals.sessions
    .session(page)
    .send('Page.crash')
    .catch(() => {});
  expect(await crashed).toMatchObject({ reason: 'crashed' });
  expect(page.state.crashed).toBe(true);
  core.parts.appearance.setMode('dark');
  await page.load(`${site.origin}/again`);
  expect(page.state).toMatchObject({ crashed: false, title: '/again' });
  await expect
    .poll(() => page.evaluate('matchMedia("(prefers-color-scheme: dark)").matches'), PATIENCE)
    .toBe(true);
});

test('a window whose own document crashes is not left standing dead', async () => {
  await using core = await startTestCore();
  const { application, windows } = core.parts;
  const window = await windows.open({ title: 'Crash', page: { partition: 'web' } });
  const lost = new Promise<EngineLoss>((resolve) => application.on('engine-lost', resolve));
  const { session } = core.internals.framePages.any();
  session.send('Page.crash').catch(() => {});
  // Known long before the engine has ended: its views go meanwhile, and nobody may take them for closed tabs.
  await expect.poll(() => window.closing).toBe(true);
  await lost;
  expect(windows.all).toEqual([]);
});

test('a hundred views leave no process behind', async () => {
  await using core = await startTestCore();
  const { windows, views } = core.parts;
  const window = await windows.open({ title: 'Many', page: { partition: 'ui' } });
  const renderers = async () => {
    const { processInfo } = await core.internals.engine.connection.root.send('SystemInfo.getProcessInfo');
    return processInfo.filter(({ type }) => type === 'renderer').length;
  };
  const openAndClose = async (count: number) => {
    const opened = Array.from({ length: count }, () => views.create({ window, partition: 'web' }));
    await Promise.all(opened.map(async (view) => (await view).close()));
  };
  await openAndClose(10);
  const before = await renderers();
  for (let round = 0; round < 9; round++) await openAndClose(10);

  // Processes end a moment after their last page.
  await expect.poll(renderers).toBeLessThanOrEqual(before);
  expect(views.all).toEqual([window.page]);
  expect(await window.page.evaluate('1 + 1')).toBe(2);
});

test('a launched engine that dies before anybody needs it fails the start, in words fit to show', async () => {
  await using launched = await launchEngine();
  process.kill(await vi.waitFor(launched.pid, PATIENCE), 'SIGKILL');
  await expect(launched.application.start()).rejects.toThrow('The browser ended at once.');
  expect(launched.application.engine).toBeUndefined();
});

test('whoever quits before the start ends the launched engine too, and may start again', async () => {
  await using launched = await launchEngine();
  const { application } = launched;
  const pid = await vi.waitFor(launched.pid, PATIENCE);
  await application.quit();
  expect(() => process.kill(pid, 0)).toThrow('ESRCH');

  const refused = expect(application.start()).rejects.toThrow();
  await application.quit();
  await refused;
  await application.start();
  expect(application.engine).toBeDefined();
});

test('the engine that a killed application has left behind keeps nobody from starting again', async () => {
  await using left = await launchEngine();
  const pid = await vi.waitFor(left.pid, PATIENCE);
  const browser = join(left.folder, 'counted-browser');
  await writeFile(browser, `#!/bin/sh\necho >> "$0.starts"\nexec "${findBrowser()}" "$@"\n`, { mode: 0o755 });
  const next = createShell(
    createEngine({ name: 'Orvanta', folder: left.folder, headless: true, browser }),
  ).application;
  const started = next.start();
  // The first was refused.
  await vi.waitFor(
    async () => expect(await readFile(`${browser}.starts`, 'utf8')).toMatch(/^\n\n/),
    PATIENCE,
  );
  process.kill(pid, 'SIGKILL');
  await started;
  expect(next.engine).toBeDefined();
  await next.quit();
});

test.each([
  ['is missing', '/nowhere/browser', /could not be started/],
  ['ends at once', process.execPath, /ended at once\.$/],
  ['leaves its folder to another one', 'true', /same data folder/],
])('a browser that %s gives a message fit to show', async (_, browser, message) => {
  const folder = await mkdtemp(join(tmpdir(), 'orvanta-shell-'));
  const { application } = createShell(createEngine({ name: 'Orvanta', folder, headless: true, browser }));
  await expect(application.start()).rejects.toThrow(message);
  expect(application.engine).toBeUndefined();
  await rm(folder, { recursive: true });
});

test('a crash keeps nobody out of the profile, also when the computer has another name since', async () => {
  await using launched = await launchEngine('former-name-4194304');
  await launched.application.start();
  expect(await readlink(join(launched.folder, 'engine', 'SingletonLock'))).not.toContain('former-name');
});

test('the first start leaves nothing on the desktop: the icon there would open the bare engine', async () => {
  const home = await mkdtemp(join(tmpdir(), 'orvanta-home-'));
  await mkdir(join(home, 'Schreibtisch'));
  await writeFile(join(home, 'user-dirs.dirs'), 'XDG_DESKTOP_DIR="$HOME/Schreibtisch"\n');
  vi.stubEnv('HOME', home);
  vi.stubEnv('XDG_CONFIG_HOME', home);
  await using launched = await launchEngine();
  await launched.application.start();
  expect(await readdir(join(home, 'Schreibtisch'))).toEqual([]);
  await rm(home, { recursive: true });
});

test('once the engine has ended, its profile names no page that was open in a private tab', async () => {
  const icon = PNG.sync.write(new PNG({ width: 16, height: 16 }));
  await using site = await startTestSite({
    '/': '<link rel="icon" href="/icon.png">',
    '/icon.png': (_, response) => response.setHeader('content-type', 'image/png').end(icon),
  });
  await using core = await startTestCore();
  const { application, windows } = core.parts;
  const { page } = await windows.open({ title: 'Private', page: { partition: 'private' } });
  await page.load(`${site.origin}/?diagnosis`);
  await expect.poll(() => site.requests.some(({ url }) => url === '/icon.png')).toBe(true);
  await application.quit();
  const files = await readdir(join(core.folder, 'engine', 'Default'), {
    recursive: true,
    withFileTypes: true,
  });
  const naming = files.filter(
    (file) => file.isFile() && readFileSync(join(file.parentPath, file.name)).includes('?diagnosis'),
  );
  expect(naming.map(({ name }) => name)).toEqual([]);
});

/** An engine on its way that nobody has started yet. */
async function launchEngine(leftLock?: string) {
  const folder = await mkdtemp(join(tmpdir(), 'orvanta-shell-'));
  if (leftLock) {
    await mkdir(join(folder, 'engine'));
    await symlink(leftLock, join(folder, 'engine', 'SingletonLock'));
  }
  const engine = createEngine({ name: 'Orvanta', folder, headless: true });
  const { application } = createShell(engine);
  await engine.launch();
  return {
    folder,
    application,
    /** From the lock of its profile, which it takes before anything else. */
    async pid() {
      const owner = await readlink(join(folder, 'engine', 'SingletonLock'));
      return Number(owner.split('-').at(-1));
    },
    async [Symbol.asyncDispose]() {
      await application.quit();
      await rm(folder, { recursive: true, force: true, maxRetries: 10 });
    },
  };
}
