/*
 * Drives real pages in test tabs to settle two questions about what a person has typed: when
 * somebody must be asked before it is lost, and when it comes back by itself. The tests set up a
 * site and a stage of their own, load a page, give its view the keyboard and then write by key
 * presses or inserted text. `holdsTypedText` is asked with the way in which the page would end,
 * and the answer differs between those ways for the same text. `leftPages` shows what has been put
 * on record for a later return; it is polled before a page is crashed or closed, as the record
 * follows the typing with a delay. Within a test the steps build on each other, so their order
 * matters.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { chromium } from 'playwright-core';
import { expect, test } from 'vitest';

import { insideOf } from '#shell/shell.ts';
import { createPerson } from '#shell/testing/person.ts';
import { waitLonger } from '#shell/testing/shared-browser.ts';
import { startTestSite } from '#shell/testing/test-site.ts';
import { sendForm, TAB_AREA, tabsOnOneEngine } from '../testing/open-test-tabs.ts';
import type { UnsentTextWorld } from './unsent-text.in-page.ts';
import { holdsTypedText, isFilledIn } from './unsent-text.ts';

const openTestTabs = tabsOnOneEngine();

/**
 * The submit handler returns false, so Send fires a submit event and the page stays with all its
 * texts. That lets a test tell "sent" from "gone". `search` and `alone` stand outside the form,
 * and `line` has a value that came with the markup.
 */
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
/** Its editor shows what a field takes in that nobody sees, as those for code do. Enter stays with the editor. */
const DRAWS_TEXT = `<!doctype html><title>Code</title>
  <div><div style="width: 3px; height: 0; overflow: hidden"><textarea id="field"></textarea></div><pre id="shown"></pre></div>
  <script>
    let taken = '';
    const draw = (text) => (shown.textContent += text);
    field.oninput = () => (draw(field.value.slice(taken.length)), (taken = field.value));
    field.onkeydown = (event) => {
      if (event.key === 'Enter') event.preventDefault(), draw('\\n'), (taken = field.value = '');
    };
  </script>`;
/**
 * An editor and a plain field side by side, because the two fare differently: Back brings the text
 * of the field again, so leaving asks nothing about it, while a text in the editor is asked about.
 */
const LETTER = `<!doctype html><title>Letter</title><div id="editor" contenteditable></div><textarea id="field"></textarea>`;
/** As most sites do with their comments. */
const DRAWS_LATE = `<script>
    const late = Object.assign(document.createElement('textarea'), { id: 'late' });
    onload = () => setTimeout(() => document.body.append(late), 100);
  </script>`;
const TEXT = 'Dear Sam, the password is tulip2024';
/**
 * Shares no wording with `TEXT`, so a look at the record tells which of the two has been written
 * down.
 */
const IN_EDITOR = 'And one more thing';

// One page goes through all the cases in a row. What an earlier step left in a field is still
// there in the later ones, unless a step writes over it or removes it.
test('only a text that the person typed, that is still there and not sent, is worth asking about', async () => {
  await using site = await startTestSite({ '/form': FORM });
  await using stage = await openTestTabs();
  await stage.openWindow();
  await stage.host.create({ url: `${site.origin}/form`, bounds: TAB_AREA });
  const tab = await stage.loaded(`${site.origin}/form`);
  const { view } = tab;
  // The old value is replaced by a script and the new text goes in key by key, so that the page
  // and the tab see real typing. The view needs the keyboard first, or the keys would not reach
  // the field.
  const type = async (field: string, text: string) => {
    await view.focus();
    await view.evaluate(`document.getElementById('${field}').focus()`);
    await view.evaluate(`document.getElementById('${field}').value = ''`);
    for (const key of text) await view.press({ key });
  };

  // A shortcut is a key press as well, but it writes nothing, so it must not mark the tab as typed
  // into.
  await view.press({ key: 't', control: true });
  expect(tab.typedInto).toBe(false);
  await type('search', TEXT);
  await type('alone', 'somebody@example.com');
  await type('letter', 'Hi');
  // Three fields are filled by now, and none is worth a question: a long text in a search field, a
  // lone mail address, and two letters in the letter. `typedInto` is true all the same, so that
  // flag says that something was typed and not that it matters.
  expect(await holdsTypedText(tab, 'closed')).toBe(false);
  expect(tab.typedInto).toBe(true);
  // Three short words are enough where "Hi" was not.
  await type('letter', 'Back at 5');
  await expect.poll(() => holdsTypedText(tab, 'closed')).toBe(true);
  await type('letter', '');
  // The same lone field that held a mail address before now holds a sentence, and that does count.
  await type('alone', TEXT);
  await expect.poll(() => holdsTypedText(tab, 'closed')).toBe(true);
  // `alone` belongs to no form, so Enter causes no submit event and the sentence stays in the
  // field. Enter by itself is taken for sending it.
  await view.press({ key: 'Enter' });
  expect(await holdsTypedText(tab, 'closed')).toBe(false);
  await type('letter', TEXT);
  await expect.poll(() => holdsTypedText(tab, 'closed')).toBe(true);
  // The form is submitted but its handler keeps the page, so the letter still shows its text. The
  // submit is what ends the question, not the disappearance of the text.
  await view.evaluate('document.querySelector("button").click()');
  expect(await holdsTypedText(tab, 'closed')).toBe(false);
  await type('letter', TEXT);
  await expect.poll(() => holdsTypedText(tab, 'closed')).toBe(true);
  // Here nothing was sent. The text went out of the document together with its form, and what is
  // no longer there cannot be lost by closing.
  await view.evaluate('document.querySelector("form").remove()');
  expect(await holdsTypedText(tab, 'closed')).toBe(false);
});

// The button stands in no form and only fetches `/save` with the markup of the editor as the body.
// So this covers saving that no submit event announces.
test('what a page has saved of an editor by a script is asked about only once somebody writes on', async () => {
  await using site = await startTestSite({
    '/note': `<!doctype html><title>Note</title><div id="editor" contenteditable><p>We meet on Friday.</p></div>
      <button onclick="fetch('/save', { method: 'POST', body: editor.innerHTML })">Save</button>`,
    '/save': (_, response) => response.end(),
  });
  await using stage = await openTestTabs();
  await stage.openWindow();
  await stage.host.create({ url: `${site.origin}/note`, bounds: TAB_AREA });
  const tab = await stage.loaded(`${site.origin}/note`);
  const { view } = tab;
  await view.focus();
  await view.evaluate('editor.focus()');
  await view.insertText('Dear Bo, ');
  await expect.poll(() => holdsTypedText(tab, 'closed')).toBe(true);
  await view.evaluate('document.querySelector("button").click()');
  // Polled, because the click returns before the request has been made and answered.
  await expect.poll(() => holdsTypedText(tab, 'closed')).toBe(false);
  // The saved text is still part of what the editor holds, but with these words added it is no
  // longer what was saved.
  await view.insertText('and bring the keys, ');
  expect(await holdsTypedText(tab, 'closed')).toBe(true);
});

// `/silent` takes a request and never answers, so a navigation to it starts and its document never
// comes. The old page stays on screen meanwhile and has to remain usable.
test('a page whose link leads to a silent site closes and loads again, and is not taken for one that holds a text', async () => {
  // Counts how often `/form` was served. The page prints the number, so a test can tell a page
  // that really loaded again from one that merely stayed.
  let loads = 0;
  // While this is true, `/sent` cuts the connection, which gives a load error instead of an
  // answer. The handler reads it at each request, so the test can bring the site up halfway.
  let isDown = true;
  await using site = await startTestSite({
    '/form': (_, response) =>
      void response.end(`${FORM}<a href="/silent">Next</a><output>${++loads}</output>
        <form id="order" method="post" action="/silent"><textarea id="message"></textarea></form>`),
    '/silent': () => {},
    '/sent': ({ socket }, response) => void (isDown ? socket.destroy() : response.end('Thank you')),
  });
  await using stage = await openTestTabs();
  await stage.openWindow();
  await stage.host.create({ url: `${site.origin}/form`, bounds: TAB_AREA });
  const tab = await stage.loaded(`${site.origin}/form`);
  await tab.view.focus();
  await tab.view.evaluate('document.getElementById("search").focus()');
  // One letter in a search field marks the tab as typed into without being worth a question. The
  // tab thus goes through the check for texts below and must still leave unasked.
  await tab.view.press({ key: 'a' });
  await expect.poll(() => tab.typedInto).toBe(true);
  // Starting a navigation from a script returns before the tab knows of it. Without the wait, the
  // next step could run against a tab that is not yet waiting for a document.
  const go = async (script: string) => {
    await tab.view.evaluate(script);
    await expect.poll(() => stage.tabs.awaitsDocument(tab)).toBe(true);
  };
  const followLink = () => go('document.querySelector("a").click()');

  await followLink();
  // Nobody answers questions at this point, so the call has to come to true by itself. A page that
  // awaits its next document must not be mistaken for one that refuses to go.
  expect(await stage.tabs.askToLeave([tab], 'tab')).toBe(true);
  await followLink();
  expect(await stage.tabs.reloadBrowserPage(tab)).toBe(true);
  // The second serving of `/form` proves that the reload gave up the silent address and fetched
  // the page before it.
  await expect.poll(() => tab.view.evaluate('document.querySelector("output")?.textContent')).toBe('2');

  // Nobody knows whether it has got there.
  await tab.view.focus();
  await tab.view.evaluate('message.focus()');
  await tab.view.insertText(TEXT);
  // The message is posted to the silent address, so it has left the field without any sign of
  // arrival. The reload must then bring back the form, served for the third time, with the message
  // in it.
  await go('order.requestSubmit()');
  expect(await stage.tabs.reloadBrowserPage(tab)).toBe(true);
  const again = '[document.querySelector("output")?.textContent, document.getElementById("message")?.value]';
  await expect.poll(() => tab.view.evaluate(again)).toEqual(['3', TEXT]);

  // Sent at the second try, it is no part of the next message.
  await tab.view.evaluate('order.action = "/sent"; order.requestSubmit()');
  // The post to `/sent` has failed by now. Only after that may the site come up, or the first try
  // could succeed and there would be nothing to repeat.
  await expect.poll(() => tab.lastLoadError).not.toBeNull();
  isDown = false;
  // The promise is kept and not awaited at once: repeating a post is put to the person, and the
  // reload goes on only after "Send again" is pressed.
  const reloading = stage.tabs.reloadBrowserPage(tab);
  await createPerson(stage.shell).press('Send again');
  await reloading;
  await stage.loaded(`${site.origin}/sent`);
  await stage.host.open({ id: tab.id, url: `${site.origin}/form` });
  await stage.loaded(`${site.origin}/form`);
  // Served for the fourth time, after the first load and two reloads. The delivered message does
  // not turn up in the new form.
  expect(await tab.view.evaluate(again)).toEqual(['4', '']);
});

// Compares two ends of a page. "closed" lets short texts go, while "moved" minds even one word, if
// it stands where the page would not bring it back.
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

  // "Sam" stands in the field from the start, and neither check counts it, as it came with the
  // markup.
  expect([await holdsTypedText(tab, 'moved'), await isFilledIn(tab)]).toEqual([false, false]);
  await type('editor', 'Hi');
  // Two letters in the editor: too little to ask about on closing, but a page that moves would
  // lose them.
  expect([await holdsTypedText(tab, 'moved'), await holdsTypedText(tab, 'closed')]).toEqual([true, false]);
  // With its quotation marks, so that the record holds exactly this word and not a longer text
  // around it.
  await expect.poll(stage.leftPages).toContain('"Hi"');
  // A script takes the word away again, and with it both answers, although the tab was typed into.
  await view.evaluate('editor.textContent = ""');
  expect([await holdsTypedText(tab, 'moved'), await isFilledIn(tab)]).toEqual([false, false]);
  await type('name', ', who wrote to us');
  // A field of a form comes back with the page.
  expect([await holdsTypedText(tab, 'moved'), await holdsTypedText(tab, 'closed')]).toEqual([false, true]);
  // As an editor does that saves by itself.
  await view.evaluate('localStorage.draft = JSON.stringify(document.getElementById("name").value)');
  // The page has put the value into its own storage, there as a JSON string. A text that the page
  // keeps by itself needs no question at any of the two ends.
  expect([await holdsTypedText(tab, 'moved'), await holdsTypedText(tab, 'closed')]).toEqual([false, false]);
  // Whoever works there would still write over it.
  expect(await isFilledIn(tab)).toBe(true);
});

/** As in a tab that nobody has looked at since the start: nothing has a width there. */
function putBackUnseen(): void {
  // Runs inside the page, so it can use nothing from the scope of the test. The order counts: the
  // root is hidden first, which leaves the field without any size, then the writing is noted, and
  // only then is the page shown again.
  const field = document.querySelector('textarea');
  document.documentElement.hidden = true;
  if (field) (globalThis as UnsentTextWorld).__orvantaNoteWriting?.(field);
  document.documentElement.hidden = false;
}

test('an editor whose text stands in no field is asked about until its text is gone, also after a new line, which a terminal sends', async () => {
  // `$&` stands for the matched text, so the tag becomes `<textarea aria-multiline="false"
  // id="field">`. The terminal is the same page as the editor but for that one attribute, which is
  // therefore what decides the outcome at the end.
  const terminal = DRAWS_TEXT.replace('<textarea', '$& aria-multiline="false"');
  await using site = await startTestSite({
    '/code': DRAWS_TEXT,
    '/restored': DRAWS_TEXT,
    '/terminal': terminal,
  });
  await using stage = await openTestTabs();
  await stage.openWindow();
  const { id } = await stage.host.create({ url: `${site.origin}/code`, bounds: TAB_AREA });
  const tab = await stage.loaded(`${site.origin}/code`);
  const { view } = tab;
  // The answers come in this order, so a list of four booleans can be read against it.
  const ends = ['closed', 'saved', 'moved', 'left'] as const;
  const asked = () => Promise.all(ends.map((end) => holdsTypedText(tab, end)));
  // Waits for what the page has drawn rather than for the field, since the drawn text is what the
  // checks must find.
  const type = async () => {
    await view.focus();
    await view.evaluate('field.focus()');
    for (const key of 'Back at 5') await view.press({ key });
    await expect.poll(() => view.evaluate('shown.textContent')).toBe('Back at 5');
  };
  // The page handles Enter itself: it draws a line break and resets its field. After that the
  // typed words stand only in the `pre`.
  const startLine = async () => {
    await view.press({ key: 'Enter' });
    await expect.poll(() => view.evaluate('field.value')).toBe('');
  };

  await type();
  expect(await asked()).toEqual([true, true, true, true]);
  await startLine();
  // The words are in no field any more, yet they are still on screen and nothing has been sent, so
  // all four ends still ask.
  expect(await asked()).toEqual([true, true, true, true]);
  await view.evaluate('shown.textContent = ""');
  expect(await asked()).toEqual([false, false, false, false]);

  await stage.host.open({ id, url: `${site.origin}/restored` });
  await stage.loaded(`${site.origin}/restored`);
  // Notes the writing while the page has no layout, as happens with a tab that is put back out of
  // sight. What follows must come out as on a page that was visible from the start.
  await view.frames[0]?.call(putBackUnseen, []);
  await type();
  await startLine();
  expect(await asked()).toEqual([true, true, true, true]);
  // Takes the text away before the tab goes on to the next address, as it would otherwise be asked
  // about there.
  await view.evaluate('shown.textContent = ""');

  await stage.host.open({ id, url: `${site.origin}/terminal` });
  await stage.loaded(`${site.origin}/terminal`);
  await type();
  await startLine();
  // In a field of a single line Enter hands the line over, so nothing is held although the words
  // are still drawn in the `pre`.
  expect(await asked()).toEqual([false, false, false, false]);
});

test('nobody is asked about a text that came back with a tab that they have not looked at, as it will again', async () => {
  const order =
    '<!doctype html><title>Order</title><label>Remark <textarea style="width: 100%"></textarea></label>';
  await using site = await startTestSite({ '/order': order });
  await using stage = await openTestTabs();
  await stage.openWindow();
  // Not activated, so the tab loads behind and nobody has looked at it.
  await stage.host.create({ url: `${site.origin}/order`, activate: false });
  const tab = await stage.loaded(`${site.origin}/order`);
  // The function runs in the page and plays the part of a text being put back: the field is noted
  // first and then filled by a script, without a single key press.
  await tab.view.frames[0]?.call(() => {
    const field = document.querySelector('textarea') as HTMLTextAreaElement;
    (globalThis as UnsentTextWorld).__orvantaNoteWriting?.(field);
    field.value = 'Leave it at the door';
  }, []);
  // When tabs are saved the text will return once more, so there is nothing to ask. Closing the
  // tab is different and still asks.
  expect(await holdsTypedText(tab, 'saved')).toBe(false);
  expect(await holdsTypedText(tab, 'closed')).toBe(true);
});

test('whoever reloads or leaves a page is asked before a text is lost, and not about what Back brings again', async () => {
  await using site = await startTestSite({ '/letter': `${LETTER}${DRAWS_LATE}` });
  await using stage = await openTestTabs();
  await stage.openWindow();
  const person = createPerson(stage.shell);
  const letter = `${site.origin}/letter`;
  const { id } = await stage.host.create({ url: letter, bounds: TAB_AREA });
  const tab = await stage.loaded(letter);
  // A field has a `value`; the editor is a `div` without one, so `??` goes on to its text. An
  // empty field does not fall through, as `??` passes over null and undefined alone.
  const textIn = (field: string) =>
    tab.view.evaluate(
      `document.getElementById('${field}').value ?? document.getElementById('${field}').textContent`,
    );
  // As an input method, a paste or a dictation does.
  const write = async (field: string) => {
    await tab.view.focus();
    await tab.view.evaluate(`document.getElementById('${field}').focus()`);
    await tab.view.insertText(TEXT);
    await expect.poll(() => textIn(field)).toBe(TEXT);
  };
  const open = (path: string) => stage.host.open({ id, url: `${site.origin}${path}` });

  await write('editor');
  expect(await holdsTypedText(tab, 'closed')).toBe(true);
  // Both ways out are started without being awaited, because they wait for the person. Awaiting
  // them first would leave nobody to press Cancel.
  for (const leave of [() => stage.tabs.reloadBrowserPage(tab), () => open('/other')]) {
    const leaving = leave();
    await person.press('Cancel');
    await leaving;
    expect([tab.currentUrl, await textIn('editor')]).toEqual([letter, TEXT]);
  }

  // An agent, too.
  const endpoint = await stage.shell.automation.open({
    port: 0,
    secret: 'test',
    // Offers just this one view to whoever connects, and has its navigations decided by the same
    // rule as the person's own.
    offers: (view) => view === tab.view,
    mayLeave: () => stage.tabs.mayLeavePage(tab),
  });
  await using browser = waitLonger(await chromium.connectOverCDP(endpoint.url));
  const going = browser.contexts()[0]?.pages()[0]?.goto(`${site.origin}/other`);
  // The expectation is set up before Cancel is pressed, so the rejection finds somebody waiting
  // for it and does not count as unhandled.
  await Promise.all([expect(going).rejects.toThrow('The person keeps this page'), person.press('Cancel')]);
  expect(await textIn('editor')).toBe(TEXT);

  // This time the person agrees, and then the text in the editor is really gone: a reload does not
  // put it back.
  const reloading = stage.tabs.reloadBrowserPage(tab);
  await person.press('Reload');
  await reloading;
  await expect.poll(() => textIn('editor')).toBe('');

  await write('field');
  // The page adds this field 100 ms after it has loaded, so it has to be awaited before anything
  // is written there.
  await expect.poll(() => textIn('late')).toBe('');
  await write('late');
  // Two full texts are in the page, and leaving still asks nothing, because both stand in fields
  // that Back fills again. So the next navigation runs without anybody pressing a button.
  expect(await holdsTypedText(tab, 'left')).toBe(false);
  await open('/other');
  await stage.loaded(`${site.origin}/other`);
  await stage.tabs.navigateBrowserPage(tab, 'back');
  await stage.loaded(letter);
  // Polled one by one, since `late` does not exist until some time after the load, and its text
  // must wait for it.
  for (const field of ['field', 'late']) await expect.poll(() => textIn(field)).toBe(TEXT);
  // A text that came back still counts as the person's own, so closing the tab asks about it.
  await expect.poll(() => holdsTypedText(tab, 'closed')).toBe(true);
});

test('a page that is not left after all has the keyboard, and a further Enter presses none of its buttons', async () => {
  // Pressing the button changes the title to "Sent", so the title at the end tells whether a stray
  // Enter ever reached it.
  const letter = `${LETTER}<button onclick="document.title = 'Sent'">Send</button>`;
  await using site = await startTestSite({ '/letter': letter });
  await using stage = await openTestTabs();
  await stage.openWindow();
  await stage.host.create({ url: `${site.origin}/letter`, bounds: TAB_AREA });
  const tab = await stage.loaded(`${site.origin}/letter`);
  const person = createPerson(stage.shell);
  const focus = (element: string) => tab.view.evaluate(`document.querySelector('${element}').focus()`);
  const focused = () => tab.view.evaluate('document.activeElement.localName');
  await tab.view.focus();
  await focus('div');
  await tab.view.insertText(TEXT);
  // The first name is the element that has the focus when the reload is asked for, the second
  // where the focus is after staying. A button gives it up to the body, while the editor keeps it,
  // so that writing can go on.
  for (const [pressed, left] of [
    ['button', 'body'],
    ['div', 'div'],
  ] as const) {
    await focus(pressed);
    const reloading = stage.tabs.reloadBrowserPage(tab);
    // Enter may come only once the question is there, or it would go to the page and press the
    // button that this test guards.
    await expect.poll(person.read).toContain('Reload this page?');
    await person.key('Enter');
    await reloading;
    await expect.poll(focused).toBe(left);
    await expect.poll(() => tab.view.state.focused).toBe(true);
    // The further Enter, as from somebody who presses it twice. With the focus still on the button
    // it would send the letter.
    await tab.view.press({ key: 'Enter' });
  }
  expect(await tab.view.evaluate('document.title')).toBe('Letter');
});

test('a link is followed at once, unless a text of the person goes with the page', async () => {
  const letter = `${LETTER}<a href="/other#part">Other</a>
    <select id="month"><option>January</option><option>February</option><option>March</option></select>
    <button onclick="fetch('/send', { method: 'POST' }).then(() => (location = '/sent'))">Send</button>`;
  await using site = await startTestSite({ '/letter': letter });
  await using stage = await openTestTabs();
  await stage.openWindow();
  const { id } = await stage.host.create({ url: `${site.origin}/letter`, bounds: TAB_AREA });
  const tab = await stage.loaded(`${site.origin}/letter`);
  const person = createPerson(stage.shell);
  const asked: string[] = [];
  // Notes each reason for which the view asks and passes the decision on, so the test can count
  // the askings as well as see their outcome.
  tab.view.answerLeave(async (reason) => {
    asked.push(reason);
    return (await stage.tabs.mayFollowLink(tab)) ? 'leave' : 'stay';
  });
  const write = async (field: string) => {
    await tab.view.focus();
    await tab.view.evaluate(`document.getElementById('${field}').focus()`);
    await tab.view.insertText(TEXT);
    await expect.poll(() => tab.typedInto).toBe(true);
  };
  const press = (element: string) => tab.view.evaluate(`document.querySelector('${element}').click()`);
  const arrives = (path: string) => expect.poll(() => tab.currentUrl).toBe(`${site.origin}${path}`);
  const back = async () => {
    await stage.host.open({ id, url: `${site.origin}/letter` });
    await stage.loaded(`${site.origin}/letter`);
  };

  await tab.view.focus();
  await tab.view.evaluate('month.focus()');
  // "M" fits one option, so the key picks March. A choice is something filled in, which
  // `isFilledIn` reports, but it is no typed text that leaving would ask about.
  await tab.view.press({ key: 'M' });
  await expect.poll(() => tab.view.evaluate('month.value')).toBe('March');
  expect([await holdsTypedText(tab, 'left'), await isFilledIn(tab)]).toEqual([false, true]);

  await write('editor');
  await press('a');
  await person.press('Cancel');
  expect(await tab.view.evaluate('document.getElementById("editor").textContent')).toBe(TEXT);
  // The same link once more. The refusal before was for that one time, so the question comes again
  // and can be answered differently.
  await press('a');
  await person.press('Leave page');
  await arrives('/other#part');
  await back();
  // Back brings it again.
  await write('field');
  await press('a');
  await arrives('/other#part');
  await back();
  await write('editor');
  // The page posts something and goes on by a script when the answer is there. Nobody presses a
  // button here, so the text in the editor must not hold it up.
  await press('button');
  await arrives('/sent');
  // The page itself sets out four times, thrice by its link and once by its script, and three
  // askings are noted. At least one departure thus went through without the view asking at all.
  expect(asked).toEqual(['link', 'link', 'link']);
});

test('a text comes back with the page whose process has died, and with a closed tab that is opened again', async () => {
  // The site waits for this promise before it answers with the letter. It is settled at first, so
  // pages load at once; a pending one is put in its place later to hold the answer back.
  let answering = Promise.resolve();
  let policy = '';
  await using site = await startTestSite({
    '/letter': (_, response) => {
      response.setHeader('content-security-policy', policy);
      answering.then(() => response.end(LETTER));
    },
  });
  await using stage = await openTestTabs();
  const window = await stage.openWindow();
  const [other, letter] = [`${site.origin}/other`, `${site.origin}/letter`];
  const { id } = await stage.host.create({ url: other, bounds: TAB_AREA });
  await stage.loaded(other);
  await stage.host.open({ id, url: letter });
  const tab = await stage.loaded(letter);
  const { view } = tab;
  await view.focus();
  await view.evaluate('document.getElementById("field").focus()');
  await view.insertText(TEXT);
  await expect.poll(() => tab.typedInto).toBe(true);
  // Switches to bold before the text goes in, so that the editor holds markup and the test can see
  // whether the format returns with the words.
  await view.evaluate('document.getElementById("editor").focus(); document.execCommand("bold")');
  await view.insertText(IN_EDITOR);
  // The crash must wait for the later of the two texts to be on record, as nothing can be fetched
  // from a dead process afterwards.
  await expect.poll(stage.leftPages).toContain(IN_EDITOR);

  // The process that should answer is the one that dies, so the call is not awaited and its
  // failure is swallowed. The crashed state of the view shows that it worked.
  const crash = insideOf(stage.shell).sessions.session(view).send('Page.crash');
  crash.catch(() => {});
  await expect.poll(() => view.state.crashed).toBe(true);
  expect(await stage.tabs.reloadBrowserPage(tab)).toBe(true);
  await stage.loaded(letter);
  expect(await view.evaluate('document.getElementById("field").value')).toBe(TEXT);
  await expect
    .poll(() => view.evaluate('document.getElementById("editor").innerHTML'))
    .toBe(`<b>${IN_EDITOR}</b>`);
  // The page before it must still be in the history, so that recovery does not cost the way back.
  await expect.poll(() => tab.history.entries.map(({ url }) => url)).toEqual([other, letter]);

  await stage.host.closePage(id);
  // From here on a request for the letter stays open until `resolve` is called.
  const answer = Promise.withResolvers<void>();
  answering = answer.promise;
  // Some sites let no script write markup. The words come back all the same.
  policy = "require-trusted-types-for 'script'";
  await stage.host.reopenRecentlyClosed(0);
  // Reopening pushes a request to the window, and the test creates the tab from it in the window's
  // place.
  await stage.host.create(stage.pushed(window, 'reopenTab')[0]);
  // The application may die before the page is there.
  await expect.poll(stage.leftPages).toContain(IN_EDITOR);
  // Until now the site had not answered, and the words were on record nonetheless. From here the
  // page can load and take them in.
  answer.resolve();
  const again = await stage.loaded(letter);
  await expect.poll(() => again.view.evaluate('document.getElementById("field").value')).toBe(TEXT);
  // Reads the words and not the markup: under this policy a script may not assign plain strings as
  // markup, so the bold format is not expected here.
  await expect.poll(() => again.view.evaluate('document.getElementById("editor").innerText')).toBe(IN_EDITOR);

  // Nobody can have it back any more.
  await stage.host.closePage(again.id);
  await expect.poll(stage.leftPages).toContain('"closed": true');
  expect(await stage.leftPages()).toContain(TEXT);
  // Closing left the text on record for reopening. Deleting the address from the history has to
  // take that record along.
  await stage.host.removeHistory([letter]);
  await expect.poll(stage.leftPages).not.toContain(TEXT);
});

test('a text in a web component comes back, and what went with a form when one goes back to it', async () => {
  const page = `<!doctype html><title>Order</title><form method="post"><input name="name"></form><div id="box"></div>
    <script>box.attachShadow({ mode: 'open' }).innerHTML = '<input name="name"><textarea></textarea>'</script>`;
  await using site = await startTestSite({ '/order': page });
  await using stage = await openTestTabs();
  const window = await stage.openWindow();
  const url = `${site.origin}/order`;
  const tab = await stage.open(url);
  // A search in the document does not enter a shadow root, so its fields are listed separately.
  // The first two of the three have the same name, and each text must find its own place again.
  const fields = '[document.querySelector("input"), ...box.shadowRoot.querySelectorAll("input, textarea")]';
  const texts = ({ view }: typeof tab) => view.evaluate(`${fields}.map(({ value }) => value)`);
  await tab.view.focus();
  for (const [place, text] of ['Sam', '', TEXT].entries()) {
    await tab.view.evaluate(`${fields}[${place}].focus()`);
    await tab.view.insertText(text);
  }
  await expect.poll(stage.leftPages).toContain(TEXT);
  await stage.host.closePage(tab.id);
  await stage.host.reopenRecentlyClosed(0);
  await stage.host.create(stage.pushed(window, 'reopenTab')[0]);
  const again = await stage.loaded(url);
  await expect.poll(() => texts(again)).toEqual(['Sam', '', TEXT]);

  // With the field that Enter is pressed in.
  await again.view.focus();
  await again.view.evaluate(`${fields}[0].focus()`);
  // With a single input the form is sent by Enter even without a button, and the answer takes the
  // place of the page.
  await again.view.press({ key: 'Enter' });
  // The answer is on screen, and the form is where Back leads to.
  await expect.poll(stage.leftPages).toMatch(/"value": "Sam".*"at": 0\n/s);
});

test('a form that its page has not sent comes back as it was, and not what the page has sent by itself', async () => {
  const page = `<!doctype html><title>Order</title>
    <form id="chat"><input></form><form id="order"><input><input><button>Order</button></form>
    <script>
      order.onsubmit = () => false;
      chat.onsubmit = () => (fetch('/message', { method: 'POST' }), false);
    </script>`;
  // Both forms cancel their submit, so the page never leaves. They differ in one thing: the chat
  // makes a request of its own, and the order does nothing.
  await using site = await startTestSite({ '/order': page });
  await using stage = await openTestTabs();
  const window = await stage.openWindow();
  const url = `${site.origin}/order`;
  const { id, view } = await stage.open(url);
  await view.focus();
  const type = async (place: number, text: string) => {
    await view.evaluate(`document.querySelectorAll('input')[${place}].focus()`);
    await view.insertText(text);
    // Waits until this piece is on record, so that the next step finds a settled state.
    await expect.poll(stage.leftPages).toContain(text);
  };
  await type(0, TEXT);
  await view.press({ key: 'Enter' });
  // The chat posted when Enter was pressed, so its message is dropped from the record at once and
  // not just when the page goes.
  await expect.poll(stage.leftPages).not.toContain(TEXT);
  await type(1, 'Sam');
  await view.press({ key: 'Enter' });
  // Enter has changed nothing for the order, so this goes on from "Sam" and makes it "Sam Hill".
  // Both parts have to return.
  await type(1, ' Hill');
  await type(2, 'sam@example.com');

  await stage.host.closePage(id);
  await stage.host.reopenRecentlyClosed(0);
  await stage.host.create(stage.pushed(window, 'reopenTab')[0]);
  const again = await stage.loaded(url);
  await expect
    .poll(() => again.view.evaluate('[...document.querySelectorAll("input")].map(({ value }) => value)'))
    .toEqual(['', 'Sam Hill', 'sam@example.com']);
});

test('an answer comes back into the mail that it quotes, whose formats stay, and into a field that the page fills late', async () => {
  const mail = '<p><br></p><p>Dear <b>Sam</b>,</p><p>see <a href="/x">the plan</a>.</p>';
  // The page overwrites this field 700 ms after loading. After the crash the returned "Sam Miller"
  // must outlast that late "Sam".
  const fillLate = 'setTimeout(() => (document.getElementById("late").value = "Sam"), 700)';
  await using site = await startTestSite({
    '/mail': `<div id="mail" contenteditable>${mail}</div><input id="late"><script>${fillLate}</script>`,
  });
  await using stage = await openTestTabs();
  await stage.openWindow();
  const url = `${site.origin}/mail`;
  const tab = await stage.open(url);
  const { view } = tab;
  const read = () => view.evaluate('[mail.innerHTML, late.value]');
  // Both the mail and the late value must be there before anything is typed, or the page would
  // write over the answer.
  await expect.poll(read).toEqual([mail, 'Sam']);
  await view.focus();
  // Places for the caret, as node and offset. The last paragraph has three children, the words
  // before the link, the link and the full stop, so offset 3 lies behind the full stop.
  for (const [place, text] of [
    ['mail.firstChild, 0', 'Thank you.'],
    ['mail.lastChild, 3', ' Very good.'],
  ]) {
    await view.evaluate(`mail.focus(); getSelection().collapse(${place})`);
    await view.insertText(text ?? '');
  }
  // Puts the caret behind the third letter of "Sam", so that the surname follows it.
  await view.evaluate('late.focus(); late.setSelectionRange(3, 3)');
  await view.insertText(' Miller');
  await expect.poll(stage.leftPages).toContain('Sam Miller');
  const written = await read();
  expect(written).toEqual([
    '<p>Thank you.</p><p>Dear <b>Sam</b>,</p><p>see <a href="/x">the plan</a>. Very good.</p>',
    'Sam Miller',
  ]);

  const crash = insideOf(stage.shell).sessions.session(view).send('Page.crash');
  crash.catch(() => {});
  await expect.poll(() => view.state.crashed).toBe(true);
  expect(await stage.tabs.reloadBrowserPage(tab)).toBe(true);
  await stage.loaded(url);
  // Compared with the markup as it was read before the crash, so a lost link or bold word fails
  // here just as a lost sentence does.
  await expect.poll(read).toEqual(written);
});

// The blocks get a random id at each load, so the id cannot lead a text back to its block. The
// second field follows the first in small letters until it has had a change of its own.
test('a text comes back into a block that is named anew each time, and over what the page makes of another text', async () => {
  await using site = await startTestSite({
    '/post': `<!doctype html><title>Post</title><input id="name"><input id="address"><p contenteditable>One</p><p contenteditable>Two</p>
      <script>
        for (const block of document.querySelectorAll('p')) block.id = 'block-' + crypto.randomUUID();
        const [name, address] = document.querySelectorAll('input');
        let isOwn = false;
        address.onchange = () => (isOwn = true);
        name.onkeyup = name.onchange = () => isOwn || (address.value = name.value.toLowerCase());
      </script>`,
  });
  await using stage = await openTestTabs();
  await stage.openWindow();
  const url = `${site.origin}/post`;
  const tab = await stage.open(url);
  const { view } = tab;
  const read = () =>
    view.evaluate(`[...document.querySelectorAll('input, p')].map((one) => one.value ?? one.textContent)`);
  await view.focus();
  // Counts fields and blocks together in document order, from 0 for `name` to 3 for the second
  // block. A field is selected as a whole, so typing replaces it; in a block the caret goes behind
  // its text.
  const comeTo = (place: number) =>
    view.evaluate(`{
      const field = document.querySelectorAll('input, p')[${place}];
      field.focus();
      if (field.select) field.select();
      else getSelection().collapse(field, 1); }`);
  await comeTo(0);
  await view.insertText('CHOI');
  // The last letter is a real key press, because the page listens for `keyup`, which inserted text
  // does not cause. It makes the second field "choir", which "singers" then replaces.
  await view.press({ key: 'R' });
  await comeTo(1);
  await view.insertText('singers');
  await comeTo(3);
  await view.insertText(' and three');
  const written = ['CHOIR', 'singers', 'One', 'Two and three'];
  await expect.poll(read).toEqual(written);
  await expect.poll(stage.leftPages).toMatch(/singers.*and three/s);

  // Twice, because texts that were put back must themselves be on record again to survive the next
  // crash.
  for (const _ of ['once', 'and again']) {
    const crash = insideOf(stage.shell).sessions.session(view).send('Page.crash');
    crash.catch(() => {});
    await expect.poll(() => view.state.crashed).toBe(true);
    expect(await stage.tabs.reloadBrowserPage(tab)).toBe(true);
    await stage.loaded(url);
    await expect.poll(read, { timeout: 30_000 }).toEqual(written);
    // The page hears of the texts only now.
    await comeTo(2);
    // A key that writes nothing. In the fresh page `isOwn` starts out false, so a change event
    // from the first field could still turn "singers" into "choir".
    await view.press({ key: 'ArrowRight' });
    await expect.poll(read).toEqual(written);
  }
});

test('a slider that was moved comes back, and nobody is asked about it', async () => {
  // Pages often set them by a script.
  const player = `<!doctype html><title>Player</title><input type="range"><input type="range" id="volume"><input type="color">
    <script>volume.value = 30</script>`;
  await using site = await startTestSite({ '/player': player });
  await using stage = await openTestTabs();
  const window = await stage.openWindow();
  const url = `${site.origin}/player`;
  const tab = await stage.open(url);
  const values = ({ view }: typeof tab) =>
    view.evaluate('[...document.querySelectorAll("input")].map(({ value }) => value)');
  await tab.view.focus();
  for (const place of [0, 1]) {
    await tab.view.evaluate(`document.querySelectorAll('input')[${place}].focus()`);
    await tab.view.press({ key: 'ArrowRight' });
  }
  // A range starts in the middle, at 50, and one key press makes it 51. The volume goes from the
  // 30 that the script set to 31, and the untouched colour stays black.
  const moved = ['51', '31', '#000000'];
  await expect.poll(() => values(tab)).toEqual(moved);
  // Moving a slider does mark the tab as typed into, and yet none of the ends below asks about it.
  await expect.poll(() => tab.typedInto).toBe(true);
  for (const end of ['closed', 'moved', 'replaced'] as const)
    expect(await holdsTypedText(tab, end)).toBe(false);

  await expect.poll(stage.leftPages).toMatch(/"51".*"31"/s);
  await stage.host.closePage(tab.id);
  await stage.host.reopenRecentlyClosed(0);
  await stage.host.create(stage.pushed(window, 'reopenTab')[0]);
  const again = await stage.loaded(url);
  await expect.poll(() => values(again)).toEqual(moved);
});

test('a text comes back with Back and Forward, also from another site, and not with a new visit', async () => {
  await using site = await startTestSite({ '/letter': LETTER });
  await using stage = await openTestTabs();
  await stage.openWindow();
  const [letter, other] = [`${site.origin}/letter`, `${site.otherOrigin}/other`];
  const { id } = await stage.host.create({ url: other, bounds: TAB_AREA });
  await stage.loaded(other);
  await stage.host.open({ id, url: letter });
  const tab = await stage.loaded(letter);
  const text = () => tab.view.evaluate('document.getElementById("field")?.value');
  const go = async (direction: 'back' | 'forward', url: string) => {
    await stage.tabs.navigateBrowserPage(tab, direction);
    await stage.loaded(url);
  };
  await tab.view.focus();
  await tab.view.evaluate('document.getElementById("field").focus()');
  await tab.view.insertText(TEXT);
  await expect.poll(text).toBe(TEXT);

  await go('back', other);
  await go('forward', letter);
  await expect.poll(text).toBe(TEXT);
  // Opens both addresses anew, which adds two entries: other, letter with the text, other, letter.
  // The same address in a new entry must not receive the old text.
  for (const url of [other, letter]) {
    await stage.host.open({ id, url });
    await stage.loaded(url);
  }
  expect(await text()).toBe('');
  await go('back', other);
  // As after a restart: what lies before and after the page is loaded anew.
  await tab.view.continueHistory(tab.view.state.history);
  // The second step back reaches the older entry of the letter, the one in which the text was
  // written.
  await go('back', letter);
  await expect.poll(text).toBe(TEXT);
});

test('a text comes back when Back leads only a frame to its document before', async () => {
  await using site = await startTestSite({
    '/letter': `${LETTER}${DRAWS_LATE}`,
    '/page': '<!doctype html><title>Page</title><iframe src="/letter"></iframe>',
  });
  await using stage = await openTestTabs();
  await stage.openWindow();
  const { view } = await stage.open(`${site.origin}/page`);
  const field = 'frames[0].document.getElementById("late")';
  const text = () => view.evaluate(`${field}?.value`);
  // The field in the frame is added late by its page, so nothing can be written before it appears.
  await expect.poll(text).toBe('');
  await view.focus();
  await view.evaluate(`${field}.focus()`);
  await view.insertText(TEXT);
  await expect.poll(stage.leftPages).toContain(TEXT);
  await view.evaluate('frames[0].location = "/other"');
  // The page itself stays and just its frame moves on, but that makes a history entry of its own.
  // Going back before it exists would lead nowhere.
  await expect.poll(async () => (await view.history()).current).toBe(1);
  await view.goBack();
  await expect.poll(text).toBe(TEXT);
});

// The page changes its address without loading, so both fields are in one document throughout.
// After reopening, each address is a load of its own, and each needs the texts of both steps.
test('the steps of a form have their texts again, though each is loaded by itself when its tab comes back', async () => {
  const steps = `<!doctype html><title>Claim</title>
    <form><textarea id="one"></textarea><textarea id="two"></textarea></form><button onclick="next()">Next</button>
    <script>
      const show = () => ((one.hidden = location.pathname === '/two'), (two.hidden = !one.hidden));
      const next = () => (history.pushState(null, '', '/two'), show());
      onpopstate = show;
      show();
    </script>`;
  await using site = await startTestSite({ '/one': steps, '/two': steps });
  await using stage = await openTestTabs();
  const window = await stage.openWindow();
  const [first, second] = [`${site.origin}/one`, `${site.origin}/two`];
  const next = 'document.querySelector("button").click()';
  const { id, view } = await stage.open(first);
  const write = async (field: string, text: string) => {
    await view.focus();
    await view.evaluate(`${field}.focus()`);
    await view.insertText(text);
  };
  await write('one', TEXT);
  await view.evaluate(next);
  await write('two', IN_EDITOR);
  await expect.poll(stage.leftPages).toContain(IN_EDITOR);
  await stage.host.closePage(id);
  await stage.host.reopenRecentlyClosed(0);
  await stage.host.create(stage.pushed(window, 'reopenTab')[0]);

  const tab = await stage.loaded(second);
  const text = (field: string) =>
    expect.poll(() => tab.view.evaluate(`document.getElementById('${field}')?.value`));
  await text('one').toBe(TEXT);
  await text('two').toBe(IN_EDITOR);
  // Back brings them again, also those that are out of sight.
  await expect.poll(() => holdsTypedText(tab, 'left')).toBe(false);
  await expect.poll(() => stage.tabs.browserViewState(tab)).toMatchObject({ canGoBack: true });
  await stage.tabs.navigateBrowserPage(tab, 'back');
  await stage.loaded(first);
  await text('one').toBe(TEXT);
  // From the freshly loaded first step the page moves on by itself, with no load that could bring
  // the second text.
  await tab.view.evaluate(next);
  await text('two').toBe(IN_EDITOR);
});

test.each([
  { first: '/anna', next: '/bert' },
  { first: '/mail#/anna', next: '#/bert' },
])(
  'a reply that its page drops on the way to $next is back with Back, unless sent',
  async ({ first, next }) => {
    const replies = `<!doctype html><title>Replies</title><input id="search"><button id="next" onclick="go('${next}')">Next</button><main></main>
    <script>
      const show = () => {
        const reply = document.createElement('div');
        Object.assign(reply, { id: 'reply', contentEditable: true });
        document.querySelector('main').replaceChildren(location.hash.slice(1) || location.pathname, reply);
      };
      // As a mail program that notes what was read.
      const go = (path) => {
        if (path.startsWith('#')) location.hash = path;
        else history.pushState(null, '', path);
        show();
        fetch('/send', { method: 'POST', body: path });
      };
      onpopstate = show;
      show();
    </script>`;
    await using site = await startTestSite({ '/anna': replies, '/mail': replies, '/send': 'Thanks' });
    await using stage = await openTestTabs();
    await stage.openWindow();
    const { view } = await stage.open(site.origin + first);
    const write = async (field: string, text: string) => {
      await view.focus();
      await view.evaluate(`${field}.focus()`);
      await view.insertText(text);
    };
    // Reads the label beside the reply together with its text. For `/mail#/anna` the label is cut
    // from the hash and for `/anna` it is the path, so both rows give "/anna".
    const reply = () => view.evaluate('[reply.previousSibling.data, reply.textContent.trim()]');
    await write('search', 'Anna');
    await write('reply', TEXT);
    await expect.poll(stage.leftPages).toContain(TEXT);
    await view.evaluate('next.click()');
    // Selects the whole search text, so that "B" takes the place of "Anna". The field outlives the
    // step, while the reply is made anew each time.
    await view.evaluate('search.select()');
    await view.insertText('B');
    await view.evaluate('history.back()');
    // The page posted its own note on the way, but with the path as the body. That must not pass
    // for sending the reply.
    await expect.poll(reply).toEqual(['/anna', TEXT]);
    // What is still there has the person's last word.
    expect(await view.evaluate('search.value')).toBe('B');

    // Now the reply itself goes out, and the page moves on only after the answer, so the text
    // counts as sent before it is dropped.
    await view.evaluate(
      'fetch("/send", { method: "POST", body: reply.textContent }).then(() => next.click())',
    );
    await expect.poll(reply).toEqual(['/bert', '']);
    await view.evaluate('history.back()');
    await expect.poll(reply).toEqual(['/anna', '']);
    // A text that wrongly returns may do so late. Its absence cannot be polled for, so the test
    // waits and looks once more.
    await new Promise((resolve) => setTimeout(resolve, 500));
    expect(await reply()).toEqual(['/anna', '']);
  },
);

test.each(['open', 'closed'])(
  'a page that is deleted from the history goes from where an %s tab leads back, with its text',
  async (tabIs) => {
    await using site = await startTestSite({ '/letter': LETTER, '/note': LETTER });
    await using stage = await openTestTabs();
    const window = await stage.openWindow();
    stage.tabs.restoreBrowserSessionState(window);
    const session = join(stage.profile.activeProfileRoot(), 'data', 'browser-session.json');
    // Joins both places where an address or a text could remain. A session file that does not
    // exist yet counts as holding nothing.
    const onDisk = async () => `${await stage.leftPages()}${await readFile(session, 'utf8').catch(() => '')}`;
    const at = (path: string) => `${site.origin}${path}`;
    const [letter, note, other] = [at('/letter'), at('/note'), at('/other')];
    const { id } = await stage.host.create({ url: letter, bounds: TAB_AREA });
    for (const url of [letter, note, other]) {
      await stage.host.open({ id, url });
      const { view } = await stage.loaded(url);
      if (url === other) continue;
      await view.focus();
      await view.evaluate('document.getElementById("field").focus()');
      // The text contains the address of its page, so one search for that address finds the text
      // and the history entry alike.
      await view.insertText(`About ${url}`);
      await expect.poll(onDisk).toContain(`About ${url}`);
    }
    if (tabIs === 'closed') await stage.host.closePage(id);
    // Makes sure that the address has reached the disk, as its absence afterwards would otherwise
    // prove nothing.
    await expect.poll(onDisk).toContain(`"url": "${letter}"`);
    await stage.host.removeHistory([letter]);
    await expect.poll(onDisk).not.toContain(letter);

    if (tabIs === 'closed') {
      await stage.host.reopenRecentlyClosed(0);
      await stage.host.create(stage.pushed(window, 'reopenTab')[0]);
    }
    const tab = await stage.loaded(other);
    await stage.tabs.navigateBrowserPage(tab, 'back');
    await stage.loaded(note);
    await expect
      .poll(() => tab.view.evaluate('document.getElementById("field").value'))
      .toBe(`About ${note}`);
    // One step back from the last page leads to the note, and there the way ends, since the entry
    // before it is deleted. The way forward is untouched.
    expect(stage.tabs.browserViewState(tab)).toMatchObject({ canGoBack: false, canGoForward: true });
  },
);

test('whoever ends the application keeps a single word, and is asked about it in an answer to a form, which can’t load again', async () => {
  const form = '<!doctype html><title>Order</title><form><input autofocus><input type="password"></form>';
  await using site = await startTestSite({ '/order': form });
  await using stage = await openTestTabs();
  const window = await stage.openWindow();
  const person = createPerson(stage.shell);
  await stage.host.create({ url: `${site.origin}/order`, bounds: TAB_AREA });
  const tab = await stage.loaded(`${site.origin}/order`);
  const type = async (field: string, key: string) => {
    await tab.view.focus();
    await tab.view.evaluate(`document.querySelector('${field}').focus()`);
    await tab.view.press({ key });
    await expect.poll(() => tab.typedInto).toBe(true);
  };

  await type('input', 'x');
  // A single letter, and no question: the page can load again, and the letter is kept for it.
  expect(await stage.tabs.askToLeave([tab], 'application')).toBe(true);
  await sendForm(tab);
  // Set back by hand, so that the wait in `type` proves that the next key was noticed and not the
  // one before.
  tab.typedInto = false;
  await type('[type=password]', 'x');
  // The page is now the answer to a form, but a password does not give rise to a question even
  // there.
  expect(await stage.tabs.askToLeave([tab], 'application')).toBe(true);
  await type('input', 'x');
  // The same letter that passed unasked before is asked about here, both for the whole application
  // and for one window. Refusing leaves it in place, so the second round finds it again.
  for (const closing of ['application', 'window'] as const) {
    const asking = stage.tabs.askToLeave(stage.tabs.inWindow(window), closing);
    await person.press('Keep it open');
    expect(await asking).toBe(false);
  }
});
