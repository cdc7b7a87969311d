import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { addAccentKeys, hasTestDesktop, startTestDesktop, xdotool } from '../testing/test-desktop.ts';
import { startTestCore, startTestShell } from '../testing/test-shell.ts';
import { startTestSite } from '../testing/test-site.ts';
import { pressEscape } from './client.ts';

const active = () => xdotool('getactivewindow', 'getwindowname').catch(() => '');
const page = { partition: 'ui' };

/** A shell on a display of its own, with a window that the person is typing in. */
async function startOnDisplay() {
  await startTestDesktop();
  const started = await startTestShell({ headless: false });
  const typing = await started.shell.windows.open({ title: 'Typing', show: 'focused', page });
  return { ...started, typing };
}

test.skipIf(!hasTestDesktop)('the screen is known before there is a window', async () => {
  await startTestDesktop();
  await using started = await startTestShell({ headless: false });
  const known = started.shell.screens.primary;
  await started.shell.windows.open({ title: 'First', show: 'focused', page });
  expect(started.shell.screens.primary).toEqual(known);
});

test.skipIf(!hasTestDesktop)(
  'a hidden window is shown without taking the keyboard from another',
  async () => {
    await using started = await startOnDisplay();
    const { typing } = started;
    const quiet = await started.shell.windows.open({ title: 'Quiet', page });
    const isMapped = () => xdotool('search', '--onlyvisible', '--name', 'Quiet$').then(Boolean, () => false);
    await expect.poll(isMapped).toBe(false);
    await typing.focus();
    await expect.poll(active).toBe('Orvanta - Typing');

    await quiet.show({ focus: false });
    await expect.poll(isMapped).toBe(true);
    expect([quiet.state.visible, await active()]).toEqual([true, 'Orvanta - Typing']);
    await quiet.focus();
    await expect.poll(active).toBe('Orvanta - Quiet');
  },
);

test.skipIf(!hasTestDesktop)(
  'what is typed as soon as a window is there stands in its page, for which it waits',
  async () => {
    await using site = await startTestSite({ '/field': '<input autofocus>' });
    await using started = await startOnDisplay();
    const bounds = { x: 120, y: 140, width: 700, height: 500 };
    const options = { title: 'New', show: 'focused', awaitsPage: true, bounds, page } as const;
    const window = await started.shell.windows.open(options);
    expect([window.state.visible, await active()]).toEqual([false, 'Orvanta - Typing']);

    const loaded = window.page.load(`${site.origin}/field`);
    await expect.poll(active, { interval: 5 }).toBe('Orvanta - New');
    await xdotool('type', '--delay', '20', 'one two three');
    await loaded;
    await expect
      .poll(() => window.page.evaluate('document.querySelector("input").value'))
      .toBe('one two three');
    await expect.poll(() => window.state).toMatchObject({ visible: true, focused: true, bounds });
  },
);

test.skipIf(!hasTestDesktop)(
  'a shortcut that an open list keeps from its page opens and closes no window, and Alt+F4 right after it does',
  async () => {
    await startTestDesktop();
    await using core = await startTestCore({ headless: false });
    const window = await core.parts.windows.open({ title: 'Typing', show: 'focused', page });
    await window.page.load(
      'data:text/html,<select autofocus><option>Alpha<option>Beta<option>Gamma</select>',
    );
    const list = (code: string) => window.page.evaluate(`document.querySelector('select').${code}`);
    let pressed = '';
    const pressInList = async (key: string) => {
      pressed = key;
      await expect.poll(active).toBe('Orvanta - Typing');
      await expect.poll(() => list('matches(":focus")')).toBe(true);
      await xdotool('key', 'space');
      await expect.poll(() => list('matches(":open")')).toBe(true);
      await xdotool('key', key);
    };
    const asked: string[] = [];
    window.guardClose(() => {
      asked.push(pressed);
      return 'stay';
    });

    const { root } = core.internals.engine.connection;
    const source = new Promise<string>((resolve) => {
      root.on('Target.targetCreated', ({ targetInfo: { url, targetId } }) => {
        if (url.startsWith('view-source:')) resolve(targetId);
      });
    });
    await pressInList('ctrl+u');
    const foreign = await source;
    const isOpen = async () =>
      (await root.send('Target.getTargets')).targetInfos.some(({ targetId }) => targetId === foreign);
    await expect.poll(isOpen).toBe(false);

    await pressInList('ctrl+w');
    await expect.poll(() => list('matches(":open")')).toBe(false);
    // The page has the keyboard again.
    await expect.poll(() => xdotool('key', 'b').then(() => list('value'))).toBe('Beta');
    pressed = 'alt+F4';
    await xdotool('key', pressed);
    await expect.poll(() => asked).toContain(pressed);
    expect(asked).toEqual([pressed]);
  },
);

test.skipIf(!hasTestDesktop)('whoever comes back to a page can begin with an accent', async () => {
  await using started = await startOnDisplay();
  const { typing: window, shell } = started;
  await addAccentKeys();
  const bounds = { x: 0, y: 0, width: 400, height: 300 };
  const open = async () => {
    const view = await shell.views.create({ window, partition: 'web', bounds, visible: true });
    await view.load('data:text/html,<textarea autofocus></textarea>');
    return view;
  };
  const [letter, other] = [await open(), await open()];
  const twoFrames = `new Promise((resolve) =>
    requestAnimationFrame(() => requestAnimationFrame(() => setTimeout(resolve))))`;
  for (const [view, text] of [
    [letter, 'éa'],
    [other, 'éa'],
    [letter, 'éaéa'],
  ] as const) {
    await view.focus();
    await expect.poll(() => view.state.focused).toBe(true);
    await view.evaluate(twoFrames);
    await xdotool('key', 'dead_acute', 'key', 'e', 'key', 'a');
    await expect.poll(() => view.evaluate('document.querySelector("textarea").value')).toBe(text);
  }
});

test.skipIf(!hasTestDesktop)(
  'a floating window lies over the one with the keyboard, and takes clicks',
  async () => {
    await using started = await startOnDisplay();
    const { typing, shell } = started;
    const bounds = { x: 120, y: 140, width: 144, height: 40 };
    const floating = await shell.windows.open({
      title: 'Helper',
      floating: { cornerRadius: 8 },
      page,
      bounds,
    });
    const field = '<html style="overflow: hidden" onclick="this.title = 1"><input autofocus>';
    for (const { page: view } of [typing, floating]) await view.load(`data:text/html,${field}`);
    const typed = () => typing.page.evaluate('document.querySelector("input").value');
    await typing.focus();
    await expect.poll(active).toBe('Orvanta - Typing');

    await floating.show({ focus: false });
    expect(floating.state).toMatchObject({ visible: true, focused: false, bounds, contentBounds: bounds });
    for (const x of [400, 260, bounds.x]) await floating.setBounds({ ...bounds, x });
    await expect.poll(() => floating.state.bounds).toEqual(bounds);
    // It is only there for the pointer once it has been painted.
    const click = async () => {
      await xdotool('mousemove', '180', '170', 'click', '1');
      return floating.page.evaluate('document.documentElement.title');
    };
    await expect.poll(click).toBe('1');
    await xdotool('type', 'a');
    await expect.poll(typed).toBe('a');

    await floating.focus();
    await expect.poll(() => floating.state.focused).toBe(true);
    await floating.page.evaluate('document.querySelector("input").focus()');
    await xdotool('type', 'b');
    const typedHere = () => floating.page.evaluate('document.querySelector("input").value');
    await expect.poll(typedHere).toBe('b');
    await floating.hide();
    await expect.poll(() => typing.state.focused).toBe(true);
    await xdotool('type', 'c');
    await expect.poll(typed).toBe('ac');
  },
);

test.skipIf(!hasTestDesktop)(
  'a global shortcut is heard once for each press, until it is given back',
  async () => {
    await using started = await startOnDisplay();
    const { shortcuts } = started.shell.system;
    const pressed = vi.fn();
    const registered = await shortcuts.register('Control+Alt+Space', pressed);
    if (!registered.ok) throw new Error(registered.message);
    expect(await shortcuts.register('Control+Alt+Nothing', pressed)).toMatchObject({ ok: false });

    // Held for a while: the server repeats the key.
    await xdotool('keydown', 'ctrl', 'keydown', 'alt', 'keydown', 'space', 'sleep', '1', 'keyup', 'space');
    await xdotool('keyup', 'alt', 'keyup', 'ctrl');
    await expect.poll(() => pressed.mock.calls.length).toBe(1);
    await xdotool('key', 'ctrl+alt+space');
    await expect.poll(() => pressed.mock.calls.length).toBe(2);
    registered.value();
    await xdotool('key', 'ctrl+alt+space');
    const other = vi.fn();
    await shortcuts.register('F9', other);
    await xdotool('key', 'F9');
    await expect.poll(() => other.mock.calls.length).toBe(1);
    expect(pressed).toHaveBeenCalledTimes(2);
    await shortcuts.clear();
  },
);

test.skipIf(!hasTestDesktop)(
  'closing the last window during a download is a question of the host alone',
  async () => {
    await using site = await startTestSite({
      '/endless': (_, response) =>
        void response
          .writeHead(200, { 'content-type': 'application/zip', 'content-length': 9 })
          .write('some'),
    });
    await using started = await startOnDisplay();
    const { typing, shell } = started;
    const target = { path: join(started.folder, 'endless') };
    await shell.partitions.get('web').downloads.begin(`${site.origin}/endless`, { referrer: '', target });
    await expect.poll(() => shell.partitions.engineAsksToClose).toBe(false);

    let answer: 'stay' | 'close' = 'stay';
    const guard = vi.fn(() => answer);
    typing.guardClose(guard);
    await typing.focus();
    await expect.poll(active).toBe('Orvanta - Typing');
    // Just after a key that no page has seen, closing has to be repeated.
    const interval = 1_500;
    const close = () => xdotool('key', 'alt+F4').catch(() => {});
    await expect.poll(() => close().then(() => guard.mock.calls.length), { interval }).toBeGreaterThan(0);
    expect(typing.state.closed).toBe(false);
    answer = 'close';
    await expect.poll(() => close().then(() => typing.state.closed), { interval }).toBe(true);
  },
);

test.skipIf(!hasTestDesktop)('a card of the engine’s own can be closed with its Escape', async () => {
  await using started = await startOnDisplay();
  const { typing } = started;
  await expect.poll(active).toBe('Orvanta - Typing');
  await expect.poll(() => typing.page.state.focused).toBe(true);
  await typing.page.evaluate(
    'window.keys = []; onkeydown = onkeyup = ({ type, key }) => keys.push(type + key); 0',
  );
  await pressEscape();
  await expect.poll(() => typing.page.evaluate('window.keys')).toEqual(['keydownEscape', 'keyupEscape']);
});

test.skipIf(!hasTestDesktop)('the clipboard tells every form that it holds', async () => {
  await using started = await startOnDisplay();
  const { clipboard } = started.shell;
  await clipboard.write({ text: 'One', html: '<b>One</b>' });
  expect([...(await clipboard.formats())].sort()).toEqual(['text/html', 'text/plain']);
});
