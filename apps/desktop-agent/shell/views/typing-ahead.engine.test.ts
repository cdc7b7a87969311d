import type { ServerResponse } from 'node:http';
import { expect, test } from 'vitest';
import { PRESSED_AGAIN } from '../pages/keys.in-page.ts';
import { startTestCore } from '../testing/test-shell.ts';
import { startTestSite, type TestPage } from '../testing/test-site.ts';
import type { PageView } from '../types/index.ts';

const FIELD = '<input autofocus style="position: fixed; inset: 0">';

/** One in the window's own page, and one in a website's below it. */
async function openFieldInEach(others: Record<string, TestPage> = {}) {
  await using opened = new AsyncDisposableStack();
  const site = opened.use(await startTestSite({ '/field': FIELD, ...others }));
  const core = opened.use(await startTestCore());
  const { windows, views, sessions, framePages } = { ...core.parts, ...core.internals };
  const window = await windows.open({ title: 'Test', show: 'focused', page: { partition: 'ui' } });
  const bounds = { x: 0, y: 300, width: 600, height: 200 };
  const letter = await views.create({ window, partition: 'web', visible: true, bounds });
  await Promise.all([window.page.load(`${site.origin}/field`), letter.load(`${site.otherOrigin}/field`)]);
  const all = opened.move();
  return { window, letter, sessions, framePages, [Symbol.asyncDispose]: () => all.disposeAsync() };
}

/** The person is in the letter's field, where Ctrl+L leads to the window's page. */
async function beginInLetter({
  window,
  letter,
}: Pick<Awaited<ReturnType<typeof openFieldInEach>>, 'window' | 'letter'>): Promise<void> {
  await letter.setKeyRules([{ key: 'l', control: true, take: 'before-page', leadsAway: true }]);
  await window.page.pointer({ type: 'click', x: 20, y: 10 });
  await letter.pointer({ type: 'click', x: 20, y: 10 });
  await expect.poll(() => letter.state.focused).toBe(true);
}

test('what is typed after a key that leads to another view arrives there in order, and in its own page when the key led nowhere', async () => {
  await using pages = await openFieldInEach();
  const { window, letter, sessions } = pages;
  await beginInLetter(pages);

  /** As the system sends them: to whichever view has the keyboard. */
  async function type(view: PageView, text: string, modifiers = 0): Promise<void> {
    const keyboard = sessions.session(view);
    for (const key of text) {
      const press = modifiers ? { key, modifiers, windowsVirtualKeyCode: 76 } : { key, text: key };
      await keyboard.send('Input.dispatchKeyEvent', { type: 'keyDown', ...press });
      await keyboard.send('Input.dispatchKeyEvent', { type: 'keyUp', key, modifiers });
    }
  }
  const CONTROL = 2;
  const written = (view: PageView) => view.evaluate('document.querySelector("input").value');

  await type(letter, 'Dear');
  await type(letter, 'l', CONTROL);
  await type(letter, "it's 1.");
  await letter.returnTyping();
  await expect.poll(() => written(letter)).toBe("Dearit's 1.");

  await type(letter, 'l', CONTROL);
  await type(letter, '127.0.');
  const field = Promise.withResolvers<void>();
  const received = window.page.receiveTyping({ key: '#' }, field.promise);
  await expect.poll(() => window.page.state.focused).toBe(true);
  await type(window.page, '0.1');
  await expect.poll(() => written(window.page)).toBe('#');
  field.resolve();
  expect(await received).toBe(true);
  await expect.poll(() => written(window.page)).toBe('#127.0.0.1');
  await type(window.page, '/a');
  expect([await written(window.page), await written(letter)]).toEqual(['#127.0.0.1/a', "Dearit's 1."]);
});

test('letters that are composed of several keys keep their place among those that are typed ahead', async () => {
  await using pages = await openFieldInEach();
  const { window, letter, sessions } = pages;
  await beginInLetter(pages);
  const keyboard = sessions.session(letter);
  const press = (key: string, how: object = { text: key }) =>
    keyboard.send('Input.dispatchKeyEvent', { type: 'keyDown', key, ...how });
  const compose = (text: string) =>
    keyboard.send('Input.imeSetComposition', { text, selectionStart: 1, selectionEnd: 1 });
  const COMPOSING = { windowsVirtualKeyCode: 229 };

  await press('a');
  const led = new Promise((resolve) => letter.on('key', resolve));
  await press('l', { modifiers: 2, windowsVirtualKeyCode: 76 });
  await led;
  await press('b');
  await press('Process', COMPOSING);
  await compose('´');
  await press('Process', COMPOSING);
  await keyboard.send('Input.insertText', { text: 'é' });
  await press('c');
  // Without a field, or when the accent was pressed elsewhere, the letter comes in one piece.
  await press('Dead', {});
  await press('o', { type: 'rawKeyDown' });
  await press('ô', { type: 'char', text: 'ô' });
  await press('Process', COMPOSING);
  await keyboard.send('Input.insertText', { text: 'ü' });
  await press('Process', COMPOSING);
  await compose('`');
  await window.page.receiveTyping();
  const written = (view: PageView) => view.evaluate('document.querySelector("input").value');
  expect([await written(window.page), await written(letter)]).toEqual(['bécôü', 'a']);
});

test('what is typed arrives in order also when the page that it leads away from is busy and tells of its part last', async () => {
  await using pages = await openFieldInEach();
  const { window, letter: busy, sessions } = pages;
  await busy.setKeyRules([{ key: 'l', control: true, take: 'before-page', leadsAway: true }]);
  await busy.pointer({ type: 'click', x: 20, y: 10 });
  await expect.poll(() => busy.state.focused).toBe(true);
  const type = (view: PageView, key: string) =>
    sessions.session(view).send('Input.dispatchKeyEvent', { type: 'keyDown', key, text: key });

  const led = new Promise((resolve) => busy.on('key', resolve));
  const leading = { type: 'keyDown', key: 'l', modifiers: 2, windowsVirtualKeyCode: 76 } as const;
  await sessions.session(busy).send('Input.dispatchKeyEvent', leading);
  await led;
  const work = busy.evaluate('for (const end = Date.now() + 1_000; Date.now() < end; );');
  const first = [type(busy, 'a'), type(busy, 'b')];
  const received = window.page.receiveTyping();
  await expect.poll(() => window.page.state.focused).toBe(true);
  await type(window.page, 'c');
  await Promise.all([...first, work, received]);
  await expect.poll(() => window.page.evaluate('document.querySelector("input").value')).toBe('abc');
});

test('a key of which a busy page tells only when the person is in another tab is known as outdated, and takes no keyboard', async () => {
  const asked = Promise.withResolvers<ServerResponse>();
  await using pages = await openFieldInEach({ '/work': (_, response) => asked.resolve(response) });
  const { window, letter: busy, sessions } = pages;
  await beginInLetter(pages);
  const heard = new Promise((resolve) => busy.on('key', (press) => press.taken && resolve(press)));
  const engine = sessions.session(busy);

  const work = busy.evaluate(
    `const work = new XMLHttpRequest(); work.open('GET', '/work', false); work.send()`,
  );
  const finish = await asked.promise;
  const click = { type: 'mousePressed', x: 20, y: 10, button: 'left', clickCount: 1 } as const;
  const leading = { type: 'keyDown', key: 'l', modifiers: 2, windowsVirtualKeyCode: 76 } as const;
  const late = [
    engine.send('Input.dispatchMouseEvent', click),
    engine.send('Input.dispatchKeyEvent', leading),
  ];
  // The engine takes these in order: once it answers, the click is on its way to the page.
  await engine.send('Page.getNavigationHistory');
  await Promise.all([busy.setVisible(false), window.page.pointer({ type: 'click', x: 20, y: 10 })]);
  await expect.poll(() => busy.state.focused).toBe(false);
  finish.end();
  await Promise.all([work, ...late]);
  expect(await heard).toMatchObject({ key: 'l', isOutdated: true });
  expect([busy.state.focused, window.page.state.focused]).toEqual([false, true]);
});

test('a key that leads on takes along what was typed after it, and acts at once when nothing was typed before', async () => {
  await using pages = await openFieldInEach();
  const { window, letter, sessions } = pages;
  const leadsOn = { key: 'l', control: true, take: 'before-page', leadsAway: true } as const;
  await window.page.setKeyRules([leadsOn]);
  await letter.setKeyRules([{ ...leadsOn, repeats: true }]);
  await letter.pointer({ type: 'click', x: 20, y: 10 });
  await expect.poll(() => letter.state.focused).toBe(true);
  const press = (key: string, modifiers = 0) =>
    sessions.session(letter).send('Input.dispatchKeyEvent', {
      type: 'keyDown',
      key,
      ...(modifiers ? { modifiers, windowsVirtualKeyCode: 76 } : { text: key }),
    });
  const taken: string[] = [];
  for (const [name, view] of Object.entries({ letter, page: window.page }))
    view.on('key', (one) => one.type === 'keyDown' && one.taken && taken.push(name));

  await press('l', 2);
  await press('l', 2);
  await expect.poll(() => taken).toEqual(['letter', 'letter']);
  await press('a');
  await press('l', 2);
  await press('b');
  await window.page.receiveTyping();
  await expect.poll(() => taken).toEqual(['letter', 'letter', 'page']);
  await letter.receiveTyping();
  const written = (view: PageView) => view.evaluate('document.querySelector("input").value');
  expect([await written(window.page), await written(letter)]).toEqual(['a', 'b']);
});

test('what is typed after the key that closes a page goes to the one that takes its place', async () => {
  await using pages = await openFieldInEach();
  const { window, letter, sessions } = pages;
  await letter.setKeyRules([{ key: 'w', control: true, take: 'before-page', leadsAway: true }]);
  await letter.pointer({ type: 'click', x: 20, y: 10 });
  await expect.poll(() => letter.state.focused).toBe(true);
  const keyboard = sessions.session(letter);
  const press = (key: string, how: object = { text: key }) =>
    keyboard.send('Input.dispatchKeyEvent', { type: 'keyDown', key, ...how });

  const led = new Promise((resolve) => letter.on('key', resolve));
  await press('w', { modifiers: 2, windowsVirtualKeyCode: 87 });
  await led;
  const presses = [...'Dear'].map((key) => press(key));
  await Promise.allSettled([letter.close(), window.page.receiveTyping(), ...presses]);
  await expect.poll(() => window.page.evaluate('document.querySelector("input").value')).toBe('Dear');
});

test('what is typed on the way to a page arrives in the embedded document in which the person wrote', async () => {
  await using site = await startTestSite({
    '/field': FIELD,
    '/framed': '<iframe src="/field" style="position: fixed; inset: 0"></iframe>',
  });
  await using core = await startTestCore();
  const { windows, views, sessions } = { ...core.parts, ...core.internals };
  const window = await windows.open({ title: 'Test', show: 'focused', page: { partition: 'ui' } });
  const bounds = { x: 0, y: 300, width: 600, height: 200 };
  const mail = await views.create({ window, partition: 'web', visible: true, bounds });
  await Promise.all([window.page.load(`${site.origin}/field`), mail.load(`${site.otherOrigin}/framed`)]);
  await window.page.setKeyRules([{ key: 'l', control: true, take: 'before-page', leadsAway: true }]);
  await mail.pointer({ type: 'click', x: 20, y: 10 });
  await expect.poll(() => mail.state.focused).toBe(true);
  const press = (key: string, modifiers = 0, view = window.page) =>
    sessions.session(view).send('Input.dispatchKeyEvent', {
      type: 'keyDown',
      key,
      ...(modifiers ? { modifiers, windowsVirtualKeyCode: 76 } : { text: key }),
    });
  const written = 'frames[0].document.querySelector("input").value';
  async function leave(): Promise<void> {
    // The last letter is there a moment before the host has let go of the keys. No hand is as fast.
    await sessions.untilTyped(mail, 5_000);
    await window.page.pointer({ type: 'click', x: 20, y: 10 });
    await expect.poll(() => window.page.state.focused).toBe(true);
  }

  // Nobody waits for the keyboard: the page has it before the embedded document, the first time also without ever having
  // had it itself.
  for (const text of ['Dear', 'Dear Ada']) {
    await leave();
    await expect.poll(() => window.page.evaluate('document.hasFocus()')).toBe(true);
    const hasKeyboard = new Promise((resolve) => mail.on('focus', resolve));
    await Promise.all([mail.focus(), hasKeyboard]);
    for (const key of text.slice(-4)) await press(key, 0, mail);
    await expect.poll(() => mail.evaluate(written)).toBe(text);
  }

  await leave();
  // The window's page may still keep its keys after the click, and tell of this one later.
  const isLed = new Promise((resolve) => window.page.on('key', ({ taken }) => taken && resolve(true)));
  await press('l', 2);
  for (const key of ' Bob') await press(key);
  await isLed;
  await mail.receiveTyping();
  await expect.poll(() => mail.evaluate(written)).toBe('Dear Ada Bob');
});

test('a view that is hidden while the person types in the page of the window takes no keyboard from there', async () => {
  await using site = await startTestSite({ '/field': FIELD });
  await using core = await startTestCore();
  const { windows, views } = core.parts;
  const window = await windows.open({ title: 'Test', show: 'focused', page: { partition: 'ui' } });
  const bounds = { x: 0, y: 300, width: 600, height: 200 };
  const other = await views.create({ window, partition: 'web', visible: true, bounds });
  await Promise.all([window.page.load(`${site.origin}/field`), other.load(`${site.otherOrigin}/field`)]);
  await other.focus();
  await expect.poll(() => other.state.focused).toBe(true);
  await expect.poll(() => window.page.evaluate('document.hasFocus()')).toBe(false);
  await window.page.evaluate(
    'globalThis.moves = []; onfocus = onblur = ({ type }) => { moves.push(type) }; null',
  );
  const moves = () => window.page.evaluate('moves.join()');

  // The engine moves it once more right after the click, and not when the other view goes.
  await window.page.pointer({ type: 'click', x: 20, y: 10 });
  await expect.poll(moves).toBe('focus,blur,focus');
  await other.setVisible(false);
  await expect.poll(() => other.evaluate('document.visibilityState')).toBe('hidden');
  await window.page.evaluate('new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))');
  expect(await moves()).toBe('focus,blur,focus');
});

test('text that is dropped into a field brings the keyboard along, and what is typed next goes behind it', async () => {
  await using pages = await openFieldInEach();
  const { window, letter, sessions } = pages;
  const { page } = window;
  const data = { items: [{ mimeType: 'text/plain', data: 'Ada' }], dragOperationsMask: 1 };
  for (const field of ['<input value="Dear">', '<div contenteditable>Dear</div>']) {
    await page.evaluate(`document.body.innerHTML = ${JSON.stringify(field)}; null`);
    await letter.pointer({ type: 'click', x: 20, y: 10 });
    await expect.poll(() => letter.state.focused).toBe(true);
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
      await sessions.session(page).send('Input.dispatchDragEvent', { type, x: 100, y: 16, data });
    await expect.poll(() => page.state.focused).toBe(true);
    await expect.poll(() => page.evaluate('document.hasFocus()')).toBe(true);
    await sessions.session(page).send('Input.dispatchKeyEvent', { type: 'keyDown', key: '!', text: '!' });
    // The engine sets the word apart in a text, and not in a field.
    const written = '(document.body.firstChild.value ?? document.body.textContent).replace(/\\s/g, "")';
    await expect.poll(() => page.evaluate(written)).toBe('DearAda!');
  }
});

test('a key tells where the keyboard is, also when its document arrived there without hearing of it', async () => {
  await using site = await startTestSite({ '/field': FIELD });
  await using core = await startTestCore();
  const { windows, sessions } = { ...core.parts, ...core.internals };
  const window = await windows.open({ title: 'Test', show: 'inactive', page: { partition: 'ui' } });
  await window.page.load(`${site.origin}/field`);
  expect(window.state.focused).toBe(false);
  await sessions
    .session(window.page)
    .send('Input.dispatchKeyEvent', { type: 'keyDown', key: 'a', text: 'a' });
  await expect.poll(() => window.page.state.focused).toBe(true);
});

test('a document that tells that it has the keyboard, and at once that it has not, takes it from nobody', async () => {
  await using pages = await openFieldInEach();
  const { window, letter, sessions } = pages;
  await window.page.pointer({ type: 'click', x: 20, y: 10 });
  await expect.poll(() => window.page.state.focused).toBe(true);
  const moves: string[] = [];
  for (const change of ['focus', 'blur'] as const) letter.on(change, () => moves.push(change));
  // As one that arrives on a busy machine.
  for (const enabled of [true, false])
    await sessions.session(letter).send('Emulation.setFocusEmulationEnabled', { enabled });
  await expect.poll(() => moves).toEqual(['focus', 'blur']);
  await expect.poll(() => window.page.state.focused).toBe(true);
  expect([letter.state.focused, window.state.focused]).toEqual([false, true]);
});

test('a page that only keeps what is typed leaves the keyboard to the view that is given it meanwhile', async () => {
  await using pages = await openFieldInEach();
  const { letter } = pages;
  const { page } = pages.window;
  await page.pointer({ type: 'click', x: 20, y: 10 });
  await expect.poll(() => page.state.focused).toBe(true);

  const work = page.evaluate('for (const end = Date.now() + 300; Date.now() < end; );');
  const decided = Promise.withResolvers<void>();
  const kept = page.receiveTyping(undefined, decided.promise);
  await letter.focus();
  await expect.poll(() => letter.state.focused).toBe(true);
  await work;
  decided.resolve();
  await kept;
  expect([page.state.focused, letter.state.focused]).toEqual([false, true]);
});

test('what is typed waits no longer for a view that was put away before it had the keyboard', async () => {
  await using pages = await openFieldInEach();
  const { window, letter, sessions } = pages;
  await letter.pointer({ type: 'click', x: 20, y: 10 });
  await window.page.pointer({ type: 'click', x: 20, y: 10 });
  await expect.poll(() => window.page.state.focused).toBe(true);

  const decided = Promise.withResolvers<void>();
  const kept = window.page.receiveTyping(undefined, decided.promise);
  const received = letter.receiveTyping().finally(decided.resolve);
  await letter.setVisible(false);
  const press = { type: 'keyDown', key: 'a', text: 'a' } as const;
  await sessions.session(window.page).send('Input.dispatchKeyEvent', press);
  const written = () => window.page.evaluate('document.querySelector("input").value');
  // One that is there has 10 seconds for it.
  await expect.poll(written, { timeout: 8_000 }).toBe('a');
  expect([await received, await kept]).toEqual([false, true]);
});

test('what is typed waits for a field also when that takes longer than pages keep their keys', async () => {
  await using pages = await openFieldInEach();
  const { window, sessions } = pages;
  await window.page.pointer({ type: 'click', x: 20, y: 10 });
  await expect.poll(() => window.page.state.focused).toBe(true);
  const written = () => window.page.evaluate('document.querySelector("input").value');

  const opened = Promise.withResolvers<void>();
  const received = window.page.receiveTyping(undefined, opened.promise);
  await new Promise((resolve) => setTimeout(resolve, 10_500));
  const press = { type: 'keyDown', key: 'a', text: 'a' } as const;
  await sessions.session(window.page).send('Input.dispatchKeyEvent', press);
  expect(await written()).toBe('');
  opened.resolve();
  await received;
  await expect.poll(written).toBe('a');
});

test('a page of ours that is just being drawn gets the keyboard once it can keep what is typed, and if nobody else has got it by then', async () => {
  await using pages = await openFieldInEach();
  const { window, letter, sessions } = pages;
  await beginInLetter(pages);
  const press = (view: PageView, key: string, how: object = { text: key }) =>
    sessions.session(view).send('Input.dispatchKeyEvent', { type: 'keyDown', key, ...how });
  const led = new Promise((resolve) => letter.on('key', resolve));
  await press(letter, 'l', { modifiers: 2, windowsVirtualKeyCode: 76 });
  await led;
  await press(letter, 'a');

  const work = window.page.evaluate('for (const end = Date.now() + 1_200; Date.now() < end; );');
  const received = window.page.receiveTyping(undefined, work);
  await expect.poll(() => window.page.state.focused, { interval: 5 }).toBe(true);
  await press(window.page, 'b');
  await received;
  expect(await window.page.evaluate('document.querySelector("input").value')).toBe('ab');

  await letter.focus();
  await expect.poll(() => letter.state.focused).toBe(true);
  const more = window.page.evaluate('for (const end = Date.now() + 1_200; Date.now() < end; );');
  const late = window.page.receiveTyping(undefined, more);
  await letter.receiveTyping();
  await late;
  expect([window.page.state.focused, letter.state.focused]).toEqual([false, true]);
});

test('a press of the mouse waits behind what was typed before it, and takes along what was typed after it', async () => {
  await using pages = await openFieldInEach();
  const { window, letter, sessions } = pages;
  const TWO_FIELDS = `document.body.innerHTML = '<input autofocus><textarea style="position: fixed; left: 0; top: 60px">'; null`;
  for (const view of [window.page, letter]) await view.evaluate(TWO_FIELDS);
  await letter.setZoom(1.5);
  await beginInLetter(pages);
  const press = (view: PageView, key: string, how: object = { text: key }) =>
    sessions.session(view).send('Input.dispatchKeyEvent', { type: 'keyDown', key, ...how });
  const written = (view: PageView) =>
    view.evaluate('[...document.querySelectorAll("input, textarea")].map(({ value }) => value).join()');
  const led = new Promise((resolve) => letter.on('key', resolve));
  await press(letter, 'l', { modifiers: 2, windowsVirtualKeyCode: 76 });
  await led;
  await press(letter, 'a');

  const field = Promise.withResolvers<void>();
  const received = window.page.receiveTyping(undefined, field.promise);
  await expect.poll(() => window.page.state.focused).toBe(true);
  await press(window.page, 'b');
  await window.page.pointer({ type: 'click', x: 20, y: 70 });
  await press(window.page, 'c');
  await letter.pointer({ type: 'click', x: 20, y: 70 });
  await press(letter, 'd');
  expect([await written(window.page), await written(letter)]).toEqual([',', ',']);
  field.resolve();
  await received;
  await expect.poll(() => written(letter)).toBe(',d');
  expect(await written(window.page)).toBe('ab,c');
});

test('a letter that is pressed again while the person clicks into another page still comes to its own, before the next', async () => {
  await using pages = await openFieldInEach();
  const { window, letter, sessions } = pages;
  await beginInLetter(pages);
  const press = (key: string, how: object = { text: key }) =>
    sessions.session(letter).send('Input.dispatchKeyEvent', { type: 'keyDown', key, ...how });
  const written = (view: PageView) => view.evaluate('document.querySelector("input").value');
  const led = new Promise((resolve) => letter.on('key', resolve));
  await press('l', { modifiers: 2, windowsVirtualKeyCode: 76 });
  await led;
  await press('b');
  // The engine brings it to whoever has the keyboard, though it was meant for the window's page.
  await press('a', { text: 'a', location: PRESSED_AGAIN.inWindowPage });
  // The engine answers before the page has told of the key: this answer comes after that.
  expect(await written(letter)).toBe('');
  await window.page.receiveTyping();
  await expect.poll(() => written(window.page)).toBe('ab');
  expect(await written(letter)).toBe('');
});

test('a letter that goes astray on the way to a field that was clicked comes before those that follow it', async () => {
  await using pages = await openFieldInEach();
  const { window, letter, sessions, framePages } = pages;
  await letter.receiveTyping();
  await framePages.any(window).call(() => {
    const own = document.querySelector<HTMLElement>('controlledframe');
    if (!own) return;
    const { focus } = own;
    own.focus = () => {
      own.focus = focus;
      own.focus();
      const press = new KeyboardEvent('keydown', { key: 'a' });
      Object.defineProperty(press, 'timeStamp', { value: 0 });
      dispatchEvent(press);
      // It is told late.
      for (const end = Date.now() + 500; Date.now() < end; );
    };
  });
  await window.page.pointer({ type: 'click', x: 20, y: 10 });
  for (const key of 'bc')
    await sessions.session(window.page).send('Input.dispatchKeyEvent', { type: 'keyDown', key, text: key });
  const written = () => window.page.evaluate('document.querySelector("input").value');
  await expect.poll(written).toHaveLength(3);
  expect(await written()).toBe('abc');
});
