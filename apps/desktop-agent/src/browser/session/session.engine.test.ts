/*
 * Drives the browser session's tools against real pages and judges them by what the page, the
 * snapshot or the error shows afterwards. One set of test tabs is opened before the first test and
 * shared by all of them, while each test opens a tab with markup of its own, which `await using`
 * disposes of when the test ends. The usual path is `look()`, which gives a snapshot and a `ref`
 * function from accessible name to target, then `session.call` with that target, then a check. The
 * look has to come before the calls, as targets are taken from it. Small scripts in the markup
 * play the part of difficult sites and leave their traces in titles, texts or the `inputs` list.
 */
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import type { ToolArguments } from '#shared/browser/tool-arguments.ts';
import { browserActionError } from '../evidence/action-error.ts';
import { acquireNativeBrowserRenderLease } from '../native/render-lease.ts';
import { wasNotDispatched } from '../task/execute.ts';
import { openTestTabs, type TestTabs } from '../testing/open-test-tabs.ts';
import { createOwnedContext } from './owned-page.ts';
import { BROWSER_ACTION_TIMEOUT_MS } from './session.ts';
import { collectSurroundings } from './surroundings.ts';

let tabs: TestTabs;
beforeAll(async () => {
  tabs = await openTestTabs();
});
// The optional chaining matters when opening the tabs failed: `tabs` is then still undefined, and
// a second error here would only hide the first.
afterAll(() => tabs?.close());

/** Notes every press of a button or key before anything else on the page can. */
const WITNESS = `<script>
  window.inputs = [];
  for (const type of ['pointerdown', 'mousedown', 'click', 'keydown', 'input'])
    addEventListener(type, (event) => inputs.push(type + ' ' + event.target.tagName), true);
</script>`;

/**
 * Fixed with `inset:0`, this lies over the whole viewport, and its half-transparent white leaves
 * what is beneath visible. An element under it can thus be seen and has a size, yet a press at its
 * place would hit the dialog.
 */
const COVER =
  '<div role="dialog" aria-label="Cookies" style="position:fixed;inset:0;background:#fff8"></div>';

describe.each([
  ['shown', true],
  ['hidden', false],
])('in a tab that is %s', (_, visible) => {
  test('each tool does its work, in a frame of another site and in a shadow root too', async () => {
    // The button reads `previousSibling`, so no white space may come between it and the input: a
    // text node there would have no `value`, and the text would become "Got undefined".
    const frame = tabs.serve(
      `<input aria-label="Inner"><button onclick="this.textContent = 'Got ' + this.previousSibling.value">Send</button>`,
      tabs.site.otherOrigin,
    );
    // The handlers turn each action into text that a snapshot can show. Returning false from
    // `onsubmit` keeps the form from navigating, which would throw away the rest of the page, and
    // returning false from `ondragover` is what makes the tray accept a drop at all.
    await using tab = await tabs.open(
      `<form onsubmit="document.title = 'Sent ' + this.q.value; return false"><input name="q" aria-label="Search"></form>
      <input aria-label="City" role="combobox"><input type="checkbox" aria-label="Agree">
      <select aria-label="Size"><option>S<option>M<option>L</select>
      <select aria-label="Colour"><option>Red<option>Blue (matt)</select>
      <button onmouseenter="this.textContent = 'Hovered'">Hover</button>
      <button draggable="true">Card</button>
      <button ondragover="return false" ondrop="this.textContent = 'Dropped'">Tray</button>
      <div id="host"></div><iframe src="${frame}"></iframe>
      <script>host.attachShadow({ mode: 'open' }).innerHTML =
        '<button onclick="this.textContent = \\'Pressed\\'">Shadow</button>'</script>`,
      { visible },
    );
    const { page, session } = tab;
    const lease = await acquireNativeBrowserRenderLease(page);
    // One look serves the whole list of calls. That works because the handlers change only the
    // text inside elements and do not replace the elements themselves.
    const { ref } = await tab.look();
    // The descriptions are loose on purpose of the check: "Size" comes without name or type, and
    // the check box "Agree" is called a textbox with the value "yes", yet has to end up checked.
    const fields = [
      { target: ref('City'), name: 'City', type: 'combobox', value: 'Oslo' },
      { target: ref('Size'), value: 'M' },
      { target: ref('Agree'), name: 'Agree', type: 'textbox', value: 'yes' },
    ] as const;
    // The order counts. The key presses carry no target and go to whatever has the focus, so they
    // must follow the typing into "Search": "tea", then "s", then Enter gives "Sent teas". "Inner"
    // is typed into twice, and "Got hi" shows that the second text replaces the first, where
    // appending would give "Got hohi". The value "blue" has to find the option "Blue (matt)"
    // despite its case and the missing rest.
    const calls: [string, ToolArguments][] = [
      ['browser_type', { target: ref('Search'), text: 'tea' }],
      ['browser_press_key', { key: 's' }],
      ['browser_press_key', { key: 'Enter' }],
      ['browser_fill_form', { fields }],
      ['browser_select_option', { target: ref('Colour'), values: ['blue'] }],
      ['browser_hover', { target: ref('Hover') }],
      ['browser_drag', { startTarget: ref('Card'), endTarget: ref('Tray') }],
      ['browser_click', { target: ref('Shadow'), element: 'The button' }],
      ['browser_type', { target: ref('Inner'), text: 'ho', slowly: true }],
      ['browser_type', { target: ref('Inner'), text: 'hi', slowly: true }],
      ['browser_click', { target: ref('Send') }],
      ['browser_wait_for', { text: 'Pressed' }],
    ];
    for (const [name, args] of calls) await session.call(name, args);

    const { snapshot } = await tab.look();
    const outcomes = [
      'Sent teas',
      'Oslo',
      '"M" [selected]',
      '"Blue (matt)" [selected]',
      '[checked]',
      'Hovered',
      'Dropped',
      'Got hi',
    ];
    for (const outcome of outcomes) expect(snapshot).toContain(outcome);
    // The search is in lower case while the button says "Pressed", so a match shows that case is
    // ignored.
    expect(await session.call('browser_find', { text: 'pressed' })).toContain('button "Pressed"');
    await session.call('browser_navigate', { url: `${tabs.site.origin}/next` });
    // `visible` is compared again after the navigation, since loading an address must not bring a
    // hidden tab to the front or hide a shown one.
    expect(tab.view.state).toMatchObject({ url: `${tabs.site.origin}/next`, visible });
    await lease.release();
  });
});

test('nothing that the gate refuses reaches the page', async () => {
  await using tab = await tabs.open(`${WITNESS}<form><input aria-label="Name"><button>Buy</button></form>`);
  const { ref } = await tab.look();
  const [name, buy] = [ref('Name'), ref('Buy')];
  // A field that is valid as it stands. The rows below spread it and change one thing, so that a
  // refusal can only come from that change.
  const field = { target: name, name: 'Name', type: 'textbox', value: 'x' };
  // Each row is a tool, its arguments and, where it differs from the usual one, the message.
  // "constructor" is a name that plain objects inherit, so a bare property lookup would find
  // something under it. A line break typed letter by letter could act as Enter and submit the
  // form. The wait of 2.5 seconds is refused, while waits of 0.3 and 0.8 pass in another test.
  const refused: [string, object, string?][] = [
    ['browser_evaluate', { function: '() => document.forms[0].submit()' }],
    ['browser_tabs', { action: 'new' }],
    ['constructor', {}],
    ['browser_click', { target: 'button' }],
    ['browser_click', { target: buy, doubleClick: true }],
    ['browser_click', { target: buy, button: 'right' }],
    ['browser_click', { target: buy, modifiers: ['Control'] }],
    ['browser_type', { target: name, text: 'x', submit: true }],
    ['browser_type', { target: name, text: 'x\n', slowly: true }],
    ['browser_press_key', { key: 'Control+Enter' }],
    ['browser_snapshot', { filename: 'page.yml' }],
    ['browser_snapshot', { _meta: { cwd: '/' } }],
    ['browser_wait_for', { time: 2.5 }],
    ['browser_fill_form', { fields: [{ ...field, target: 'input' }] }],
    ['browser_fill_form', { fields: [{ ...field, submit: true }] }],
    ['browser_fill_form', { fields: Array(21).fill(field) }, 'Invalid browser field count.'],
    ['browser_navigate', { url: 'javascript:document.forms[0].submit()' }, 'Only HTTP'],
  ];
  for (const [tool, args, message = 'Unsupported browser tool or arguments.'] of refused) {
    // The arguments go along as the assertion's message, so a failure names its row. `toThrow`
    // with a string looks for a part of the message, which is why "Only HTTP" is enough.
    await expect(tab.session.call(tool, args), JSON.stringify(args)).rejects.toThrow(message);
  }
  // The session handed to this callback is narrower than the one around it: an Enter press and a
  // plain click, both of which the outer session accepts, are refused here.
  await tab.session.withCanvasInput(async (canvas) => {
    await expect(canvas.call('browser_press_key', { key: 'Enter' })).rejects.toThrow('Unsupported');
    await expect(canvas.call('browser_click', { target: buy })).rejects.toThrow('Unsupported');
  });

  // The second argument yields null, so actions on the page of this context find no owning call
  // and are rejected, whether the element is reached by its ref or by a locator.
  const context = createOwnedContext(tab.page, () => null);
  const [page] = context.pages();
  await expect(page!.getByRef(buy).describe('Buy').click()).rejects.toThrow('no owning call');
  await expect(page!.locator('input').fill('x')).rejects.toThrow('no owning call');
  // The three methods are called detached from their objects, so they have to reject with the
  // ownership error without relying on `this`.
  for (const overstep of [context.newPage, context.close, page!.close]) {
    await expect(overstep()).rejects.toThrow('Task browser ownership violation.');
  }
  // One check at the end covers every attempt above, because the list lives in the page and grows
  // with each event. It would be gone if one of the attempts had navigated.
  expect(await tab.page.evaluate('inputs')).toEqual([]);
});

test('a click reaches the page exactly once, through the label of a check box that is a mere pixel', async () => {
  // With `z-index: -1` the one-pixel box lies behind the white background of its label, so a press
  // at its place meets the label. The label passes the click on to the box.
  await using tab =
    await tabs.open(`${WITNESS}<button>Buy</button><style>input { position: absolute; width: 1px; height: 1px; z-index: -1 }</style>
    <label style="display: inline-block; background: white"><input type="checkbox">Gift</label>`);
  const { ref } = await tab.look();
  await tab.session.call('browser_click', { target: ref('Buy') });
  // `toEqual` compares the whole list, so a second attempt at the click would show as three more
  // entries. It is read before the next click adds its own.
  expect(await tab.page.evaluate('inputs')).toEqual([
    'pointerdown BUTTON',
    'mousedown BUTTON',
    'click BUTTON',
  ]);
  await tab.session.call('browser_click', { target: ref('Gift') });
  // Pressing both the label and the box would tick it and untick it again, so being checked also
  // speaks for a single click.
  expect(await tab.page.getByRole('checkbox').isChecked()).toBe(true);
});

test('the signs of an icon font are told to nobody, and what stands beside one can be pressed', async () => {
  // The icons are characters from Unicode's private use area, which the pattern `\p{Co}` matches.
  // They come in both ways a page can have them: from a style's `::before` and from the text
  // itself.
  await using tab = await tabs.open(
    `<style>.icon::before { content: '\\e001' } .icon { cursor: pointer }</style>
    <button class="icon" id="trash"></button><button class="icon">Delete</button>
    <p id="row">Text \ue001\ue002 100% \ue003 <span onclick="document.title = 'Pressed'">\ue004 Relay</span></p>`,
  );
  const snapshot = await tab.session.call('browser_snapshot');
  expect(snapshot).not.toMatch(/\p{Co}/u);
  expect(snapshot).toMatch(/button "Delete" \[ref/);
  expect(snapshot).toContain('Text 100% Relay');
  // The first button holds nothing but an icon, so it has no name once the sign is gone.
  // `collectSurroundings` adds a child line that tells it by tag and id, here `button#trash`.
  const { snapshot: completed } = await collectSurroundings(tab.page, snapshot);
  expect(completed).toMatch(/- button \[ref=\w+\][^\n]*:\n\s*- \/unnamed: button#trash/);
  const [, target] = /paragraph \[ref=(\w+)\]/.exec(snapshot) ?? [];
  // The handler sits on the span, not on the paragraph whose ref is given. The `text` argument has
  // to lead the click to the word "Relay", as a press elsewhere in the paragraph would leave the
  // title unchanged.
  await tab.session.call('browser_click', { target, text: 'Relay' });
  expect(await tab.page.title()).toBe('Pressed');
});

test('a round button over which the page draws a face of its own is chosen with other fields', async () => {
  // The empty span covers the whole label, the radio button included, so a hit test at the button
  // finds the span. The choice has to go through all the same, and in one call with an ordinary
  // text field.
  await using tab =
    await tabs.open(`<style>label { position: relative } span { position: absolute; inset: 0; background: teal }</style>
    <input aria-label="Name"><label><input type="radio" name="time">Morning<span></span></label>`);
  const { ref } = await tab.look();
  const fields = [
    { name: 'Name', type: 'textbox', target: ref('Name'), value: 'Ada' },
    { name: 'Morning', type: 'radio', target: ref('Morning'), value: 'true' },
  ] as const;
  await tab.session.call('browser_fill_form', { fields });
  expect(await tab.page.getByRole('radio').isChecked()).toBe(true);
});

test('the action of a row that only shows while one points at the row is clicked there', async () => {
  const row = (name: string) =>
    `<tr><td>${name}<div class="actions"><button onclick="document.title = 'Without ${name}'">Trash ${name}</button></div>`;
  // The buttons stand far off to the left until the pointer is over their row, and the tall block
  // keeps the table below the first screenful. So the row must be scrolled to and pointed at
  // before its button has a place to click. Each row writes its own name into the title, which
  // would give away a click in the wrong one.
  await using tab =
    await tabs.open(`<style>td { padding: 20px } .actions { position: relative; left: -9999em } tr:hover .actions { left: 0 }</style>
    <div style="height: 2000px"></div><table>${['Ada', 'Bob', 'Cleo'].map(row).join('')}</table>`);
  const { ref } = await tab.look();
  await tab.session.call('browser_click', { target: ref('Trash Bob') });
  expect(await tab.page.title()).toBe('Without Bob');
});

test('a click that was never sent says so, and how far it got', async () => {
  await using tab = await tabs.open(
    `${WITNESS}<a href="/terms">Terms</a> <a href="/other" target="_blank">Other</a>${COVER}`,
  );
  const { ref } = await tab.look();
  const click = (target: string, allowObscuredLinkNavigation = false) =>
    tab.session.call('browser_click', { target }, null, { allowObscuredLinkNavigation });
  // `stage` tells how far the click came: "resolve" when the target, such as "e999", matches no
  // element, and "readiness" when the element was found but did not become clickable in time.
  const unsent = (stage: string) => ({
    code: 'BROWSER_CLICK_NOT_DISPATCHED',
    browserAction: { dispatched: false, stage },
  });

  await expect(click('e999')).rejects.toMatchObject(unsent('resolve'));
  // Both links lie under the cover. "Terms" fails because following it was not allowed, "Other"
  // although it was, since it opens in a new window.
  for (const [name, mayFollow] of [
    ['Terms', false],
    ['Other', true],
  ] as const) {
    // The call begins with most of its time spent.
    vi.spyOn(Date, 'now').mockReturnValueOnce(Date.now() - 14_000);
    await expect(click(ref(name), mayFollow)).rejects.toMatchObject(unsent('readiness'));
    vi.restoreAllMocks();
  }
  expect(await tab.page.evaluate('inputs')).toEqual([]);

  // The same link under the same cover is reached once following is allowed. This comes last
  // because the navigation takes the page and its `inputs` list away.
  await click(ref('Terms'), true);
  expect(tab.page.url()).toBe(`${tabs.site.origin}/terms`);
});

test('the picture on a disabled button waits with it', async () => {
  // The image itself has no disabled state, so readiness must be judged by the button around it.
  await using tab = await tabs.open('<button disabled><img alt="Basket" width="20" height="20"></button>');
  const { ref } = await tab.look();
  // The call begins with most of its time spent.
  vi.spyOn(Date, 'now').mockReturnValueOnce(Date.now() - 14_000);
  const click = tab.session.call('browser_click', { target: ref('Basket') });
  await expect(click).rejects.toMatchObject({ browserAction: { dispatched: false, stage: 'readiness' } });
  vi.restoreAllMocks();
});

// Targets are written as accessible names here, because refs exist only once the page has been
// looked at.
test.each([
  ['browser_click', { target: 'Buy' }, 'disabled'],
  ['browser_type', { target: 'Name', text: 'x' }, 'disabled'],
  [
    'browser_fill_form',
    { fields: [{ target: 'Gift', name: 'Gift', type: 'checkbox', value: 'true' }] },
    'div.cover',
  ],
  ['browser_click', { target: 'Pay' }, 'div.cover'],
] as const)(
  '%s with %j is not tried for long while it stays blocked, and says by what',
  async (tool, args, reason) => {
    // The cover leaves the top 60 pixels free for the fieldset, which is blocked by being disabled
    // alone. "Pay" is in a frame while the cover is in the page around it, so the reason has to be
    // found outside the element's own document.
    await using tab =
      await tabs.open(`<fieldset disabled><input aria-label="Name"><button>Buy</button></fieldset>
    <input type="checkbox" aria-label="Gift"><iframe srcdoc="<button>Pay</button>"></iframe>
    <div class="cover" style="position: fixed; inset: 60px 0 0"></div>`);
    const { ref } = await tab.look();
    // The reviver visits every key at any depth, so a target inside `fields` is swapped as well.
    // In the row for "Gift", `target` becomes a ref while `name` stays "Gift". The round trip also
    // makes a copy, leaving the table as it is.
    const named = JSON.parse(JSON.stringify(args), (key, value) => (key === 'target' ? ref(value) : value));
    const startedAt = Date.now();
    const error = await tab.session.call(tool, named).catch((failure: unknown) => failure);
    expect(browserActionError(error)).toContain(reason);
    // Giving up must come sooner than the full action timeout, so that a blocked element does not
    // use up the time of the whole call.
    expect(Date.now() - startedAt).toBeLessThan(BROWSER_ACTION_TIMEOUT_MS);
  },
);

test.each([
  ['browser_click', 'Buy', {}],
  ['browser_type', 'Name', { text: 'x' }],
])('%s that waits for its element sends nothing once it was stopped', async (tool, name, args) => {
  await using tab = await tabs.open(
    `${WITNESS}<fieldset disabled><input aria-label="Name"><button>Buy</button></fieldset>`,
  );
  const { ref } = await tab.look();
  const stop = new AbortController();
  // Not awaited, so that the call is still waiting on the disabled fieldset when it is stopped.
  // The short wait after it lets it get that far.
  const call = tab.session.call(tool, { target: ref(name), ...args }, stop.signal);
  await tab.session.call('browser_wait_for', { time: 0.3 });
  stop.abort(new Error('Stopped.'));
  await expect(call).rejects.toThrow('Stopped.');
  // Enabling the fieldset only after the stop sets a trap: an attempt still running in the
  // background would now succeed, and the 0.8 seconds give it time to show up in `inputs`.
  await tab.page.evaluate('document.querySelector("fieldset").disabled = false');
  await tab.session.call('browser_wait_for', { time: 0.8 });
  expect(await tab.page.evaluate('inputs')).toEqual([]);
});

test('a choice behind a list that the page draws holds only where that shows it', async () => {
  // The select is one pixel wide and the span stands in for it. Inside an inline handler, `value`
  // and `nextElementSibling` are looked up on the select itself, so "From" copies its choice into
  // the span. "To" has no such script and goes on showing "Oslo".
  const list = (name: string, script = '') =>
    `<div><select aria-label="${name}" style="position:absolute;width:1px;border:0;padding:0" ${script}>
      <option>Oslo<option>Rome</select><span>Oslo</span></div>`;
  await using tab = await tabs.open(
    `${list('From', 'onchange="nextElementSibling.textContent = value"')}${list('To')}<input aria-label="Name">`,
  );
  const { page, session } = tab;
  const { ref } = await tab.look();
  const choose = (name: string) =>
    session.call('browser_select_option', { target: ref(name), values: ['Rome'] });
  await choose('From');
  const refused = await choose('To').catch((error) => error);
  expect(browserActionError(refused)).toContain('Click on the control that stands for it');
  expect(wasNotDispatched(refused)).toBe(true);
  // What the same call has written before is the task's.
  const fields = ['Name', 'To'].map((name) => ({ target: ref(name), value: 'Rome' }));
  // "Name" is written before "To" is refused, so the call as a whole has had an effect and must
  // not count as undispatched, unlike the single choice above.
  const halfway = await session.call('browser_fill_form', { fields }).catch((error) => error);
  expect(browserActionError(halfway)).toContain('Click on the control that stands for it');
  expect(wasNotDispatched(halfway)).toBe(false);
  const values = await page
    .locator('select')
    .evaluateAll((lists) => lists.map((one) => (one as HTMLSelectElement).value));
  // "From" keeps its choice. "To" is back at "Oslo" after two refused attempts, so a refusal
  // leaves no hidden value that the page does not show.
  expect(values).toEqual(['Rome', 'Oslo']);
});

test('suggestions that come a moment after the last letter are there when the text is typed', async () => {
  await using tab =
    await tabs.open(`<input aria-label="City" autocomplete="off" oninput="setTimeout(suggest, 600)"><div id="list"></div>
    <script>const suggest = () => { list.innerHTML = '<p>Bern (BRN)</p>'; }</script>`);
  const lease = await acquireNativeBrowserRenderLease(tab.page);
  await tab.session.call('browser_type', { target: (await tab.look()).ref('City'), text: 'Bern' });
  // The list is filled 600 milliseconds after the last input and is read here without polling. It
  // can only be there if the typing call itself waited for it.
  expect(await tab.page.textContent('#list')).toBe('Bern (BRN)');
  await lease.release();
});

test('an editor of single paragraphs that runs several lines together gets them back', async () => {
  // Assigning `textContent` to itself drops `br` elements, so "We open at 9.", a break and
  // "Holidays" become "We open at 9.Holidays". Only an input whose type ends in "LineBreak" is
  // spared, so breaks last only if they are put in after the text.
  const dropsBreaks = 'if (!event.inputType.endsWith("LineBreak")) this.textContent = this.textContent';
  await using tab = await tabs.open(
    `<p role="textbox" contenteditable aria-label="Text" oninput='${dropsBreaks}'></p>`,
  );
  const lease = await acquireNativeBrowserRenderLease(tab.page);
  const text = 'We open at 9.\nHolidays\nClosed on Monday';
  await tab.session.call('browser_type', { target: (await tab.look()).ref('Text'), text });
  expect(await tab.page.getByRole('textbox').innerText()).toBe(text);
  await lease.release();
});

test('what comes into an editor while a text is changed there stays, and so does its link', async () => {
  // On the first input the page appends a sentence to the last paragraph, once. It stands for
  // content that arrives while the tool is still at work.
  await using tab =
    await tabs.open(`<div contenteditable role="textbox" aria-label="Note"><p>Dear <a href="/tom">Tom</a>,<p>see you on Sunday.</div>
    <script>const note = document.querySelector('div');
      note.addEventListener('input', () => note.lastChild.append(' We bring a cake.'), { once: true })</script>`);
  const lease = await acquireNativeBrowserRenderLease(tab.page);
  const target = (await tab.look()).ref('Note');
  await tab.session.call('browser_type', { target, text: 'Hello Tom,\nsee you on Monday.' });
  // Only what differs may be touched: "Dear" becomes "Hello" and "Sunday" becomes "Monday".
  // Replacing the text as a whole would lose the link around "Tom" or the added sentence.
  expect(await tab.page.innerHTML('div')).toBe(
    '<p>Hello <a href="/tom">Tom</a>,</p><p>see you on Monday. We bring a cake.</p>',
  );
  await lease.release();
});

test('lines that an editor parts in the wrong places, as it hears late of its caret, are parted anew', async () => {
  // Other input flattens the field, and line breaks are placed by the page's own script. The
  // second one goes to the start of the field instead of the caret. The counter runs on, so this
  // happens once and a later attempt can succeed.
  await using tab = await tabs.open(`<p role="textbox" contenteditable aria-label="Text"></p><script>
    const field = document.querySelector('p');
    let breaks = 0;
    field.oninput = () => { field.textContent = field.textContent; };
    field.onbeforeinput = (event) => {
      if (event.inputType !== 'insertLineBreak') return;
      event.preventDefault();
      const caret = getSelection().getRangeAt(0).cloneRange();
      if (++breaks === 2) caret.setStart(field, 0);
      caret.collapse(true);
      caret.insertNode(document.createElement('br'));
    };</script>`);
  const lease = await acquireNativeBrowserRenderLease(tab.page);
  // Four lines need three breaks, so the misplaced second one falls in the middle of the work and
  // the result has to be noticed and set right.
  const text = 'Three tips:\n- Choose a small one.\n- Water it.\nHappy growing!';
  await tab.session.call('browser_type', { target: (await tab.look()).ref('Text'), text });
  expect(await tab.page.getByRole('textbox').innerText()).toBe(text);
  await lease.release();
});

test('an editor that saves what is new hears of a text that stands there already', async () => {
  // The observer compares the text with what it last knew, so writing the same text in one go
  // would look like no change to it.
  await using tab = await tabs.open(`<div contenteditable role="textbox" aria-label="Note"><p>Tent<p>Hat</div>
    <script>const note = document.querySelector('div'); let known = note.innerText;
    new MutationObserver(() => {
      if (note.innerText !== known) document.title = 'Saving';
      known = note.innerText;
    }).observe(note, { subtree: true, childList: true, characterData: true })</script>`);
  const lease = await acquireNativeBrowserRenderLease(tab.page);
  await tab.session.call('browser_type', { target: (await tab.look()).ref('Note'), text: 'Tent\nHat' });
  // The title proves that the text differed for a moment, and the markup that it ended exactly as
  // it began, with both paragraphs whole.
  expect([await tab.page.title(), await tab.page.innerHTML('div')]).toEqual([
    'Saving',
    '<p>Tent</p><p>Hat</p>',
  ]);
  await lease.release();
});

test('a passage of several lines is selected in an editor, and one that is not there is told as such', async () => {
  await using tab = await tabs.open(
    '<div contenteditable role="textbox" aria-label="Note"><p>Bring:<p>a <b>warm</b> hat<p>boots<p>Ada</div>',
  );
  const target = (await tab.look()).ref('Note');
  const select = (text: string) => tab.session.call('browser_click', { target, select: true, text });
  await select('a warm hat\nboots');
  // The passage runs across a bold word and from one paragraph into the next. A selection may put
  // more than one line break between paragraphs, so the text is split at runs of them.
  expect(await tab.page.evaluate('String(getSelection()).split(/\\n+/)')).toEqual(['a warm hat', 'boots']);
  // "boots" is there but "a cold hat" is not, so a partial match must fail. `onWords` marks the
  // words as the cause.
  await expect(select('a cold hat\nboots')).rejects.toMatchObject({ browserAction: { onWords: true } });
});

test('a dialog waits for its answer, and nothing that the page prints is kept', async () => {
  await using tab = await tabs.open(
    `<button onclick="console.error('private'); document.title = prompt('Who?', 'Me')">Ask</button>`,
  );
  const { session } = tab;
  // `prompt` halts the page's script until it is answered, so the click has to return while the
  // dialog is still open. Waiting for the handler to finish would leave nobody to answer it.
  const results = [await session.call('browser_click', { target: (await tab.look()).ref('Ask') })];
  expect(session.dialogState).toEqual({ type: 'prompt', message: 'Who?', defaultValue: 'Me' });
  results.push(await session.call('browser_handle_dialog', { accept: true, promptText: 'Ada' }));
  expect([session.dialogOpen, await tab.page.title()]).toEqual([false, 'Ada']);
  expect(results.join()).not.toMatch(/private|console/i);
});

test('no snapshot or search tells what stands in a password, code or card field', async () => {
  const frame = tabs.serve(
    '<input aria-label="Code" autocomplete="One-Time-Code" value="918273">',
    tabs.site.otherOrigin,
  );
  // Each field is hard to spot in its own way: the password has no size, the card's `autocomplete`
  // has a tab between its tokens, and the code's is in mixed case and in a frame of another site.
  await using tab = await tabs.open(`<input aria-label="Name" value="Ada">
    <input type="password" aria-label="Password" value="hun&quot;ter: 2" style="width:0;height:0;border:0;padding:0">
    <table><tr><th>Card<td><textarea autocomplete="billing\tcc-number">4242 4242 4242 4242</textarea></table>
    <iframe src="${frame}"></iframe>`);
  const { snapshot } = await tab.look();
  expect(snapshot).toContain('Ada');
  // The password contains a quotation mark, which a snapshot may write escaped. The pattern
  // therefore looks for its tail, "ter: 2", which reads the same in either spelling.
  expect(snapshot).not.toMatch(/ter: 2|4242 4242|918273/);
  expect(await tab.session.call('browser_find', { regex: '4242 4|918273' })).toContain('No matches');
});

test('what a page asks a file for is left to the person, and told', async () => {
  await using tab = await tabs.open('<input type="file" aria-label="Photo"><p>Later</p>');
  const asked = Promise.withResolvers<void>();
  const chosen = Promise.withResolvers<string[]>();
  // The handler returns a promise that stays open until the test resolves it, like a person who
  // takes their time. The click below must return before that and tell that a file was asked for.
  const stop = tabs.shell.partitions.get('persist:web').permissions.answerFileChooser(() => {
    asked.resolve();
    return chosen.promise;
  });
  const { ref } = await tab.look();
  const told = await tab.session.call('browser_click', { target: ref('Photo') });
  expect(told).toContain('The page has asked for a file');
  await asked.promise;
  chosen.resolve([import.meta.filename]);
  const field = tab.page.getByLabel('Photo');
  await expect.poll(() => field.inputValue()).toContain('session.engine.test.ts');
  // The person chooses by themselves, too, once the session has ended.
  await tab.session.close();
  // The field is emptied first, or the last check would pass on the file chosen earlier. The
  // handler is still in place and its promise already resolved, so the next request gets the same
  // file at once.
  await field.evaluate((input: HTMLInputElement) => {
    input.value = '';
  });
  await field.click();
  await expect.poll(() => field.inputValue()).toContain('session.engine.test.ts');
  stop();
});
