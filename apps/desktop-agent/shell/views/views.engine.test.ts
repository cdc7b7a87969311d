/*
 * Runs views against a real engine and a local test site, from loading and leaving to finding,
 * painting, popups and moves between windows. One shell, one site and one window are started for
 * the whole file and shared, so each test opens views of its own and closes them again. The usual
 * path is to listen first, then act, then compare the events, the view's state or the site's list
 * of requests. Where the engine tells something in its own time, the tests poll for it.
 */
import { text } from 'node:stream/consumers';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestShell, type TestShell } from '../testing/test-shell.ts';
import { startTestSite, type TestSite } from '../testing/test-site.ts';
import type { PageDialog, PageView, ShellWindow, ViewEvents } from '../types/index.ts';
import { clipAround } from './openings.ts';

/**
 * For scripts that need the page's own variables, such as the step that /steps sets on its window.
 * Reading the DOM or sessionStorage does without it.
 */
const IN_PAGE = { world: 'page' } as const;

let started: TestShell;
let site: TestSite;
let window: ShellWindow;

beforeAll(async () => {
  // Each path below plays one kind of page. Others, such as /arrived, /first or /next, have no
  // entry and still get an answer, with status 200 as the first test expects.
  site = await startTestSite({
    '/moved': (_, response) => response.writeHead(302, { location: '/arrived' }).end(),
    '/missing': (_, response) =>
      response.writeHead(404, { 'content-type': 'text/html' }).end('<title>Lost</title>'),
    '/moving': `<script>
      let at = 0;
      const move = () => history.replaceState(0, '', '#' + ++at);
      const moves = setInterval(() => { move(); move(); if (at === 20) clearInterval(moves); }, 20);
    </script>`,
    '/unsaved': '<script>addEventListener("beforeunload", (event) => event.preventDefault())</script>',
    '/embeds-unsaved':
      '<script>document.write(`<iframe src="//localhost:` + location.port + `/unsaved"></iframe>`)</script>',
    '/busy':
      '<script>onbeforeunload = () => { for (const end = Date.now() + 2000; Date.now() < end; ); }</script>',
    '/popup': '<title>Popup</title><script>opener?.postMessage(document.referrer, "*")</script>',
    '/received': async (request, response) => {
      const { method, headers } = request;
      // Puts what the server received into the title, where a test can read it from outside: a
      // form with one button gives 'POST cross-site sum=12'.
      const title = `${method} ${headers['sec-fetch-site']} ${await text(request)}`;
      response.setHeader('content-type', 'text/html');
      // Copies the counter at the moment the page's own script runs, which shows how often
      // injected scripts ran before it.
      response.end(`<title>${title}</title><script>window.runsBefore = window.runs</script>`);
    },
    '/file': (_, response) => {
      response.setHeader('content-type', 'application/pdf');
      // A PDF without any page: enough to bring up the viewer, with nothing in it to find.
      response.end(
        '%PDF-1.1\n1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj\n2 0 obj <</Type/Pages/Kids[]/Count 0>> endobj',
      );
    },
    '/page.pdf': (_, response) => {
      response.setHeader('content-type', 'application/pdf');
      // One empty page of 600 by 800, so that the viewer has something to draw.
      response.end(
        [
          '%PDF-1.1',
          '1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj',
          '2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj',
          '3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 600 800]>>endobj',
          'trailer<</Root 1 0 R>>',
        ].join('\n'),
      );
    },
    '/steps': `<input type="password"><script>
      window.step = history.state;
      addEventListener('popstate', ({ state }) => { window.step = state; });
    </script>`,
    '/text': '<p>One two <b>t</b>wo</p><p>TWO</p><iframe srcdoc="two"></iframe><p hidden>two</p>',
    '/written': `<meta charset="utf-8"><p>(at your
        <b> option</b>) any later version. Don’t panic: the town&nbsp;hall</p><p>has a Café and a cafe\u0301, a
      <i>Donau&shy;dampf</i>schiff and an o\ufb03ce.</p><p>5 Main Street<br>Springfield</p>
      <buy-button>now</buy-button><script>
        customElements.define('buy-button', class extends HTMLElement {
          constructor() { super(); this.attachShadow({ mode: 'open' }).innerHTML = '<b>Buy</b> <slot></slot>'; }
        });
      </script><input value="typed"><input placeholder="Your name"><input type="password" value="secret">
      <details><summary>More</summary>folded</details><p style="visibility: hidden">hidden</p>
      <p hidden="until-found">set aside</p>
      <p>one</p><p>two</p><pre>${'a line\n'.repeat(500)}last  line${'\na line'.repeat(500)}</pre>`,
  });
  started = await startTestShell();
  window = await started.openWindow();
});

afterAll(async () => {
  // The shell goes first, so that no view is still talking to the site when that stops.
  await started[Symbol.asyncDispose]();
  await site[Symbol.asyncDispose]();
});

test('a page tells its life in order, with redirects and the status of its answer', async () => {
  await using page = await openView();
  const seen: string[] = [];
  // Gives back a function that begins to listen, so that the list below can hold events of
  // different types, each with its own description.
  const tell =
    <Name extends keyof ViewEvents>(name: Name, describe: (event: ViewEvents[Name]) => string) =>
    () =>
      page.view.on(name, (event) => seen.push(`${name} ${describe(event)}`));
  for (const listen of [
    tell('navigation-started', ({ url }) => new URL(url).pathname),
    tell('redirected', ({ url }) => new URL(url).pathname),
    tell('committed', ({ url, httpStatus }) => `${new URL(url).pathname} ${httpStatus}`),
    tell('loaded', ({ mainFrame }) => `${mainFrame}`),
    tell('loading', String),
  ])
    listen();
  // Begun before the load, because load may resolve before loading has ended; a listener added
  // after it could miss the event.
  const stopped = next(page.view, 'loading', (loading) => !loading);
  await page.view.load(`${site.origin}/moved`);
  await stopped;
  expect(seen).toEqual([
    'navigation-started /moved',
    'loading true',
    'redirected /arrived',
    'committed /arrived 200',
    'loaded true',
    'loading false',
  ]);
  // An error page with a body is still a document: it commits, has a title and leaves /arrived
  // behind it in the history.
  const committed = next(page.view, 'committed');
  await page.view.load(`${site.origin}/missing`);
  expect((await committed).httpStatus).toBe(404);
  expect(page.view.state).toMatchObject({ title: 'Lost', canGoBack: true });
});

test('a page that changes its address again and again tells it in order, and has loaded in the end', async () => {
  await using page = await openView();
  const places: number[] = [];
  // The page changes its address twice every 20 ms until it reaches 20, so the changes come in
  // pairs. Waiting for the last one means that none is still on its way when the list is compared.
  const isLast = next(page.view, 'navigated-in-page', ({ url }) => url.endsWith('#20'));
  page.view.on('navigated-in-page', ({ url }) => places.push(Number(new URL(url).hash.slice(1))));
  await page.view.load(`${site.origin}/moving`);
  await isLast;
  await expect.poll(() => page.view.state.loading).toBe(false);
  expect(places).toEqual(Array.from({ length: 20 }, (_, index) => index + 1));
  // replaceState changes the entry in place, so the last entry carries the last address.
  expect(page.view.state.history.entries.at(-1)?.url).toBe(`${site.origin}/moving#20`);
});

test("a failed load comes with the engine's number and shows no document", async () => {
  await using page = await openView();
  const commits: string[] = [];
  page.view.on('committed', ({ url }) => commits.push(url));
  // Names under .invalid are reserved and never resolve, so this fails without depending on any
  // server.
  expect(await page.view.load('http://nowhere.invalid/')).toMatchObject({ ok: false, code: -105 });
  expect(commits).toEqual([]);
});

test('a page that asks before it is left stays when the answer is to stay', async () => {
  await using page = await openView();
  await page.view.load(`${site.origin}/unsaved`);
  // Only a page that was used may ask.
  await page.view.evaluate('0', { userGesture: true });
  let answer: 'leave' | 'stay' = 'stay';
  // The function reads the variable each time it is asked, so setting answer further down changes
  // what the next question gets.
  page.view.answerLeave(() => answer);

  // Staying ends the load as failed and leaves the address as it was. Asking without a load, as in
  // askToLeave, gives false for the same answer.
  expect(await page.view.load(`${site.origin}/next`)).toMatchObject({ ok: false, code: -3 });
  expect(page.view.state.url).toBe(`${site.origin}/unsaved`);
  expect(await page.view.askToLeave()).toBe(false);
  answer = 'leave';
  expect(await page.view.load(`${site.origin}/embeds-unsaved`)).toMatchObject({ ok: true });
  // The embedded page comes from localhost under the same port. It is looked up anew on each call,
  // as it appears only some time after the outer page has loaded.
  const embedded = () => page.view.frames.find(({ url }) => url.endsWith('/unsaved'));
  await expect.poll(() => embedded()?.evaluate('document.readyState')).toBe('complete');
  // The embedded page has its listener by now but has not been used, so it may not object yet. The
  // use two lines down turns the same question to true, which shows that embedded frames are asked
  // as well.
  expect(await page.view.objectsToLeaving({ toPerson: true })).toBe(false);
  await embedded()?.evaluate('0', { userGesture: true });
  expect(await page.view.objectsToLeaving({ toPerson: true })).toBe(true);
  // This page works for two seconds in its handler and then objects to nothing.
  expect(await page.view.load(`${site.origin}/busy`)).toMatchObject({ ok: true });
  // What it would say may come too late.
  expect(await page.view.objectsToLeaving()).toBe(true);
  answer = 'stay';
  // The host would answer 'stay', but the page raises no question, so that answer is never needed
  // and the view may leave.
  expect(await page.view.askToLeave()).toBe(true);
});

test('a page gives way to the next document only when the keyboard is gone that a shortcut leads away from it', async () => {
  await using page = await openView();
  const { view } = page;
  await view.load(`${site.origin}/first`);
  // The rule takes the key before the page sees it and says that it leads away, so the press below
  // announces that the keyboard is about to move to the window's page.
  await view.setKeyRules([{ key: 'l', control: true, take: 'before-page', leadsAway: true }]);
  await view.press({ key: 'l', control: true });
  const happened: string[] = [];
  // The busy page that gets it tells of that only later.
  view.on('blur', () => happened.push('keyboard'));
  view.on('committed', () => happened.push('document'));

  // Not awaited here: the window's page has to be busy for these 200 ms while it is given the
  // keyboard and the view's page sets off for its next document. Without the delay the right order
  // could come about by luck.
  const work = window.page.evaluate('for (const end = Date.now() + 200; Date.now() < end; );');
  const received = window.page.receiveTyping();
  // The timeout lets evaluate return before the page leaves; otherwise the script could lose the
  // document that it answers from.
  await view.evaluate('setTimeout(() => { location.href = "/next"; })');
  await Promise.all([work, received]);
  await expect.poll(() => happened).toEqual(['keyboard', 'document']);
});

test("the host answers a page's dialogs and decides over its navigations", async () => {
  await using page = await openView();
  await page.view.load(`${site.origin}/`);
  const dialogs: Partial<PageDialog>[] = [];
  // One answer serves both kinds: confirm takes accept and gives true, prompt takes the text and
  // gives 'typed'.
  page.view.answerDialog(({ kind, message }) => {
    dialogs.push({ kind, message });
    return { accept: true, text: 'typed' };
  });
  expect(await page.view.evaluate('[confirm("Sure?"), prompt("Name?")]')).toEqual([true, 'typed']);
  expect(dialogs).toEqual([
    { kind: 'confirm', message: 'Sure?' },
    { kind: 'prompt', message: 'Name?' },
  ]);

  const arrivals = () => site.requests.filter(({ url }) => url === '/arrived').length;
  // Counted from here, since other tests ask the shared site for /arrived too.
  const before = arrivals();
  // Lets /moved itself through and blocks only the redirect that follows it, so the guard has to
  // be asked a second time within one navigation.
  page.view.guardNavigation(({ url, redirected }) =>
    redirected && url.endsWith('/arrived') ? 'block' : 'allow',
  );
  const failed = next(page.view, 'load-failed');
  await page.view.evaluate('void (location.href = "/moved")');
  expect(await failed).toMatchObject({ code: -3, url: `${site.origin}/arrived` });
  // A blocked redirect must not even reach the server; failing after the request was sent would
  // raise this number.
  expect(arrivals()).toBe(before);
  expect(page.view.state.url).toBe(`${site.origin}/`);
});

test('a page that another page opens becomes a view and keeps its opener', async () => {
  await using page = await openView();
  await page.view.load(`${site.origin}/`);
  const adopted = Promise.withResolvers<PageView>();
  page.view.answerWindowOpen(({ url }) =>
    url.endsWith('/popup')
      ? { action: 'adopt', options: { window, partition: 'ignored' }, created: adopted.resolve }
      : { action: 'deny' },
  );
  // Not awaited yet: the promise resolves when the popup's script posts its referrer to its
  // opener, and that needs the view to be adopted first.
  const opened = page.view.evaluate(
    `new Promise((resolve) => {
       addEventListener('message', ({ data }) => resolve([data, popup.closed]));
       const popup = open('/popup');
     })`,
    { world: 'page', userGesture: true },
  );
  const popup = await adopted.promise;
  // The referrer shows that the opener link and the origin survived the adoption, and false that
  // the opener still holds a living window.
  expect(await opened).toEqual([`${site.origin}/`, false]);
  // An opened page stays in the partition of its opener, whatever the options say.
  expect(popup.partition).toBe('web');
  await popup.close();

  // The opener gets a window object even when refused. It looks every 5 ms until that one counts
  // as closed, and the site must never have been asked for the address.
  const refused = `new Promise((resolve) => {
    const other = open('/other');
    const timer = setInterval(() => other.closed && resolve(clearInterval(timer)), 5);
  })`;
  await page.view.evaluate(refused, { world: 'page', userGesture: true });
  expect(site.requests.some(({ url }) => url === '/other')).toBe(false);
});

/**
 * The button's name and value become the body, sum=12. By default a page opened with _blank has no
 * opener; rel="opener" keeps it, which is the third case below.
 */
const form = (rel: string) =>
  `<form action="SITE/received" method="post" target="_blank" rel="${rel}"><button name="sum" value="12">`;

test.each([
  ['a link', '<a href="/received" target="_blank">', 'GET same-origin'],
  ['a form for another site', form(''), 'POST cross-site sum=12'],
  ['a form that keeps its opener', form('opener'), 'POST cross-site sum=12'],
])('%s is sent once into a new view, after our scripts, and never when refused', async (_, markup, title) => {
  await using page = await openView();
  await page.view.load(`${site.origin}/`);
  // The number is taken before the refused click, so the last comparison covers both halves: the
  // refusal adds nothing and the adoption adds exactly one.
  const received = () => site.requests.filter(({ url }) => url === '/received').length;
  const before = received();
  const click = () =>
    page.view.call(
      (html: string) => {
        // Runs in the page and cannot see the test's variables, so the markup comes in as an
        // argument. The link has no SITE in it and stays as it is.
        document.body.innerHTML = html;
        document.querySelector<HTMLElement>('a, button')?.click();
      },
      [markup.replace('SITE', site.otherOrigin)],
      { userGesture: true },
    );
  const refused = Promise.withResolvers<void>();
  page.view.answerWindowOpen(() => {
    refused.resolve();
    return { action: 'deny' };
  });
  await click();
  // Waits until the refusal was really asked for; otherwise the second handler could take its
  // place and answer the first click.
  await refused.promise;

  const loaded = Promise.withResolvers<PageView>();
  // Counts its own runs in the page's world. If it ran late the page would have copied undefined,
  // and if it ran twice, 2.
  const source = '() => { window.runs = (window.runs ?? 0) + 1; }';
  page.view.answerWindowOpen(() => ({
    action: 'adopt',
    options: { window, partition: 'web', scripts: [{ world: 'page', frames: 'main', channels: [], source }] },
    // Listens as soon as the view is handed over, since the title may come before anybody could do
    // so afterwards. Titles other than the expected one are passed over.
    created: (view) => view.on('title', (told) => told === title && loaded.resolve(view)),
  }));
  await click();
  const opened = await loaded.promise;
  expect(await opened.evaluate('runsBefore', { world: 'page' })).toBe(1);
  // The first document of an opened page has nothing behind it, not even a blank entry.
  expect(opened.state).toMatchObject({ url: expect.stringMatching(/\/received$/), canGoBack: false });
  expect(received()).toBe(before + 1);
  await opened.close();
});

test('a report that a page writes into a new window, and writes anew, is told by its title', async () => {
  await using page = await openView();
  await page.view.load(`${site.origin}/`);
  const adopted = Promise.withResolvers<PageView>();
  page.view.answerWindowOpen(() => ({
    action: 'adopt',
    options: { window, partition: 'web' },
    created: adopted.resolve,
  }));
  // The first call opens the window and keeps it in the opener's global report; the second writes
  // into the same one. The document is never closed after writing, so its title has to be told
  // without waiting for an end of loading.
  const write = (title: string) =>
    page.view.evaluate(
      `report = window.report ?? open('');
       report.document.open();
       report.document.write('<title>${title}</title><p>Sales');`,
      { world: 'page', userGesture: true },
    );
  await write('March');
  const report = await adopted.promise;
  await expect.poll(() => report.state.title).toBe('March');
  await write('April');
  await expect.poll(() => report.state.title).toBe('April');
  await report.close();
});

test('pages that their opener closes at once leave no view behind', async () => {
  await using page = await openView();
  await page.view.load(`${site.origin}/`);
  // Compares ids and not numbers of views, so that a view left behind cannot be hidden by another
  // one that went.
  const idsOfViews = () => started.shell.views.all.map(({ id }) => id);
  const before = idsOfViews();
  let asked = 0;
  page.view.answerWindowOpen(() => {
    asked++;
    // Some popups close while their view is still being made, and createView gives those up by
    // itself. The others are closed here, when the page asks for it.
    const created = (popup: PageView) => void popup.on('close-requested', popup.close);
    return { action: 'adopt', options: { window, partition: 'web' }, created };
  });
  // Ten popups, closed after 0, 10 and so on up to 90 ms, so that the closing falls into different
  // moments of the adoption. Each timer has its own popup, as the constant belongs to one round of
  // the loop.
  await page.view.evaluate(
    `for (let wait = 0; wait < 100; wait += 10) {
       const popup = open('/popup');
       setTimeout(() => popup.close(), wait);
     }`,
    { world: 'page', userGesture: true },
  );
  await expect.poll(() => asked).toBe(10);
  await expect.poll(idsOfViews).toEqual(before);
});

test('finding goes round the matches of every frame that can be seen', async () => {
  await using page = await openView();
  await page.view.load(`${site.origin}/text`);
  // The page has four matches in order: 'two', the one split by the bold letter, 'TWO', and the
  // one in the embedded frame. The hidden paragraph does not count. Going back from the first
  // match comes round to the fourth.
  const counts = [
    await page.view.find('two'),
    await page.view.find('two', { next: true }),
    await page.view.find('two', { next: true, forward: false }),
    await page.view.find('two', { next: true, forward: false }),
    await page.view.find('absent'),
    await page.view.find('two', { within: 'p + p' }),
    // Whoever is quick does not wait for the first match, which is the one that was shown last.
    ...(
      await Promise.all([{}, { next: true }, { next: true }].map((how) => page.view.find('two', how)))
    ).slice(-1),
  ];
  // The sixth search sees only the second paragraph and so ends on 'TWO'. The three quick ones
  // begin there, at match 3, go on to 4 and come round to 1, which is the last line here.
  expect(counts.map(({ activeMatch, matches }) => [activeMatch, matches])).toEqual([
    [1, 4],
    [2, 4],
    [1, 4],
    [4, 4],
    [0, 0],
    [1, 1],
    [1, 4],
  ]);
  await page.view.load(`${site.origin}/file`);
  // The matches inside a PDF are not counted, so the result says that there is one; otherwise 0
  // would read as not found.
  expect(await page.view.find('file')).toMatchObject({ matches: 0, hasPdf: true });
});

test('a PDF that is hidden while its viewer comes up goes on drawing its pages, which it would never show otherwise', async () => {
  await using page = await openView();
  const { view } = page;
  await view.load(`${site.origin}/page.pdf`);
  // Waits for the viewer's own frame, because setVisible looks for it among the frames to decide
  // whether the view has to go on painting.
  await expect.poll(() => view.frames.some(({ url }) => url.startsWith('chrome-extension:'))).toBe(true);
  await view.setVisible(false);
  // A page that does not paint gets no animation frame, so an answer proves painting. The 10
  // seconds allowed below lie within the 20 for which a hidden PDF is kept going.
  const draw = 'new Promise((resolve) => requestAnimationFrame(() => resolve("drawn")))';
  expect(await view.evaluate(draw, { timeoutMs: 10_000 })).toBe('drawn');
});

test('finding begins where the person reads, and stays there while they write on', async () => {
  await using page = await openView();
  await page.view.load(`${site.origin}/text`);
  // Each paragraph has its word at its top, at about 0, 2000, 4000 and 6000. Scrolled to 2500, the
  // view has passed the second, so the first match from there on is the third.
  await page.view.evaluate(`{
    document.body.innerHTML = '<p style="height: 2000px">two</p>'.repeat(4);
    scrollTo(0, 2500);
  }`);
  // Each longer text is searched anew. If that began behind the present match, the number would
  // move on with each letter.
  for (const text of ['t', 'tw', 'two']) expect(await page.view.find(text)).toMatchObject({ activeMatch: 3 });
});

test('finding sees what the person sees, however the page has written it', async () => {
  await using page = await openView();
  await page.view.load(`${site.origin}/written`);
  // Gives the same shape as the rows below, so one comparison at the end shows which text differs.
  const found = async (text: string) => [text, (await page.view.find(text)).matches];
  // The expected numbers hold several rules: runs of white space count as one, a straight
  // apostrophe finds a curly one, accents, soft hyphens and ligatures do not matter, and a line
  // break separates words. Shadow content, field values and placeholders are found. Passwords,
  // invisible text and matches that would run from one paragraph into the next are not.
  const seen = [
    ['at your option', 1],
    ["don't panic", 1],
    ['town hall', 1],
    ['cafe', 2],
    ['donaudampf', 1],
    ['office', 1],
    ['main street springfield', 1],
    ['buy now', 1],
    ['typed', 1],
    ['your name', 1],
    ['secret', 0],
    ['folded', 1],
    ['set aside', 1],
    ['hidden', 0],
    ['one two', 0],
  ];
  const results = [];
  for (const [text] of seen) results.push(await found(String(text)));
  expect(results).toEqual(seen);
  // Closed sections open for what is found in them, and stay as they are for their title.
  const isOpen = () =>
    page.view.evaluate('[document.querySelector("details").open, !document.querySelector("[hidden]")]');
  expect(await isOpen()).toEqual([true, true]);

  // Only the long element's own beginning would be brought into view.
  await page.view.find('last line');
  // Checks the highlighted range itself. It has two spaces as in the source, although the search
  // was written with one, and has to lie wholly within the window's height.
  const isInView = `(() => {
    const [range] = CSS.highlights.get('orvanta-find-active');
    const { top, bottom } = range.getBoundingClientRect();
    return range.toString() === 'last  line' && top >= 0 && bottom <= innerHeight;
  })()`;
  expect(await page.view.evaluate(isInView, { world: 'page' })).toBe(true);
});

test('a hidden view can be pictured and printed without being shown', async () => {
  // The size of 400 by 300 expected below comes from the bounds that openView gives, so a hidden
  // view is laid out at its full size.
  await using page = await openView(false);
  await page.view.load(`${site.origin}/`);
  expect(await page.view.capture()).toMatchObject({ width: 400, height: 300 });
  expect(await page.view.capture({ format: 'jpeg' })).toMatchObject({ width: 400, height: 300 });
  // Looks at the first five bytes only, which every PDF begins with.
  expect(Buffer.from(await page.view.printToPdf()).toString('latin1', 0, 5)).toBe('%PDF-');
  expect(page.view.state.visible).toBe(false);
});

test('a page goes on painting in a minimised window while somebody needs it', async () => {
  await using page = await openView();
  await page.view.load(`${site.origin}/`);
  const seen = await page.view.capture();
  await window.minimize();
  // Equal to the picture taken before minimising, so the view was really painted and did not come
  // out blank or at another size.
  expect(await page.view.capture()).toEqual(seen);
  const release = await page.view.keepRendering();
  // Asks for ten frames in a row. A single one could still be left over from before the window was
  // minimised.
  const tenFrames = `new Promise((resolve) => {
    let left = 10;
    const step = () => (left-- > 0 ? requestAnimationFrame(step) : resolve('painted'));
    step();
  })`;
  expect(await page.view.evaluate(tenFrames)).toBe('painted');
  release();
  // The window is shared, so the following tests need it back as it was.
  await window.restore();
});

test('a view goes to another window with its history', async () => {
  await using page = await openView();
  for (const path of ['/first', '/second', '/third']) await page.view.load(`${site.origin}${path}`);
  // Waited for by its own listener, so that the move starts from /second with an entry on either
  // side.
  const back = next(page.view, 'committed');
  await page.view.goBack();
  await back;
  const other = await started.shell.windows.open({ title: 'Other', page: { partition: 'ui' } });
  // reloaded is true because the page is loaded anew in the other window; moving to the window
  // where it already lies gives false.
  expect(await page.view.moveTo(other)).toEqual({ reloaded: true });

  expect(other.views).toContain(page.view);
  expect(page.view.state).toMatchObject({
    url: `${site.origin}/second`,
    canGoBack: true,
    canGoForward: true,
  });
  // No polling afterwards: goForward has to resolve only when the state already shows the new
  // place.
  await page.view.goForward();
  expect(page.view.state).toMatchObject({ url: `${site.origin}/third`, canGoForward: false });
  // Whoever presses twice goes two pages.
  await Promise.all([page.view.goBack(), page.view.goBack()]);
  expect(page.view.state.url).toBe(`${site.origin}/first`);
  const places = page.view.state.history.entries.map(({ url }) => url.replace(site.origin, ''));
  // Three entries as before the move: stepping about has added none, and neither has the new page.
  expect(places).toEqual(['/first', '/second', '/third']);
  await other.close();
  // The view now belongs to the other window and closes with it. The disposal at the end of the
  // test closes it once more, which changes nothing.
  expect(page.view.state.closed).toBe(true);
});

test('Back and Forward keep their order among the places of one document, also while it is busy', async () => {
  await using page = await openView();
  const { view } = page;
  // The same address twice makes two entries here. They differ in their index alone, so the order
  // cannot be told from the addresses.
  for (const place of ['#1', '#2', '#2', '#3']) await view.load(`${site.origin}/steps${place}`);
  const other = await started.shell.windows.open({ title: 'Other', page: { partition: 'ui' } });
  await view.moveTo(other);
  const { entries } = view.state.history;
  expect(entries.map(({ url }) => new URL(url).hash)).toEqual(['#1', '#2', '#2', '#3']);
  // Keeps the page busy for 100 ms from just after evaluate has returned, so the step is asked for
  // while the page cannot answer.
  const work = 'setTimeout(() => { for (const end = Date.now() + 100; Date.now() < end; ); })';
  // Each row has the direction and the index expected afterwards. The view stands at 3 after the
  // move, goes down to 0 and comes back up, passing the equal entries 1 and 2 both ways.
  for (const [step, current] of [
    [-1, 2],
    [-1, 1],
    [-1, 0],
    [1, 1],
    [1, 2],
    [1, 3],
  ] as const) {
    await view.evaluate(work, IN_PAGE);
    await (step < 0 ? view.goBack() : view.goForward());
    // Compares the whole history, so a step that changed, dropped or added an entry fails here
    // too.
    expect(view.state).toMatchObject({ url: entries[current]?.url, history: { entries, current } });
  }
  await other.close();
});

test('whoever was in a field is there again when its page has come to another window', async () => {
  await using page = await openView();
  const { view } = page;
  await view.load(`${site.origin}/written`);
  // The second of three fields, at index 1 for readSpot. It has no name, so it is found again by
  // its index, with null matching null.
  await view.call(() => document.querySelector<HTMLElement>('[placeholder]')?.focus(), []);
  const other = await started.shell.windows.open({ title: 'Other', page: { partition: 'ui' } });
  await view.moveTo(other);
  expect(await view.call(() => document.activeElement?.getAttribute('placeholder'), [])).toBe('Your name');
  await other.close();
});

test('what a site keeps for the tab goes with it to another window, before its scripts run', async () => {
  await using page = await openView();
  const { view } = page;
  const kept = () => view.call(() => sessionStorage.getItem('signedIn'), []);
  await view.load(`${site.origin}/first`);
  // The curly quotes are not ASCII, so text that was wrongly encoded on its way to the other
  // window would show.
  await view.call(() => sessionStorage.setItem('signedIn', 'as “Sam”'), []);
  const other = await started.shell.windows.open({ title: 'Other', page: { partition: 'ui' } });
  await view.moveTo(other);
  expect(await kept()).toBe('as “Sam”');
  // What the page deletes stays deleted.
  await view.call(() => sessionStorage.clear(), []);
  await view.load(`${site.origin}/second`);
  // The storage was carried over for the first load after the move only. Given again at each load,
  // it would bring back what the page has deleted.
  expect(await kept()).toBeNull();
  await other.close();
});

test('what a site had kept for a lost page is given to its next one, once, and to no other site', async () => {
  await using page = await openView();
  const { view } = page;
  const kept = () => view.call(() => ({ ...sessionStorage }), []);
  // Handed over before the view has loaded anything, as for a page that was lost.
  await view.returnSessionStorage({ origin: site.origin, items: [['draft', '“Dear Sam”']] });
  await view.load(`${site.otherOrigin}/sign-in`);
  // The other site neither sees the items nor uses them up: they wait until their own origin is
  // loaded.
  expect(await kept()).toEqual({});
  await view.load(`${site.origin}/first`);
  expect(await kept()).toEqual({ draft: '“Dear Sam”' });
  // The number is a limit. Key and value have 5 and 10 characters, more than the 10 allowed, and
  // the answer is then undefined and not a part of the items.
  expect(await view.sessionStorage(10)).toBeUndefined();
  await view.call(() => sessionStorage.clear(), []);
  await view.load(`${site.origin}/second`);
  // An empty list differs from undefined: the storage was read and holds nothing. It also shows
  // that the draft was not given a second time.
  expect(await view.sessionStorage(10)).toEqual({ origin: site.origin, items: [] });
});

test('what a page keeps with its places in the history is there again in another window, but no password', async () => {
  await using page = await openView();
  const { view } = page;
  // Reads what the page's own script took from history.state at its start or from a popstate
  // event, so it shows what the page was told and not merely what the shell keeps.
  const step = () => view.call(() => (globalThis as { step?: unknown }).step, [], IN_PAGE);
  const kept = async () => view.state.history.entries.map(({ state }) => state && JSON.parse(state));
  await view.load(`${site.origin}/steps`);
  expect(await view.call(takeSteps, [], IN_PAGE)).toEqual([1, 2, 3, 4]);
  // The page itself still sees its third state, but the shell keeps none for it, because it
  // contains what was typed into the password field. The entry stays in its place without a state.
  await expect.poll(kept).toEqual([{ step: 1 }, { step: 2 }, undefined, { step: 4 }]);
  // The entries were made by pushState and share one document, so going to one of them commits
  // nothing and is told as a navigation within the page.
  const back = next(view, 'navigated-in-page');
  await view.goToEntry(1);
  await back;

  const other = await started.shell.windows.open({ title: 'Other', page: { partition: 'ui' } });
  await view.moveTo(other);
  // After the move the page starts at entry 1 and has to find the state of that entry already at
  // its first script.
  expect(await step()).toEqual({ step: 2 });
  expect(await kept()).toEqual([{ step: 1 }, { step: 2 }, undefined, { step: 4 }]);
  await view.goBack();
  expect(await step()).toEqual({ step: 1 });
  await view.goToEntry(3);
  // In the same document.
  await expect.poll(step).toEqual({ step: 4 });
  // Nobody else gets it.
  await view.load(`${site.origin}/steps?other`);
  expect(await step()).toBeNull();
  await other.close();
});

test('an embedded document that goes on takes nothing from what the page keeps', async () => {
  await using page = await openView();
  const { view } = page;
  await view.load(`${site.origin}/embeds-unsaved`);
  // Only the outer page has a state here; the embedded one comes from another host.
  await view.evaluate('history.replaceState({ step: 1 }, "")', IN_PAGE);
  const kept = async () => (await view.history()).entries.map(({ state }) => state);
  await expect.poll(kept).toEqual(['{"step":1}']);
  let canGoBack = false;
  // Read inside the listener, so the view's state has to be up to date by the time the event is
  // told.
  view.on('embedded-went-on', () => (canGoBack = view.state.canGoBack));
  await view.evaluate('document.querySelector("iframe").src = "/text"', IN_PAGE);
  await expect.poll(() => canGoBack).toBe(true);
  // The embedded page's step makes an entry of its own, and the outer page stands in it with the
  // same state, so that state appears twice.
  await expect.poll(kept).toEqual(['{"step":1}', '{"step":1}']);
  await view.evaluate('history.pushState({ step: 2 }, "")', IN_PAGE);
  await expect.poll(kept).toEqual(['{"step":1}', '{"step":1}', '{"step":2}']);
});

/** Runs in the page. Gives what the page itself finds after each step. */
function takeSteps(): unknown[] {
  const found: unknown[] = [];
  // Reads the state back from the history and so shows that the page loses nothing, not even the
  // step with the password.
  const find = () => found.push(history.state.step);
  history.replaceState({ step: 1 }, '');
  find();
  history.pushState({ step: 2 }, '');
  find();
  const field = document.querySelector('input') as HTMLInputElement;
  // The quotation marks are escaped in JSON, so looking for the typed text as it stands in the
  // stored state would not find it.
  field.value = 'correct "horse"';
  // A value set by a script fires no event, so this one is sent by hand as typing would. It
  // bubbles, which lets listeners further up hear it.
  field.dispatchEvent(new Event('input', { bubbles: true }));
  history.pushState({ step: 3, form: { login: field.value } }, '', '#signed-in');
  find();
  history.pushState({ step: 4 }, '', '#done');
  find();
  return found;
}

test('a view goes with the window that it was just moving to', async () => {
  await using page = await openView();
  await page.view.load(`${site.origin}/`);
  const other = await started.shell.windows.open({ title: 'Other', page: { partition: 'ui' } });
  // Not awaited: the window has to go while the new page is being born in it.
  const moved = page.view.moveTo(other);
  await other.destroy();
  await expect(moved).rejects.toMatchObject({ code: 'gone' });
  // The old page has been given up by then, so there is nothing to return to and the view closes.
  expect(page.view.state.closed).toBe(true);
  // Nothing is left in the first window either, apart from its own page. This needs earlier tests
  // to have closed their views.
  expect(window.views).toEqual([window.page]);
});

test('a script that never ends is given up in time, and the page lives on', async () => {
  await using page = await openView();
  await page.view.load(`${site.origin}/`);
  await expect(page.view.evaluate('while (true);', { timeoutMs: 200 })).rejects.toMatchObject({
    code: 'timeout',
  });
  // The endless script has to be stopped and not just no longer waited for, or this call would
  // never be answered. It also shows that a Date arrives in the page as a Date.
  expect(await page.view.call((a: number, b: Date) => [a, b.getTime()], [1, new Date(2)])).toEqual([1, 2]);
});

test.for<readonly [string, string]>([
  ['a page', ''],
  ['a page that wants to hear when it is left', "addEventListener('beforeunload', () => {});"],
])('%s whose scripts never end makes way for its reload and for the next page', async ([, listen]) => {
  await using page = await openView();
  await page.view.load(`${site.origin}/`);
  for (const leave of [() => page.view.reload(), () => page.view.load(`${site.origin}/text`)]) {
    // Set again in each round, because the new document of the round before has lost the listener.
    await page.view.evaluate(listen);
    // The timeouts let evaluate return before the page hangs. There are five because ending one
    // endless script only lets the next begin.
    await page.view.evaluate('for (let each = 0; each < 5; each++) setTimeout(() => { for (;;); })');
    // Waits for the commit as well, which proves that the new document has really taken the place
    // of the hanging one.
    const committed = next(page.view, 'committed');
    await leave();
    await committed;
  }
  expect(page.view.state.url).toBe(`${site.origin}/text`);
});

test('a page is enlarged alone, wherever it goes', async () => {
  await using page = await openView();
  await using other = await openView();
  const width = ({ view }: typeof page) => view.evaluate('innerWidth');
  await page.view.load(site.origin);
  await other.view.load(site.origin);
  await page.view.setZoom(2);
  // At zoom 2 the 400 pixels of the view hold 200 of the page's own.
  await expect.poll(() => width(page)).toBe(200);
  await page.view.load(site.otherOrigin);
  await expect.poll(() => width(page)).toBe(200);

  // Opened after the zoom was set, it would show a zoom remembered for the site, while the view
  // opened before would show one applied to all pages of that site. Both have to stay at 400.
  await using late = await openView();
  for (const { view } of [other, late]) await view.load(site.otherOrigin);
  await expect.poll(() => Promise.all([width(other), width(late)])).toEqual([400, 400]);
  await page.view.setZoom(1);
  await expect.poll(() => width(page)).toBe(400);
});

test('what several openings of a view share is open, too', async () => {
  await using page = await openView();
  const opening = { width: 100, height: 100, radius: 20 };
  // The three squares overlap: 50 to 150 both ways, then 100 to 200 by 80 to 180, then 80 to 180
  // by 100 to 200. Overlapping shapes in one path can cancel each other out, which would close the
  // shared parts.
  const clipPath = clipAround([
    { ...opening, x: 50, y: 50 },
    { ...opening, x: 100, y: 80 },
    { ...opening, x: 80, y: 100 },
  ]);
  // The body covers the whole page and is clipped. Where it has an opening, the point hits
  // something other than the body.
  const isOpenAt = (x: number, y: number) =>
    page.view.evaluate(`document.elementFromPoint(${x}, ${y}) !== document.body`);
  await page.view.load(site.origin);
  await page.view.evaluate(
    `document.body.style = 'position: fixed; inset: 0; margin: 0; clip-path: ' + ${JSON.stringify(clipPath)}`,
  );
  const inOne = [60, 90];
  const inTwo = [130, 90];
  const inAll = [130, 130];
  // Lies 2 pixels inside the second square's corner and so outside its rounding, but in the middle
  // of the first, which has to keep it open.
  const atCornerWithinAnother = [102, 82];
  for (const [x = 0, y = 0] of [inOne, inTwo, inAll, atCornerWithinAnother])
    expect(await isOpenAt(x, y), `${x}, ${y}`).toBe(true);
  // From here to the centre of the rounding at 70, 70 it is about 25 pixels, more than the radius
  // of 20, and no other square covers the point.
  const atRoundCorner = [52, 52];
  const beside = [190, 190];
  for (const [x = 0, y = 0] of [atRoundCorner, beside])
    expect(await isOpenAt(x, y), `${x}, ${y}`).toBe(false);
});

async function openView(visible = true) {
  // Several tests count on this size: pictures of 400 by 300 and an inner width of 400, or 200
  // when enlarged twice.
  const bounds = { x: 0, y: 0, width: 400, height: 300 };
  const view = await started.shell.views.create({ window, partition: 'web', bounds, visible });
  // With 'await using' the view is closed when its test ends, also when the test fails.
  return { view, [Symbol.asyncDispose]: () => view.close() };
}

function next<Name extends keyof ViewEvents>(
  view: PageView,
  name: Name,
  wanted: (event: ViewEvents[Name]) => boolean = () => true,
): Promise<ViewEvents[Name]> {
  // Resolves with the first event that is wanted and then stops listening. Call it before the
  // action that causes the event, as it knows nothing of earlier ones. It never rejects: if the
  // event does not come, the test runs into its time limit.
  return new Promise((resolve) => {
    const off = view.on(name, (event) => {
      if (!wanted(event)) return;
      off();
      resolve(event);
    });
  });
}
