/*
 * Exercises the tab host against live pages in a running engine, with a local HTTP site to serve
 * them. One stage and one site are started while the module loads and are shared by the whole run,
 * while each test gets a window of its own. A test acts through `host` or on a tab's view, then
 * reads the outcome from the tab list, from the messages pushed to the window, from the views' own
 * state or from the site's request log. Pages settle in their own time, so many checks poll. The
 * request log and the first window outlive a single test, so what one test leaves there the next
 * ones can see.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterAll, afterEach, beforeEach, describe, expect, it } from 'vitest';

import { insideOf } from '#shell/shell.ts';
import { createPerson } from '#shell/testing/person.ts';
import { soundFile } from '#shell/testing/sound-file.ts';
import { startTestSite } from '#shell/testing/test-site.ts';
import type { PointerInput, ShellWindow } from '#shell/types/index.ts';
import { browserPageTitle, type Tab } from './tab.ts';
import { TAB_AREA as bounds, tabsOnOneEngine } from './testing/open-test-tabs.ts';

/**
 * One empty page of 200 by 200, without a cross-reference table, so a reader has to find the
 * objects by scanning. The site serves it and a later test writes it to disk.
 */
const PDF = `%PDF-1.1
1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj
2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj
3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 200]>>endobj
trailer<</Root 1 0 R>>`;

/** Its one control fills the page. */
const pageWith = (control: string) =>
  `<!doctype html><title>Start</title><style>a,button{position:fixed;inset:0;width:100%}</style>${control}`;

/**
 * Empty until the video test has recorded a clip. The `/clip.webm` handler reads the variable at
 * the time of the request, so assigning it before that page is opened is enough.
 */
let video = Buffer.alloc(0);
/**
 * A string is the page itself, a function answers the request by hand. Paths that are not listed,
 * such as `/plain` or `/later`, still get a page whose title is the path, and tests below rely on
 * that. `/never` and `/silent` leave the request open, so their loads stay pending, while
 * `/broken` cuts the connection without a reply.
 */
const site = await startTestSite({
  '/link': pageWith('<link rel="icon" href="/icon.png"><a href="/moved">Go</a>'),
  '/moved': (_, response) => void response.writeHead(302, { location: '/arrived' }).end(),
  '/mail-link': pageWith('<a href="mailto:ada@example.com">Write</a>'),
  '/to-app': (_, response) => void response.writeHead(302, { location: 'orvanta://home' }).end(),
  '/blank-link': pageWith('<a target="_blank" href="/opened">Go</a>'),
  '/form': pageWith(
    '<form method="post" action="/echo" target="_blank"><button name="sent" value="yes">Go</button></form>',
  ),
  '/echo': async (request, response) => {
    // The whole body is gathered before the reply, and method and body go into the title. A test
    // can then read off the tab what was sent, as in `POST sent=yes`.
    const body = Buffer.concat(await request.toArray());
    response.writeHead(200, { 'content-type': 'text/html' }).end(`<title>${request.method} ${body}</title>`);
  },
  '/sign-in': `<!doctype html><button onclick="opener.postMessage('token', '*'); window.close()" style="position:fixed;inset:0;width:100%">Allow</button>`,
  '/report.pdf': (_, response) =>
    void response.writeHead(200, { 'content-type': 'application/pdf' }).end(PDF),
  '/clip.webm': (_, response) => void response.writeHead(200, { 'content-type': 'video/webm' }).end(video),
  '/broken': (request) => void request.socket.destroy(),
  '/never': () => {},
  '/silent': () => {},
  // Of the application's own pages the server has none.
  '/': (_, response) => void response.writeHead(404, { 'content-type': 'text/plain' }).end('Not found'),
  '/missing': (_, response) => void response.writeHead(404).end('Nothing here'),
});
/**
 * The windows' own UI is placed on the site's second origin. An address made with `at` is
 * therefore foreign to the UI, which the test of links leaving the window's own page needs.
 */
const stage = await tabsOnOneEngine()({ uiOrigin: site.otherOrigin });
const { host, tabs, loaded, pushed } = stage;
const at = (path: string) => `${site.origin}${path}`;
/**
 * Stands for "another window" in the tests and stays open between them. Tabs put into it pile up,
 * so a check on it looks at the last entry and not at the whole list.
 */
const firstWindow = await stage.openWindow();
let window: ShellWindow;

// A new window starts with no tabs and no pushed messages, which is why tests can compare whole
// lists and expect an empty `linkedPage` log.
beforeEach(async () => {
  window = await stage.openWindow();
});
afterEach(() => window.destroy());
// The stage goes first, so the server is still there while the pages that use it are being taken
// down.
afterAll(async () => {
  await stage[Symbol.asyncDispose]();
  await site[Symbol.asyncDispose]();
});

/**
 * Goes through `host.create`, so it adds a tab where `host.open` might reuse one. It returns the
 * live `Tab`, not the description the host answers with, and only after the address has loaded.
 * `options` are spread last and can replace the bounds.
 */
async function open(url: string, options: Parameters<typeof host.create>[0] = {}): Promise<Tab> {
  await host.create({ url, bounds, ...options });
  return loaded(url);
}

/** A page takes clicks only once it has been painted where it lies. */
async function click({ view }: Tab, how: Partial<PointerInput> = {}): Promise<void> {
  await view.capture();
  // The control of a `pageWith` page covers the whole view, so 50, 50 hits it without any lookup.
  // `how` comes last to add a mouse button or a held key.
  await view.pointer({ type: 'click', x: 50, y: 50, ...how });
}

const listed = async () => (await host.listPages()).pages;
/**
 * Asks the views themselves, not the host's account of them. The result is a list so that two tabs
 * showing at once would fail a check just as a missing one does.
 */
const onScreen = () => tabs.inWindow(window).flatMap((tab) => (tab.view.state.visible ? [tab.id] : []));
/**
 * Counts since the site started, across tests. An exact number holds only for a path no earlier
 * test has requested; for shared paths such as `/arrived` or `/echo`, take the count first and
 * compare with it.
 */
const requestsFor = (path: string) => site.requests.filter(({ url }) => url === path).length;

describe('navigating', () => {
  it('follows a link through its redirect, goes back and forward, and tells the window', async () => {
    // The click goes from `/link` to `/moved`, which redirects to `/arrived`. The list is polled
    // because title and icon can reach the window after the load itself.
    const tab = await open(at('/link'));
    await expect
      .poll(() => pushed(window, 'pages').at(-1))
      .toMatchObject([
        { url: at('/link'), title: 'Start', faviconUrl: at('/icon.png'), active: true, loading: false },
      ]);
    expect(tab.view.state).toMatchObject({ visible: true, bounds, canGoBack: false });
    expect(window.state.title).toBe('Start');

    await click(tab);
    await loaded(at('/arrived'));
    expect(pushed(window, 'state')).toContainEqual(
      expect.objectContaining({ url: at('/arrived'), canGoBack: true }),
    );
    // Back from `/arrived` must land on `/link` with nothing before it, which shows that the
    // redirecting address took no place in the history.
    await host.navigate({ action: 'back' });
    expect((await loaded(at('/link'))).view.state).toMatchObject({ canGoBack: false, canGoForward: true });
    await host.navigate({ action: 'forward' });
    // `toBe` compares identity: the same `Tab` object lives through all of these navigations.
    expect(await loaded(at('/arrived'))).toBe(tab);
  });

  it('goes past a page that does not answer when Back is pressed again, and keeps the whole history', async () => {
    const { view, loadState } = await open(at('/third'));
    const entries = ['/first', '/silent', '/third'].map((path) => ({ url: at(path), title: path }));
    // Gives the tab a history of three entries without visiting the first two. `current` is an
    // index, so 2 is `/third`, the page already open.
    await view.continueHistory({ entries, current: 2 });
    // Not awaited, because it heads for `/silent`, which never answers. Once the tab reports that
    // it is returning, the second Back has to count from index 1, the pending entry, and so reach
    // index 0; counted from the page still showing, it would ask for `/silent` again.
    const first = host.navigate({ action: 'back' });
    await expect.poll(() => loadState.isReturning()).toBe(true);
    await Promise.all([first, host.navigate({ action: 'back' })]);
    await loaded(at('/first'));
    await expect
      .poll(() => view.state.history)
      .toMatchObject({ entries: entries.map(({ url }) => ({ url })), current: 0 });
  });

  it('shows where a slow load is going, asks for that again on reload, and lets a newer one take its place', async () => {
    const { id } = await open(at('/before'));
    expect(await host.open({ id, url: at('/never'), bounds })).toMatchObject({ id, url: at('/never') });
    // Waits until the request has reached the server, so that the reload below is a second request
    // and cannot replace one that was not yet sent.
    await expect.poll(() => requestsFor('/never')).toBe(1);
    // The page still on screen is `/before`, but the reload must repeat the address being loaded.
    // The final count of 1 for `/before` confirms that it was not fetched again.
    await host.navigate({ action: 'reload' });
    await expect.poll(() => requestsFor('/never')).toBe(2);
    expect(await listed()).toMatchObject([{ url: at('/never'), loading: true }]);

    await host.open({ id, url: at('/after'), bounds });
    await loaded(at('/after'));
    expect(await listed()).toMatchObject([{ url: at('/after'), loading: false }]);
    expect(requestsFor('/before')).toBe(1);
  });

  it('tells of a failed load, and tries that address again even when asked to keep the page', async () => {
    // Calls the host directly because `open` would wait for a load that does not come about.
    const { id } = await host.open({ url: at('/broken'), bounds });
    await expect
      .poll(() => pushed(window, 'state'))
      .toContainEqual(
        expect.objectContaining({ id, url: at('/broken'), error: 'ERR_EMPTY_RESPONSE', loading: false }),
      );
    // The same `state` channel also carries messages with nothing but the id and the phase of the
    // navigation. `toContainEqual` compares the whole object, so an extra field would fail here.
    expect(pushed(window, 'state')).toContainEqual({
      id,
      authorizationNavigation: { phase: 'failed', failed: true },
    });
    // With `preserveExistingPage` a tab normally stays where it is, as the reuse test below shows
    // for `/a` and `/b`. A failed load has no page worth keeping, so a new request must arrive.
    // Only a rise is checked, not a fixed number of tries.
    const before = requestsFor('/broken');
    await host.open({ url: at('/broken'), preserveExistingPage: true, bounds });
    await expect.poll(() => requestsFor('/broken')).toBeGreaterThan(before);
  });

  it('leaves a crashed page alone until the person reloads it, and ignores a click meant for an older one', async () => {
    const tab = await open(at('/fragile'));
    // The command kills the renderer that would have to answer it. It is therefore not awaited,
    // and a rejection is swallowed; the poll below notices the crash instead.
    insideOf(stage.shell)
      .sessions.session(tab.view)
      .send('Page.crash')
      .catch(() => {});
    await expect
      .poll(listed)
      .toMatchObject([{ loadState: { phase: 'renderer-exited', recoveryRequired: true } }]);
    // Each reload request can name the navigation it was meant for. One that carries the previous
    // number is answered without `reloadStarted`, and only the current number brings the page
    // back.
    const { navigation } = tab.loadState.snapshot();

    expect(await host.navigate({ action: 'reload', navigation: navigation - 1 })).not.toHaveProperty(
      'reloadStarted',
    );
    expect(await host.navigate({ action: 'reload', navigation })).toMatchObject({ reloadStarted: true });
    await loaded(at('/fragile'));
    // Two requests: the first load and the accepted reload. A third would mean that the tab had
    // reloaded by itself or obeyed the outdated click.
    expect(requestsFor('/fragile')).toBe(2);
  });

  it("keeps the page when a link is another program's, and hands that address to the listeners", async () => {
    const heard: string[] = [];
    // Returning true from `interceptAddress` claims the address. `push` returns the new length, so
    // the comparison is true whenever an address with the application's scheme was noted, and
    // other addresses stop at the `&&` with false.
    const off = tabs.listen({
      interceptAddress: (_, url) => url.startsWith('orvanta:') && heard.push(`own ${url}`) > 0,
      outsideLink: (_, { url }) => void heard.push(`outside ${url}`),
    });
    const tab = await open(at('/mail-link'));
    await click(tab);
    await expect.poll(() => heard).toEqual(['outside mailto:ada@example.com']);
    expect(await tab.view.evaluate('document.querySelector("a").textContent')).toBe('Write');

    // Here the foreign scheme arrives through a server redirect and not through a link, so the
    // listener must be asked about redirect targets too.
    await host.open({ id: tab.id, url: at('/to-app') });
    await expect.poll(() => heard).toContain('own orvanta://home');
    expect(await listed()).toMatchObject([{ id: tab.id }]);
    // The stage is shared, so a listener left in place would go on answering in later tests.
    off();
  });

  it('shows a PDF, and plays a video', async () => {
    const pdf = await open(at('/report.pdf'));
    // Chromium shows a PDF through a built-in extension. A frame with that scheme means the viewer
    // has opened the document.
    await expect
      .poll(() => pdf.view.frames.some(({ url }) => url.startsWith('chrome-extension:')))
      .toBe(true);

    const studio = await open(at('/studio'));
    // The clip is made in an ordinary page and its bytes come back to the test. They must be in
    // `video` before `/clip.webm` is requested, or the server would send an empty body.
    video = Buffer.from(await studio.view.call(recordClip, []));
    const player = await open(at('/clip.webm'));
    // Playback is started as if by a user gesture, so autoplay rules do not hold it back. A
    // `currentTime` above 0 then shows that the clip really runs.
    await player.view.evaluate('document.querySelector("video").play()', { userGesture: true });
    await expect
      .poll(() => player.view.evaluate('document.querySelector("video").currentTime'))
      .toBeGreaterThan(0);
    expect((await listed()).map(({ url }) => url)).toEqual([
      at('/report.pdf'),
      at('/studio'),
      at('/clip.webm'),
    ]);
  });

  it("shows a page's source as text, says why when it cannot, and ends that view at the next page", async () => {
    const { id } = await host.create({ url: at('/link'), viewSource: true, bounds });
    // Evaluating can fail while one page gives way to another. The error becomes a string, so the
    // poll sees a text that does not match and tries again.
    const text = () => tabs.selectedIn(window)?.view.evaluate('document.body.innerText').catch(String);
    await expect.poll(text).toContain('<a href="/moved">Go</a>');
    expect(await listed()).toMatchObject([{ url: at('/link'), title: 'Source: 127.0.0.1' }]);
    await host.open({ id, url: at('/plain'), bounds });
    await expect.poll(listed).toMatchObject([{ url: at('/plain'), title: '/plain' }]);

    await host.create({ url: at('/missing'), viewSource: true, bounds });
    await expect.poll(text).toContain('Source request failed with status 404.');
  });

  it("asks the person a visible page's question, and nobody a hidden one's", async () => {
    stage.workspace.activateWorkspaceWindow(firstWindow);
    // Opening the second tab takes this one off the screen. Its `confirm` must then settle as
    // false by itself, since no one is there to answer it.
    const hidden = await open(at('/hidden'));
    const shown = await open(at('/shown'));
    expect(await hidden.view.evaluate('confirm("Sure?")')).toBe(false);
    // Left pending on purpose: the promise settles only after OK is pressed, so awaiting it here
    // would block the test.
    const answer = shown.view.evaluate('confirm("Delete it?")');
    const person = createPerson(stage.shell);
    await person.press('OK');
    expect(await answer).toBe(true);

    const name = shown.view.evaluate('prompt("Your name?", "Ada")');
    await expect.poll(person.read).toContain('Your name?');
    await person.type('Bea');
    await person.key('Enter');
    expect(await name).toMatch(/Bea/);
  });
});

describe('opening', () => {
  it('reuses a tab at the same site, but not a private one, one of another window or one at another address', async () => {
    // A tab at the same site in the other window, there to be passed over by the calls that
    // follow.
    await tabs.openBrowserPage(firstWindow, { url: at('/elsewhere') });
    // Both calls start before either has a tab to show. The second has to join the first, giving
    // one id and a single request for `/a`.
    const [first, second] = await Promise.all([host.open({ url: at('/a') }), host.open({ url: at('/a') })]);
    expect(second.id).toBe(first.id);
    await loaded(at('/a'));
    expect(requestsFor('/a')).toBe(1);

    expect(await host.open({ url: at('/b'), preserveExistingPage: true })).toMatchObject({
      id: first.id,
      url: at('/a'),
    });
    expect(await host.open({ url: at('/b') })).toMatchObject({ id: first.id, url: at('/b') });
    // Reuse is now limited to a tab at exactly this address. The only candidate stands at `/b`, so
    // a second tab is made.
    const exact = await host.open({ url: at('/c'), reuseExactUrl: true });
    // The key names an existing tab and a space is given, but a private page takes neither: it
    // gets its own tab and partition, and its `spaceId` comes back as null.
    const secret = await host.open({ url: at('/d'), key: first.id, incognito: true, spaceId: 'work' });
    expect((await listed()).map(({ id }) => id)).toEqual([first.id, exact.id, secret.id]);
    expect(secret).toMatchObject({ incognito: true, spaceId: null });
    expect(tabs.get(secret.id)?.view.partition).toMatch(/^orvan-incognito-/);
  });

  it('gives a task no page that is the person’s or another task’s, though it stands at the same address', async () => {
    const url = at('/shared-address');
    const persons = await host.open({ url });
    // Each task's call finds tabs at the very same address and must still make its own. Repeating
    // the call for the second task gives its earlier tab back, so ownership and address both
    // count.
    const first = await host.open({ url, taskOwnerId: 'first', reuseExactUrl: true });
    expect(first.id).not.toBe(persons.id);
    const second = await host.open({ url, taskOwnerId: 'second', reuseExactUrl: true });
    expect(second.id).not.toBe(first.id);
    expect((await host.open({ url, taskOwnerId: 'second', reuseExactUrl: true })).id).toBe(second.id);
    // An explicit null is not the same as leaving the option out: it asks for a page of no task,
    // and still does not receive the person's.
    const ofNone = await host.open({ url, taskOwnerId: null, reuseExactUrl: true });
    expect([persons.id, first.id, second.id]).not.toContain(ofNone.id);
  });

  it('keeps a private page out of the minimized tab that its key names', async () => {
    const { id } = await open(at('/put-away'), { activate: false });
    // The request is repeated until the tab is reported as discarded, because one call need not
    // find it ready to be put away.
    await expect.poll(async () => (await host.minimizePage(id)).pages).toMatchObject([{ discarded: true }]);
    const secret = await host.open({ url: at('/secret'), key: id, incognito: true });
    expect(tabs.get(secret.id)?.view.partition).toMatch(/^orvan-incognito-/);
  });

  it('gives each window its own copy of a page with a fixed name', async () => {
    await tabs.openBrowserPage(firstWindow, { id: 'mail', url: at('/mail') });
    // The name is taken by the other window, so this copy gets the window's id as a suffix.
    // Opening the plain name again leads back to the copy and does not add a third tab.
    const copy = await host.open({ id: 'mail', url: at('/mail') });
    expect(copy.id).toBe(`mail@${window.id}`);
    expect((await host.open({ id: 'mail', url: at('/mail') })).id).toBe(copy.id);
    // Unlike `open`, `show` does not translate the plain name into the window's copy. The refusal
    // must also leave the presentation as it was, with the copy in place and nothing pending.
    await expect(host.show({ id: 'mail', bounds })).rejects.toThrow(
      'Browser view was not found in this Orvanta window.',
    );
    expect(await host.getSurfacePresentation()).toMatchObject({ nativePageId: copy.id, pending: null });
  });

  it('makes the spare view the next new tab, last in the strip and out of sight until it has an address', async () => {
    tabs.scheduleBrowserViewPoolRefill();
    await host.create({ activate: false });
    // The spare is a real tab of the window, marked as not visible to the user. Code that counts
    // tabs through `inWindow` has to filter it out, as the refusal test below does.
    const spare = () => tabs.inWindow(window).find((tab) => !tab.userVisible);
    await expect.poll(spare).toBeDefined();
    const spareId = spare()?.id;
    // A private page must not use up the spare. The next ordinary tab having `spareId` shows that
    // it did not.
    await open(at('/private'), { incognito: true });

    const blank = await host.create({ addressEntry: true, spaceId: ' work ', bounds });
    expect(blank).toMatchObject({ id: spareId, url: 'about:blank', title: 'New tab', spaceId: 'work' });
    // The tab is active yet not on screen, since a blank page has nothing to show. After the first
    // address `canGoBack` is false, so the blank start leaves no entry to return to.
    expect((await listed()).at(-1)).toMatchObject({ id: spareId, active: true, visible: false });
    expect(onScreen()).toEqual([]);
    await host.open({ id: blank.id, url: at('/typed'), bounds });
    expect((await loaded(at('/typed'))).view.state).toMatchObject({ visible: true, canGoBack: false });
  });

  it('loads a deferred tab only when it is shown', async () => {
    // Until it is shown the tab is only an entry, with the given title and no request made.
    // Loading replaces `Later` with the page's own title.
    const { id } = await host.create({ url: at('/later'), title: 'Later', deferLoad: true, activate: false });
    expect(await listed()).toMatchObject([{ url: at('/later'), title: 'Later', discarded: true }]);
    expect(requestsFor('/later')).toBe(0);
    await host.show({ id, bounds, resumeOverlay: true });
    await loaded(at('/later'));
    expect(await listed()).toMatchObject([{ title: '/later', discarded: false }]);
  });

  // `toThrow` looks for the message as a part of the error text, which is why the last row can be
  // shortened. That row names an HTML path in the application's own renderer folder, so the file
  // ending alone does not open a local address.
  it.each([
    ['orvanta://nowhere', 'That internal page is not available.'],
    ['javascript:alert(1)', 'That address cannot be opened in a tab.'],
    ['file:///etc/passwd', 'Only HTML and PDF files can be opened from local file URLs.'],
    [new URL('../../renderer/public/index.html', import.meta.url).href, 'Only HTML and PDF files'],
  ])('refuses %s and makes no tab for it', async (url, message) => {
    await expect(host.open({ url })).rejects.toThrow(message);
    expect(tabs.inWindow(window).filter((tab) => tab.userVisible)).toEqual([]);
  });

  it('says of an own page that is gone why it opens no more', async () => {
    await expect(host.open({ url: 'orvanta://history' })).rejects.toThrow('updated or removed');
  });

  it('keeps for a local page what it has stored, and lets it read none of what it shows', async () => {
    const folder = await mkdtemp(join(tmpdir(), 'orvan-files-'));
    const file = (name: string) => pathToFileURL(join(folder, name)).href;
    const policy = `<meta http-equiv="Content-Security-Policy" content="img-src 'self'; style-src 'self'">`;
    const shown =
      '<link rel="stylesheet" href="look.css"><img src="logo.gif"><iframe src="other.html"></iframe>';
    await writeFile(join(folder, 'list.html'), `${policy}${shown}<a href="other.html">Other</a>`);
    await writeFile(join(folder, 'look.css'), 'img { opacity: 0.5 }');
    await writeFile(join(folder, 'logo.gif'), Buffer.from('R0lGODlhAQABAAAAACwAAAAAAQABAAA=', 'base64'));
    await writeFile(join(folder, 'other.html'), '<p>Secret</p>');
    try {
      const page = await open(file('list.html'));
      const { id, view } = page;
      // Runs the script as the page's own, under the limits that apply to it. Calls without
      // `world` serve the test's own look at the page.
      const ask = (script: string) => view.evaluate(script, { world: 'page' });
      // A picture that fails to load has a natural width of 0. The 1 here and the opacity of 0.5
      // show that image and stylesheet pass the page's own `'self'` policy.
      await expect.poll(() => ask('document.querySelector("img").naturalWidth')).toBe(1);
      expect(await ask('getComputedStyle(document.querySelector("img")).opacity')).toBe('0.5');
      // Five ways to get at the content of something the page may display: through the frame, the
      // style rules, two fetches and a canvas. Each must throw, though the same files are used on
      // screen. The second argument to `expect` names the script that got through.
      for (const reading of [
        'frames[0].document.body.innerText',
        'document.styleSheets[0].cssRules.length',
        'fetch("other.html").then((reply) => reply.text())',
        'fetch(new URL("other.html", location.href.replace("http:", "https:"))).then((reply) => reply.text())',
        `(() => { const canvas = document.createElement('canvas');
          canvas.getContext('2d').drawImage(document.querySelector('img'), 0, 0); return canvas.toDataURL(); })()`,
      ])
        await expect(ask(reading), reading).rejects.toThrow();

      // Storage belongs to the single file, not to the folder. `other.html` sees no items in the
      // same tab, and `list.html` finds `milk` again on return.
      await ask('localStorage.setItem("done", "milk")');
      await view.evaluate('document.querySelector("a").click()', { userGesture: true });
      expect(await loaded(file('other.html'))).toBe(page);
      expect(await ask('localStorage.length')).toBe(0);
      await host.open({ id, url: file('list.html'), bounds });
      await loaded(file('list.html'));
      expect(await ask('localStorage.getItem("done")')).toBe('milk');

      // A tab that has come to a picture gives up its page and gets it back like any other.
      await view.evaluate('void (location.href = "logo.gif")', { userGesture: true });
      await loaded(file('logo.gif'));
      await open(at('/beside'));
      await expect
        .poll(async () => (await host.minimizePage(id)).pages.at(-1))
        .toMatchObject({ id, discarded: true });
      await host.show({ id, resumeOverlay: true });
      // The tab is looked up again, because the view held in `page` was given up when it was
      // minimized.
      const picture = await loaded(file('logo.gif'));
      expect(await picture.view.evaluate('document.images[0].naturalWidth')).toBe(1);
    } finally {
      await rm(folder, { recursive: true });
    }
  });

  it('shows local pages with what they are made of, and lets neither them nor websites at other files', async () => {
    const folder = await mkdtemp(join(tmpdir(), 'orvan-files-'));
    const file = (name: string) => pathToFileURL(join(folder, name)).href;
    await writeFile(
      join(folder, 'my page.html'),
      pageWith('<img src="logo"><script src="page.js"></script><a target="_blank" href="plan.pdf">Go</a>'),
    );
    await writeFile(join(folder, 'page.js'), 'document.title = "Local"');
    await writeFile(join(folder, 'plain.html'), '<p>é</p>');
    // Latin-1 writes é as the one byte E9, UTF-8 as the two bytes C3 A9. Neither file declares its
    // encoding, and both have to be read as é below.
    await writeFile(join(folder, 'old.html'), Buffer.from('<p>é</p>', 'latin1'));
    await writeFile(join(folder, 'plan.pdf'), PDF);
    // The name has no ending, so the type of the picture cannot be taken from it.
    await writeFile(join(folder, 'logo'), Buffer.from('R0lGODlhAQABAAAAACwAAAAAAQABAAA=', 'base64'));
    try {
      const website = await open(at('/curious'));
      const page = await open(file('my page.html'));
      await expect.poll(() => browserPageTitle(page)).toBe('Local');
      await expect.poll(() => page.view.evaluate('document.querySelector("img").naturalWidth')).toBe(1);
      await expect(
        page.view.evaluate('fetch("plan.pdf").then((reply) => reply.text())', { world: 'page' }),
      ).rejects.toThrow();

      // A local page's address is worth nothing to others.
      const served = page.view.state.url;
      const script = JSON.stringify(new URL('page.js', served).href);
      // Success and failure both settle the promise, so the test gets an answer in either case and
      // does not wait for an event that will not come.
      const answer = website.view.evaluate(
        `new Promise((tell) => { const script = document.createElement('script'); script.src = ${script};
          script.onload = () => tell('loaded'); script.onerror = () => tell('refused'); document.head.append(script); })`,
        { world: 'page' },
      );
      expect(await answer).toBe('refused');

      // The listener is attached before the navigation starts, otherwise the failure could pass
      // unheard.
      const stopped = new Promise((resolve) => website.view.on('load-failed', resolve));
      // Tries the address both as a new tab and in place. The list checked further down has three
      // entries with the website still at `/curious`, so neither attempt got anywhere.
      await website.view.evaluate(`open("${served}"); location.href = "${served}"`, { userGesture: true });
      await stopped;
      await click(page);
      const pdf = await loaded(file('plan.pdf'));
      // This document carries no title, so the tab falls back to the file's name.
      expect(browserPageTitle(pdf)).toBe('plan.pdf');
      await expect
        .poll(() => pdf.view.frames.some(({ url }) => url.startsWith('chrome-extension:')))
        .toBe(true);
      expect((await listed()).map(({ url }) => url)).toEqual([
        at('/curious'),
        file('my page.html'),
        file('plan.pdf'),
      ]);

      await page.view.evaluate('void (location.href = "notes.txt")', { userGesture: true });
      // The refusal appears as text in the tab, not as an error from the host. While the pages
      // change places a read can fail, and the empty string keeps the poll going.
      const told = () => page.view.evaluate('document.body.innerText').catch(() => '');
      await expect.poll(told).toContain('Only HTML and PDF files can be opened');

      for (const name of ['plain.html', 'old.html']) {
        const { view } = await open(file(name));
        await expect.poll(() => view.evaluate('document.body?.innerText')).toBe('é');
      }
      // Sixty times 8,000 bytes, long enough for the jump to 50 seconds to land inside the
      // recording.
      await writeFile(join(folder, 'talk.wav'), soundFile(Buffer.alloc(60 * 8000, 128)));
      await writeFile(join(folder, 'talk.html'), '<audio src="talk.wav"></audio>');
      const { view } = await open(file('talk.html'));
      // The handlers are set before `load()` starts the sound afresh, so neither event is missed.
      // The position is set only once the length is known, and reading back 50 shows that the
      // local file can be entered in the middle.
      const reached = `new Promise((tell) => { const sound = document.querySelector('audio');
        sound.onseeked = () => tell(sound.currentTime); sound.onloadedmetadata = () => { sound.currentTime = 50; }; sound.load(); })`;
      expect(await view.evaluate(reached, { world: 'page' })).toBe(50);

      // A missing file still opens as a tab, with a page that explains it; the call to the host
      // does not fail.
      const gone = await open(file('gone.html'));
      await expect.poll(() => gone.view.evaluate('document.body?.innerText')).toContain('isn’t there');
    } finally {
      await rm(folder, { recursive: true });
    }
  });
});

describe('pages that open pages', () => {
  it("puts a link's page after its opener, in its space and with its task, and asks the UI to select it", async () => {
    const source = await open(at('/blank-link'), { spaceId: 'work', taskOwnerId: 'task-1' });
    // Added after the source but not activated, so the source stays on screen for the click. The
    // linked page then has to go between the two, not to the end of the strip.
    const last = await open(at('/last'), { activate: false });
    await click(source);
    const { id } = await loaded(at('/opened'));
    await expect
      .poll(() => pushed(window, 'linkedPage'))
      .toMatchObject([
        { id, url: at('/opened'), openerId: source.id, disposition: 'foreground-tab', activate: true },
      ]);
    // A task has one tab at a time. `task-1` passes to the page that was opened, and its opener is
    // left with null.
    expect(await listed()).toMatchObject([
      { id: source.id, taskOwnerId: null },
      { id, spaceId: 'work', taskOwnerId: 'task-1' },
      { id: last.id },
    ]);
    // This exact count relies on the test running before the next one, which opens the same path.
    expect(requestsFor('/opened')).toBe(1);
  });

  it('leaves who looks at another tab there, while the page joins the task of its opener', async () => {
    const source = await open(at('/blank-link'), { taskOwnerId: 'task-2' });
    const typedIn = await open(at('/typed-in'));
    // The source is covered by the tab opened after it, so the link is clicked by script and not
    // with the pointer. The page still joins the strip and the task, but the UI is not asked to
    // select it.
    await source.view.evaluate('document.querySelector("a").click()', { userGesture: true });
    const { id } = await loaded(at('/opened'));
    await expect.poll(listed).toMatchObject([{ taskOwnerId: null }, { id, taskOwnerId: 'task-2' }, {}]);
    expect(pushed(window, 'linkedPage')).toEqual([]);
    expect(onScreen()).toEqual([typedIn.id]);
  });

  it('opens a middle click in the background, and a shift click in a window of its own, each asked for once', async () => {
    const source = await open(at('/link'), { incognito: true });
    await click(source, { button: 'middle' });
    // The same partition, and not merely a private one, lets the new page share the session of its
    // opener.
    expect(await loaded(at('/arrived'))).toMatchObject({ incognito: true, partition: source.partition });
    expect(pushed(window, 'linkedPage')).toEqual([]);

    const before = requestsFor('/arrived');
    const own = await stage.openWindow();
    // Hands over a window the test already holds, so the messages pushed to it can be read.
    const off = tabs.listen({ openWindow: async () => own });
    await click(source, { shift: true });
    await expect.poll(() => pushed(own, 'activatePage')).toHaveLength(1);
    const alone = tabs.get(pushed(own, 'activatePage')[0] ?? '');
    await expect.poll(() => alone?.currentUrl).toBe(at('/arrived'));
    expect(alone).toMatchObject({ incognito: true, partition: source.partition });
    expect(tabs.inWindow(own)).toEqual([alone]);
    // One more request than before: the page must not be loaded in one place and then again in the
    // new window.
    expect(requestsFor('/arrived')).toBe(before + 1);
    off();
    // `afterEach` only destroys the window from `beforeEach`, so this one is closed here.
    await own.destroy();
  });

  it.each([{}, { control: true }, { shift: true }])(
    'sends a form into a new tab once, with its body, whatever key is held: %j',
    async (modifiers) => {
      // The three cases share this path, so the count is taken anew. Fetching the address again
      // for the new tab would lose the body or send the form twice.
      const before = requestsFor('/echo');
      await click(await open(at('/form')), modifiers);
      const answer = await loaded(at('/echo'));
      await expect.poll(() => browserPageTitle(answer)).toBe('POST sent=yes');
      expect(requestsFor('/echo')).toBe(before + 1);
    },
  );

  it.each(['width=400,height=500', 'popup'])(
    'lets a sign-in pop-up (%s) speak with its opener and close itself',
    async (features) => {
      // Another window is on offer, yet the pop-up is expected as a tab beside its opener,
      // whatever size its features ask for.
      const off = tabs.listen({ openWindow: async () => firstWindow });
      const opener = await open(at('/shop'));
      const url = `${site.otherOrigin}/sign-in`;
      // The opener writes the message it receives into its title. `token` in the tab list
      // therefore proves that the pop-up reached its opener.
      const script = `onmessage = ({ data }) => { document.title = data }; void open("${url}", "sign-in", "${features}")`;
      await opener.view.evaluate(script, { world: 'page', userGesture: true });
      const popup = await loaded(url);
      await expect.poll(() => pushed(window, 'linkedPage')).toMatchObject([{ id: popup.id }]);
      await host.show({ id: popup.id, bounds, resumeOverlay: true });
      // The page closes itself in answer to the click, so the click may lose its target before it
      // has finished.
      await click(popup).catch(() => {});
      await expect.poll(listed).toMatchObject([{ id: opener.id, title: 'token' }]);
      off();
    },
  );

  it("keeps the window's own page at home, opens its web links as tabs, and hides the tab when it loads again", async () => {
    const { page } = window;
    await page.load(`${site.otherOrigin}/ui`);
    // One address is asked for as a new window and one in place. Both must reach the UI as link
    // messages while the page stays put; they are sorted because their order is not fixed.
    await page.evaluate(`void open("${at('/one')}"); location.href = "${at('/two')}"`, { userGesture: true });
    await expect
      .poll(() =>
        pushed(window, 'contextOpenLink')
          .map(({ url }) => url)
          .sort(),
      )
      .toEqual([at('/one'), at('/two')]);
    expect(page.state.url).toBe(`${site.otherOrigin}/ui`);

    await open(at('/beside'));
    // The UI decides where a tab lies, so the tab is hidden while the UI loads again and can no
    // longer vouch for the place.
    await page.reload();
    await expect
      .poll(host.getSurfacePresentation)
      .toMatchObject({ suspendReason: 'shell-navigation', visible: false });
  });

  it("leaves the tab to whoever types in it while the window's own page comes back from its death", async () => {
    const { page } = window;
    await page.load(`${site.otherOrigin}/ui`);
    const tab = await open(at('/written-in'));
    await click(tab);
    await expect.poll(() => tab.view.state.focused).toBe(true);
    // The listener has to be there before the crash is caused, or `dead` might never resolve.
    const dead = new Promise((resolve) => page.on('crashed', resolve));
    insideOf(stage.shell)
      .sessions.session(page)
      .send('Page.crash')
      .catch(() => {});
    await dead;
    // Nor does one take it from whoever writes in the window's own page.
    const { isKeyboardKept } = stage.tabs.getBrowserSurfaceCoordinator(window);
    expect(isKeyboardKept()).toBe(true);
    await page.load(`${site.otherOrigin}/ui`);
    await expect.poll(isKeyboardKept).toBe(false);
    // Coming back from a crash leaves the tab visible. The ordinary reload right after it hides
    // the tab, so the exception covers that one return only.
    expect(await host.getSurfacePresentation()).toMatchObject({ nativePageId: tab.id, visible: true });
    await page.reload();
    await expect.poll(host.getSurfacePresentation).toMatchObject({ visible: false });
  });
});

describe('the tab area', () => {
  it('shows one tab or none, as the newest transition says, and keeps overlays above it', async () => {
    // Created before the tabs, so plain stacking would put them above it. A higher index in
    // `window.views` means nearer to the viewer, and the overlay must end up past the tab.
    const overlay = await stage.shell.views.create({ window, partition: 'ui', visible: true, bounds });
    const [a, b] = [
      await open(at('/first'), { incognito: true }),
      await open(at('/second'), { incognito: true }),
    ];
    expect(onScreen()).toEqual([b.id]);
    await expect.poll(() => window.views.indexOf(overlay) > window.views.indexOf(b.view)).toBe(true);

    // Starting a second transition makes the first one's token worthless. Committing it answers
    // `stale` and changes nothing, and the newer token then brings up the first tab.
    const old = await host.beginSurfacePresentation({ tabId: b.id });
    const { token } = await host.beginSurfacePresentation({ tabId: a.id });
    expect(await host.commitSurfacePresentation({ token: old.token, pageId: b.id, bounds })).toMatchObject({
      stale: true,
      page: null,
    });
    expect(await host.commitSurfacePresentation({ token, pageId: a.id, bounds })).toMatchObject({
      page: { id: a.id },
    });
    expect(onScreen()).toEqual([a.id]);
    expect(await host.focusShell({ pageId: b.id })).toEqual({ ok: false, stale: true });

    // Hides the tab without forgetting it: the picture and the resume below name no page, and the
    // same tab comes back.
    await host.suspendSurfacePresentation();
    expect(onScreen()).toEqual([]);
    // A page that is slow to paint has no picture the first time.
    await expect
      .poll(async () => String((await host.snapshot()).dataUrl))
      .toMatch(/^data:image\/png;base64,.{100}/);
    // Views take whole pixels, so 600.4 becomes 600, and the page itself then measures 600 as
    // well.
    await host.resumeSurfacePresentation({ bounds: { ...bounds, width: 600.4 } });
    expect(a.view.state).toMatchObject({ visible: true, bounds: { width: 600 } });
    await expect.poll(() => a.view.evaluate('innerWidth')).toBe(600);
    expect(await host.zoom({ action: 'in' })).toMatchObject({ ok: true, id: a.id, zoomFactor: 1.1 });

    // In `renderer` mode the UI fills the area itself, so the commit names no page. With no tab
    // presented, commands for the active page are refused.
    const home = await host.beginSurfacePresentation({ tabId: 'home', mode: 'renderer' });
    await host.commitSurfacePresentation({ token: home.token });
    expect(onScreen()).toEqual([]);
    await expect(host.navigate({ action: 'reload' })).rejects.toThrow(
      'The active browser page is unavailable.',
    );
  });

  it('does not take the screen back for a page that took a while to open', async () => {
    // Left running so that the next transition begins while the tab is still being made. When the
    // tab is ready its claim is the older one, so the later token still commits and nothing
    // appears on screen.
    const opening = host.create({ url: at('/slow-start'), incognito: true, bounds });
    const { token } = await host.beginSurfacePresentation({ tabId: 'home', mode: 'renderer' });
    await opening;
    expect(await host.commitSurfacePresentation({ token })).toMatchObject({ ok: true });
    expect(onScreen()).toEqual([]);
  });
});

describe('arranging', () => {
  it('orders tabs, moves them between spaces and gives a task one tab', async () => {
    const [a, b] = [(await host.create({ taskOwnerId: 'task-2' })).id, (await host.create()).id];
    // A new order must name all tabs. `[b]` leaves one out, so the call is refused and the order
    // stays `a, b`; `[b, b, a]` is accepted, with the repeated id counted once.
    expect(await host.reorderPages([b])).toMatchObject({ ok: false, pages: [{ id: a }, { id: b }] });
    expect(await host.reorderPages([b, b, a])).toMatchObject({ ok: true, pages: [{ id: b }, { id: a }] });
    expect((await host.setPageTaskOwner(b, 'task-2')).pages).toMatchObject([
      { taskOwnerId: 'task-2' },
      { taskOwnerId: null },
    ]);
    // Entering a space also moves a tab to the end of the strip: `b, a` becomes `a, b`. When `a`
    // follows into the same space through `open`, the order turns back to `b, a`.
    expect(await host.setPageSpace(b, 'travel')).toMatchObject({ ok: true, page: { spaceId: 'travel' } });
    expect(await listed()).toMatchObject([{ id: a }, { id: b }]);
    await host.open({ id: a, url: at('/step-1'), spaceId: 'travel', activate: false });
    expect(await listed()).toMatchObject([{ id: b }, { id: a }]);
    // An empty name takes the tab out of its space. `b` is then the one tab left in `travel` and
    // `a` the one outside, which the two switches below return.
    expect(await host.setPageSpace(a, '')).toMatchObject({ ok: true });
    expect(await host.setActiveSpace(' travel ')).toMatchObject({ activeSpaceId: 'travel', pageId: b });
    expect(await host.setActiveSpace('')).toMatchObject({ activeSpaceId: null, pageId: a });
  });

  it('moves a minimized tab to another space and answers with its entry', async () => {
    const { id } = await open(at('/resting'), { activate: false });
    await expect.poll(async () => (await host.minimizePage(id)).pages).toMatchObject([{ discarded: true }]);
    const page = { id, url: at('/resting'), spaceId: 'later', minimized: true };
    // A minimized tab has no running page, so the answer comes from its stored entry. Switching to
    // that space finds no page to show, and `pageId` is null.
    expect(await host.setPageSpace(id, 'later')).toMatchObject({ ok: true, page });
    expect(await host.setActiveSpace('later')).toMatchObject({ pageId: null });
  });

  it('takes a tab to another window with its address and history', async () => {
    const tab = await open(at('/step-1'));
    await host.open({ id: tab.id, url: at('/step-2') });
    await loaded(at('/step-2'));
    // Not awaited at once: the other window's context has to name the tab as active while the move
    // is under way.
    const moving = tabs.moveToWindow(tab, firstWindow);
    stage.workspace.updateContext(firstWindow, { activeBrowserViewId: tab.id });
    await moving;
    expect(await listed()).toEqual([]);
    expect(stage.pushed(firstWindow, 'state').at(-1)).toMatchObject({ id: tab.id, canGoBack: true });
    expect(tabs.browserViewState(tab)).toMatchObject({ url: at('/step-2'), canGoBack: true });
    expect(tabs.listOpenBrowserPages(firstWindow).at(-1)).toMatchObject({ id: tab.id, url: at('/step-2') });
  });

  it('tells listeners of a tab, whatever the others of them do, and of a private one only on its own bus', async () => {
    const heard: string[] = [];
    // The failing listener comes first, so the others are heard only if its rejection is
    // contained. `tabEvents()` without an argument gives the shared bus, and the private page is
    // missing from it while `visited` reports both.
    const offs = [
      tabs.listen({ visited: () => Promise.reject(new Error('A listener that fails')) }),
      tabs.listen({ visited: (_, { url }) => void heard.push(`visited ${url}`) }),
      tabs.tabEvents().on('navigated', ({ url }) => heard.push(`navigated ${url}`)),
    ];
    await open(at('/secret'), { incognito: true });
    await open(at('/public'));
    for (const off of offs) off();
    expect(heard).toEqual([
      `visited ${at('/secret')}`,
      `visited ${at('/public')}`,
      `navigated ${at('/public')}`,
    ]);
  });
});

/** Runs in a page: a second of a moving picture. */
async function recordClip(): Promise<Uint8Array> {
  // This function is sent into a page, so it can use browser globals but nothing from this module.
  const canvas = document.createElement('canvas');
  const recorder = new MediaRecorder(canvas.captureStream(), { mimeType: 'video/webm' });
  // `start()` is called without an interval, so the recorder delivers its data in one piece after
  // `stop()`. The handler is set beforehand, and a single blob is the whole clip.
  const recorded = new Promise<Blob>((resolve) => {
    recorder.ondataavailable = ({ data }) => resolve(data);
  });
  recorder.start();
  // The canvas stream takes a new picture only when something is drawn, so each pass moves the
  // square by a pixel and waits for the next frame. Sixty passes last about a second at 60 frames
  // per second.
  for (let frame = 0; frame < 60; frame++) {
    canvas.getContext('2d')?.fillRect(frame, frame, 10, 10);
    await new Promise(requestAnimationFrame);
  }
  recorder.stop();
  return new Uint8Array(await (await recorded).arrayBuffer());
}
