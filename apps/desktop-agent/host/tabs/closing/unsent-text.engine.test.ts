import { expect, test } from 'vitest';

import { startTestSite } from '#shell/testing/test-site.ts';
import { openTestTabs, TAB_AREA } from '../testing/open-test-tabs.ts';
import { holdsAnythingTyped, holdsTypedText } from './unsent-text.ts';

const FORM = `<!doctype html><title>Form</title>
  <form onsubmit="return false">
    <input id="line" value="Their own words, not typed by anybody"><textarea id="letter"></textarea>
    <select><option disabled>Choose</option><option>One</option></select><button>Send</button>
  </form>
  <input id="search" type="search"><input id="alone">`;
/** It keeps `defaultValue` at what is there, and its editor writes by itself. */
const WRITES_ITSELF = `<!doctype html><title>Editor</title><input id="name" value="Sam"><div id="editor" contenteditable></div>
  <script>
    const { name, editor } = Object.fromEntries([...document.querySelectorAll('[id]')].map((one) => [one.id, one]));
    name.oninput = () => (name.defaultValue = name.value);
    editor.onbeforeinput = (event) => (event.preventDefault(), (editor.textContent += event.data));
  </script>`;
const TEXT = 'Dear Sam, thank you';

test('only a text that the person typed, that is still there and not sent, is worth asking about', async () => {
  await using site = await startTestSite({ '/form': FORM });
  await using stage = await openTestTabs();
  await stage.openWindow();
  await stage.host.create({ url: `${site.origin}/form`, bounds: TAB_AREA });
  const tab = await stage.loaded(`${site.origin}/form`);
  const { view } = tab;
  const type = async (field: string, text: string) => {
    await view.focus();
    await view.evaluate(`document.getElementById('${field}').focus()`);
    await view.evaluate(`document.getElementById('${field}').value = ''`);
    for (const key of text) await view.press({ key });
  };

  await view.press({ key: 't', control: true });
  expect([tab.typedInto, await holdsTypedText(tab)]).toEqual([false, false]);
  await type('search', TEXT);
  await type('alone', 'somebody@example.com');
  await type('letter', 'Hi');
  expect([tab.typedInto, await holdsTypedText(tab)]).toEqual([true, false]);
  await type('alone', TEXT);
  expect(await holdsTypedText(tab)).toBe(true);
  await view.press({ key: 'Enter' });
  expect(await holdsTypedText(tab)).toBe(false);
  await type('letter', TEXT);
  expect(await holdsTypedText(tab)).toBe(true);
  await view.evaluate('document.querySelector("button").click()');
  expect(await holdsTypedText(tab)).toBe(false);
  await type('letter', TEXT);
  expect(await holdsTypedText(tab)).toBe(true);
  await view.evaluate('document.querySelector("form").remove()');
  expect(await holdsTypedText(tab)).toBe(false);
});

test('a page that only loads again would lose anything that was typed, also a word or in an editor', async () => {
  await using site = await startTestSite({ '/editor': WRITES_ITSELF });
  await using stage = await openTestTabs();
  await stage.openWindow();
  await stage.host.create({ url: `${site.origin}/editor`, bounds: TAB_AREA });
  const tab = await stage.loaded(`${site.origin}/editor`);
  const { view } = tab;
  await view.focus();
  const type = async (field: string, text: string) => {
    await view.evaluate(`document.getElementById('${field}').focus()`);
    for (const key of text) await view.press({ key });
  };

  expect(await holdsAnythingTyped(tab)).toBe(false);
  await type('editor', 'Hi');
  expect([await holdsAnythingTyped(tab), await holdsTypedText(tab)]).toEqual([true, false]);
  await view.evaluate('editor.textContent = ""');
  expect(await holdsAnythingTyped(tab)).toBe(false);
  await type('name', ', who wrote to us');
  expect([await holdsAnythingTyped(tab), await holdsTypedText(tab)]).toEqual([true, true]);
});
