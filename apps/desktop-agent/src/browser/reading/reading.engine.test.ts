import { afterAll, beforeAll, expect, test } from 'vitest';
import { parseReply } from '#shared/ai/replies/replies.ts';

import { membersOf } from '#shared/checks.ts';
import type { TestPage } from '#shell/testing/test-site.ts';
import { printHandbook } from '../../documents/testing/sample-pdf.ts';
import { openTestPolicy } from '../../hosted/policy/open-test-policy.ts';
import { createBrowserOperationCoordinator } from '../locks/coordinator.ts';
import { visiblePdfViewerPage } from '../pdf/viewer-page.ts';
import { openTestTabs, type TestTabs } from '../testing/open-test-tabs.ts';
import { collectAskPageContent } from './ask-page.ts';
import { extractWithRecipeFromPage } from './extraction-recipes.ts';
import { readOpenPageDocument } from './open-document.ts';
import { createPageReading } from './page-reading.ts';

let tabs: TestTabs;
beforeAll(async () => {
  tabs = await openTestTabs();
});
afterAll(() => tabs.close());

const file =
  (type: string, bytes: string | Buffer): TestPage =>
  (_request, response) =>
    response.setHeader('content-type', type).end(bytes);

function openReading(critique = {}) {
  const { browserRuntime } = tabs;
  return createPageReading({
    ai: {
      critiqueUxWithAI: async ({ page }) =>
        parseReply('critiqueUxWithAI', {
          ok: true,
          data: { summary: membersOf(page).visibleText, ...critique },
        }),
    },
    browser: {
      getRuntime: async () => browserRuntime,
      currentRuntime: async () => null,
      createPage: () => browserRuntime.context.newPage(),
    },
    operations: createBrowserOperationCoordinator(),
    productPolicy: openTestPolicy(),
    captureFor: () => undefined,
    drawnCaptureFor: () => undefined,
  });
}

test('a page is read with its structure, and without what is hidden or secret', async () => {
  await using tab = await tabs.open(`<h1>Order</h1><script>'code'</script><p hidden>unseen</p>
    <table><tr><th>Item<th>Price<tr><td>Tea<td>3</table><a href="https://shop.example/a?b=1">More</a>
    <form><input title="Name" value="Ada"><input title="Password" type="password" value="hunter2">
    <input title="Card" autocomplete="billing cc-number" value="4111"><p aria-hidden="true"><input title="Trap"></p>
    <label>API key <input value="k3y"></label><label for="new">New password</label><input id="new" type="password">
    <label>Size <select><option>Small<option selected>Large</select></label><label><input type="checkbox"> News</label></form>`);
  const content = await collectAskPageContent(tab.page, openTestPolicy());
  expect(content.visibleText).toMatch(
    /^Order\s+Item\tPrice\s+Tea\t3\s+More \(https:\/\/shop\.example\/a\?b=1\)/,
  );
  expect(content.sections.slice(0, 4)).toMatchObject([
    { type: 'heading', text: 'Order', level: 1 },
    {
      type: 'table',
      headers: ['Item', 'Price'],
      rows: [
        ['Item', 'Price'],
        ['Tea', '3'],
      ],
    },
    {
      type: 'form',
      fields: [
        { name: 'Name', value: 'Ada' },
        { name: 'Password', value: '•••' },
        { name: 'Card', value: '•••' },
        { name: 'API key', value: '•••' },
        { name: 'New password', value: '' },
        { name: 'Size', value: 'Large' },
        { name: 'News', checked: false },
      ],
    },
    { type: 'control', text: 'More', href: 'https://shop.example/a' },
  ]);
  expect(JSON.stringify(content)).not.toMatch(/hunter2|4111|k3y|unseen|'code'/);
});

test('a password stays secret when the site shows it, and a PIN or a key is no part of a question', async () => {
  await using tab =
    await tabs.open(`<form id="form"><input title="Seat" value="12B"><input id="pw" type="password" value="hunter2">
    <input title="PIN" value="4711"><label>API key <input value="k3y-one"></label><div id="part"></div>
    <input name="loginPin" value="4712"><label>Kontonummer <input value="471300"></label><label>Geheimzahl<input value="4714"></label>
    <label>Recovery phrase <textarea>k3y two</textarea></label><input style="-webkit-text-security: disc" value="k3y-three">
    <label>Pre-shared key <input value="k3y-five"></label><label>Pin title <input value="Sunset"></label>
    <label>PIN code <input value="560001"></label><table><tr><td>Admin password<td><input value="k3y-four"></table>
    <p>Step 8 of 9</p>${'<input maxlength="1" value="8">'.repeat(6)}</form><script>
    part.attachShadow({ mode: 'open' }).innerHTML = '<input type="password">'</script>`);
  await tab.page.locator('#part input').fill('hunter3');
  await tab.page.evaluate(`for (const field of [part.shadowRoot.firstChild, pw]) field.type = 'text'`);
  const content = JSON.stringify(await collectAskPageContent(tab.page, openTestPolicy()));
  const { snapshot } = await tab.look();
  for (const told of [content, snapshot]) {
    expect(told).toContain('12B');
    expect(told).toContain('560001');
    expect(told).toContain('Sunset');
    expect(told).toContain('Step 8 of 9');
    expect(told).not.toMatch(/hunter|471|k3y|"8"/);
  }
});

test('a page is read as it is drawn, with its web components and the frames of its site', async () => {
  const price =
    '<div><template shadowrootmode="open"><p>79 euros</p><slot></slot></template><b>Blue</b></div>';
  const frame = (of: string, origin?: string) =>
    `<iframe style="width: 300px; height: 150px" src="${tabs.serve(of, origin)}"></iframe>`;
  await using tab = await tabs.open(`${price}${frame('Delivery on Monday')}<textarea>Old note</textarea>`);
  await tab.page.locator('textarea').fill('Ring twice');
  const read = () => collectAskPageContent(tab.page, openTestPolicy());
  const content = await read();
  expect(content.visibleText).toMatch(/79 euros\s+Blue\s+Delivery on Monday\s+Ring twice$/);
  expect(content.contextPartial).toBe(false);
  await tab.page.goto(tabs.serve(frame('Elsewhere', tabs.site.otherOrigin)));
  expect((await read()).contextPartial).toBe(true);
});

test('a link between saved files is read by its name: its address leads there only from their page', async () => {
  await using tab = await tabs.open('');
  const links = '<a href="cleaning.html">Cleaning</a> <a href="https://shop.example/">Shop</a>';
  const { port } = new URL(tabs.site.origin);
  await tab.page.goto(tabs.serve(links, `http://file-${'0a'.repeat(16)}.localhost:${port}`));
  const { visibleText } = await collectAskPageContent(tab.page, openTestPolicy());
  expect(visibleText).toBe('Cleaning Shop (https://shop.example/)');
});

test('who wrote a mail is told with the address, also when they call themselves by another', async () => {
  await using tab = await tabs.open(`<h3><span email="ada@example.com">Ada</span></h3>
    <h3><span email="eve@example.com">bob@example.com</span></h3>`);
  const { visibleText } = await collectAskPageContent(tab.page, openTestPolicy());
  expect(visibleText).toBe('Ada <ada@example.com>\n\nbob@example.com <eve@example.com>');
});

test('a source is the main text of a page or the one file that it shows', async () => {
  const notes = tabs.serve(file('text/csv', 'a,b'));
  const preview = (...urls: string[]) =>
    `<div role="dialog">${urls.map((url) => `<a download="notes.txt" href="${url}">Get</a>`).join('')}</div>`;
  const refused = (reason: string) => ({ ok: false, needsUserInput: true, reason });
  const cases: [string, object][] = [
    [
      '<nav>Menu</nav><main>Body<article>One</article></main>',
      { output: { content: 'Body\nOne', captureScope: 'rendered_page' } },
    ],
    [
      preview(notes, notes),
      { output: { content: 'a,b', metadata: { filename: 'notes.txt', mimeType: 'text/plain' } } },
    ],
    [preview(notes, `${notes}?2`), refused('source_document_ambiguous')],
    [
      preview(tabs.serve(file('text/plain', 'x'), tabs.site.otherOrigin)),
      refused('source_document_unavailable'),
    ],
    [preview(tabs.serve('<p>Sign in')), refused('source_document_unavailable')],
    [
      preview(tabs.serve(file('text/plain', 'x'.repeat(3 * 2 ** 20 + 1)))),
      refused('source_document_unavailable'),
    ],
    ['<object type="application/zip" data="/a">Archive</object>', refused('source_document_unsupported')],
    [`<p>${'word '.repeat(53_000)}`, refused('source_page_too_large')],
    ['<input>', refused('source_page_empty')],
  ];
  const { readBrowserPageSource } = openReading().reading;
  for (const [html, expected] of cases) {
    await using tab = await tabs.open(html);
    const read = await readBrowserPageSource({ lockedPage: tab.page, requestedUrl: tab.page.url() });
    expect(read, html.slice(0, 200)).toMatchObject(expected);
  }
});

test('an open PDF gives the pages around the one on screen, unless the user scrolls on', async () => {
  const url = tabs.serve(file('application/pdf', await printHandbook()));
  await using tab = await tabs.open('<p>Start');
  await tab.view.load(`${url}#page=40`);
  await expect.poll(() => visiblePdfViewerPage(tab.page)).toBe(40);
  const read = {
    productPolicy: openTestPolicy(),
    scope: 'visible_page',
    query: 'Where are the gaskets?',
  } as const;
  const { filename, text } = membersOf(await readOpenPageDocument(tab.page, read));
  expect(filename).toBe('document.pdf (near page 40 of 200)');
  expect(text).toMatch(
    /matched pages elsewhere.*\[Page 38 of 200\].*17 bar.*\[Page 150 of 200\].*gatehouse/s,
  );

  let shown = 4;
  const scrolling = readOpenPageDocument(tab.page, { ...read, visiblePage: async () => shown++ });
  await expect(scrolling).rejects.toMatchObject({ code: 'SOURCE_DOCUMENT_CHANGED' });
});

test('an address is read and reviewed in a page that is closed again', async () => {
  const { browserRuntime } = tabs;
  const url = tabs.serve('<title>Shop</title><main>Kettles</main>');
  const reading = openReading({
    issues: [{ severity: 'HIGH', category: 'price', finding: 'None is shown.' }],
  });
  expect(await reading.capturePageContentAtUrl(browserRuntime, { url })).toEqual({
    ok: true,
    url,
    title: 'Shop',
    visibleText: 'Kettles',
  });
  const review = await reading.critiqueUrlUx({
    action: 'critique_url_ux',
    parameters: { url },
    browserRuntime,
    turn: {},
  });
  expect(review.message).toMatch(/^## .*Kettles.*### High · price\n\nNone is shown\./s);
  expect(browserRuntime.context.pages().map((page) => page.url())).not.toContain(url);
});

test('an address is read as it is now, unless the person looks at the page that shows it', async () => {
  let day = 0;
  await using tab = await tabs.open((_, response) => {
    day += 1;
    response.setHeader('content-type', 'text/html').end(`<main>News of day ${day}</main>`);
  });
  const { page } = tab;
  const read = (shownPage?: typeof page) =>
    openReading().capturePageContentAtUrl(tabs.browserRuntime, { url: page.url(), shownPage });
  expect(await read()).toMatchObject({ visibleText: 'News of day 2' });
  expect(await read(page)).toMatchObject({ visibleText: 'News of day 1' });
});

test('a recipe joins what its selectors and its expressions find', async () => {
  await using tab = await tabs.open('<b>A</b><b>A</b><b>B</b>');
  const recipe = {
    selectors: [
      { key: 'broken', selector: '[[' },
      { key: 'names', selector: 'b' },
    ],
    regexes: [
      { key: 'sum', pattern: 'sum (\\S+) (\\w+)', unit_group: 2 },
      { key: 'SUM', pattern: '(\\d)' },
    ],
  };
  const result = await extractWithRecipeFromPage(
    tab.page,
    { visibleText: 'Sum $12.50 EUR' },
    recipe,
    openTestPolicy(),
  );
  expect(result).toMatchObject({
    source: 'recipe_selector',
    data: { answer: { text: 'names: A, B\nExtracted value: 12.50 EUR' } },
  });
});
