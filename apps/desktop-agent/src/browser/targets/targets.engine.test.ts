import { afterAll, beforeAll, expect, test } from 'vitest';

import { openTestTabs, type TestTabs } from '../testing/open-test-tabs.ts';
import { reviewableBrowserActions, unpackBrowserActionBatch } from './action-batch.ts';
import { noteWriting } from './field-state.in-page.ts';
import { collectMCPFieldState } from './field-state.ts';
import { findElement } from './handles.ts';

let tabs: TestTabs;
beforeAll(async () => {
  tabs = await openTestTabs();
});
afterAll(() => tabs?.close());

const SHOP = `<h1>Shop</h1><aside id="ad">Sale</aside><nav><a href="/cart" id="cart">Cart</a></nav>
  <form id="order"><input aria-label="Name" id="who"><input aria-label="Town"><button type="button" id="more">More</button></form>
  <form><input type="password" hidden><button type="button">Reveal</button></form>`;

async function openShop(content = SHOP) {
  const tab = await tabs.open(content);
  const { snapshot, ref } = await tab.look();
  return { ...tab, ref, fields: () => collectMCPFieldState(tab.page, snapshot) };
}

test('the field state has every readable control of the snapshot, and no sensitive one', async () => {
  await using tab =
    await openShop(`<input aria-label="Note: [ref=e999]" value="a"><input aria-label="Gone" id="gone">
    <input type="password" aria-label="Password"><input autocomplete="shipping CC-number" aria-label="Card">
    <input autocomplete="ONE-TIME-CODE" aria-label="Code"><div contenteditable role="textbox">Dear <b>Ada</b></div>
    <select><option value="s">Small<option value="m" selected>Medium</select><input type="checkbox" checked disabled>
    <label>3 May <input readonly value="1 May"></label>
    <div role="combobox"><select hidden><option>Austria<option selected>Germany</select>Germany<p hidden>Austria</p></div>`);
  await tab.page.evaluate('gone.remove()');
  expect(await tab.fields()).toMatchObject([
    { target: tab.ref('Note: [ref=e999]'), control: 'input', value: 'a', options: null },
    { control: 'contenteditable', value: 'Dear Ada', checked: null },
    { control: 'select', value: 'm', selected: ['Medium'], options: [{ label: 'Small', value: 's' }, {}] },
    { checked: true, disabled: true },
    { readOnly: true, value: '1 May', displayText: expect.stringContaining('3 May') },
    { control: 'div', value: 'Germany' },
  ]);
});

test('a field of a page that takes its time to answer is read, too', async () => {
  await using tab = await openShop(`<input aria-label="Name" id="who" value="Ada"><script>
    const busy = () => { for (const start = Date.now(); Date.now() < start + 1500; ); return true };
    Object.defineProperty(who, 'isConnected', { get: busy });
  </script>`);
  expect(await tab.fields()).toMatchObject([{ value: 'Ada' }]);
});

test('a slider that the page draws is told where it stands, unless it moves by itself', async () => {
  const slider = (name: string, members: string) =>
    `<div role="slider" tabindex="0" aria-label="${name}" id="${name}" ${members}>&nbsp;</div>`;
  await using tab = await openShop(
    slider('guests', 'aria-valuenow="18"') +
      slider('size', 'aria-valuenow="2" aria-valuetext="Medium"') +
      slider('film', 'aria-valuenow="1"'),
  );
  const values = async () => (await tab.fields()).slice(-3).map(({ value }) => value);
  expect(await values()).toEqual(['18', 'Medium', '1']);
  await tab.page.evaluate('film.ariaValueNow = 2');
  expect(await values()).toEqual(['18', 'Medium', '']);
});

test('what is written in an editor that fills its frame itself is noted also when it does so late', async () => {
  await using tab = await tabs.open('<iframe></iframe>');
  const [, frame] = tab.page.frames();
  await frame!.evaluate(noteWriting);
  await frame!.evaluate(
    `document.open(); document.write('<textarea autofocus></textarea>'); document.close()`,
  );
  await frame!.evaluate(noteWriting);
  await frame!.locator('textarea').pressSequentially('Dear Bo');
  expect(await frame!.evaluate('window[Symbol.for("orvan.writtenAt")]')).toBeGreaterThan(0);
});

test('an element is gone only when the page says so, however long it is busy', async () => {
  await using tab = await openShop();
  const { page, ref } = tab;
  const [more, town] = [ref('More'), ref('Town')];
  await page.evaluate(`document.querySelector('[aria-label=Town]').remove();
    setTimeout(() => { for (const end = performance.now() + 2000; performance.now() < end; ); })`);
  expect(await Promise.all([findElement(page, more), findElement(page, town)])).toEqual([
    expect.anything(),
    null,
  ]);
});

const edit = (target: string, args: object = {}, effect = 'prepare') => ({
  tool: 'browser_type',
  arguments: JSON.stringify({ target, text: 'x', ...args }),
  effect,
  message: 'Type',
});

test('a batch is unpacked whole or not at all, and only edits of different fields share a review', async () => {
  await using tab = await openShop();
  const [name, town] = [edit(tab.ref('Name')), edit(tab.ref('Town'))];
  const unpack = (batch: object) =>
    unpackBrowserActionBatch(
      { status: 'action', effect: 'prepare', arguments: JSON.stringify(batch) },
      tab.session.validate,
    );
  for (const batch of [{ actions: [] }, { actions: Array(7).fill(name) }, { actions: [name], more: 1 }]) {
    expect(() => unpack(batch)).toThrow('Invalid browser action batch.');
  }
  expect(() => unpack({ actions: [{ ...name, status: 'complete' }] })).toThrow(
    'Invalid browser batch action.',
  );
  expect(() => unpack({ actions: [name, edit('input')] })).toThrow('Unsupported browser tool');

  const fields = await tab.fields();
  const shared = (...actions: object[]) => reviewableBrowserActions(unpack({ actions }), fields).length;
  expect(shared(name, town, name)).toBe(2);
  expect(shared(name, edit(tab.ref('Town'), { slowly: true }))).toBe(0);
  expect(shared(name, edit(tab.ref('Town'), {}, 'commit'))).toBe(0);
});
