import { text } from 'node:stream/consumers';
import { expect, test } from 'vitest';

import { startTestSite } from '#shell/testing/test-site.ts';
import { crash, tabsOnOneEngine } from '../testing/open-test-tabs.ts';

const openTestTabs = tabsOnOneEngine();

const HOURS = 'Open from 9 to 5 on all days.';
/** Longer than it takes until what was typed is kept. */
const SAVES_AFTER_MS = 4_000;

/** A text, what the person made of it, what somebody else did meanwhile, and what stands there in the end. */
const TEXTS = [
  [
    HOURS,
    `${HOURS} Closed at Easter.`,
    HOURS.replace('9', '10'),
    'Open from 10 to 5 on all days. Closed at Easter.',
  ],
  [
    'Monday: cleaned',
    'Monday: cleaned\nFriday: paint',
    'Monday: cleaned\nFriday: shut',
    'Monday: cleaned\nFriday: shut\nFriday: paint',
  ],
  ['Bring a cake', 'Bring a cake and a large knife', 'Bring a cake and a', 'Bring a cake and a large knife'],
  ['Tea for two', 'Tea for two and cake', 'Tea for two and cake with jam', 'Tea for two and cake with jam'],
  ['Buy milk', 'Buy milk and two eggs', 'Call Anna at noon', 'Call Anna at noon'],
] as const;

test('what was added to a text is there again, beside what somebody else has made of that meanwhile', async () => {
  let now: 0 | 2 = 0;
  await using site = await startTestSite({
    '/wiki': (_, response) =>
      response.end(`<!doctype html><title>Wiki</title><form method="post">
        ${TEXTS.map((text) => `<textarea>${text[now]}</textarea>`).join('')}<button>Save</button></form>
        <div contenteditable>${now ? 'Agenda: roof' : 'Agenda: garden'}</div>`),
  });
  await using stage = await openTestTabs();
  const window = await stage.openWindow();
  const url = `${site.origin}/wiki`;
  const tab = await stage.open(url);
  const { view } = tab;
  await view.focus();
  for (const [place, [, text]] of TEXTS.entries()) {
    await view.evaluate(`document.querySelectorAll('textarea')[${place}].select()`);
    await view.insertText(text);
  }
  await view.evaluate(`getSelection().selectAllChildren(document.querySelector('div'))`);
  await view.press({ key: 'End' });
  await view.insertText(' and new shelves');
  await expect.poll(stage.leftPages).toContain('milk and two eggs');
  await expect.poll(stage.leftPages).toContain('new shelves');

  now = 2;
  await crash(stage, tab);
  await stage.tabs.reloadBrowserPage(tab);
  await stage.loaded(url);
  // Whoever goes on in a field sees at once what becomes of it.
  for (const place of [1, 3, 4]) {
    await view.evaluate(`document.querySelectorAll('textarea')[${place}].focus()`);
    await view.press({ key: 'End' });
  }
  await view.evaluate('document.querySelector("div").focus()');
  await view.press({ key: 'End' });
  const shown = () => view.evaluate('[...document.querySelectorAll("textarea")].map(({ value }) => value)');
  await expect.poll(shown).toEqual(TEXTS.map(([, , , both]) => both));
  await expect
    .poll(() => stage.pushed(window, 'laterNotice'))
    .toEqual([expect.stringContaining('Yours was added'), expect.stringContaining('Yours was added')]);
  // What found no place is nowhere else: its notice stays until the person closes it.
  await expect
    .poll(() => stage.pushed(window, 'lastingNotice'))
    .toEqual([expect.stringContaining('and two eggs'), expect.stringContaining('and new shelves')]);
});

test('a text with another one added is not saved by its page before the person has come there to look it over', async () => {
  let board = HOURS;
  const saved: string[] = [];
  await using site = await startTestSite({
    '/board': (_, response) =>
      response.end(`<!doctype html><title>Board</title><textarea cols="60">${board}</textarea><script>
        let timer;
        document.querySelector('textarea').oninput = ({ target }) => {
          clearTimeout(timer);
          timer = setTimeout(() => fetch('/save', { method: 'PUT', body: target.value }), ${SAVES_AFTER_MS});
        };</script>`),
    '/save': async (request, response) => {
      saved.push(await text(request));
      response.end();
    },
  });
  await using stage = await openTestTabs();
  const window = await stage.openWindow();
  const url = `${site.origin}/board`;
  const tab = await stage.open(url);
  const { view } = tab;
  await view.focus();
  await view.evaluate('document.querySelector("textarea").focus()');
  await view.press({ key: 'End' });
  await view.insertText(' Closed at Easter.');
  await expect.poll(stage.leftPages).toContain('Closed at Easter');
  await crash(stage, tab);
  expect(saved).toEqual([]);

  board = HOURS.replace('9', '10');
  const both = `${board} Closed at Easter.`;
  await stage.tabs.reloadBrowserPage(tab);
  await stage.loaded(url);
  await expect.poll(() => view.evaluate('document.querySelector("textarea").value')).toBe(both);
  await expect
    .poll(() => stage.pushed(window, 'laterNotice'))
    .toEqual([expect.stringContaining('look it over before you save')]);
  // By the page's own clock, which would have saved it by then.
  await view.evaluate(`new Promise((resolve) => setTimeout(resolve, ${SAVES_AFTER_MS + 500}))`);
  expect(saved).toEqual([]);

  await view.focus();
  await view.press({ key: 'End' });
  await expect.poll(() => saved).toEqual([both]);
});

test('a word that was corrected stands in its own place also where its editor gets it back out of sight', async () => {
  await using site = await startTestSite({
    '/letter': `<!doctype html><p id="editor" contenteditable>I have recieved it</p><script>
      let isWrittenIn = false;
      let selected = new Range();
      selected.setStart(editor, 0);
      editor.onfocus = editor.onbeforeinput = () => (isWrittenIn = true);
      document.onselectionchange = () => {
        if (isWrittenIn) selected = getSelection().getRangeAt(0).cloneRange();
      };
      editor.onpaste = (event) => {
        event.preventDefault();
        selected.deleteContents();
        selected.insertNode(new Text(event.clipboardData.getData('text/plain')));
      }</script>`,
    '/news': 'News',
  });
  await using stage = await openTestTabs();
  await stage.openWindow();
  const tab = await stage.open(`${site.origin}/letter`);
  const { view } = tab;
  await view.evaluate(`getSelection().setBaseAndExtent(editor.firstChild, 7, editor.firstChild, 15)`);
  await view.insertText('bought');
  await expect.poll(stage.leftPages).toContain('bought');
  await stage.open(`${site.origin}/news`);

  await crash(stage, tab);
  await stage.tabs.reloadBrowserPage(tab);
  await expect.poll(() => view.evaluate('editor.textContent')).toBe('I have bought it');
});
