/*
 * Checks on a running engine that tabs, their history, texts, scroll places, cookies and storage
 * come back after a closed window, a crash, a lost engine or a change of profile. A test usually
 * brings a page into some state, waits until the files on the disk tell of it, breaks something
 * off and then polls what came back. That wait matters: what wasn't noted before the break can't
 * return. Tests that begin with saved tabs write the session file before they open a window and
 * restore. Each test has a site and a stage of its own, and gives them up in reverse order at its
 * end.
 */
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';

import { pause } from '#common/schedule.ts';
import { startTestSite, type TestPage } from '#shell/testing/test-site.ts';
import type { Tab } from '../contract.ts';
import { crash, sendForm, TAB_AREA, type TestTabs, tabsOnOneEngine } from '../testing/open-test-tabs.ts';
import type { BrowserSessionState } from './saved-session.ts';

const openTestTabs = tabsOnOneEngine();

/**
 * Worked out anew at each call, because the folder belongs to the profile that is active at that
 * moment.
 */
const sessionFile = ({ profile }: TestTabs) =>
  join(profile.activeProfileRoot(), 'data', 'browser-session.json');
/**
 * Reads the file as it is now and fails while there is none, so callers that may come too early
 * turn the failure into an empty list.
 */
const saved = async (stage: TestTabs): Promise<BrowserSessionState> =>
  JSON.parse(await readFile(sessionFile(stage), 'utf8'));
const savedIds = async (stage: TestTabs) => (await saved(stage)).tabs.map(({ tabId }) => tabId);

// The file holds five tabs of different kinds. What loads by itself, what waits until it is shown
// and what must not be sent again is told apart by the site's list of requests.
test('saved tabs are listed at once, keep their places and spaces, and are never saved over', async () => {
  await using site = await startTestSite();
  await using stage = await openTestTabs();
  const { host, tabs } = stage;
  // The id is also the path, so that a request for /deferred shows at once which tab has loaded.
  const at = (tabId: string, more = {}) => ({ tabId, url: `${site.origin}/${tabId}`, ...more });
  // The numbers by Space are places in the list above, counted from 0: 3 is "last" in the Space
  // "work", and 1 is "elsewhere", which belongs to no Space.
  const session = {
    version: 4,
    tabs: [
      at('put-away', { minimized: true, title: 'Put away' }),
      at('elsewhere', { active: true, taskOwnerId: 'task' }),
      at('deferred', { deferred: true, title: 'Deferred', spaceId: 'work' }),
      at('last', { spaceId: 'work' }),
      at('app', { minimized: true, savedAppLaunch: true }),
    ],
    activeSpaceId: 'work',
    lastActivePageBySpace: { work: 3, global: 1 },
  };
  await mkdir(dirname(sessionFile(stage)), { recursive: true });
  await writeFile(sessionFile(stage), JSON.stringify(session));

  const window = await stage.openWindow();
  // This tab exists before the saved ones have been read. Saving now would leave it alone in the
  // file and lose the other five, so the file must stay as it was.
  const early = await host.create({ url: `${site.origin}/early`, activate: false });
  tabs.saveTabs();
  expect(await saved(stage)).toEqual(session);

  tabs.restoreBrowserSessionState(window);
  // "put-away" comes first in the file but goes behind everything else, even the early tab. "app"
  // is minimized too, yet keeps its place, as it was launched as a saved app.
  const order = ['elsewhere', 'deferred', 'last', 'app', early.id, 'put-away'];
  // As the window's page does first.
  await host.getSurfacePresentation();
  const { pages } = await host.listPages();
  expect(pages.map(({ id }) => id)).toEqual(order);
  // The one on screen, though another window was in another Space last.
  expect(pages.filter(({ active }) => active)).toMatchObject([{ id: 'elsewhere' }]);
  expect(pages.filter(({ minimized }) => minimized)).toMatchObject([{ id: 'app' }, { title: 'Put away' }]);
  // Without a Space, the remembered place 1 leads back to "elsewhere".
  expect(await host.setActiveSpace(null)).toMatchObject({ pageId: 'elsewhere' });
  // None of them has a view yet, and none is lost for that.
  expect(await savedIds(stage)).toEqual(order);
  // The address belongs to a tab that hasn't loaded yet. It has to be found there instead of being
  // opened a second time.
  expect(await host.open({ url: `${site.origin}/last`, reuseExactUrl: true })).toMatchObject({ id: 'last' });
  // From here on the tab shows the answer to a form, which the later steps must not ask for again
  // by themselves.
  await sendForm(await stage.loaded(`${site.origin}/last`));

  await window.destroy();
  // The tab opened by its address is now the active one, and the session file has to say so once
  // the window has gone.
  expect((await saved(stage)).tabs.filter(({ active }) => active)).toMatchObject([{ tabId: 'last' }]);
  await stage.openWindow();
  // Nobody shows this tab or "app" here: they load by themselves in the new window, and "app"
  // stays minimized while it does.
  expect(await stage.loaded(`${site.origin}/elsewhere`)).toMatchObject({
    id: 'elsewhere',
    taskOwnerId: 'task',
  });
  expect(await stage.loaded(`${site.origin}/app`)).toMatchObject({ id: 'app', minimized: true });
  expect((await host.listPages()).pages.map(({ id }) => id)).toEqual(order);
  // These two wait until somebody shows them, so not even the second window has asked the site for
  // them.
  expect(site.requests.filter(({ url }) => url === '/deferred' || url === '/put-away')).toEqual([]);

  // What answered a form may be another page without it.
  const last = async () => (await host.listPages()).pages.find(({ id }) => id === 'last');
  await expect.poll(last).toMatchObject({ discarded: true, loadState: { phase: 'form-answer' } });
  // Showing the tab offers a way to recover it, but loads nothing.
  await host.show({ id: 'last', resumeOverlay: true });
  expect(await last()).toMatchObject({ discarded: true, loadState: { recoveryRequired: true } });
  // The two requests are the first visit and the form that was sent. A third would mean that the
  // restart or the showing had asked again.
  expect(site.requests.filter(({ url }) => url === '/last')).toHaveLength(2);
  // Only this explicit reload brings the page back.
  await host.navigate({ id: 'last', navigation: 0, action: 'reload' });
  await stage.loaded(`${site.origin}/last`);

  // The window is still open, so changing the profile has to fail outright instead of pulling the
  // storage away from under its tabs.
  const switchProfile = () => stage.profile.activateLocalProfile(`user_${'1'.repeat(24)}`);
  expect(switchProfile).toThrow('Close the active browser profile before switching accounts.');
});

// The tab is followed through a restore, a step back, closing, reopening and a step forward. Its
// place in the history and the state that scripts had stored there have to survive each of them.
test('a tab comes back between the pages it was on, and one of our own pages as what it was', async () => {
  // The page writes its history state into its title, which the test can read from outside. A
  // title of {"step":2} proves that the second entry came back with its state, not just its
  // address.
  const tellsState = '<script>document.title = JSON.stringify(history.state)</script>';
  await using site = await startTestSite({ '/first': tellsState, '/second': tellsState });
  // The test site also plays the origin of the program's own pages, so that a request with
  // route=history shows which of them was opened.
  await using stage = await openTestTabs({ uiOrigin: site.origin });
  const { host, tabs } = stage;
  const at = (path: string) => ({ url: `${site.origin}${path}`, title: '' });
  const [first, second] = [1, 2].map((step) => ({ state: JSON.stringify({ step }) }));
  // The current entry is counted from 0, so 1 means /second, with /first behind it and /third
  // ahead.
  const history = {
    entries: [{ ...at('/first'), ...first }, { ...at('/second'), ...second }, at('/third')],
    current: 1,
  };
  /** The page's scripts have found what they had kept. */
  const hasState = (tab: Tab, kept = first) => expect.poll(() => tab.view.state.title).toBe(kept?.state);
  const own = { tabId: 'own', url: 'orvanta://history' };
  const session = { version: 5, tabs: [{ tabId: 'steps', ...at('/second'), history }, own] };
  await mkdir(dirname(sessionFile(stage)), { recursive: true });
  await writeFile(sessionFile(stage), JSON.stringify(session));
  const window = await stage.openWindow();
  tabs.restoreBrowserSessionState(window);
  const show = async (id: string) => void (await host.show({ id, resumeOverlay: true }));

  await show('own');
  const isHistory = { internal: true, url: own.url, title: 'History', discarded: false };
  expect((await host.listPages()).pages).toMatchObject([{ id: 'steps' }, isHistory]);
  await expect.poll(() => site.requests.some(({ url }) => url?.includes('route=history'))).toBe(true);

  await show('steps');
  await hasState(await stage.loaded(at('/second').url), second);
  // The tab is closed on /first later on, so it must reopen there and not on /second, where the
  // file had it at the start.
  await host.navigate({ id: 'steps', action: 'back' });
  await hasState(await stage.loaded(at('/first').url));
  await host.closePage('steps');
  await host.reopenRecentlyClosed(0);
  // Reopening only tells the window what to open. The test plays the window's part and hands that
  // to create further down, which leaves a gap in which the tab is neither open nor offered.
  const [closed] = stage.pushed(window, 'reopenTab');
  // Whoever quits before it is open finds it among the closed ones, though it isn't offered a second time now.
  expect((await host.getRecentlyClosed()).entries).toEqual([]);
  // With a single tab left, this changes no order. The file that is read next must still hold the
  // closed tab.
  await host.reorderPages(['own']);
  const stillClosed = [{ snapshot: { returning: { tabId: 'steps' } } }];
  expect(await saved(stage)).toMatchObject({ tabs: [own], recentlyClosed: stillClosed });
  const { id } = await host.create(closed);
  // Once the tab is open it leaves the closed ones, or a restart would bring it back in two
  // places.
  expect(await saved(stage)).toMatchObject({ tabs: [own, { tabId: id }], recentlyClosed: [] });
  await hasState(await stage.loaded(at('/first').url));
  // What lay ahead must be kept through closing as well, with its state, not only what lay behind.
  await host.navigate({ id, action: 'forward' });
  const again = await stage.loaded(at('/second').url);
  await hasState(again, second);
  // The view hears of its place in the history a moment after the page has come.
  await expect
    .poll(() => tabs.browserViewState(again))
    .toMatchObject({ canGoBack: true, canGoForward: true });
  const savedTabs = async () => (await saved(stage)).tabs;
  // The saved place has to follow the step forward: 1 is /second again.
  await expect.poll(savedTabs).toMatchObject([own, { history: { current: 1 } }]);

  // The UI has put up a card in its place.
  const card = await host.beginSurfacePresentation({ tabId: id, documentKind: 'error', mode: 'renderer' });
  await host.commitSurfacePresentation({ token: card.token });
  // While the card covers the page, the tab still counts as the active one in the file, and the
  // window keeps the page's title.
  await expect.poll(savedTabs).toMatchObject([own, { tabId: id, active: true }]);
  expect(window.state.title).toBe(again.view.state.title);

  await host.clearHistory();
  // Clearing the history has to reach the tab that is open too: it can go neither back nor forward
  // afterwards, although /first and /third were there.
  await expect
    .poll(() => tabs.browserViewState(again))
    .toMatchObject({ canGoBack: false, canGoForward: false });
});

// Two blank tabs are opened and only the second gets a text, so the saved list shows that the text
// alone makes a blank tab worth keeping.
test('a new tab comes back with what was typed into the address box for it, and not without', async () => {
  await using stage = await openTestTabs();
  const { host } = stage;
  const window = await stage.openWindow();
  stage.tabs.restoreBrowserSessionState(window);
  await host.create({ url: 'about:blank', addressEntry: true });
  const { id } = await host.create({ url: 'about:blank', addressEntry: true });
  await host.keepTypedAddress(id, 'half a wor');
  // The file may not exist yet at the first look. That counts as an empty list, and the poll goes
  // on.
  await expect.poll(() => savedIds(stage).catch(() => [])).toEqual([id]);

  await window.destroy();
  await stage.openWindow();
  const typed = async () => (await host.listPages()).pages.map((page) => [page.id, page.typedAddress]);
  await expect.poll(typed).toEqual([[id, 'half a wor']]);
  // Whether showing succeeds doesn't matter here. The check that follows is about the text that
  // the tab still holds.
  await host.show({ id, resumeOverlay: true }).catch(() => {});
  await expect.poll(() => stage.tabs.get(id)?.typedAddress).toBe('half a wor');
  await host.keepTypedAddress(id, '');
  // Emptying the address box takes away the only reason to keep the tab, so it leaves the file
  // though it is still open.
  await expect.poll(() => savedIds(stage)).toEqual([]);
});

test('an empty tab comes back for what was written beside it', async () => {
  await using stage = await openTestTabs();
  const { host, tabs } = stage;
  const window = await stage.openWindow();
  tabs.restoreBrowserSessionState(window);
  await host.create({ url: 'about:blank', addressEntry: true });
  const { id } = await host.create({ url: 'about:blank', addressEntry: true });
  // The window names the tabs that have something written beside them. The first blank tab isn't
  // among them and must not be saved.
  tabs.noteWrittenBeside(window, [id]);
  await expect.poll(() => savedIds(stage).catch(() => [])).toEqual([id]);

  await window.destroy();
  const next = await stage.openWindow();
  await expect.poll(async () => (await host.listPages()).pages.map((page) => page.id)).toEqual([id]);
  // Also before its window has taken the text.
  await host.create({ url: 'about:blank', addressEntry: true });
  // The new window hasn't named any tabs yet, and that silence must not count as "nothing
  // written". The tab goes only when the window gives an empty list.
  expect(await savedIds(stage)).toEqual([id]);
  tabs.noteWrittenBeside(next, []);
  await expect.poll(() => savedIds(stage)).toEqual([]);
});

// Putting the text back fires the page's input handler, which reloads the page or leads it away.
// The text has to outlast that, but must end with the visit to which it belongs.
test('a text comes back however often its page loads at first, and not with a later visit', async () => {
  /** What the page does when it comes back, each time that it is asked for. */
  const scripts = [
    '',
    'letter.oninput = () => location.reload()',
    'letter.oninput = () => (location.href = "/sign-in")',
    // It never gets as far as to show its field.
    'letter.remove()',
  ];
  // Every request for the letter takes the next script: the empty one for the first visit, then
  // the three unruly ones while the tab comes back. After that the list is used up and the pages
  // behave.
  await using site = await startTestSite({
    '/letter': (_, response) =>
      response.end(
        `<!doctype html><textarea id="letter"></textarea><script>${scripts.shift() ?? ''}</script>`,
      ),
    '/sign-in': '<script>onload = () => setTimeout(() => (location.href = "/letter"))</script>',
  });
  await using stage = await openTestTabs();
  const { host } = stage;
  const window = await stage.openWindow();
  const url = `${site.origin}/letter`;
  const { id } = await host.create({ url, bounds: TAB_AREA });
  const written = await stage.loaded(url);
  await written.view.evaluate('letter.focus()');
  await written.view.insertText('Dear Sam, thank you');
  await expect.poll(stage.leftPages).toContain('Dear Sam');
  await host.closePage(id);
  await host.reopenRecentlyClosed(0);
  const again = await host.create(stage.pushed(window, 'reopenTab')[0]);
  // Taken by its id without waiting for the page, which is about to load several times over.
  const tab = stage.tabs.get(again.id ?? '') as Tab;
  const text = () => tab.view.evaluate('document.getElementById("letter")?.value');

  // An empty list proves that the page has been through its reload, its detour by /sign-in and the
  // load that removes its field.
  await expect.poll(() => scripts).toEqual([]);
  await stage.loaded(url);
  // Shift writes nothing, but it is a key pressed by the person. The reload after it must still
  // bring back the text that the last load had no field for.
  await tab.view.press({ key: 'Shift' });
  await host.navigate({ id: tab.id, action: 'reload' });
  await expect.poll(text).toBe('Dear Sam, thank you');

  await tab.view.press({ key: 'Shift' });
  // Going elsewhere and then to the same address anew is another visit, neither Back nor a reload,
  // so the field has to be empty.
  for (const next of [`${site.origin}/other`, url]) {
    await tab.view.evaluate(`void (location.href = '${next}')`);
    await stage.loaded(next);
  }
  expect(await text()).toBe('');
});

// In the first case the connection breaks at once, in the second the page stays on its way for
// good. The tab's current address has no page in either, while the text belongs to the entry
// before it.
test.each([
  ['is down', ({ socket }) => void socket.destroy()],
  ['never answers', () => {}],
] as [string, TestPage][])(
  'a text is there again with Back from a site that %s, also after a restart and in a closed tab',
  async (_, answer) => {
    const letter = '<!doctype html><textarea id="letter"></textarea>';
    await using site = await startTestSite({ '/letter': letter, '/next': answer });
    await using stage = await openTestTabs();
    const { host, tabs } = stage;
    const window = await stage.openWindow();
    tabs.restoreBrowserSessionState(window);
    const [url, next] = [`${site.origin}/letter`, `${site.origin}/next`];
    const { id, view } = await stage.open(url);
    await view.evaluate('letter.focus()');
    await view.insertText('Dear Sam, thank you');
    await expect.poll(stage.leftPages).toContain('Dear Sam');
    // Counts at least this many requests rather than exactly as many, since a broken connection
    // may be tried again.
    const asked = (times: number) =>
      expect
        .poll(() => site.requests.filter(({ url }) => url === '/next').length)
        .toBeGreaterThanOrEqual(times);
    // Its window is gone before the site answers.
    host.open({ id, url: next }).catch(() => {});
    // The request has to be out before the window closes, or the tab might be saved as still being
    // on the letter.
    await asked(1);

    const profileId = stage.profile.activeLocalProfileId ?? '';
    await window.destroy();
    // The other profile can be opened only after the tabs of this one have gone.
    await expect.poll(() => tabs.all()).toEqual([]);
    // Going to another profile and back plays the restart: the tabs have to come from the disk
    // again.
    await stage.openProfile(`user_${'1'.repeat(24)}`);
    await stage.openProfile(profileId);
    const later = await stage.openWindow();
    // A second request shows that the tab came back on the address that failed, not on the letter.
    // The third, further down, shows the same for the reopened tab.
    await asked(2);

    await host.closePage(id);
    await host.reopenRecentlyClosed(0);
    const again = await host.create(stage.pushed(later, 'reopenTab')[0]);
    await asked(3);
    await host.navigate({ id: again.id, action: 'back' });
    // Back has to find the entry of the letter together with its text, although that page was last
    // seen two returns ago.
    const back = await stage.loaded(url);
    await expect.poll(() => back.view.evaluate('letter.value')).toBe('Dear Sam, thank you');
  },
);

test('whoever writes on in a page that came back, before all of it has loaded, goes on behind what stood there', async () => {
  // Already fulfilled, so that the picture doesn't hold up the first visit. Before the tab is
  // reopened, an open promise takes its place and keeps the page from finishing its load.
  let pictureArrives = Promise.resolve();
  await using site = await startTestSite({
    '/letter':
      '<!doctype html><input id="subject"><p id="letter" contenteditable></p><img src="/picture" alt="">',
    '/picture': (_, response) => void pictureArrives.then(() => response.end()),
  });
  await using stage = await openTestTabs();
  const { host } = stage;
  const window = await stage.openWindow();
  const url = `${site.origin}/letter`;
  const { id, view } = await stage.open(url);
  for (const [field, text] of [
    ['subject', 'Our garden'],
    ['letter', 'Dear Sam'],
  ]) {
    await view.evaluate(`${field}.focus()`);
    await view.insertText(text ?? '');
    await expect.poll(stage.leftPages).toContain(text);
  }
  await host.closePage(id);

  const picture = Promise.withResolvers<void>();
  pictureArrives = picture.promise;
  await host.reopenRecentlyClosed(0);
  const again = await host.create(stage.pushed(window, 'reopenTab')[0]);
  const tab = stage.tabs.get(again.id ?? '') as Tab;
  const texts = () =>
    tab.view.evaluate('[document.querySelector("#subject")?.value, document.querySelector("p")?.innerText]');
  // Both fields are there but still empty, which is the moment that this test is about: the page
  // can be used, yet nothing has been put back.
  await expect.poll(texts).toEqual(['', '']);
  await tab.view.evaluate('subject.focus()');
  await tab.view.press({ key: 'End' });
  // Using a field brings back that field's text ahead of the others. The letter stays empty until
  // the person gets there.
  await expect.poll(texts).toEqual(['Our garden', '']);
  await tab.view.evaluate('letter.focus()');
  await tab.view.press({ key: 'End' });
  await expect.poll(texts).toEqual(['Our garden', 'Dear Sam']);
  // The new words must land behind the old ones. Written into an empty field, they would leave
  // only ", thank you".
  await tab.view.insertText(', thank you');
  await expect.poll(stage.leftPages).toContain('Dear Sam, thank you');
  picture.resolve();
  await stage.loaded(url);
  // Now that the load is complete, the usual return of texts must neither put "Dear Sam" over the
  // longer text nor add it again.
  expect(await texts()).toEqual(['Our garden', 'Dear Sam, thank you']);
});

test('whoever writes in a page that came back, while its scripts are still on their way, goes on behind what stood there', async () => {
  let scriptArrives = Promise.resolve();
  // The script stands behind the fields and blocks the parser, so the fields can be used while the
  // document isn't complete. Its listener copies the subject into the title.
  await using site = await startTestSite({
    '/letter':
      '<!doctype html><input id="subject"><textarea id="letter"></textarea><script src="/script"></script>',
    '/script': (_, response) =>
      void scriptArrives.then(() => response.end('subject.oninput = () => (document.title = subject.value)')),
  });
  await using stage = await openTestTabs();
  await stage.openWindow();
  const url = `${site.origin}/letter`;
  const tab = await stage.open(url);
  const { view } = tab;
  for (const [field, text] of [
    ['subject', 'Our garden'],
    ['letter', 'Dear Sam'],
  ]) {
    await view.evaluate(`${field}.focus()`);
    await view.insertText(`${text}`);
    await expect.poll(stage.leftPages).toContain(text);
  }

  const script = Promise.withResolvers<void>();
  scriptArrives = script.promise;
  await crash(stage, tab);
  // Isn't awaited here, because the reload can't finish before the script is released below.
  const isBack = stage.tabs.reloadBrowserPage(tab);
  await expect.poll(() => view.evaluate('document.querySelector("#letter")?.value')).toBe('');
  await view.evaluate('letter.focus()');
  // A single letter typed into the empty field has to end up behind the text that is put in before
  // it: "Dear Sam" and "!" make "Dear Sam!".
  await view.press({ key: '!' });
  const texts = () => view.evaluate('[subject.value, letter.value]');
  // The subject is still empty: no one has used it, so it waits for the page's scripts.
  await expect.poll(texts).toEqual(['', 'Dear Sam!']);
  script.resolve();
  await isBack;
  // Only the script's listener sets this title. It proves that the subject was put back after the
  // script had come, with an event that the page could hear.
  await expect.poll(() => view.state.title).toBe('Our garden');
  expect(await texts()).toEqual(['Our garden', 'Dear Sam!']);
  await expect.poll(stage.leftPages).toContain('Dear Sam!');
});

test('a page comes back where the person was reading, also when its editor shows what is put back there', async () => {
  // The editor takes a paste by itself and scrolls to itself twice, at once and again in a timer.
  // A place that was put back just once would be lost to the second time.
  await using site = await startTestSite({
    '/post': `<!doctype html><main style="height: 300px; overflow: auto"><div id="editor" contenteditable></div>
      <p style="height: 3000px">News</p></main><p style="height: 3000px">More</p><script>
      editor.onpaste = (event) => {
        event.preventDefault();
        const text = event.clipboardData.getData('text/plain');
        editor.scrollIntoView();
        setTimeout(() => {
          editor.textContent = text;
          editor.scrollIntoView();
        });
      }</script>`,
  });
  await using stage = await openTestTabs();
  await stage.openWindow();
  const url = `${site.origin}/post`;
  const tab = await stage.open(url);
  const { view } = tab;
  await view.evaluate('editor.focus()');
  await view.insertText('Dear Sam, thank you');
  await view.press({ key: 'Shift' });
  await view.evaluate('scrollTo(0, 1234); document.querySelector("main").scrollTo(0, 567)');
  // The kept text tells of the fields first, then of the document's place, then of its parts. The
  // s flag lets the dots run across lines.
  await expect.poll(stage.leftPages).toMatch(/Dear Sam.*1234.*567/s);

  await crash(stage, tab);
  await stage.tabs.reloadBrowserPage(tab);
  await stage.loaded(url);
  const shown = () =>
    view.evaluate('[editor.textContent, scrollY, document.querySelector("main").scrollTop]');
  // Two places count: 1234 is how far the document was scrolled, and 567 is the same for the box
  // inside it that scrolls by itself.
  await expect.poll(shown).toEqual(['Dear Sam, thank you', 1234, 567]);
});

test('a PDF is where the person was reading when they come back to it at last, however often it has loaded unseen', async () => {
  // The numbers of the page objects in the PDF, which begin at 3 because 1 is the catalog and 2
  // the list of pages. Six pages of 800 units make it long enough to scroll to 1234.
  const pages = [3, 4, 5, 6, 7, 8];
  const PDF = `%PDF-1.1
1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj
2 0 obj<</Type/Pages/Kids[${pages.map((page) => `${page} 0 R`).join(' ')}]/Count ${pages.length}>>endobj
${pages.map((page) => `${page} 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 600 800]>>endobj`).join('\n')}
trailer<</Root 1 0 R>>`;
  await using site = await startTestSite({
    '/lease.pdf': (_, response) =>
      void response.writeHead(200, { 'content-type': 'application/pdf' }).end(PDF),
    '/news': 'News',
  });
  await using stage = await openTestTabs();
  let window = await stage.openWindow();
  stage.tabs.restoreBrowserSessionState(window);
  const url = `${site.origin}/lease.pdf`;
  const { id } = await stage.open(url);
  // The engine's viewer shows the pages in a frame of its own, which comes late.
  const inPages = async (script: string) => {
    // Looked up at each call, since the viewer's frame comes late and a restart makes new ones.
    // The frame is known by having a parent and the same address as the document; without it the
    // result is undefined, and the polls try again.
    const frames = stage.tabs.all().find((tab) => tab.id === id)?.view.frames ?? [];
    const pagesFrame = frames.find((frame) => frame.parent && frame.url === url);
    return pagesFrame?.evaluate(script).catch(() => undefined);
  };
  await expect
    .poll(async () => {
      // The viewer goes to the first page when all of them are there.
      await inPages('scrollTo(0, 1234)');
      return stage.leftPages();
    })
    .toContain('1234');
  // The other page covers the PDF, so that both restarts load it out of sight.
  await stage.open(`${site.origin}/news`);

  // Two restarts in a row: a place that the first one lost while unseen would not be there for the
  // second to save.
  for (const _ of ['today', 'tomorrow']) {
    await window.destroy();
    window = await stage.openWindow();
    // Gives "complete" only if the page is hidden as well as loaded. A visible one gives false,
    // and the test would fail here.
    await expect.poll(() => inPages('document.hidden && document.readyState')).toBe('complete');
    // Hours pass, and the page has looked at its clock again.
    await inPages(`{ const now = Date.now; Date.now = () => now() + 3_600_000; }
      new Promise((resolve) => setTimeout(resolve, 2_000))`);
  }
  await stage.host.show({ id, resumeOverlay: true });
  // Only now does somebody see the pages, and the place from before both restarts has to be
  // reached.
  await expect.poll(() => inPages('scrollY')).toBe(1234);
});

test('a text outlasts a visit out of sight, where its editor takes it and draws nothing, and can be written on', async () => {
  // The title is set as soon as the editor gets the text, but the text is drawn in an animation
  // frame, which a hidden page doesn't get. The two together show a text that was taken and isn't
  // visible.
  await using site = await startTestSite({
    '/letter': `<!doctype html><div id="editor" contenteditable><p><br></p></div><input id="day" type="date"><script>
      editor.onpaste = (event) => {
        event.preventDefault();
        document.title = event.clipboardData.getData('text/plain');
        requestAnimationFrame(() => (editor.firstChild.textContent = document.title));
      }</script>`,
    '/news': 'News',
  });
  await using stage = await openTestTabs();
  await stage.openWindow();
  const url = `${site.origin}/letter`;
  const tab = await stage.open(url);
  const { id, view } = tab;
  await view.evaluate('editor.focus()');
  await view.insertText('Dear Sam');
  await expect.poll(stage.leftPages).toContain('Dear Sam');
  await stage.open(`${site.origin}/news`);
  const loadAgain = async () => {
    await crash(stage, tab);
    await stage.tabs.reloadBrowserPage(tab);
    // The title, and not the load, tells that the text has been handed to the editor again.
    await expect.poll(() => view.state.title).toBe('Dear Sam');
  };

  await loadAgain();
  // The page tells of everything once more.
  await view.evaluate(`day.value = '2031-05-06';
    day.dispatchEvent(new Event('input', { bubbles: true, composed: true }))`);
  // The changed date makes the page report its fields while the editor looks empty. That report
  // must not replace "Dear Sam" with nothing, which the second crash then puts to the test.
  await expect.poll(stage.leftPages).toContain('2031-05-06');
  expect(await view.evaluate('editor.textContent')).toBe('');
  await loadAgain();
  await stage.host.show({ id, resumeOverlay: true });
  await expect.poll(() => view.evaluate('editor.textContent')).toBe('Dear Sam');
  await view.focus();
  // The letter has to land at the end of the text, so the caret must be right as well as the
  // words.
  await view.press({ key: '!' });
  await expect.poll(() => view.evaluate('editor.textContent')).toBe('Dear Sam!');
});

// The form is sent with one set of choices and corrected after Back. The crash must bring back the
// corrected set, not the one that the site was sent.
test('choices that were corrected after Back come back so', async () => {
  const form = `<!doctype html><form action="/next"><select><option>None<option>East<option>West</select>
    <input type="checkbox" id="tea"><input type="checkbox" id="milk"><button>Next</button></form>`;
  await using site = await startTestSite({ '/order': form });
  await using stage = await openTestTabs();
  const { host } = stage;
  await stage.openWindow();
  const url = `${site.origin}/order`;
  const tab = await stage.open(url);
  const { view } = tab;
  // Check boxes give true or false; the select and the button have no checked state and give their
  // values. The button's is empty, which explains the last entry of each list.
  const chosen = () =>
    view.evaluate('[...document.forms[0].elements].map((one) => one.checked ?? one.value)');
  // Uses keys as a person would: a letter picks the option that begins with it, and a space turns
  // a check box on or off.
  const put = async (key: string, field: string) => {
    await view.evaluate(`document.querySelector('${field}').focus()`);
    await view.press({ key });
  };
  await view.focus();
  await put('W', 'select');
  await put(' ', '#tea');
  await put(' ', '#milk');
  await expect.poll(stage.leftPages).toContain('West');
  await put('Enter', 'button');
  // None of the fields has a name, so the form sends nothing but the bare question mark.
  await stage.loaded(`${site.origin}/next?`);
  await host.navigate({ id: tab.id, action: 'back' });
  await stage.loaded(url);
  await expect.poll(chosen).toEqual(['West', true, true, '']);
  await put('E', 'select');
  await put(' ', '#tea');
  await expect.poll(stage.leftPages).toContain('East');

  await crash(stage, tab);
  await stage.tabs.reloadBrowserPage(tab);
  await stage.loaded(url);
  // "East" and the cleared first box are the corrections. The second box was left alone after Back
  // and has to keep its tick.
  await expect.poll(chosen).toEqual(['East', false, true, '']);
});

// The form's request is held back on the machine first and then let go to an address that doesn't
// answer, which gives both states time to be noted.
test('a form counts as one that may have arrived only once it has left the machine', async () => {
  const order = '<!doctype html><form method="post" action="/silent"><input name="tea"></form>';
  await using site = await startTestSite({ '/order': order, '/silent': () => {} });
  await using stage = await openTestTabs();
  await stage.openWindow();
  const { view } = await stage.open(`${site.origin}/order`);
  const approval = Promise.withResolvers<undefined>();
  const { requests } = stage.shell.partitions.get(view.partition);
  // Only the form's request waits for the approval. Others get undefined at once and go on.
  requests.beforeSend(({ method }) => (method === 'POST' ? approval.promise : undefined));
  await view.evaluate('document.querySelector("input").focus()');
  await view.insertText('Oolong');
  // The timer lets evaluate return before the form is sent, so that the test doesn't hang on a
  // page that is being left.
  await view.evaluate('void setTimeout(() => document.forms[0].requestSubmit())');
  await expect.poll(stage.leftPages).toMatch(/Oolong.*"unanswered": false/s);
  approval.resolve(undefined);
  // The site has the request now and stays silent, so whether the form arrived is open, and the
  // note has to say so.
  await expect.poll(stage.leftPages).toMatch(/Oolong.*"unanswered": true/s);
});

// The tab's history has three entries: the shop, the answer to its form, and the letter. Stepping
// onto the middle one must offer it instead of loading it, from either side.
test('a form’s answer in the past of a tab that came back is loaded only when the person wants that', async () => {
  await using site = await startTestSite({ '/letter': '<!doctype html><textarea id="letter"></textarea>' });
  await using stage = await openTestTabs();
  const { host } = stage;
  const window = await stage.openWindow();
  const [shop, letter] = [`${site.origin}/shop`, `${site.origin}/letter`];
  const { id } = await host.create({ url: shop });
  await sendForm(await stage.loaded(shop));
  await host.open({ id, url: letter });
  await stage.loaded(letter);
  await host.closePage(id);
  await host.reopenRecentlyClosed(0);
  const again = await host.create(stage.pushed(window, 'reopenTab')[0]);
  const { view } = await stage.loaded(letter);
  const text = () => view.evaluate('document.getElementById("letter")?.value');
  await view.evaluate('document.getElementById("letter").focus()');
  await view.insertText('Dear Sam, thank you');

  const go = (action: 'back' | 'forward' | 'reload') => host.navigate({ id: again.id, action });
  const page = async () => (await host.listPages()).pages.find((one) => one.id === again.id);
  const isOffered = { url: shop, discarded: true, loadState: { phase: 'form-answer' } };
  await go('back');
  await expect.poll(page).toMatchObject(isOffered);
  await go('forward');
  await stage.loaded(letter);
  // The offered answer has taken the letter's place for a moment, and the way forward must still
  // bring back what was written there.
  await expect.poll(text).toBe('Dear Sam, thank you');
  await go('back');
  await expect.poll(page).toMatchObject(isOffered);
  await go('back');
  await stage.loaded(shop);
  await go('forward');
  await expect.poll(page).toMatchObject(isOffered);
  const asked = () => site.requests.filter(({ url }) => url === '/shop').map(({ method }) => method);
  // The first two are the visit and the form before the tab was closed. The last is the second
  // step back, onto the shop itself; the three times that the answer was offered have left no
  // request.
  expect(asked()).toEqual(['GET', 'POST', 'GET']);
  // The person asks for the page now. It is loaded with GET, so the form isn't sent a second time.
  await go('reload');
  await stage.loaded(shop);
  expect(asked()).toEqual(['GET', 'POST', 'GET', 'GET']);
  // The reload must not add or cut off entries: the tab is still on the middle one, with the shop
  // behind it and the letter ahead.
  expect(view.state).toMatchObject({ canGoBack: true, canGoForward: true });
});

test('a form’s answer that came back keeps its name, also after Back and Forward', async () => {
  await using site = await startTestSite({ '/order': '<!doctype html><title>Your order</title>' });
  await using stage = await openTestTabs();
  const { host } = stage;
  const window = await stage.openWindow();
  const order = `${site.origin}/order`;
  const { id } = await host.create({ url: order });
  await sendForm(await stage.loaded(order));
  await host.closePage(id);
  await host.reopenRecentlyClosed(0);
  const again = await host.create(stage.pushed(window, 'reopenTab')[0]);
  const page = async () => (await host.listPages()).pages.find((one) => one.id === again.id);
  const isOffered = { title: 'Your order', loadState: { phase: 'form-answer' } };
  await expect.poll(page).toMatchObject(isOffered);
  // The history of the restored tab takes a moment to be there, and Back would lead nowhere before
  // that.
  await expect.poll(() => stage.tabs.get(again.id)?.view.state.canGoBack).toBe(true);
  // Marks how many states the window has been told so far, so that only those that follow Back are
  // looked at.
  const before = stage.pushed(window, 'state').length;
  await host.navigate({ id: again.id, action: 'back' });
  await stage.loaded(order);
  // A window that hears of a blank page closes what is open beside this one.
  const states = stage.pushed(window, 'state').slice(before);
  expect(states).toContainEqual(expect.objectContaining({ url: order }));
  expect(states).not.toContainEqual(expect.objectContaining({ url: 'about:blank' }));
  await host.navigate({ id: again.id, action: 'forward' });
  await expect.poll(page).toMatchObject(isOffered);
});

test('whoever was writing in a page that died goes on there, also where the page begins elsewhere', async () => {
  // The search field takes the focus by itself on every load. Whoever was in another field has to
  // be brought back there against the page's wish.
  const fields = '<input id="search" autofocus><input id="subject"><div id="letter" contenteditable></div>';
  await using site = await startTestSite({ '/letter': `<!doctype html>${fields}` });
  await using stage = await openTestTabs();
  await stage.openWindow();
  const url = `${site.origin}/letter`;
  const tab = await stage.open(url);
  const { view } = tab;
  for (const [field, textOfField, text] of [
    ['subject', 'value', 'Our garden'],
    ['letter', 'textContent', 'Dear Sam'],
  ]) {
    await view.evaluate(`${field}.focus()`);
    await view.insertText(`${text}`);
    // The part without braces keeps the match inside one field's record, so that the text and the
    // mark for being in use belong to the same field.
    await expect.poll(stage.leftPages).toMatch(new RegExp(`${text}"[^{}]*"inUse": true`));

    await crash(stage, tab);
    await stage.tabs.reloadBrowserPage(tab);
    await stage.loaded(url);
    await expect.poll(() => view.evaluate('document.activeElement.id')).toBe(field);
    // Typed without focusing anything first: the letter shows both that the focus is back and that
    // the caret stands behind the text.
    await view.press({ key: '!' });
    await expect.poll(() => view.evaluate(`${field}.${textOfField}`)).toBe(`${text}!`);
  }
});

test('what was typed into a page that hangs is there again when the person reloads it', async () => {
  await using site = await startTestSite({ '/letter': '<!doctype html><textarea id="letter"></textarea>' });
  await using stage = await openTestTabs();
  await stage.openWindow();
  const url = `${site.origin}/letter`;
  const { id, view, loadState } = await stage.open(url);
  await view.evaluate('letter.focus()');
  await view.insertText('Dear Sam, thank you');
  await expect.poll(stage.leftPages).toContain('Dear Sam');
  // The endless loop starts in a timer, so that evaluate still gets its answer before the page
  // hangs.
  await view.evaluate('void setTimeout(() => { for (;;); })');
  // It takes the engine a while to decide that a page no longer responds, hence the long wait.
  await expect.poll(() => loadState.snapshot().phase, { timeout: 60_000 }).toBe('unresponsive');

  // The page can't run any script now, so it can't be asked for its text. What comes back has to
  // be what was noted before it hung.
  await stage.host.navigate({ id, action: 'reload', navigation: loadState.snapshot().navigation });
  await stage.loaded(url);
  await expect.poll(() => view.evaluate('letter.value')).toBe('Dear Sam, thank you');
});

// Five saved tabs belong to a site that takes two seconds for each answer, which makes loading
// them at once visible.
test('saved pages wait for each other, and leave the machine to the person', async () => {
  let unanswered = 0;
  const most: number[] = [];
  // Notes at each request how many are open, this one included. Five at once would leave a 5 in
  // the list, while taking turns in pairs leaves nothing above 2.
  const answerLate: TestPage = (_, response) => {
    most.push(++unanswered);
    setTimeout(() => {
      unanswered--;
      response.end('late');
    }, 2_000);
  };
  const paths = ['/1', '/2', '/3', '/4', '/5'];
  await using site = await startTestSite(Object.fromEntries(paths.map((path) => [path, answerLate])));
  await using stage = await openTestTabs();
  const session = { version: 5, tabs: paths.map((path) => ({ tabId: path, url: site.origin + path })) };
  await mkdir(dirname(sessionFile(stage)), { recursive: true });
  await writeFile(sessionFile(stage), JSON.stringify(session));
  const window = await stage.openWindow();
  stage.tabs.restoreBrowserSessionState(window);
  // The pages are to load in the window that follows, so the one that restored them is closed
  // first.
  await window.destroy();
  await stage.openWindow();
  // Each waits as long as the one before took, which on a busy machine adds up.
  await expect.poll(() => most.length, { timeout: 180_000 }).toBe(paths.length);
  // Two at a time; on a busy machine the next ones may begin before those are through.
  expect(Math.max(...most)).toBeLessThan(paths.length);
});

test('saved pages wait for the windows that come back for theirs', async () => {
  await using site = await startTestSite();
  await using stage = await openTestTabs();
  const { tabs } = stage;
  // The saved session says that a second window held the page /2 and that it is still expected
  // back.
  const other = { bounds: TAB_AREA, pageIds: ['/2'], selectedId: '/2', key: 'other' };
  const pages = ['/1', '/2'].map((path) => ({ tabId: path, url: site.origin + path }));
  await mkdir(dirname(sessionFile(stage)), { recursive: true });
  await writeFile(sessionFile(stage), JSON.stringify({ version: 5, tabs: pages, otherWindows: [other] }));
  const window = await stage.openWindow();
  tabs.restoreBrowserSessionState(window);
  await window.destroy();
  await stage.openWindow();
  // Counts /1 and /2 alone: the path needs a digit right behind the slash, which /later hasn't.
  const asked = () => site.requests.filter(({ url }) => /^.\d/.test(url ?? '')).length;
  await pause(2_000);
  // One that is opened later has its page by now, however busy the machine is.
  await stage.host.create({ url: `${site.origin}/later`, bounds: TAB_AREA });
  await stage.loaded(`${site.origin}/later`);
  // Both pages are still waiting, even /1, which isn't in the awaited window.
  expect(asked()).toBe(0);
  // Telling that each awaited window is back ends the wait, and then both pages load.
  for (const awaited of tabs.awaitedWindows()) tabs.windowIsBack(awaited);
  await expect.poll(asked).toBe(2);
});

test('the tabs of every window outlive the engine', async () => {
  // One address never answers, so that a tab whose page is still on its way when the engine dies
  // is covered too.
  await using site = await startTestSite({ '/slow': () => {} });
  await using stage = await openTestTabs();
  stage.tabs.restoreBrowserSessionState(await stage.openWindow());
  const open = async (path: string) => {
    const url = site.origin + path;
    return { id: (await stage.host.create({ url })).id, url };
  };
  const tabs = [await open('/0')];
  for (const path of ['/1', '/slow']) {
    await stage.openWindow();
    tabs.push(await open(path));
  }
  // The last tab must really be loading before the engine is killed.
  await expect.poll(() => site.requests.some(({ url }) => url === '/slow')).toBe(true);

  await loseEngine(stage);
  expect(await savedIds(stage)).toEqual(tabs.map(({ id }) => id));
  await stage.shell.application.start();
  await stage.openWindow();
  // The three tabs were in three windows. The single new window has to list them all, in the order
  // in which they were opened.
  expect((await stage.host.listPages()).pages.map(({ id, url }) => ({ id, url }))).toEqual(tabs);
});

test('a sign-in outlives the engine, however new it is and however long the site means it to last', async () => {
  // The first cookie has no lifetime and would normally end with the engine; the second lasts an
  // hour. The first is also hidden from scripts, so the test looks at the request headers.
  const cookies = ['session=Sam; HttpOnly; Path=/', 'lasting=Sam; Max-Age=3600; Path=/'];
  await using site = await startTestSite({
    '/sign-in': ({ headers }, response) => {
      // Cookies are handed out only to a visitor who has none, so the second visit can't get its
      // sign-in from the site.
      if (!headers.cookie) response.setHeader('set-cookie', cookies);
      response.end('<title>Signed in</title>');
    },
  });
  await using stage = await openTestTabs();
  stage.tabs.restoreBrowserSessionState(await stage.openWindow());
  await stage.host.create({ url: `${site.origin}/sign-in` });
  const file = join(dirname(sessionFile(stage)), 'kept-cookies.json');
  // The engine may be killed only after the cookies have reached the disk.
  await expect.poll(() => readFile(file, 'utf8').catch(() => '')).toContain('sealed');
  // The value must not be readable in the file.
  expect(await readFile(file, 'utf8')).not.toContain('Sam');

  await loseEngine(stage);
  await stage.shell.application.start();
  await stage.openWindow();
  await stage.loaded(`${site.origin}/sign-in`);
  const sent = site.requests.filter(({ url }) => url === '/sign-in').map(({ headers }) => headers.cookie);
  // The first visit came without cookies, which splits into one empty text. The others are sorted
  // because their order doesn't matter.
  expect(sent.map((cookie = '') => cookie.split('; ').sort())).toEqual([
    [''],
    ['lasting=Sam', 'session=Sam'],
  ]);
});

test('what a site keeps for one tab is there after a restart before its first script runs, and only sealed on the disk', async () => {
  // The title is set while the page is being read, so storage that is put back after the first
  // script has run would leave it at "Signed out".
  const page = `<script>document.title = sessionStorage.getItem('account') ?? 'Signed out'</script>`;
  await using site = await startTestSite({ '/app': page });
  await using stage = await openTestTabs();
  const { host, tabs } = stage;
  const id = stage.profile.activeLocalProfileId ?? '';
  const file = join(dirname(sessionFile(stage)), 'left-pages.json');
  const window = await stage.openWindow();
  tabs.restoreBrowserSessionState(window);
  // A private tab and an ordinary one do the same. Only the second may leave anything behind.
  for (const account of ['Private', 'Sam']) {
    const incognito = account === 'Private';
    const created = await host.create({ url: `${site.origin}/app`, incognito });
    const { view } = tabs.get(created.id ?? '') as Tab;
    await expect.poll(() => view.state.title).toBe('Signed out');
    await view.evaluate(`sessionStorage.setItem('account', '${account}')`);
  }

  // The tabs are asked before the window goes, while their pages are still there to be read.
  expect(await tabs.askToLeave(tabs.inWindow(window), 'window')).toBe(true);
  await window.destroy();
  await expect.poll(stage.leftPages).toContain('Sam');
  expect(await stage.leftPages()).not.toContain('Private');
  // The stage's reader shows the account in plain text, as checked above, but the file itself must
  // not.
  expect(await readFile(file, 'utf8')).not.toContain('Sam');
  await expect.poll(() => tabs.all()).toEqual([]);
  await stage.openProfile(`user_${'1'.repeat(24)}`);
  await stage.openProfile(id);
  await stage.openWindow();
  // Read once, without polling: the title has to be right as soon as the page has loaded.
  expect((await stage.loaded(`${site.origin}/app`)).view.state.title).toBe('Sam');
});

test('what a site keeps for a tab is noted soon after somebody has pressed something there, unless the tab is private', async () => {
  const page = `<script>onkeydown = () => (sessionStorage.basket = 'Five cups, ' + location.search)</script>`;
  await using site = await startTestSite({ '/shop': page });
  await using stage = await openTestTabs();
  await stage.openWindow();
  // The private tab goes first. Once the note about the ordinary one is there, the private one has
  // had more time than that to show up by mistake.
  for (const incognito of [true, false]) {
    const url = `${site.origin}/shop?private=${incognito}`;
    await stage.host.create({ url, incognito, bounds: TAB_AREA });
    await (await stage.loaded(url)).view.press({ key: 'a' });
  }
  await expect.poll(stage.leftPages).toContain('Five cups, ?private=false');
  expect(await stage.leftPages()).not.toContain('private=true');
});

test('a tab that another window takes over while its page is being made comes up there', async () => {
  await using stage = await openTestTabs();
  const { tabs, workspace } = stage;
  const session = { version: 4, tabs: [{ tabId: 'tab', url: 'https://site.test/' }] };
  await mkdir(dirname(sessionFile(stage)), { recursive: true });
  await writeFile(sessionFile(stage), JSON.stringify(session));
  tabs.restoreBrowserSessionState(await stage.openWindow());
  const back = await stage.openWindow();

  // Isn't awaited, so that the tab gets its new window in the next line while its page is still
  // being made.
  const tab = tabs.reviveMinimizedBrowserPage('tab');
  workspace.registry.assign('tab', back);
  // The page has to end up in the window that took the tab over, not in the one where making it
  // began.
  expect((await tab)?.view.window).toBe(back);
  expect((await stage.host.listPages()).pages).toMatchObject([{ id: 'tab' }]);
});

test('the tabs of a window that ends without handing them over are in its heir, and load when they are shown', async () => {
  await using site = await startTestSite({ '/news': '<title>News</title>' });
  await using stage = await openTestTabs();
  const { tabs, workspace } = stage;
  const first = await stage.openWindow();
  tabs.restoreBrowserSessionState(first);
  const { id } = await stage.host.create({ url: `${site.origin}/news`, bounds: TAB_AREA });
  await stage.loaded(`${site.origin}/news`);
  const heir = await stage.openWindow();

  // The window is destroyed without giving its tabs to anyone first, so the other window has to
  // inherit them.
  await first.destroy();
  await expect
    .poll(() => tabs.listOpenBrowserPages(heir))
    .toMatchObject([{ id, title: 'News', minimized: false }]);
  expect(workspace.registry.windowOf(id)).toBe(heir);
  // The change of window must neither lose the tab from the file nor list it twice.
  expect(await savedIds(stage)).toEqual([id]);
  await stage.host.show({ id, bounds: TAB_AREA, resumeOverlay: true });
  // The page has to be made anew in the heir, as the old one went with its window.
  expect((await stage.loaded(`${site.origin}/news`)).view.window).toBe(heir);
});

async function loseEngine({ shell }: TestTabs): Promise<void> {
  // Listens before the kill, since the event could otherwise pass before anybody waits for it.
  const lost = new Promise((resolve) => shell.application.on('engine-lost', resolve));
  const { processes } = await shell.system.memory();
  // SIGKILL gives the engine no chance to write anything down, so whatever comes back was already
  // on the disk.
  for (const { pid, kind } of processes) if (kind === 'engine') process.kill(pid, 'SIGKILL');
  await lost;
}

// Merely showing the tab must not load the answer again. Entering its address is a wish for the
// page itself and has to open it.
test('the address of a form’s answer that came back, entered anew, opens its page', async () => {
  await using site = await startTestSite();
  await using stage = await openTestTabs();
  const { host, tabs } = stage;
  const url = `${site.origin}/paid`;
  // The mark stands on the history entry as well as on the tab, as both are restored from the
  // file.
  const history = { entries: [{ url, title: 'Paid', answersForm: true }], current: 0 };
  const session = {
    version: 5,
    tabs: [
      { tabId: 'other', url: `${site.origin}/other`, active: true },
      { tabId: 'paid', url, answersForm: true, history },
    ],
  };
  await mkdir(dirname(sessionFile(stage)), { recursive: true });
  await writeFile(sessionFile(stage), JSON.stringify(session));
  tabs.restoreBrowserSessionState(await stage.openWindow());
  await host.show({ id: 'other', resumeOverlay: true });
  await stage.loaded(`${site.origin}/other`);
  await host.show({ id: 'paid', resumeOverlay: true });
  // It is the same address as before, so this is a reload, and isEntered tells that the person
  // typed it.
  await host.navigate({ id: 'paid', action: 'reload', isEntered: true });
  await stage.loaded(url);
});
