import { afterAll, beforeAll, expect, test } from 'vitest';

import { acquireNativeBrowserRenderLease } from '../native/render-lease.ts';
import { collectSurroundings } from '../session/surroundings.ts';
import { collectMCPFieldState } from '../targets/field-state.ts';
import { openTestTabs, referenceOf, type TestTabs } from '../testing/open-test-tabs.ts';
import { clocksIn, isSameButForClocks } from './clocks.ts';
import { filledFields, reviewedContent } from './commitment.ts';
import type { Step } from './execute.ts';
import { changeBeneath, findReplacements, leavesBatchAsPlanned, type SeenPage } from './what-changed.ts';

let tabs: TestTabs;
beforeAll(async () => {
  tabs = await openTestTabs();
});
afterAll(() => tabs?.close());

const SHOP = `<h1 id="title">Shop</h1><p id="clock">09:59</p>
  <aside><h2 id="slide">Sale</h2><button role="tab" aria-selected="true" id="dot">1</button></aside>
  <nav><a href="/cart">Cart</a></nav>
  <ul><li><span id="owner">Ada</span> <button>Delete</button></li></ul>
  <section><p>Kettle <b id="price">$ 79</b></p><button>Buy</button></section>
  <form id="order"><input aria-label="Name" id="who"><input aria-label="Town"><input type="hidden" name="day" value="3" id="day">
    <p id="total">Total 40 €</p><p>Held for <b id="held">600 s</b></p><button type="button" id="send">Send</button></form>`;

async function openShop(content = SHOP) {
  const tab = await tabs.open(content);
  const { page, session } = tab;
  async function see(after = 0): Promise<SeenPage> {
    const { snapshot, ...around } = await collectSurroundings(page, await session.call('browser_snapshot'));
    const fieldState = await collectMCPFieldState(page, snapshot);
    return { ...around, snapshot, fieldState, url: page.url(), at: after };
  }
  // Only then does a page in the background have a focus.
  const lease = await acquireNativeBrowserRenderLease(page);
  async function end() {
    await lease.release();
    await tab[Symbol.asyncDispose]();
  }
  return { ...tab, see, [Symbol.asyncDispose]: end };
}

const SAID = 'total.role = "status"; total.textContent = "Sent"';

test.each<[string, string, string[], string?]>([
  [
    'a clock, an advertisement and a carousel move',
    'clock.textContent = "09:52"; slide.textContent = "News"; dot.ariaSelected = "false"; document.title = "!"',
    [],
  ],
  ['a clock in the form moves as time does', 'held.textContent = "593 s"', []],
  ['the focus moves', 'send.focus()', ['key']],
  ['a class changes', 'order.className = send.className = "seen"', []],
  ['a field changes', 'who.value = "Eve"', ['read', 'link', 'edit', 'send', 'delete', 'buy', 'key']],
  [
    'a time that was chosen moves as a clock would',
    'send.form.elements[0].value = "10:07"',
    ['read', 'link', 'edit', 'send', 'delete', 'buy', 'key'],
    'who.value = "10:00"',
  ],
  [
    'a time that stands in the form moves as a clock would',
    'held.textContent = "10:07"',
    ['send'],
    'held.textContent = "10:00"',
  ],
  ['a message in the form goes', 'total.textContent = ""', [], SAID],
  [
    'a message in the form gives way to another',
    'total.textContent = "Only by mail"',
    ['read', 'edit', 'send', 'key'],
    SAID,
  ],
  ['the total changes', 'total.textContent = "Total 45 €"', ['read', 'edit', 'send', 'key']],
  ['a number in the form changes', 'held.textContent = "2 s"', ['read', 'edit', 'send', 'key']],
  ['what is sent unseen changes', 'day.value = 4', ['send']],
  ['the control changes', 'send.textContent = "Pay"', ['read', 'edit', 'send', 'key']],
  ['the row belongs to somebody else', 'owner.textContent = "Ben"', ['delete']],
  ['a price beside a button changes', 'price.textContent = "$ 97"', ['buy']],
  ['the page shows another thing', 'title.textContent = "Checkout"', ['edit', 'send', 'delete', 'buy']],
  [
    'the page gives what is written there an address of its own',
    'history.replaceState(null, "", "/texts/5")',
    [],
    'who.value = "Ada"',
  ],
  [
    'the address changes',
    'history.pushState(null, "", "/other")',
    ['read', 'link', 'edit', 'send', 'delete', 'buy', 'key'],
  ],
])('when %s, only what depends on it is stale', async (_, script, stale, prepare = '') => {
  await using tab = await openShop();
  await tab.page.evaluate(`who.focus(); ${prepare}`);
  const before = { ...(await tab.see()), earlier: prepare ? await tab.see() : undefined };
  await tab.page.evaluate(script);
  const now = await tab.see(7000);
  const click = (name: string, effect: string) =>
    ({ tool: 'browser_click', args: { target: referenceOf(before.snapshot, name) }, effect }) as const;
  const actions = {
    read: click('Send', 'read'),
    link: click('Cart', 'navigate'),
    edit: { ...click('Name', 'prepare'), tool: 'browser_type' as const },
    send: click('Send', 'commit'),
    delete: click('Delete', 'commit'),
    buy: click('Buy', 'commit'),
    key: { tool: 'browser_press_key' as const, args: { key: 'Enter' }, effect: 'navigate' },
  };
  const changed = Object.entries(actions).filter(([, action]) => changeBeneath(action, before, now));
  expect(changed.map(([name]) => name)).toEqual(stale);
});

test('a page that has been loaded anew is another one', async () => {
  await using tab = await openShop();
  const before = await tab.see();
  await tab.page.reload();
  const args = { target: referenceOf(before.snapshot, 'Cart') };
  expect(
    changeBeneath({ tool: 'browser_click' as const, args, effect: 'navigate' }, before, await tab.see()),
  ).toBe('address');
});

test.each([
  ['', true],
  ['this.form.className = "touched"', true],
  ['clock.textContent = "News"', true],
  ['this.value += "y"', false],
  ['this.nextSibling.value = "Oslo"', false],
  ['this.form.append("No such name")', false],
  ['clock.innerHTML = "<div role=listbox><div role=option>Adam</div></div>"', false],
])('a batch goes on after an edit to which the page answers with "%s": %s', async (reaction, goesOn) => {
  await using tab = await openShop(`<div id="clock"></div>
    <form role="dialog"><input aria-label="Name" oninput='${reaction}'><input aria-label="Town"><button type="button">Send</button></form>`);
  await tab.page.getByLabel('Name').focus();
  const before = await tab.see();
  const args = { target: referenceOf(before.snapshot, 'Name'), text: 'x' };
  await tab.session.call('browser_type', args);
  const next = JSON.stringify({ target: referenceOf(before.snapshot, 'Send') });
  const queue = [
    { tool: 'browser_click' as const, effect: 'commit', arguments: next },
    { tool: 'browser_press_key' as const, effect: 'commit', arguments: '{"key":"Enter"}' },
  ];
  const done = { tool: 'browser_type' as const, args, effect: 'prepare' };
  expect(leavesBatchAsPlanned(done, queue, before, await tab.see())).toBe(goesOn);
});

const ORDER = `<section><p>To Ada, $ 79, <b id="clock">9:59</b></p>
  <div>Ada <button>Remove</button></div><div>Ben <button>Remove</button></div>
  <input aria-label="Amount" value="5"><button>Send</button></section>`;
const rewrite = (...[from, to]: [string?, string?]) =>
  `box.innerHTML = box.innerHTML.replace("9:59", "9:52").replace(${JSON.stringify(from ?? '')}, ${JSON.stringify(to ?? '')})`;

test.each<[string, string, string | null]>([
  ['nothing else', rewrite(), null],
  ['a clock that has jumped', `${rewrite()}; clock.textContent = '2:00'`, 'control'],
  ['another recipient', rewrite('To Ada', 'To Eve'), 'control'],
  ['another price', rewrite('79', '97'), 'control'],
  ['another amount', rewrite('value="5"', 'value="50"'), 'fields'],
  ['another button', rewrite('Send', 'Pay'), 'control'],
  ['one more field', rewrite('<button>Send', '<input aria-label="Tip" value="9"><button>Send'), 'control'],
])('a part that a script writes anew is the same one with %s: %s', async (_, script, change) => {
  await using tab = await openShop(`<h1>Order</h1><div id="box">${ORDER}</div><p>News</p>`);
  const before = await tab.see();
  await tab.page.evaluate(script);
  const now = await tab.see(7000);
  for (const [name, tool] of [
    ['Send', 'browser_click'],
    ['Amount', 'browser_type'],
  ] as const) {
    const target = referenceOf(before.snapshot, name);
    expect(changeBeneath({ tool, args: { target }, effect: 'commit' }, before, now)).toBe(change);
    if (!change) expect(findReplacements(before, now).get(target)).toBe(referenceOf(now.snapshot, name));
  }
});

test.each<[string, string[], string | null]>([
  ['others come and go', ['Eve 9 €', 'Ada 5 €, 7 min ago'], null],
  ['it says something else', ['Eve 9 €', 'Ada 50 €, 7 min ago'], 'control'],
  ['another says the same', ['Ada 5 €, 7 min ago', 'Ada 5 €, 7 min ago'], 'control'],
  ['it stands under another day', ['Eve 9 €', '', 'Ada 5 €, 7 min ago'], 'control'],
])(
  'one of a list that is written anew with live data is the same one when %s: %s',
  async (_, now, change) => {
    await using tab = await openShop('<div id="box"></div>');
    const write = (orders: readonly string[]) => {
      const rows = ['Ben 7 €', ...orders].map((order) => {
        const box = order.startsWith('Ada') ? '' : '<input type="checkbox" aria-label="Select">';
        return `<tr>${order ? `<td>${box}<td>${order}<td><button>Refund</button>` : '<td colspan="3">Tuesday'}`;
      });
      return tab.page.evaluate(`box.innerHTML = '<table><tr><td colspan="3">Monday${rows.join('')}</table>'`);
    };
    await write(['Ada 5 €, 5 min ago']);
    const before = await tab.see();
    const [, target] = /"Ada.*"Refund" \[ref=(\w+)/s.exec(before.snapshot) ?? [];
    await write(now);
    const refund = { tool: 'browser_click' as const, args: { target: target! }, effect: 'commit' };
    expect(changeBeneath(refund, before, await tab.see(120_000))).toBe(change);
  },
);

test('the button of a form that is written as a list is not the same one for another recipient', async () => {
  await using tab = await openShop('<div id="box"></div>');
  const write = (to: string) =>
    tab.page.evaluate(`box.innerHTML = '<ul><li>To ${to}<li><button>Send</button></ul>'`);
  await write('Ada');
  const before = await tab.see();
  const args = { target: referenceOf(before.snapshot, 'Send') };
  await write('Eve');
  const send = { tool: 'browser_click' as const, args, effect: 'commit' };
  expect(changeBeneath(send, before, await tab.see())).toBe('control');
});

test('a number that went on changing before doesn’t matter, and another one does', async () => {
  await using tab = await openShop('<div id="box"></div>');
  const write = (viewers: number, guests: number) =>
    tab.page.evaluate(
      `box.innerHTML = '<p>${viewers} people look at this</p><p>${guests} guests</p><button>Book</button>'`,
    );
  await write(8, 2);
  const earlier = await tab.see();
  await write(5, 2);
  const before = { ...(await tab.see()), earlier };
  const args = { target: referenceOf(before.snapshot, 'Book') };
  const book = { tool: 'browser_click' as const, args, effect: 'commit' };
  await write(7, 2);
  expect(changeBeneath(book, before, await tab.see())).toBe(null);
  await write(7, 3);
  expect(changeBeneath(book, before, await tab.see())).toBe('control');
});

test('of two buttons that are called the same, each is found again by its row', async () => {
  await using tab = await openShop(`<div id="box">${ORDER}</div>`);
  const before = await tab.see();
  await tab.page.evaluate(rewrite('Ada <button>', 'Cem <button>'));
  const args = { target: referenceOf(before.snapshot, 'Remove') };
  const remove = { tool: 'browser_click' as const, args, effect: 'prepare' };
  expect(changeBeneath(remove, before, await tab.see())).toBe('control');
});

test('a menu that was opened anew, or moved, may belong to another row', async () => {
  const open = 'box.innerHTML = `<div role="menu"><button role="menuitem">Delete</button></div>`';
  await using tab = await openShop('<ul><li>Eggs<li>Butter</ul><div id="box"></div>');
  await tab.page.evaluate(open);
  const before = await tab.see();
  const args = { target: referenceOf(before.snapshot, 'Delete') };
  const remove = { tool: 'browser_click' as const, args, effect: 'commit' };
  expect(changeBeneath(remove, before, await tab.see())).toBe(null);
  // The page keeps the same one.
  await tab.page.evaluate('box.style.paddingTop = "20px"');
  expect(changeBeneath(remove, before, await tab.see())).toBe('control');
  await tab.page.evaluate('box.style.paddingTop = ""');
  await tab.page.evaluate(open);
  expect(changeBeneath(remove, before, await tab.see())).toBe('control');
});

test.each([
  ['one paragraph', '<div contenteditable id="text"><p>Open daily.</p></div>', 'Open daily.'],
  ['several', '<div contenteditable id="text"><p>Open daily.</p><p>Come!</p></div>', 'Open daily.\nCome!'],
  ['a heading', '<h2 contenteditable id="text" aria-label="Title">Open: daily.</h2>', 'Open: daily.'],
  ['nothing yet', '<div contenteditable id="text" style="height: 50px"></div>', ''],
  ['a frame', `<iframe srcdoc="<body contenteditable id='text'><p>Open daily.</p>"></iframe>`, 'Open daily.'],
  [
    'a whole document',
    `<iframe srcdoc="<body id='text'>Open daily.<script>document.designMode = 'on'</script>"></iframe>`,
    'Open daily.',
  ],
])('an editor that holds %s is a field of the page', async (_, editor, value) => {
  await using tab = await openShop(`<h1>News</h1><div>${editor}</div><button>Publish</button>`);
  const before = await tab.see();
  const args = { target: referenceOf(before.snapshot, 'Publish') };
  const step = { proposal: { tool: 'browser_click' }, args } as unknown as Step;
  expect(filledFields(step, before).map((field) => field.value)).toEqual(value ? [value] : []);

  const publish = { tool: 'browser_click' as const, args, effect: 'commit' };
  expect(changeBeneath(publish, before, await tab.see())).toBe(null);
  const [frame] = tab.page.frames().slice(-1);
  await frame!.evaluate('document.getElementById("text").append(" But not on Mondays")');
  expect(changeBeneath(publish, before, await tab.see())).toBe('fields');
});

test('of a list with several choices only the chosen ones are told', async () => {
  await using tab = await openShop(`<label for="dishes">Dishes</label><select id="dishes" multiple>
    <option selected>Soup<option>Pizza 32 cm<option selected>Cake</select><button>Order</button>`);
  const seen = await tab.see();
  const args = { target: referenceOf(seen.snapshot, 'Order') };
  const step = { proposal: { tool: 'browser_click' }, args } as unknown as Step;
  expect(reviewedContent(step, { ...seen, frames: {} })).toEqual([{ label: 'Dishes', value: 'Soup, Cake' }]);
});

test('a field that is made anew elsewhere must hold the same', async () => {
  const search = (value: string, news: string) =>
    `box.innerHTML = '<p>${news}</p><input aria-label="Search" value="${value}">'`;
  await using tab = await openShop('<div id="box"></div><a href="/cart">Cart</a>');
  await tab.page.evaluate(search('tea', 'One'));
  const before = await tab.see();
  const open = {
    tool: 'browser_click' as const,
    args: { target: referenceOf(before.snapshot, 'Cart') },
    effect: 'read',
  };
  await tab.page.evaluate(search('tea', 'Two'));
  expect(changeBeneath(open, before, await tab.see())).toBe(null);
  await tab.page.evaluate(search('pot', 'Two'));
  expect(changeBeneath(open, before, await tab.see())).toBe('fields');
});

test.each([
  ['Held for 09:59', 'Held for 09:49', 10, true],
  ['Held for 09:59', 'Held for 05:03', 300, true],
  ['Held for 5m 3s', 'Held for 4m 58s', 5, true],
  ['Held for 5m 3s', 'Held for 2m 58s', 5, false],
  ['It is 21:25', 'It is 21:26', 45, true],
  ['Table at 10:00', 'Table at 11:00', 10, false],
  ['Table at 10:00', 'Table at 11:00', 300, false],
  ['2 guests', '3 guests', 1, false],
  ['600 €', '595 €', 5, false],
])('"%s" and "%s" after %i seconds are the same: %s', (one, other, seconds, expected) => {
  expect(isSameButForClocks(one, other, { before: 0, now: seconds * 1000 })).toBe(expected);
});

test.each([
  ['It is 21:25', 'It is 21:27', true],
  ['It is 9:25 PM', 'It is 9:26 PM', true],
  ['Table at 19:00', 'Table at 19:02', false],
])('"%s", which stood still before, may become "%s" at 21:27: %s', (one, other, expected) => {
  const [before, now] = [new Date(2031, 1, 1, 21, 25, 40), new Date(2031, 1, 1, 21, 27, 10)].map(Number);
  const standing = clocksIn([one]);
  expect(isSameButForClocks(one, other, { before: before!, now: now!, standing })).toBe(expected);
});
