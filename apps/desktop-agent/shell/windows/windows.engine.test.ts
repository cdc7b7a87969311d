import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { insideOf } from '../shell.ts';
import { startTestShell, type TestShell } from '../testing/test-shell.ts';
import type { ShellWindow } from '../types/index.ts';

let started: TestShell;
let window: ShellWindow;

beforeAll(async () => {
  started = await startTestShell();
  const bounds = { x: 20, y: 30, width: 640, height: 480 };
  window = await started.shell.windows.open({
    title: 'States',
    show: 'inactive',
    bounds,
    page: { partition: 'ui' },
  });
});

afterAll(() => started[Symbol.asyncDispose]());

test('a window tells where it is and what state it is in', async () => {
  expect(window.state).toMatchObject({ visible: true, bounds: { x: 20, y: 30, width: 640, height: 480 } });
  await window.setBounds({ x: 40 });
  await window.setBounds({ width: 500, height: 300 });
  const { bounds, contentBounds } = window.state;
  expect(bounds).toEqual({ x: 40, y: 30, width: 500, height: 300 });

  await window.maximize();
  expect(window.state).toMatchObject({ maximized: true, fullScreen: false });
  await window.setFullScreen(true);
  expect(window.state).toMatchObject({ maximized: false, fullScreen: true });
  await window.minimize();
  expect(window.state).toMatchObject({ minimized: true, visible: false });
  await window.restore();
  expect(window.state).toMatchObject({
    minimized: false,
    visible: true,
    contentBounds,
  });
});

test('a window opens with its own size when the last one was maximized', async () => {
  await window.maximize();
  const bounds = { x: 60, y: 70, width: 600, height: 420 };
  const options = { title: 'Small', bounds, resizable: false, page: { partition: 'ui' } } as const;
  const small = await started.shell.windows.open(options);
  await small.show();
  expect(small.state).toMatchObject({ maximized: false, bounds });
  await small.destroy();
  await window.restore();
});

test('a window whose place nobody chose is no larger than its display', async () => {
  const size = { width: 5000, height: 4000 };
  const options = { title: 'Large', bounds: size, minSize: size, page: { partition: 'ui' } } as const;
  const large = await started.shell.windows.open(options);
  const { width, height } = started.shell.screens.primary.workArea;
  expect(large).toMatchObject({ minSize: { width, height }, state: { bounds: { width, height } } });
  await large.destroy();
});

test('a hidden window is neither visible nor minimised until it is shown', async () => {
  await window.hide();
  expect(window.state).toMatchObject({ visible: false, minimized: false });
  await window.show({ focus: false });
  expect(window.state).toMatchObject({ visible: true, minimized: false });
});

test('a new window has the colour that suits the system', async () => {
  const { shell } = started;
  const colors = { background: '#f4f2ee', darkBackground: '#202124' };
  const opened = await shell.windows.open({ title: 'Colours', ...colors, page: { partition: 'ui' } });
  const { session, call } = insideOf(shell).framePages.any(opened);
  const seen: string[] = [];
  for (const value of ['light', 'dark']) {
    await session.send('Emulation.setEmulatedMedia', { features: [{ name: 'prefers-color-scheme', value }] });
    seen.push(await call(() => getComputedStyle(document.documentElement).backgroundColor));
  }
  expect(seen).toEqual(['rgb(244, 242, 238)', 'rgb(32, 33, 36)']);
  await opened.destroy();
});

test('selecting everything while a dialog has the keyboard leaves the views of the window alone', async () => {
  const selected = await insideOf(started.shell)
    .framePages.any(window)
    .call(() => document.execCommand('selectAll') && getSelection()?.type);
  expect(selected).not.toBe('Range');
});

test('a key that reaches none of the views brings them the keyboard back', async () => {
  const { page } = window;
  const { session, call } = insideOf(started.shell).framePages.any(window);
  await window.focus();
  await page.focus();
  await expect.poll(() => page.state.focused).toBe(true);
  await call(() => {
    const panel = document.body.appendChild(document.createElement('div'));
    panel.attachShadow({ mode: 'open' });
    panel.tabIndex = 0;
    panel.focus();
  });
  await expect.poll(() => page.state.focused).toBe(false);
  await call(() => document.activeElement?.remove());
  await session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Control' });
  await expect.poll(() => page.state.focused).toBe(true);
});

test('a window that the person comes back to says so, also when its page never told that they had left', async () => {
  const first = await started.openWindow();
  const second = await started.openWindow();
  await first.focus();
  await expect.poll(() => first.state.focused).toBe(true);
  const session = insideOf(started.shell).sessions.session(first.page);
  await session.send('Emulation.setFocusEmulationEnabled', { enabled: true });
  await second.focus();
  await second.page.pointer({ type: 'click', x: 9, y: 9 });
  await expect.poll(() => [first.state.focused, second.state.focused]).toEqual([false, true]);
  const focused = vi.fn();
  first.on('focus', focused);
  await first.page.pointer({ type: 'click', x: 9, y: 9 });
  await expect.poll(() => focused.mock.calls.length).toBe(1);
  await Promise.all([first.destroy(), second.destroy()]);
});

test('a window stays in front when the page that had the keyboard closes, also on a busy machine', async () => {
  const opened = await started.openWindow();
  const view = await started.shell.views.create({ window: opened, partition: 'web' });
  await view.setBounds({ x: 0, y: 0, width: 300, height: 200 });
  await view.setVisible(true);
  await view.focus();
  await expect.poll(() => view.state.focused).toBe(true);
  const left = vi.fn();
  opened.on('blur', left);
  const busy = insideOf(started.shell)
    .framePages.any(opened)
    .call(() => {
      for (const end = performance.now() + 1_500; performance.now() < end; );
    });
  await Promise.all([busy, view.close()]);
  await expect.poll(() => opened.page.state.focused).toBe(true);
  expect(left).not.toHaveBeenCalled();
  await opened.destroy();
});

test('when what lay over a page goes, the keyboard is the page’s again, and never in between the window’s own', async () => {
  const opened = await started.openWindow();
  const bounds = { x: 0, y: 0, width: 300, height: 200 };
  const create = () =>
    started.shell.views.create({ window: opened, partition: 'web', visible: true, bounds });
  const [letter, notice] = [await create(), await create()];
  for (const go of [() => notice.setVisible(false), () => notice.close()]) {
    await notice.setVisible(true);
    for (const view of [opened.page, letter, notice]) {
      await view.focus();
      await expect.poll(() => view.state.focused).toBe(true);
    }
    const strayed = vi.fn();
    const off = opened.page.on('focus', strayed);
    await go();
    await expect.poll(() => letter.state.focused).toBe(true);
    expect(strayed).not.toHaveBeenCalled();
    off();
  }
  await opened.destroy();
});

test('a guard keeps a window open, and whoever depends on it closes with it', async () => {
  const { windows } = started.shell;
  const page = { partition: 'ui' };
  const parent = await windows.open({ title: 'Parent', page });
  const child = await windows.open({ title: 'Child', parent, page });
  const off = parent.guardClose(() => 'stay');
  expect(await parent.close()).toBe(false);
  off();
  const childClosed = new Promise<void>((resolve) => child.on('closed', () => resolve()));
  expect(await parent.close()).toBe(true);
  await childClosed;
  expect([parent.state.closed, parent.page.state.closed, child.state.closed]).toEqual([true, true, true]);
});

test('a key that gets through to the engine neither reloads nor closes a window', async () => {
  const opened = await started.openWindow();
  const { session } = insideOf(started.shell).framePages.any(opened);
  const clock = vi.spyOn(performance, 'now').mockReturnValue(performance.now() + 5_000);
  onTestFinished(() => clock.mockRestore());
  const later = () => clock.mockReturnValue(performance.now() + 5_000);
  async function isAllowed(ask: () => Promise<unknown>): Promise<boolean> {
    const answered = new Promise<boolean>((resolve) => {
      session.on('Page.javascriptDialogClosed', ({ result }) => resolve(result));
      opened.on('closed', () => resolve(true));
    });
    ask().catch(() => {});
    const allowed = await answered;
    // Behind the window's own handling of the answer.
    if (!allowed) await opened.focus();
    return allowed || opened.closing;
  }
  const close = () => session.send('Page.close');
  const { url } = (await session.send('Page.getFrameTree')).frameTree.frame;

  expect(await isAllowed(() => session.send('Page.navigate', { url }))).toBe(false);
  later();
  await expect.poll(() => opened.page.state.focused).toBe(true);
  await opened.page.load('data:text/html,next');
  expect(await isAllowed(close)).toBe(false);
  later();
  await expect.poll(() => opened.page.evaluate('document.hasFocus()')).toBe(true);
  const heard = new Promise((resolve) => opened.page.on('key', resolve));
  await opened.page.press({ key: 'Control', control: true });
  await heard;
  expect(await isAllowed(close)).toBe(false);
  later();
  close().catch(() => {});
  await expect.poll(() => opened.state.closed).toBe(true);
});

test('a window that closes while a view is being made in it does not take the engine along', async () => {
  const { windows, views } = started.shell;
  const doomed = await windows.open({ title: 'Doomed', page: { partition: 'ui' } });
  const early = views.create({ window: doomed, partition: 'web' }).catch(() => undefined);
  const closed = doomed.destroy();
  await expect(views.create({ window: doomed, partition: 'web' })).rejects.toMatchObject({ code: 'gone' });
  await closed;
  expect((await early)?.state.closed ?? true).toBe(true);
  expect(await window.page.evaluate('1 + 1')).toBe(2);
});

test('pages see the chosen appearance, also those that come later', async () => {
  const { appearance } = started.shell;
  const seesDark = 'matchMedia("(prefers-color-scheme: dark)").matches';
  appearance.setMode('dark');
  expect(appearance.dark).toBe(true);
  expect(await window.page.evaluate(seesDark)).toBe(true);
  const later = await started.shell.views.create({ window, partition: 'web' });
  expect(await later.evaluate(seesDark)).toBe(true);
  appearance.setMode('light');
  expect(await later.evaluate(seesDark)).toBe(false);
});
