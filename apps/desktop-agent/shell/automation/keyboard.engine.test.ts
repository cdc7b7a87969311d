import { spawn } from 'node:child_process';
import { setTimeout as sleep } from 'node:timers/promises';
import { chromium } from 'playwright-core';
import { expect, onTestFinished, test, vi } from 'vitest';
import { KEYBOARD_IN_USE } from '#shared/browser/keyboard-in-use.ts';
import { hasPrograms } from '../../../../tests/peers/programs.ts';
import { createDialogs } from '../system/dialogs.ts';
import { createPanels } from '../system/panels/panels.ts';
import { waitLonger } from '../testing/shared-browser.ts';
import { hasTestDesktop, startTestDesktop, xdotool } from '../testing/test-desktop.ts';
import { startTestCore, startTestShell } from '../testing/test-shell.ts';
import { startTestSite } from '../testing/test-site.ts';
import type { PageView } from '../types/index.ts';
import { createAutomation } from './automation.ts';

/** The person's own page, which has the keyboard, and one of automation's, hidden in the same window. */
async function openBoth(mine: string, theirs: string) {
  const site = await startTestSite({ '/mine': mine, '/theirs': theirs });
  const core = await startTestCore();
  const { windows, views } = core.parts;
  const window = await windows.open({ title: 'Test', show: 'focused', page: { partition: 'ui' } });
  const bounds = { x: 0, y: 0, width: 600, height: 400 };
  const hidden = await views.create({ window, partition: 'web', visible: false, bounds });
  await Promise.all([window.page.load(`${site.origin}/mine`), hidden.load(`${site.otherOrigin}/theirs`)]);
  await hidden.keepRendering();
  // Heard of late, it would count as a press beside what automation does first.
  const isHeard = new Promise<void>((resolve) => window.page.on('pressed', () => resolve()));
  await window.page.pointer({ type: 'click', x: 20, y: 10 });
  await isHeard;
  await expect.poll(() => window.page.state.focused).toBe(true);

  const offers = (view: unknown) => view === hidden;
  const endpoint = await createAutomation(core.internals, views).open({ port: 0, secret: 'test', offers });
  onTestFinished(async () => {
    await endpoint.close();
    await core[Symbol.asyncDispose]();
    await site[Symbol.asyncDispose]();
  });
  // As the system sends them: to whichever view has the keyboard.
  const keyboard = core.internals.sessions.session(window.page);
  const { framePages } = core.internals;
  return {
    person: window.page,
    hidden,
    core,
    site,
    dialogs: createDialogs(createPanels({ ...core.parts, ...core.internals })),
    framePage: framePages.any(window),
    page: waitLonger(await chromium.connectOverCDP(endpoint.url))
      .contexts()[0]!
      .pages()[0]!,
    async typeMine(text: string) {
      // Nobody waits for a letter to appear.
      for (const key of text) {
        void keyboard.send('Input.dispatchKeyEvent', { type: 'keyDown', key, text: key });
        void keyboard.send('Input.dispatchKeyEvent', { type: 'keyUp', key });
        await sleep(120);
      }
    },
  };
}

test('automation types in a hidden view while the person types in another, and neither loses a key', async () => {
  const field = `<input style="position: fixed; inset: 0">
    <script>seen = ''; addEventListener('keydown', ({ key }) => seen += key, true)</script>`;
  const { person, page, typeMine } = await openBoth(field, field);
  const typed = () => person.evaluate('document.querySelector("input").value');
  const [mine, theirs] = ['thequickbrownfoxjumpsoverthelazydog', '0123456789'];
  await Promise.all([page.getByRole('textbox').pressSequentially(theirs), typeMine(mine)]);
  await expect.poll(async () => String(await typed()).length).toBe(mine.length);
  expect([await typed(), await page.getByRole('textbox').inputValue(), await page.evaluate('seen')]).toEqual([
    mine,
    theirs,
    theirs,
  ]);
});

test('a field that is saved when one leaves it stays open while automation clicks and types elsewhere', async () => {
  const { person, page, typeMine } = await openBoth(
    `<input style="position: fixed; inset: 0" onblur="this.readOnly = true" onchange="this.readOnly = true">`,
    '<button>Next</button><textarea></textarea>',
  );
  const mine = 'thequickbrownfoxjumps';
  async function work(): Promise<void> {
    for (let times = 0; times < 3; times++) {
      await page.getByRole('button').click();
      await page.getByRole('textbox').press('a');
    }
  }
  await Promise.all([work(), typeMine(mine)]);
  await expect.poll(() => person.evaluate('document.querySelector("input").value')).toBe(mine);
  expect(await page.getByRole('textbox').inputValue()).toBe('aaa');
});

test.for([
  ['a field', '<textarea></textarea>'],
  ['an embedded field', '<iframe srcdoc="<textarea></textarea>"></iframe>'],
  ['an embedded editor', '<iframe srcdoc="<body contenteditable>"></iframe>'],
] as const)(
  'a person who comes to a page while automation types in %s there loses it no letter',
  async ([, theirs]) => {
    const { person, hidden, page } = await openBoth('<input style="position: fixed; inset: 0">', theirs);
    await hidden.setVisible(true);
    const field = page.frames().at(-1)!.locator('textarea, [contenteditable]');
    await field.click();
    const text = 'thequickbrownfox';
    for (const moment of [50, 150, 250]) {
      await person.focus();
      await Promise.all([field.pressSequentially(text), sleep(moment).then(() => hidden.receiveTyping())]);
    }
    const typed = await field.evaluate((element) =>
      'value' in element ? element.value : element.textContent,
    );
    expect([typed, await person.evaluate('document.querySelector("input").value')]).toEqual([
      text.repeat(3),
      '',
    ]);
  },
);

test('a person who leaves a page right after a key of automation there goes on typing where they went', async () => {
  const field = '<input style="position: fixed; inset: 0">';
  const { person, hidden, page, typeMine } = await openBoth(field, field);
  await hidden.setVisible(true);
  await hidden.receiveTyping();
  for (const key of 'abcd') {
    await page.getByRole('textbox').press(key);
    // A busy page tells late that it has the keyboard.
    const busy = person.evaluate('for (const end = Date.now() + 100; Date.now() < end; );');
    await person.focus();
    await page.getByRole('textbox').press(key);
    await busy;
    await typeMine(key.toUpperCase());
    await hidden.receiveTyping();
  }
  const typed = () => person.evaluate('document.querySelector("input").value');
  await expect.poll(typed).toBe('ABCD');
  expect(await page.getByRole('textbox').inputValue()).toBe('aabbccdd');
});

test.for([
  ['a field', '<textarea style="position: fixed; inset: 0"></textarea>'],
  [
    'an embedded field',
    `<iframe style="position: fixed; inset: 0" srcdoc="<textarea style='position: fixed; inset: 0'></textarea>"></iframe>`,
  ],
] as const)(
  'a person who clicks into %s in which automation types has the keyboard there',
  async ([, theirs]) => {
    const { person, hidden, page, typeMine } = await openBoth(
      '<input style="position: fixed; inset: 0">',
      theirs,
    );
    await hidden.setVisible(true);
    const field = page.frames().at(-1)!.locator('textarea');
    // Before, in the middle of and right after a key of automation.
    const moments = [0, 15, 30, 45, 60, 75, 90];
    for (const moment of moments) {
      await person.focus();
      const pressing = field.press('a').then(() => field.press('a'));
      await sleep(moment);
      await hidden.pointer({ type: 'click', x: 50, y: 50 });
      await typeMine('X');
      await pressing;
    }
    const typed = async () => (await field.inputValue()).replaceAll('a', '');
    await expect.poll(typed).toBe('X'.repeat(moments.length));
    expect(await person.evaluate('document.querySelector("input").value')).toBe('');
  },
);

test('a person who clicks into a page in which automation just clicks has the keyboard there', async () => {
  const { person, hidden, page, typeMine } = await openBoth(
    '<input style="position: fixed; inset: 0">',
    '<textarea></textarea><button onmousedown="event.preventDefault()">Next</button>',
  );
  await hidden.setVisible(true);
  const [field, button] = [page.getByRole('textbox'), page.getByRole('button')];
  const place = (await field.boundingBox())!;
  // Before, in the middle of and right after a click of automation.
  const moments = [0, 15, 30, 45, 60, 75, 90];
  for (const moment of moments) {
    await person.focus();
    const pressing = button.click().then(() => button.click());
    await sleep(moment);
    await hidden.pointer({ type: 'click', x: place.x + 5, y: place.y + 5 });
    await typeMine('X');
    await pressing;
  }
  await expect.poll(() => field.inputValue()).toBe('X'.repeat(moments.length));
  expect(await person.evaluate('document.querySelector("input").value')).toBe('');
});

test('a person who has clicked into a page keeps the keyboard there while automation presses a key in it', async () => {
  const { hidden, page, framePage } = await openBoth('<input>', '<textarea></textarea>');
  await hidden.setVisible(true);
  await hidden.pointer({ type: 'click', x: 20, y: 10 });
  await expect.poll(() => hidden.state.focused).toBe(true);
  // Whatever is typed in the instant in which the frame page has it comes late.
  await framePage.call(() => {
    for (const view of document.querySelectorAll<HTMLElement>('controlledframe')) {
      const { focus } = view;
      view.focus = () => {
        if (document.activeElement !== view) document.body.classList.add('had-keyboard');
        focus.call(view);
      };
    }
  });
  await page.getByRole('textbox').press('a');
  expect(await page.getByRole('textbox').inputValue()).toBe('a');
  expect(await framePage.call(() => document.body.matches('.had-keyboard'))).toBe(false);
});

test('a person who clicks out of a page in the moment in which automation types there gets none of its letters', async () => {
  const field = '<input style="position: fixed; inset: 0">';
  const { person, hidden, page, framePage, typeMine } = await openBoth(field, field);
  await hidden.setVisible(true);
  await hidden.pointer({ type: 'click', x: 50, y: 50 });
  await expect.poll(() => hidden.state.focused).toBe(true);
  // The next letter asks for the keyboard, and the click comes before the answer.
  const busy = framePage.call(() => {
    for (const end = Date.now() + 1_000; Date.now() < end; );
  });
  const typing = page.keyboard.type('abcd');
  await sleep(300);
  await person.pointer({ type: 'click', x: 50, y: 50 });
  await Promise.all([busy, typing]);
  await typeMine('X');
  expect(await page.getByRole('textbox').inputValue()).toBe('abcd');
  await expect.poll(() => person.evaluate('document.querySelector("input").value')).toBe('X');
});

test("Tab that leaves automation's page goes on at its other end, and never to where the person types", async () => {
  const { person, page, typeMine } = await openBoth(
    '<input id="own" style="position: fixed; inset: 0"><input id="other">',
    `<input id="a"><input id="b" onchange="document.title = 'saved'">`,
  );
  const active = () => page.evaluate('document.activeElement.id');
  async function tabThrough() {
    await page.fill('#b', '2');
    const seen = [];
    for (const key of ['Tab', 'Tab', 'Shift+Tab', 'Shift+Tab']) {
      await page.keyboard.press(key);
      seen.push(await active());
    }
    return seen;
  }
  const [seen] = await Promise.all([tabThrough(), typeMine('thequickbrownfox')]);
  expect([seen, await page.title()]).toEqual([['', 'a', '', 'b'], 'saved']);
  await expect
    .poll(() => person.evaluate('own.value + document.activeElement.id'))
    .toBe('thequickbrownfoxown');
});

test('while the person has a dialog open they alone have the keyboard, and automation goes on after that', async () => {
  const { page, dialogs, framePage } = await openBoth('<input>', '<input id="a" autofocus>');
  const name = () =>
    framePage.call(
      () => document.activeElement?.shadowRoot?.querySelector<HTMLInputElement>('.name input')?.value ?? null,
    );
  const type = async (text: string) => {
    for (const key of text)
      await framePage.session.send('Input.dispatchKeyEvent', { type: 'keyDown', key, text: key });
  };
  const chosen = dialogs.openFiles({ window: framePage.window });
  await expect.poll(name).toBe('');
  await type('ab');
  await expect(page.keyboard.press('x')).rejects.toThrow(KEYBOARD_IN_USE);
  await expect(page.mouse.click(20, 10)).rejects.toThrow(KEYBOARD_IN_USE);
  await type('cd');
  expect([await name(), await page.inputValue('#a')]).toEqual(['abcd', '']);
  const closing = { key: 'Escape', windowsVirtualKeyCode: 27 };
  await framePage.session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...closing });
  expect(await chosen).toEqual([]);
  await page.press('#a', 'x');
  expect(await page.inputValue('#a')).toBe('x');
});

test('a list that the person has open stays open while automation wants to type', async () => {
  const { person, page } = await openBoth(
    '<select style="position: fixed; inset: 0"><option>One<option>Two</select>',
    '<input id="a" autofocus>',
  );
  const isOpen = () => person.evaluate('document.querySelector("select").matches(":open")');
  await expect.poll(isOpen).toBe(true);
  const isRefused = expect(page.keyboard.press('x')).rejects.toThrow(KEYBOARD_IN_USE);
  await sleep(1000);
  // A page that is busy for a moment tells nothing of its list.
  await person.evaluate('{ const end = Date.now() + 600; while (Date.now() < end); }');
  await isRefused;
  expect([await isOpen(), await page.inputValue('#a')]).toEqual([true, '']);
  await person.evaluate('document.querySelector("select").blur()');
  await page.press('#a', 'x');
  expect(await page.inputValue('#a')).toBe('x');
});

test.for([
  ['by a key', (view: PageView) => view.receiveTyping()],
  ['by a button', (view: PageView) => view.focus()],
] as const)(
  'a person who goes on to another page %s while automation types writes there',
  async ([, goTo]) => {
    const field = '<input style="position: fixed; inset: 0">';
    const { person, page, typeMine, core, site } = await openBoth(field, field);
    const bounds = { x: 0, y: 200, width: 300, height: 200 };
    const other = await core.parts.views.create({
      window: person.window,
      partition: 'other',
      visible: true,
      bounds,
    });
    await other.load(`${site.origin}/mine`);
    for (const view of [other, person]) await view.pointer({ type: 'click', x: 20, y: 10 });
    const written = (view: PageView) => view.evaluate('document.querySelector("input").value');
    const theirs = '0123456789'.repeat(3);
    const typing = page.getByRole('textbox').pressSequentially(theirs);
    const mine = new Map([
      [person, ''],
      [other, ''],
    ]);
    for (const [index, word] of ['one', 'two', 'three', 'four', 'five', 'six'].entries()) {
      const view = index % 2 ? person : other;
      await goTo(view);
      await typeMine(word);
      mine.set(view, mine.get(view) + word);
      await expect.poll(() => Promise.all([...mine.keys()].map(written))).toEqual([...mine.values()]);
    }
    await typing;
    expect(await page.getByRole('textbox').inputValue()).toBe(theirs);
  },
);

test("automation's keys are no shortcuts of a person who is elsewhere, and keep nothing that is typed next", async () => {
  const field = '<input id="a" style="position: fixed; inset: 0">';
  const { person, hidden, page, typeMine, core, site } = await openBoth(field, field);
  await hidden.setKeyRules([{ key: 'Escape', take: 'after-page', leadsAway: true }]);
  const heard: string[] = [];
  hidden.on('key', ({ key }) => heard.push(key));
  await page.press('#a', 'Escape');
  await page.press('#a', 'x');
  await typeMine('mine');
  const typed = () => person.evaluate('document.querySelector("#a").value');
  await expect.poll(async () => [await page.inputValue('#a'), await typed()]).toEqual(['x', 'mine']);

  const other = await core.parts.windows.open({ title: 'Other', show: 'focused', page: { partition: 'ui' } });
  await other.page.load(`${site.origin}/mine`);
  await other.page.pointer({ type: 'click', x: 20, y: 10 });
  await expect.poll(() => other.page.state.focused).toBe(true);
  await page.press('#a', 'Escape');
  await page.press('#a', 'y');
  await expect.poll(() => page.inputValue('#a')).toBe('xy');
  expect(heard).toEqual([]);
});

test.skipIf(!hasTestDesktop || !hasPrograms('xmessage'))(
  'automation types on in a window that the person leaves, and they find the keyboard there where they left it',
  async () => {
    await startTestDesktop();
    const field = '<input autofocus style="position: fixed; inset: 0">';
    await using site = await startTestSite({ '/mine': field, '/theirs': field });
    await using started = await startTestShell({ headless: false });
    const { views, windows, automation } = started.shell;
    const open = async (title: string, x: number) => {
      const bounds = { x, y: 0, width: 500, height: 400 };
      const window = await windows.open({ title, show: 'focused', page: { partition: 'ui' }, bounds });
      await window.page.load(`${site.origin}/mine`);
      return window;
    };
    const [left, next] = [await open('Left', 0), await open('Next', 600)];
    const bounds = { x: 0, y: 0, width: 500, height: 200 };
    const theirs = await views.create({ window: left, partition: 'web', visible: true, bounds });
    await theirs.load(`${site.otherOrigin}/theirs`);
    const endpoint = await automation.open({ port: 0, secret: 'test', offers: (view) => view === theirs });
    onTestFinished(() => endpoint.close());
    const page = waitLonger(await chromium.connectOverCDP(endpoint.url))
      .contexts()[0]!
      .pages()[0]!;
    const typedIn = ({ page }: typeof left) => page.evaluate('document.querySelector("input").value');

    await xdotool('mousemove', '200', '350', 'click', '1');
    await expect.poll(() => left.page.state.focused).toBe(true);
    await xdotool('type', 'abc');
    const [text, mine] = ['Wednesday meeting of all', 'thequickbrownfoxjumpsoverthelazydog'];
    const goOn = async () => {
      await xdotool('sleep', '0.1', 'mousemove', '800', '200', 'click', '1');
      // The window manager takes its time, and whatever is typed until then is for the window that is left.
      await expect.poll(() => next.page.state.focused, { interval: 5 }).toBe(true);
      await xdotool('type', '--delay', '40', mine);
    };
    await Promise.all([page.getByRole('textbox').pressSequentially(text), goOn()]);
    await expect.poll(() => typedIn(next)).toBe(mine);
    await expect.poll(() => [left.state.focused, next.state.focused]).toEqual([false, true]);
    const cameBack = vi.fn();
    left.on('focus', cameBack);
    // A busy page tells late that it has been given the keyboard.
    const busy = left.page.evaluate('for (const end = Date.now() + 2000; Date.now() < end; );');
    await page.getByRole('textbox').press('!');
    await busy;
    await sleep(1000);
    expect(cameBack).not.toHaveBeenCalled();

    await xdotool('search', '--name', 'Orvanta - Left', 'windowactivate', '--sync');
    await xdotool('type', '--delay', '40', 'def');
    await expect.poll(() => typedIn(left)).toBe('abcdef');
    expect([await page.getByRole('textbox').inputValue(), await typedIn(next)]).toEqual([`${text}!`, mine]);

    const other = spawn('xmessage', ['-geometry', '300x100+700+500', 'Elsewhere'], { stdio: 'ignore' });
    onTestFinished(() => void other.kill());
    await xdotool('search', '--sync', '--name', 'xmessage', 'windowactivate', '--sync');
    await expect.poll(() => windows.focused).toBeUndefined();
    cameBack.mockClear();
    let more = '';
    let isBack = false;
    const typeOn = async () => {
      for (; !isBack; more += 'x') await page.getByRole('textbox').press('x');
    };
    const comeBack = async () => {
      await sleep(1000);
      expect(cameBack).not.toHaveBeenCalled();
      await xdotool('search', '--name', 'Orvanta - Left', 'windowactivate', '--sync');
      await xdotool('type', '--delay', '40', 'ghi');
      await expect.poll(() => typedIn(left)).toBe('abcdefghi');
    };
    await Promise.all([typeOn(), comeBack().finally(() => (isBack = true))]);
    expect(await page.getByRole('textbox').inputValue()).toBe(`${text}!${more}`);
  },
);
