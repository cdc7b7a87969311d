import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { EngineSession } from '../engine/connection.ts';
import { insideOf } from '../shell.ts';
import { createPerson, type Person } from '../testing/person.ts';
import { startTestShell, type TestShell } from '../testing/test-shell.ts';
import type { Accelerator, MessageBoxAnswer, ShellWindow } from '../types/index.ts';
import { sendKey } from '../views/input.ts';

const SECONDS_BETWEEN_KEYS = 0.03;

let started: TestShell;
let window: ShellWindow;
let person: Person;
let folder: string;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'orvanta-dialogs-'));
  await mkdir(join(folder, 'notes'));
  await Promise.all(['a.txt', 'b.txt', 'c.png'].map((name) => writeFile(join(folder, 'notes', name), name)));
  started = await startTestShell();
  person = createPerson(started.shell);
  window = await started.openWindow();
});

afterAll(async () => {
  await started?.[Symbol.asyncDispose]();
  await rm(folder, { recursive: true, force: true });
});

test('what is typed right after the key that asks for a file dialog is the name of the file', async () => {
  const { page } = window;
  await page.load('data:text/html,<input autofocus>');
  await page.setKeyRules([{ key: 's', control: true, take: 'before-page', leadsAway: true }]);
  await page.pointer({ type: 'click', x: 20, y: 20 });
  await expect.poll(() => page.state.focused).toBe(true);
  const keyboard = insideOf(started.shell).sessions.session(page);
  const press = (key: string, how: object = { text: key }) =>
    keyboard.send('Input.dispatchKeyEvent', { type: 'keyDown', key, ...how });
  await press('s', { modifiers: 2, windowsVirtualKeyCode: 83 });
  for (const key of 'my page') await press(key);
  const saved = started.shell.dialogs.saveFile({ window, defaultPath: join(folder, 'Proposed') });
  const { call } = insideOf(started.shell).framePages.any(window);
  await expect
    .poll(() =>
      call(() => {
        const root = document.activeElement?.shadowRoot;
        return root?.querySelector<HTMLInputElement>('.name input')?.value;
      }),
    )
    .toBe('my page');
  await person.key('Enter');
  expect(await saved).toBe(join(folder, 'my page'));
  expect(await page.evaluate('document.querySelector("input").value')).toBe('');
});

test('what is typed right after Escape in a menu goes to the page that had the keyboard', async () => {
  const { page } = window;
  await page.load('data:text/html,<input autofocus>');
  await page.pointer({ type: 'click', x: 20, y: 20 });
  await expect.poll(() => page.state.focused).toBe(true);
  const items = [{ kind: 'command' as const, label: 'Copy', choose: () => {} }];
  const shown = started.shell.menus.popup(items, { window, at: { x: 10, y: 10 } });
  await expect.poll(person.read).toContain('Copy');
  const { session } = insideOf(started.shell).framePages.any(window);
  const beganAt = Date.now() / 1000;
  // As the system sends them: nobody waits for what a key does.
  const presses = ['Escape', ...'Copy that'].map((key, index) =>
    session.send('Input.dispatchKeyEvent', {
      type: 'keyDown',
      key,
      timestamp: beganAt + index * SECONDS_BETWEEN_KEYS,
      ...(key === 'Escape' ? { windowsVirtualKeyCode: 27 } : { text: key }),
    }),
  );
  await Promise.all([shown, ...presses]);
  await expect.poll(() => page.evaluate('document.querySelector("input").value')).toBe('Copy that');
});

test('what was typed before Alt opens a menu goes to its page, and what follows the choice to the one that this leads to', async () => {
  const { page } = window;
  const bounds = { x: 0, y: 300, width: 600, height: 200 };
  const letter = await started.shell.views.create({ window, partition: 'web', visible: true, bounds });
  const field = 'data:text/html,<input autofocus style="position: fixed; inset: 0">';
  await Promise.all([page, letter].map((view) => view.load(field)));
  await letter.setKeyRules([{ key: 'l', control: true, take: 'before-page', leadsAway: true }]);
  await letter.pointer({ type: 'click', x: 20, y: 10 });
  await expect.poll(() => letter.state.focused).toBe(true);

  const opened = Promise.withResolvers<void>();
  const choose = () => opened.promise.then(() => letter.receiveTyping());
  const items = [{ kind: 'command' as const, label: 'New', choose, leadsAway: true }];
  const alt: string[] = [];
  letter.on('key', ({ key, type }) => {
    if (key !== 'Alt' || alt.push(type) < 2) return;
    void started.shell.menus.popup(items, { window, at: { x: 10, y: 10 } });
  });
  const { sessions, framePages } = insideOf(started.shell);
  const type = async ({ send }: Pick<EngineSession, 'send'>, text: string) => {
    for (const key of text) await send('Input.dispatchKeyEvent', { type: 'keyDown', key, text: key });
  };
  const keyboard = sessions.session(letter);
  const leading = { type: 'keyDown', key: 'l', modifiers: 2, windowsVirtualKeyCode: 76 } as const;
  await keyboard.send('Input.dispatchKeyEvent', leading);
  await type(keyboard, 'Hello');
  for (const type of ['keyDown', 'keyUp'] as const)
    await keyboard.send('Input.dispatchKeyEvent', { type, key: 'Alt', windowsVirtualKeyCode: 18 });
  await expect.poll(() => alt).toEqual(['keyDown', 'keyUp']);
  await page.receiveTyping();
  await expect.poll(person.read).toContain('New');
  await person.key('ArrowDown');
  await person.key('Enter');
  await type(framePages.any(window).session, 'Dear');
  opened.resolve();
  const written = () =>
    Promise.all([page, letter].map((view) => view.evaluate('document.querySelector("input").value')));
  await expect.poll(written).toEqual(['Hello', 'Dear']);
  await letter.close();
});

test('what is typed right after the answer to a question arrives whole where the keyboard was', async () => {
  const { page } = window;
  await page.load('data:text/html,<input autofocus>');
  await page.pointer({ type: 'click', x: 20, y: 20 });
  await expect.poll(() => page.state.focused).toBe(true);
  const { session } = insideOf(started.shell).framePages.any(window);
  for (const answer of [' ', 'Enter', 'Enter']) {
    const asked = started.shell.dialogs.message({ window, message: 'Leave?', buttons: ['Stay', 'Leave'] });
    await expect.poll(person.read).toContain('Leave?');
    await person.key(answer);
    // Each comes to whoever has the keyboard by then.
    for (const key of 'Dear Ada, ')
      for (const type of ['keyDown', 'keyUp'] as const)
        await session.send('Input.dispatchKeyEvent', { type, key, ...(type === 'keyDown' && { text: key }) });
    expect(await asked).toMatchObject({ button: 0 });
  }
  await expect
    .poll(() => page.evaluate('document.querySelector("input").value'))
    .toBe('Dear Ada, '.repeat(3));
});

test('a question that comes in a pause of writing takes no space for an answer', async () => {
  const { page } = window;
  await page.load('data:text/html,<input autofocus>');
  await page.pointer({ type: 'click', x: 20, y: 20 });
  await expect.poll(() => page.state.focused).toBe(true);
  await page.press({ key: 'A' });
  await expect.poll(() => page.evaluate('document.querySelector("input").value')).toBe('A');
  const asked = started.shell.dialogs.message({ window, message: 'Delete all?', buttons: ['OK', 'Cancel'] });
  await expect.poll(person.read).toContain('Delete all?');
  await person.key(' ');
  await person.key('Escape');
  expect(await asked).toMatchObject({ button: 1 });
});

test('a question waits for the end of a word, and gives way to a key that leads to another page', async () => {
  const { page } = window;
  await page.load('data:text/html,<input autofocus>');
  await page.setKeyRules([{ key: 't', control: true, take: 'before-page', leadsAway: true }]);
  await page.pointer({ type: 'click', x: 20, y: 20 });
  await expect.poll(() => page.state.focused).toBe(true);
  const written = () => page.evaluate('document.querySelector("input").value');
  const { sessions, framePages } = insideOf(started.shell);
  const type = (text: string, to = sessions.session(page)) =>
    [...text].map((key) => to.send('Input.dispatchKeyEvent', { type: 'keyDown', key, text: key }));

  const hasBegun = new Promise((resolve) => page.on('key', resolve));
  const presses = type('Dear Ada');
  await hasBegun;
  const asked = started.shell.dialogs.message({
    window,
    message: 'Sign in',
    buttons: ['OK'],
    fields: [{ label: 'Name' }],
  });
  await Promise.all(presses);
  await expect.poll(person.read).toContain('Sign in');
  expect(await written()).toBe('Dear Ada');

  const led = new Promise<void>((resolve) => page.on('key', ({ taken }) => taken && resolve()));
  const { session } = framePages.any(window);
  const control = { type: 'keyDown', key: 't', modifiers: 2, windowsVirtualKeyCode: 84 } as const;
  await Promise.all([session.send('Input.dispatchKeyEvent', control), ...type(', hello', session)]);
  expect(await asked).toMatchObject({ isPutOff: true });
  await led;
  await page.returnTyping();
  await expect.poll(written).toBe('Dear Ada, hello');
});

test('a key that leads away from the question of a page acts, also while the page stands still without an answer', async () => {
  const { shell } = started;
  await window.page.load('data:text/html,<title>Window</title>');
  await window.page.setKeyRules([{ key: 't', control: true, take: 'before-page', leadsAway: true }]);
  const bounds = { x: 0, y: 50, width: 2_000, height: 2_000 };
  const page = await shell.views.create({ window, partition: 'web', visible: true, bounds });
  await page.load('data:text/html,<input autofocus>');
  await page.focus();
  await expect.poll(() => page.state.focused).toBe(true);

  const asked = Promise.withResolvers<MessageBoxAnswer>();
  page.answerDialog(async ({ message, closed: signal }) => {
    asked.resolve(await shell.dialogs.message({ window, page, signal, message, buttons: ['OK', 'Cancel'] }));
    return new Promise(() => {});
  });
  const led = new Promise<void>((resolve) => window.page.on('key', ({ taken }) => taken && resolve()));
  page.evaluate('confirm("Place the order?")').catch(() => {});
  await expect.poll(person.read).toContain('Place the order?');
  const { session } = insideOf(shell).framePages.any(window);
  await sendKey(session, { key: 't', control: true });
  expect(await asked.promise).toMatchObject({ isPutOff: true });
  await led;
  await page.close();
});

test('a click beside the page that asks gets there, and puts the question off with what was typed', async () => {
  const { shell } = started;
  await window.page.load('data:text/html,<button style="position: fixed; inset: 0 0 auto; height: 50px">');
  await window.page.evaluate(
    'onclick = ({ clientX, clientY }) => { clicked = [clientX, clientY] }; clicked = null',
  );
  const bounds = { x: 0, y: 50, width: 2_000, height: 2_000 };
  const page = await shell.views.create({ window, partition: 'web', visible: true, bounds });
  const fields = [{ label: 'Name', value: 'ann', isBegun: true }];
  const asked = shell.dialogs.message({ window, page, message: 'Sign in', buttons: ['OK'], fields });
  await expect.poll(person.read).toContain('Sign in');
  await person.type(' b');
  const { session, call } = insideOf(shell).framePages.any(window);
  const top = await call(() => document.querySelector('main')?.getBoundingClientRect().y ?? 0);
  for (const y of [top + 60, top + 20])
    for (const type of ['mousePressed', 'mouseReleased'] as const)
      await session.send('Input.dispatchMouseEvent', { type, x: 30, y, button: 'left', clickCount: 1 });
  expect(await asked).toEqual({ button: 0, checked: false, isPutOff: true, texts: ['ann b'] });
  await expect.poll(() => window.page.evaluate('clicked')).toEqual([30, 20]);
  await page.close();
});

test('a question is answered by mouse and by keyboard, and closing it is the careful answer', async () => {
  const { dialogs } = started.shell;
  const ask = (signal?: AbortSignal) =>
    dialogs.message({
      window,
      message: 'Delete it?',
      buttons: ['Delete', 'Cancel'],
      defaultButton: 0,
      checkbox: { label: 'Always', checked: true },
      ...(signal && { signal }),
    });
  const clicked = ask();
  await person.press('Cancel');
  expect(await clicked).toEqual({ button: 1, checked: true });

  // The keyboard is in a page when the question comes, and goes back there.
  await window.page.load('data:text/html,<input autofocus>');
  await window.page.pointer({ type: 'click', x: 20, y: 20 });
  await expect.poll(() => window.page.state.focused).toBe(true);
  for (const [key, button] of [
    ['Enter', 0],
    [' ', 0],
    ['Escape', 1],
  ] as const) {
    const asked = ask();
    await expect.poll(person.read).toContain('Delete it?');
    await person.key(key);
    expect(await asked).toMatchObject({ button });
  }
  await expect.poll(() => window.page.state.focused).toBe(true);

  // Held down any longer, the key would press a button of the page.
  const held = ask();
  await expect.poll(person.read).toContain('Delete it?');
  await person.key('Shift');
  const { session } = insideOf(started.shell).framePages.any(window);
  const enter = { key: 'Enter', text: '\r', windowsVirtualKeyCode: 13 };
  await session.send('Input.dispatchKeyEvent', { type: 'keyDown', ...enter });
  expect(await person.read()).toContain('Delete it?');
  await session.send('Input.dispatchKeyEvent', { type: 'keyUp', ...enter });
  expect(await held).toMatchObject({ button: 0 });

  // Also to the embedded document in which somebody wrote.
  await window.page.load('data:text/html,<iframe srcdoc="<input autofocus>"></iframe>');
  const whereTyped = () =>
    window.page.evaluate(
      'document.hasFocus() && document.activeElement.contentDocument?.activeElement.localName',
    );
  await window.page.evaluate('frames[0].document.querySelector("input").focus()', { userGesture: true });
  await expect.poll(whereTyped).toBe('input');
  const askedThere = ask();
  await expect.poll(person.read).toContain('Delete it?');
  await person.key('Escape');
  await askedThere;
  await expect.poll(whereTyped).toBe('input');

  const taken = new AbortController();
  const asked = ask(taken.signal);
  await expect.poll(person.read).toContain('Delete it?');
  taken.abort();
  expect(await asked).toMatchObject({ button: 1 });
});

test('a secret is asked again until it is right', async () => {
  const asked = started.shell.dialogs.message({
    window,
    message: 'Who is there?',
    fields: [{ label: 'Password', secret: true }],
    buttons: ['Confirm', 'Cancel'],
    check: async ([password]) => (password === 'right' ? undefined : 'Not that one.'),
  });
  await expect.poll(person.read).toContain('Who is there?');
  await person.type('wrong');
  await person.key('Enter');
  await expect.poll(person.read).toContain('Not that one.');
  await person.type('right');
  await person.key('Enter');
  expect(await asked).toMatchObject({ button: 0, texts: ['right'] });
  await expect.poll(person.read).toBe('');
});

test('files, folders and new files are chosen by their paths', async () => {
  const { dialogs } = started.shell;
  const notes = join(folder, 'notes');
  const filters = [{ name: 'Texts', extensions: ['txt'] }];

  const opened = dialogs.openFiles({ window, defaultPath: folder, filters });
  await person.press('notes');
  await person.press('Open');
  await expect.poll(person.read).toContain('a.txt');
  expect(await person.read()).not.toContain('c.png');
  await person.press('b.txt');
  await person.press('Open');
  expect(await opened).toEqual([join(notes, 'b.txt')]);

  const chosen = dialogs.openFolder({ window, defaultPath: notes });
  await person.press('Choose');
  expect(await chosen).toBe(notes);

  const saved = dialogs.saveFile({ window, defaultPath: join(notes, 'a.txt'), filters });
  await person.press('Save');
  await person.press('Cancel');
  await expect.poll(person.read).toContain('Texts');
  await person.type('new');
  await person.press('Save');
  expect(await saved).toBe(join(notes, 'new.txt'));

  const moved = dialogs.saveFile({ window, defaultPath: join(notes, 'proposed.txt') });
  await expect.poll(person.read).toContain('b.txt');
  await person.type('mine.txt');
  await person.press('↑');
  await expect.poll(person.read).not.toContain('b.txt');
  await person.press('Save');
  expect(await moved).toBe(join(folder, 'mine.txt'));

  const cancelled = dialogs.saveFile({ window });
  await person.press('Cancel');
  expect(await cancelled).toBeUndefined();
});

test('Enter hands over what was typed, or nothing', async () => {
  const notes = join(folder, 'notes');
  const open = async (defaultPath = notes) => {
    const opened = started.shell.dialogs.openFiles({ window, defaultPath });
    await expect.poll(person.read).toContain(defaultPath);
    return { opened };
  };
  for (const [typed, expected] of [
    ['b.txt', 'b.txt'],
    ['C', 'c.png'],
    [join(notes, 'b.txt'), 'b.txt'],
  ] as const) {
    const { opened } = await open();
    await person.type(typed);
    await person.key('Enter');
    expect(await opened).toEqual([join(notes, expected)]);
  }

  // Untouched, the first file is not chosen; neither is it for a name that is not there.
  const { opened } = await open();
  await person.key('Enter');
  await person.type('photo');
  await person.key('Enter');
  await expect.poll(person.read).toContain('“photo” is not there.');
  // Typed on an entry of the list.
  await person.key('ArrowDown');
  await person.key('c');
  await person.key('Enter');
  expect(await opened).toEqual([join(notes, 'c.png')]);

  const walked = await open();
  for (const key of ['ArrowDown', 'ArrowDown', 'Enter']) await person.key(key);
  expect(await walked.opened).toEqual([join(notes, 'b.txt')]);

  const chosen = started.shell.dialogs.openFolder({ window, defaultPath: folder });
  await expect.poll(person.read).toContain('notes');
  await person.key('Enter');
  await person.type('no');
  await person.key('Enter');
  expect(await chosen).toBe(notes);
});

test('menus are walked with keys, and their accelerators count in every page', async () => {
  const { menus } = started.shell;
  const chosen: string[] = [];
  const command = (label: string, accelerator?: Accelerator) => ({
    kind: 'command' as const,
    label,
    choose: () => chosen.push(label),
    ...(accelerator && { accelerator }),
  });
  const items = [
    command('New', 'CommandOrControl+Shift+Y'),
    { ...command('Hidden'), hidden: true },
    { kind: 'submenu' as const, label: 'More', items: [command('One'), command('Two')] },
  ];
  const shown = menus.popup(items, { window, at: { x: 10, y: 10 } });
  await expect.poll(person.read).toContain('New');
  // A right click beside it closes it before the engine would open its own menu.
  const hasEnginesMenu = await insideOf(started.shell)
    .framePages.any(window)
    .call(() =>
      document.body.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true })),
    );
  expect(hasEnginesMenu).toBe(false);
  for (const key of ['ArrowDown', 'ArrowDown', 'ArrowRight', 'ArrowDown', 'Enter']) await person.key(key);
  await shown;
  expect(chosen).toEqual(['Two']);

  await menus.setApplicationMenu([{ kind: 'submenu', label: 'File', items }]);
  await window.page.load('data:text/html,<input autofocus>');
  await expect.poll(() => window.page.evaluate('document.hasFocus()')).toBe(true);
  await window.page.press({ key: 'y', control: true, shift: true });
  await expect.poll(() => chosen).toEqual(['Two', 'New']);
});
