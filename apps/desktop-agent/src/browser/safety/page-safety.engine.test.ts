/*
 * Runs the page safety check on real pages in a browser, with a second origin for embedded frames.
 * The first two tests go through tables of HTML and compare error codes, once with the strict
 * default and once with `mayShowSignIn`. The last two hold a frame back, by a server that never
 * answers and by a script that blocks. The tests share `tabs`, but each opens a tab of its own.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';

import { openTestTabs, type TestTabs } from '../testing/open-test-tabs.ts';
import { assertBrowserPageUnprotected } from './page-safety.ts';

let tabs: TestTabs;
beforeAll(async () => {
  tabs = await openTestTabs();
});
afterAll(() => tabs?.close());

const PASSWORD = '<input type="password">';
/**
 * A function, because `tabs` is set only once `beforeAll` has run.
 */
const framed = (content: string, style = '') =>
  `<iframe style="${style}" src="${tabs.serve(content, tabs.site.otherOrigin)}"></iframe>`;

test('it stops at every protected field that the user could see, and at no other', async () => {
  // Autocomplete tokens match in any case. A field far down the page or in a scrolling box counts
  // as seen, since one can scroll to it, while the lazy frame far down has loaded nothing yet.
  const cases: [string, boolean][] = [
    [PASSWORD, true],
    ['<input autocomplete="billing CC-EXP">', true],
    ['<input autocomplete="sms One-Time-Code">', true],
    [`<div><template shadowrootmode="open">${PASSWORD}</template></div>`, true],
    [framed(framed(PASSWORD)), true],
    ['<input autocomplete="username">', false],
    ['<input type="password" style="visibility: hidden">', false],
    [`<div style="max-height: 0; overflow: hidden">${PASSWORD}</div>`, false],
    [`<div style="opacity: 0">${PASSWORD}</div>`, false],
    [`<div style="position: fixed; right: 0; transform: translateX(100%)">${PASSWORD}</div>`, false],
    [`<div style="position: absolute; left: -9999px">${PASSWORD}</div>`, false],
    [`<body style="overflow-x: hidden"><p style="position: absolute; left: 100%">${PASSWORD}</p>`, false],
    [`<div inert>${PASSWORD}</div>`, false],
    [`<div style="overflow: auto; height: 50px"><p style="height: 900px"></p>${PASSWORD}</div>`, true],
    [`<p style="height: 9000px"></p><div style="overflow: hidden">${PASSWORD}</div>`, true],
    [framed(framed(PASSWORD), 'visibility: hidden'), false],
    [
      `<div style="height: 50000px"></div><iframe loading="lazy" src="${tabs.serve(PASSWORD)}"></iframe>`,
      false,
    ],
  ];
  await using tab = await tabs.open('');
  for (const [content, stops] of cases) {
    await tab.page.goto(tabs.serve(content));
    // A check that passes gives undefined, one that fails its error code.
    const code = await assertBrowserPageUnprotected(tab.page, null, { timeoutMs: 60_000 }).catch(
      (error) => error.code,
    );
    expect(code, content).toBe(stops ? 'browser_protected_page' : undefined);
  }
  await tab.page.goto('about:blank');
  await expect(assertBrowserPageUnprotected(tab.page)).rejects.toThrow('Browser task page is unavailable.');
});

test('only a sign-in beside other things may be there for who leaves it alone', async () => {
  const signIn = `<form><input>${PASSWORD}</form>`;
  // The first passes because its form has only two typed fields and its header lies outside
  // `main`, the second because a textarea stands beside it. The others stop: a search box is no
  // other work, three typed fields are too many for a sign-in, a one-time code is no password, and
  // a header within `main` earns no exemption.
  const cases: [string, boolean][] = [
    [`<header>${signIn}</header><main></main>`, false],
    [`${signIn}<form><textarea></textarea></form>`, false],
    [`${signIn}<form><input type="search"></form>`, true],
    [`<form><input><input>${PASSWORD}</form><textarea></textarea>`, true],
    [`<header><input autocomplete="one-time-code"></header><textarea></textarea>`, true],
    [`<main><header>${signIn}</header></main>`, true],
  ];
  await using tab = await tabs.open('');
  for (const [content, stops] of cases) {
    await tab.page.goto(tabs.serve(content));
    const options = { timeoutMs: 60_000, mayShowSignIn: true };
    const check = assertBrowserPageUnprotected(tab.page, null, options);
    expect(await check.catch((error) => error.code), content).toBe(
      stops ? 'browser_protected_page' : undefined,
    );
  }
});

test('a frame whose server is silent holds nothing yet', async () => {
  await using tab = await tabs.open('');
  const silent = tabs.serve(() => {}, tabs.site.otherOrigin);
  const url = tabs.serve(`<iframe src="${silent}"></iframe>`);
  // The `load` event would wait for the silent frame and never come.
  await tab.page.goto(url, { waitUntil: 'domcontentloaded' });
  await assertBrowserPageUnprotected(tab.page, null, { timeoutMs: 60_000 });
});

test('a frame that does not answer is never taken as safe', async () => {
  const asked = Promise.withResolvers<() => void>();
  const slow = tabs.serve((_, response) => asked.resolve(() => response.end()), tabs.site.otherOrigin);
  // The synchronous request blocks the frame's script until `answer` is called, so the frame can't
  // reply to the check.
  await using tab = await tabs.open(
    framed(
      `<script>onmessage = () => { const x = new XMLHttpRequest(); x.open('GET', '${slow}', false); x.send() }</script>`,
    ),
  );
  await tab.page.evaluate('frames[0].postMessage("", "*")');
  // Once the server has the request, the frame is known to be blocked.
  const answer = await asked.promise;

  // The notice is due at the lesser of 5000 ms and the bound, here 200 ms, and its timer is
  // started before the one that ends the check.
  const onWaiting = vi.fn();
  await expect(
    assertBrowserPageUnprotected(tab.page, null, { timeoutMs: 200, onWaiting }),
  ).rejects.toMatchObject({
    code: 'browser_protection_check_pending',
  });
  expect(onWaiting).toHaveBeenCalledOnce();
  // Without `timeoutMs` the check has no bound of its own, so here the caller's signal has to end
  // it.
  await expect(assertBrowserPageUnprotected(tab.page, AbortSignal.timeout(50))).rejects.toMatchObject({
    code: 'REQUEST_CANCELLED',
  });

  // Not awaited yet, as the frame must go while the check waits for it. A detached frame counts as
  // a no, which lets the check finish before `answer` is called.
  const check = assertBrowserPageUnprotected(tab.page);
  await tab.page.evaluate('document.querySelector("iframe").remove()');
  await check;
  answer();
});
