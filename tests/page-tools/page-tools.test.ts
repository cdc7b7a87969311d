/*
 * Tries the tools around a browsed page in the running application: find in page, the context
 * menu, downloads, QR codes, reading mode, the question before leaving a page, and history. The
 * tests take `desk` from the browsing fixture and, except for the one about a conversation, visit
 * pages of a local site that they start themselves. Tools with a page of their own are looked up
 * by title or address with `desk.find`, and menu items and dialog answers are chosen with
 * `application.press`. Tabs, downloads and stored preferences are checked in `ui`, the
 * application's own window.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { createCanvas, loadImage } from '@napi-rs/canvas';
import jsQR from 'jsqr';
import { startTestSite } from '#shell/testing/test-site.ts';
import { answeredPlan } from '../../services/hosted/ai/conversation-plan.ts';
import { say } from '../fixture/conversation.ts';
import { expect } from '../fixture/test.ts';
import { eventually, test } from './browsing-fixture.ts';

/**
 * The reading mode test relies on details of this markup: its first visible paragraph must come
 * out as 'Look at these.', and the last as a link without address or handler, its image gone.
 */
const ARTICLE = `<title>Otters</title><nav>Menu</nav><article><h1>On otters</h1><span class="byline">A. Writer</span>
Look at <b>these</b>.<p hidden>Unseen</p>
${'<p>They float on their backs and hold hands while they sleep. Nobody drifts away!</p>'.repeat(4)}
<p><a href="javascript:alert(1)" onclick="alert(1)">Trap</a><img src="/none" onerror="document.title='Otters'"></p></article>`;

test('find counts across frames, and the menu edits, corrects, saves and opens', async ({ desk }) => {
  const { application, folder, ui } = desk;
  // The site looks at this on each request for `/gone.txt`, so changing it between two downloads
  // turns the 404 into a 200 with the body 'back'.
  let isBack = false;
  await using site = await startTestSite({
    '/': `<title>Start</title><p>otter Otter</p><iframe src="/inner"></iframe><a href="/moved.txt">Notes</a>
      <a href="/gone.txt">Gone</a>
      <textarea>recieve</textarea>`,
    '/inner': '<p>one more otter</p>',
    '/moved.txt': (_, response) => void response.writeHead(302, { location: '/notes' }).end(),
    '/gone.txt': (_, response) => void response.writeHead(isBack ? 200 : 404).end('back'),
    '/notes': '<title>Notes</title>',
  });
  const page = await desk.visit(`${site.origin}/`);

  // Puts the focus into the page, so that the shortcut is pressed there.
  await page.getByText('otter Otter').click();
  await page.keyboard.press('Control+f');
  const bar = await desk.find('Find in page');
  // It opens with the last search.
  await bar.locator('input:focus').waitFor();
  const field = bar.getByRole('textbox');
  await field.fill('otter');
  // Case is ignored: 'otter Otter' gives two matches and the frame's 'one more otter' the third.
  await bar.getByText('1/3').waitFor();
  // Going back from the first match wraps round to the last, hence 3/3.
  await field.press('Shift+Enter');
  await bar.getByText('3/3').waitFor();
  await bar.getByRole('button', { name: 'Close find in page' }).click();
  // Matches are marked through the CSS highlight registry, which leaves the document itself
  // unchanged. This reads the registry of the top frame, and it has to be empty again after
  // closing.
  await eventually(async () => expect(await page.evaluate(() => CSS.highlights.size)).toBe(0));

  const text = page.getByRole('textbox');
  // The position has to fall on the misspelt word near the field's top left corner, since
  // corrections are offered for the word under the pointer.
  await text.click({ button: 'right', position: { x: 15, y: 8 } });
  await application.press('receive');
  await eventually(async () => expect(await text.inputValue()).toBe('receive'));
  await text.click({ button: 'right', position: { x: 15, y: 8 } });
  // The correction has to be a step that the field can undo. The misspelling it brings back is
  // also the text that must survive the failed download further down.
  await application.press('Undo');
  await eventually(async () => expect(await text.inputValue()).toBe('recieve'));

  // The chosen name holds although the address leads elsewhere.
  await page.getByText('Notes').click({ button: 'right' });
  await application.press('Save link as…');
  await application.press('Save');
  await desk.announced('moved.txt: Downloaded');
  expect(await readFile(join(folder, 'moved.txt'), 'utf8')).toContain('<title>Notes');
  await ui.getByRole('button', { name: 'Close downloads' }).click();
  // The next right click goes into the page, so the tab area has to show it again in place of the
  // downloads list.
  await desk.shown();

  // A file that isn't there costs neither the page nor what was typed into it.
  await page.getByText('Gone').click({ button: 'right' });
  await application.press('Save link as…');
  await application.press('Save');
  await desk.announced('gone.txt: Interrupted · The site did not send this file (404).');
  isBack = true;
  await ui.getByRole('button', { name: 'Try again gone.txt' }).click();
  await desk.announced('gone.txt: Downloaded');
  expect(await readFile(join(folder, 'gone.txt'), 'utf8')).toBe('back');
  expect(await text.inputValue()).toBe('recieve');
  await ui.getByRole('button', { name: 'Close downloads' }).click();
  await desk.shown();

  await page.getByText('Notes').click({ button: 'right' });
  await application.press('Open link in new Orvanta tab');
  await ui.getByRole('tab', { name: 'Notes', selected: true }).waitFor();
});

test('an article is read in a window of its own and shared as a QR code', async ({ desk }) => {
  const { application } = desk;
  await using site = await startTestSite({ '/': ARTICLE });
  // The query has an `&`, a character that would come out changed if the address were escaped on
  // its way into the code.
  const page = await desk.visit(`${site.origin}/?a=1&b=2`);
  // 'Menu' is plain text, neither link nor field, so the right click brings up the items for the
  // page as a whole.
  async function choose(item: string): Promise<void> {
    await page.getByText('Menu').click({ button: 'right' });
    await application.press(item);
  }

  await choose('Create QR code for this page');
  const code = await desk.find('QR code');
  const image = await loadImage((await code.locator('img[src]').getAttribute('src')) ?? '');
  const canvas = createCanvas(image.width, image.height).getContext('2d');
  canvas.drawImage(image, 0, 0);
  const { data, width, height } = canvas.getImageData(0, 0, image.width, image.height);
  // jsQR takes raw RGBA pixels and returns null when it finds no code; `?.` turns that into a
  // failed comparison instead of a thrown error.
  expect(jsQR.default(data, width, height)?.data).toBe(page.url());
  // The window may be gone before it has said that it had the key.
  await code
    .locator('body')
    .dispatchEvent('keydown', { key: 'Escape' })
    .catch(() => {});
  // Down to the application's window alone, so the next tool starts from the same state as the
  // first.
  await eventually(async () => expect(await application.windows()).toHaveLength(1));

  await choose('Open in Reading Mode');
  // The article's own title is 'Otters', which doesn't contain this text, so the search can't
  // return the tab it came from.
  const reader = await desk.find('On otters · ');
  await reader.getByText('A. Writer · ').waitFor();
  // Compares the markup, not the text: the link must have lost both `href` and `onclick`, and the
  // image must be gone with its `onerror`.
  expect(await reader.locator('main p').last().innerHTML()).toBe('<a>Trap</a>');
  expect(await reader.locator('main p').first().innerText()).toBe('Look at these.');
  await reader.getByRole('button', { name: 'Read aloud' }).click();
  // Whichever this machine has; the engine knows its voices only after a moment.
  await reader.locator('.is-spoken').or(reader.getByText('has no voice')).first().waitFor();
  await reader.getByRole('button', { name: 'Appearance' }).click();
  await reader.getByRole('button', { name: 'Increase text size' }).click();
  await eventually(async () =>
    expect(
      await desk.ui.evaluate(() => window.orvanBrowser?.getUiPreference?.('readingModePreferences')),
    ).toContain('"z":"22"'),
  );
});

test('find searches the conversation of a task, and leaves what is being written below it', async ({
  desk,
  service,
}) => {
  const { ui } = desk;
  service.reply('planConversationTurn', ({ facts }) => answeredPlan(facts, 'Otters are **ot**ters.'));
  await say(ui, 'What is an otter?', 'start-command');
  await ui.getByLabel('Give feedback on this answer').waitFor();
  // The typing that follows goes to whatever has the focus, so the command field must have it
  // first.
  await ui.locator('#command:focus').waitFor();
  await ui.keyboard.type('Otters');
  await ui.keyboard.press('Control+f');
  const bar = await desk.find('Find in page');
  await bar.locator('input:focus').fill('otter');
  // One match in the question, and two in the answer, where the second runs across the end of the
  // bold 'ot'. The 'Otters' in the command field would make it four, so what is being written is
  // not counted.
  await bar.getByText('1/3').waitFor();
  expect(await ui.inputValue('#command')).toBe('Otters');

  await ui.getByRole('button', { name: 'Back to home' }).click();
  // The conversation is part of the window itself, so its highlights are in the registry of `ui`
  // and have to go when it is left.
  await eventually(async () => expect(await ui.evaluate(() => CSS.highlights.size)).toBe(0));
});

test('a page that objects to being left stays until the person lets it go', async ({ desk }) => {
  const { application, ui } = desk;
  await using site = await startTestSite({
    '/': '<title>Draft</title><textarea></textarea><a href="/next">On</a><script>onbeforeunload = (event) => event.preventDefault()</script>',
    '/next': '<title>Next</title>',
  });
  const page = await desk.visit(`${site.origin}/`);
  // Without a listener the automation library would answer in the person's place.
  page.on('dialog', () => {});
  // Chromium asks before leaving only if the person has interacted with the page. Without this
  // click and the typing, the `beforeunload` handler would have no effect.
  await page.getByRole('textbox').click();
  await page.keyboard.type('unsaved');
  async function leaveAnd(answer: string): Promise<void> {
    // The click is put off with a timer so that `evaluate` can return first. Clicked directly, the
    // link could bring up the dialog while the call is still running, and the test would wait for
    // it without ever giving the answer.
    await page.evaluate(() => void setTimeout(() => document.links[0]?.click()));
    await eventually(async () => expect(await application.readDialog()).toContain('Draft is asking you'));
    await application.press(answer);
    // Waits for the dialog to go, so that a second call can't mistake the old question for its
    // own.
    await eventually(async () => expect(await application.readDialog()).toBe(''));
  }

  await leaveAnd('Stay');
  expect(await page.getByRole('textbox').inputValue()).toBe('unsaved');
  await leaveAnd('Leave page');
  await ui.getByRole('tab', { name: 'Next', selected: true }).waitFor();
});

test('the History page searches, deletes and clears, closed tabs included', async ({ desk }) => {
  const { ui } = desk;
  await using site = await startTestSite({ '/a': '<title>Apples</title>', '/b': '<title>Bread</title>' });
  for (const [path, name] of [
    ['/a', 'Apples'],
    ['/b', 'Bread'],
  ] as const) {
    await desk.visit(`${site.origin}${path}`);
    // The history is searched by title later, so the application must know each page's title
    // before its tab is closed.
    await ui.getByRole('tab', { name, selected: true }).waitFor();
  }
  await ui.evaluate(async () => {
    const pages = (await window.orvanBrowser?.listPages?.())?.pages ?? [];
    for (const { id } of pages) await window.orvanBrowser?.closePage?.(id);
  });
  const closedTabs = async () =>
    (await ui.evaluate(() => window.orvanBrowser?.getRecentlyClosed?.()))?.entries;
  expect(await closedTabs()).not.toEqual([]);

  // The page doesn't keep the address it was asked for, so it is recognised by `route=history`
  // instead.
  const history = await desk.visit('orvanta://history', 'route=history');
  const shows = (titles: string[]) =>
    eventually(async () => expect(await history.locator('li b').allTextContents()).toEqual(titles));
  // Latest visit first: Bread was opened after Apples.
  await shows(['Bread', 'Apples']);
  await history.getByRole('searchbox').fill('appl');
  await shows(['Apples']);
  // Playwright refuses to act when a locator matches several elements, so this works only while
  // the search leaves a single entry.
  await history.getByRole('checkbox').check();
  await history.getByRole('button', { name: 'Delete' }).click();
  await history.getByText('No matching history.').waitFor();
  // The search outlasts the deletion, which is why the page spoke of no match. Emptying it shows
  // that Bread was left alone.
  await history.getByRole('searchbox').fill('');
  await shows(['Bread']);
  await history.getByRole('button', { name: 'Clear browsing history' }).click();
  await history.getByRole('button', { name: 'Clear history' }).click();
  await history.getByText('No browsing history yet.').waitFor();
  expect(await closedTabs()).toEqual([]);
});
