/*
 * Drives the writing feature through real pages and compares what the fields hold afterwards with
 * what a person would expect. A test passes openWritingPage a map of paths to HTML, loads one in
 * the view, gives the view and then the field the focus, and usually places a caret or selection
 * before asking openEditor for a handle. Through that handle it either calls rewrite, or sends
 * capture and later apply with the captured id, so that typing, clicks or focus changes can be put
 * between the two. What the host side was told collects in heard, and the tests read its lists by
 * length or position, so earlier openings in the same test count. Keys and clicks take effect with
 * a delay, which is why many results are polled rather than read once.
 */
import { expect, test, vi } from 'vitest';

import type { CaptureKind, ScopeChoice } from '#shared/writing/editor.ts';
import type { PageView } from '#shell/types/index.ts';
import { holdsUnsentText } from '../../tabs/closing/unsent-text.in-page.ts';
import { createWritingPanelHost } from '../panel/panel-host.ts';
import { writingPagesOnOneEngine } from '../testing/open-writing-page.ts';

/**
 * Shared by all tests below; each calls it with its own pages and gets its own set of helpers
 * back.
 */
const openWritingPage = writingPagesOnOneEngine();

/**
 * The top margin of 90px leaves room above the field: the toolbar test clicks a point 26px above
 * the field's upper edge. The minimum height keeps an empty editable div large enough to be seen.
 */
const STYLE = `<!doctype html><style>body { margin: 90px 40px } textarea, #field { width: 500px; min-height: 120px }</style>`;
/**
 * The content stands between the tags without any added whitespace, so that innerHTML can be
 * compared with the exact string that was put in.
 */
const rich = (content: string) => `${STYLE}<div id="field" contenteditable="true">${content}</div>`;

/** Selects from the first to the second place: a selector of an element, and an offset in its first text. */
const select = (from: string, start: number, to = from, end = start) => `{
  const place = (selector) => document.querySelector(selector).firstChild;
  getSelection().setBaseAndExtent(place('${from}'), ${start}, place('${to}'), ${end});
}`;

// openEditor is left out here on purpose of the case: the key combination is pressed straight
// after the focus, with no wait for any answer about the field, and must still lead to one
// opening.
test('the keys that open AI Write count also before its field is judged', async () => {
  const { site, view, heard } = await openWritingPage({ '/': `${STYLE}<textarea id="field"></textarea>` });
  await view.load(`${site.origin}/`);
  await view.focus();
  await view.evaluate('field.focus()');
  await view.press({ key: 'A', alt: true, shift: true });
  await vi.waitFor(() => expect(heard.opened).toHaveLength(1));
});

test('a rewrite changes exactly the text that was captured, and undo brings it back', async () => {
  const { site, view, openEditor, rewrite } = await openWritingPage({
    '/plain': `${STYLE}<textarea id="field">One two three.\n\nFour five.</textarea>`,
    '/rich': rich('<p>One <b>two</b> three.</p><p><br></p><p>Four five.</p>'),
  });
  // Both pages hold the same words, and both choose "two": offsets 4 to 7 in the text area, 0 to 3
  // in the bold text node. Reading the rich field turns each run of line feeds into exactly two,
  // because innerText gives the empty paragraph line feeds of its own; after that one expected
  // string serves both.
  const cases = [
    { path: '/plain', chosen: 'field.setSelectionRange(4, 7)', read: 'field.value' },
    { path: '/rich', chosen: select('b', 0, 'b', 3), read: 'field.innerText.replace(/\\n+/g, "\\n\\n")' },
  ];
  for (const { path, chosen, read } of cases) {
    await view.load(`${site.origin}${path}`);
    await view.focus();
    await view.evaluate(`field.focus(); ${chosen}`);
    const editor = await openEditor();
    // Read while nothing has been rewritten yet, as the state that the last Ctrl+Z has to reach
    // again.
    const before = await view.evaluate(read);
    const upper = (text: string) => text.toUpperCase();
    // words counts what changed, here the single word "two". With toEqual an additional defined
    // property such as formatsLost would fail the test.
    expect(await rewrite(editor, upper)).toEqual({ ok: true, mode: 'selection', insert: false, words: 1 });
    expect(await view.evaluate(read)).toBe('One TWO three.\n\nFour five.');
    // The next change is for the same words.
    const summary = { mode: 'selection', words: 1, canUndo: true };
    // No new selection is made between the two rewrites, so mode "selection" with one word shows
    // that the rewritten word is what the next change will take.
    expect(await editor.ask({ type: 'summary', choice: 'auto' })).toMatchObject(summary);
    // The callback gets the captured text, now "TWO", and returns "TWOS". Had the capture fallen
    // back to the whole draft, the S would stand behind "five." instead.
    expect(await rewrite(editor, (text) => `${text}S`)).toMatchObject({ mode: 'selection' });
    expect(await view.evaluate(read)).toBe('One TWOS three.\n\nFour five.');
    // An undo takes back one rewrite, not all of them: "TWOS" becomes "TWO". isRewritten says that
    // an earlier rewrite is still in the text; when the last one goes, the answer is a bare ok, as
    // other tests check with toEqual.
    expect(await editor.ask({ type: 'undo' })).toEqual({ ok: true, isRewritten: true });
    expect(await view.evaluate(read)).toBe('One TWO three.\n\nFour five.');
    expect(await editor.ask({ type: 'summary', choice: 'auto' })).toMatchObject(summary);
    // The key takes back the remaining rewrite, and the handle must learn of it: the selection is
    // on the old word again, and the following undo request finds nothing left.
    await view.press({ key: 'z', control: true });
    expect(await view.evaluate(read)).toBe(before);
    expect(await view.evaluate('String(getSelection())')).toBe('two');
    expect(await editor.ask({ type: 'undo' })).toEqual({ ok: false, reason: 'nothing' });

    // The selected "two" is ignored when the choice is "draft". All five words of the text change
    // case, hence words: 5.
    expect(await rewrite(editor, upper, 'draft')).toMatchObject({ ok: true, mode: 'draft', words: 5 });
    expect(await view.evaluate(read)).toBe('ONE TWO THREE.\n\nFOUR FIVE.');
    // What the person types after a text was captured is never written over.
    const captured = await editor.ask<'capture'>({ type: 'capture', choice: 'draft', kind: 'replace' });
    // Typed between capture and apply, so the captured text no longer matches the field. The apply
    // is refused as stale, and the uppercase rewrite is no longer offered for undo either, since
    // that would run over the typed character.
    await view.insertText('!');
    const typed = await view.evaluate(read);
    const captureId = captured.ok ? captured.id : '';
    const stale = { ok: false, reason: 'stale' };
    expect(await editor.ask({ type: 'apply', captureId, text: 'Lost.' })).toEqual(stale);
    expect(await editor.ask({ type: 'undo' })).toEqual({ ok: false, reason: 'nothing' });
    expect(await view.evaluate(read)).toBe(typed);
  }
});

// The test is one long chain: a step starts from the text that the step before left behind. That
// is why a typed "!" is removed with Backspace again, and why "map" is turned back into "plan"
// halfway.
test('a rewrite keeps links, formats and lists, and no next key takes anything away', async () => {
  const formatted = `<p>See <a href="https://plan.example/">teh plan</a>.</p><p>Me and him <b>really</b> goes.</p>
    <ul><li>One thing</li><li>Two things</li></ul>`;
  const { site, view, openEditor, rewrite } = await openWritingPage({
    '/plain': `${STYLE}<textarea id="field">See teh plan.\n\nMe and him really goes.\n\nTwo things</textarea>`,
    '/rich': rich(formatted),
  });
  // Two words change, one on each side of the caret. "teh" and "the" are equally long, while
  // "goes" loses letters only behind the caret.
  const correct = (text: string) => text.replace('teh', 'the').replace('goes', 'go');
  // Both carets stand right behind "him". In the text area that is offset 25: 13 characters of the
  // first line, 2 line feeds and the 10 of "Me and him". In the rich text it is offset 10 of the
  // second paragraph's first text node.
  const cases = [
    { path: '/plain', read: 'field.value', caret: 'field.setSelectionRange(25, 25)' },
    { path: '/rich', read: 'field.innerHTML.replaceAll("&nbsp;", " ")', caret: select('p + p', 10) },
  ];
  for (const { path, read, caret } of cases) {
    await view.load(`${site.origin}${path}`);
    await view.focus();
    const content = () => view.evaluate(read).then(String);
    const before = await content();
    // What the text must look like if a "!" typed without moving the caret lands where the caret
    // was before the rewrite.
    const typed = (text: string) => text.replace('him', 'him!');
    await view.evaluate(`field.focus(); ${caret}`);
    const editor = await openEditor();

    const fixed = await rewrite(editor, correct, 'draft');
    expect(fixed).toEqual({ ok: true, mode: 'draft', insert: false, words: 2 });
    expect(await content()).toBe(correct(before));
    // This shows two things at once: the caret is still behind "him", and nothing is left
    // selected. A selection would be replaced by the next character.
    await view.insertText('!');
    expect(await content()).toBe(typed(correct(before)));
    await view.press({ key: 'Backspace' });

    // "See the plan" becomes one word, so the words that carried the link are gone. The rich field
    // has to report formatsLost; the text area has no formats to lose, so there only ok is asked
    // for.
    const shortened = await rewrite(editor, (text) => text.replace('See the plan', 'Look'), 'draft');
    expect(shortened).toMatchObject(path === '/rich' ? { formatsLost: true } : { ok: true });
    // isRewritten, because the first correction is still in the text. The comparison two lines on
    // covers the link as well, since content reads innerHTML in the rich field.
    expect(await editor.ask({ type: 'undo' })).toEqual({ ok: true, isRewritten: true });
    await view.insertText('!');
    expect(await content()).toBe(typed(correct(before)));
    await view.press({ key: 'Backspace' });

    // Whoever went elsewhere in the text while the model worked goes on there.
    const captured = await editor.ask<'capture'>({ type: 'capture', choice: 'draft', kind: 'replace' });
    // Besides stopping the test early, the throw narrows the type, so that captured.id and
    // captured.text can be used below.
    if (!captured.ok) throw new Error(captured.reason);
    // Ctrl+End moves the caret to the end of the text without changing a character. The capture
    // therefore stays valid, unlike after typing, and the change in the first line must leave the
    // caret behind "Two things".
    await view.press({ key: 'End', control: true });
    const text = captured.text.replace('plan', 'map');
    await editor.ask({ type: 'apply', captureId: captured.id, text });
    await view.insertText('!');
    expect(await content()).toBe(
      correct(before).replace('the plan', 'the map').replace('Two things', 'Two things!'),
    );
    await view.press({ key: 'Backspace' });
    // Brings the text back to correct(before), and the next line puts the caret behind "him"
    // again, so that typed() fits once more.
    await rewrite(editor, (now) => now.replace('map', 'plan'), 'draft');
    await view.evaluate(caret);

    // The editor's own undo takes back all of a change, and the next key nothing more.
    await rewrite(editor, (now) => now.replace('plan', 'map').replace('things', 'thongs'), 'draft');
    // The rewrite before touched two distant places, "plan" and "things". A single Ctrl+Z has to
    // take both back, and the "!" after it must not replace anything.
    await view.press({ key: 'z', control: true });
    await view.insertText('!');
    expect(await content()).toBe(typed(correct(before)));
    await view.press({ key: 'Backspace' });

    // So it does after they have typed on.
    const change = (now: string) => now.replace('the plan', 'the map').replace('things', 'thongs');
    await rewrite(editor, change, 'draft');
    // A real key press, so that the editor's own history holds the typed character on top of the
    // rewrite. The first undo then takes back the "!" alone, the second the whole rewrite.
    await view.press({ key: '!' });
    // Presses once and then polls for the wanted text; the result of the key need not be there
    // when press returns.
    const undo = async (wanted: string) => {
      await view.press({ key: 'z', control: true });
      await vi.waitFor(async () => expect(await content()).toBe(wanted));
    };
    await undo(change(correct(before)));
    // The rewrite has to be on offer again before the next Ctrl+Z. Pressed earlier, the key could
    // arrive before the typed character is known to be gone.
    await vi.waitFor(async () =>
      expect(await editor.ask({ type: 'summary', choice: 'auto' })).toMatchObject({ canUndo: true }),
    );
    await undo(correct(before));
    // A redo brings all of it again.
    await view.press({ key: 'Z', control: true, shift: true });
    // One redo has to restore both changed places, so the comparison is with the full result of
    // change, not with a part of it.
    await vi.waitFor(async () => expect(await content()).toBe(change(correct(before))));
    await undo(correct(before));
    await view.insertText('!');
    expect(await content()).toBe(typed(correct(before)));
    await view.press({ key: 'Backspace' });

    // And from another field, whose own edits are used up.
    await rewrite(editor, (now) => now.replace('the plan', 'the map'), 'draft');
    // The new input is empty and was never typed in, so Ctrl+Z has nothing of its own to take back
    // there, and the rewrite in the other field is what goes.
    await view.evaluate('document.body.appendChild(document.createElement("input")).focus()');
    await undo(correct(before));
    // An editable div has no value property, which makes this expression choose: text areas report
    // their selection through offsets, the rich field through the document's selection. The
    // expected 0 means that the undo left no words selected.
    const selected =
      'field.value ? field.selectionEnd - field.selectionStart : String(getSelection()).length';
    await vi.waitFor(async () => expect(await view.evaluate(selected)).toBe(0));
  }
});

// The first page has 35 pairs of "teh", so 70 corrections, and "goes" makes 71. The uncorrected
// paragraph with the link lies between them and must not be rewritten along with its neighbours.
// The second page puts 40 corrections into one paragraph, each next to a bold word.
test('however many places are corrected, paragraphs between them keep their links, and a mail all formats', async () => {
  const { site, view, openEditor, rewrite } = await openWritingPage({
    '/': rich(
      `<p>${'teh <i>teh</i> '.repeat(35)}</p><p>See <a href="https://plan.example/">my plan</a>.</p><p>Me goes.</p>`,
    ),
    '/mail': rich(`<p>${'teh <b>plan</b> '.repeat(40)}</p>`),
  });
  await view.load(`${site.origin}/`);
  await view.focus();
  await view.evaluate('field.focus()');
  const correct = (text: string) => text.replaceAll('teh', 'the').replace('goes', 'go');
  expect(await rewrite(await openEditor(), correct, 'draft')).toMatchObject({ ok: true, words: 71 });
  // The space after each "the" is optional in the pattern, because innerText drops the one at the
  // end of the paragraph.
  expect(await view.evaluate('field.innerText')).toMatch(/^(the ?){70}\s+See my plan\.\s+Me go\.$/);
  expect(await view.evaluate('field.querySelector("a")?.textContent')).toBe('my plan');

  await view.load(`${site.origin}/mail`);
  await view.evaluate('field.focus()');
  expect(await rewrite(await openEditor(), correct, 'draft')).toMatchObject({ ok: true, words: 40 });
  expect(await view.evaluate('field.innerText.trim()')).toBe('the plan '.repeat(40).trim());
  const bold = '[...field.querySelectorAll("b")].map(({ textContent }) => textContent).join()';
  // Comparing the text of each bold element, rather than counting them, also notices a format that
  // grew over a neighbouring word or was split in two.
  expect(await view.evaluate(bold)).toBe(Array(40).fill('plan').join());
});

// The page's own script appends the code of every keydown it hears to the field. The field's value
// is thus a record of which keys got through to the page.
test('the keys that open the panel do nothing else in the page', async () => {
  const { site, view, heard, openEditor } = await openWritingPage({
    '/': `${STYLE}<textarea id="field">One two</textarea>
      <script>field.addEventListener('keydown', ({ code }) => (field.value += ' ' + code))</script>`,
  });
  await view.load(`${site.origin}/`);
  await view.focus();
  await view.evaluate('field.focus()');
  await openEditor();
  // Empties the record, since keys from opening the editor and the original text would otherwise
  // be in it.
  await view.evaluate('field.value = ""');
  // Taken after openEditor, which has already added an entry, so the wait below is for one more
  // than that.
  const opened = heard.opened.length;
  await view.press({ key: 'A', alt: true, shift: true });
  await vi.waitFor(() => expect(heard.opened.length).toBe(opened + 1));
  await view.press({ key: 'b' });
  // " KeyB" comes from the page's listener and "b" from the browser's default action. An opening
  // combination that had reached the page would have left " KeyA" in front.
  await vi.waitFor(async () => expect(await view.evaluate('field.value')).toBe(' KeyBb'));
});

// The text area has a size of its own, but its parent is 0 high and clips it. Visibility can
// therefore not be judged by the field's own box; the capture still answers, with visible: false.
test('a text area that only catches the keys of an editor is not seen', async () => {
  const { site, view, openEditor } = await openWritingPage({
    '/': '<div style="position: relative; height: 0; overflow: hidden"><textarea id="field">One two</textarea></div>',
  });
  await view.load(`${site.origin}/`);
  await view.focus();
  await view.evaluate('field.focus()');
  const captured = await (await openEditor()).ask({ type: 'capture', choice: 'draft', kind: 'replace' });
  expect(captured).toMatchObject({ field: { visible: false } });
});

// Each input event appends document.hasFocus() to the field's title. The title then tells what the
// page believed at every change, while the keyboard is really in another view of the same window.
test('a page takes a change in as if it had the keyboard, which stays where it is, and keeps its line feeds', async () => {
  const { shell, site, view, openEditor, rewrite } = await openWritingPage({
    '/': `${STYLE}<div id="field" contenteditable="plaintext-only">Me goes.\nYou goes.\n\nBye.</div>
      <script>field.oninput = () => (field.title += document.hasFocus())</script>`,
  });
  // A second view in the same window that can take the keyboard away from the page.
  const card = await shell.views.create({ window: view.window, partition: 'card', visible: true });
  await view.load(`${site.origin}/`);
  await view.focus();
  await view.evaluate('field.focus()');
  const editor = await openEditor();
  await card.focus();
  // The rewrite may start only once the page has really lost the focus; before that, the title
  // would say "true" without proving anything.
  await vi.waitFor(async () => expect(await view.evaluate('document.hasFocus()')).toBe(false));
  const correct = (text: string) => text.replaceAll('goes', 'go');
  expect(await rewrite(editor, correct, 'draft')).toMatchObject({ ok: true, words: 2 });
  // The line feeds must stay characters. An editor command could turn them into br or div
  // elements, which innerHTML would show.
  expect(await view.evaluate('field.innerHTML')).toBe('Me go.\nYou go.\n\nBye.');
  // At least one input event came, and the page held itself focused in each one. The next two
  // checks make sure that this ends with the change, and that the card keeps the keyboard.
  expect(await view.evaluate('field.title')).toMatch(/^(true)+$/);
  await vi.waitFor(async () => expect(await view.evaluate('document.hasFocus()')).toBe(false));
  await expect.poll(() => [card.state.focused, view.state.focused]).toEqual([true, false]);

  // Here the change is an addition at the very end, behind a blank line. Both line feeds have to
  // arrive as text too, and the undo must remove them together with the word.
  expect(await rewrite(editor, (text) => `${text}\n\nAnna`, 'draft')).toMatchObject({ ok: true });
  expect(await view.evaluate('field.innerHTML')).toBe('Me go.\nYou go.\n\nBye.\n\nAnna');
  expect(await editor.ask({ type: 'undo' })).toMatchObject({ ok: true });
  expect(await view.evaluate('field.innerHTML')).toBe('Me go.\nYou go.\n\nBye.');
});

// One frame gets its document from srcdoc, the other is filled by script through open, write and
// close. Neither has an address of its own to load. The two text areas hold the same text, so
// content alone cannot tell them apart.
test('an editor in a blank frame is served, and a field keeps its name when the page is loaded anew', async () => {
  const { site, view, openEditor, rewrite } = await openWritingPage({
    '/': `${STYLE}<textarea id="field">One</textarea><textarea id="other">One</textarea>
      <iframe id="ready" srcdoc="<body contenteditable>Me and him goes.</body>"></iframe>
      <iframe id="written"></iframe><script>
        const page = written.contentDocument;
        page.open();
        page.write('<body contenteditable>Me and him goes.</body>');
        page.close();
      </script>`,
  });
  const names: string[][] = [];
  // The second round repeats the first on a freshly loaded page, where none of the earlier DOM
  // nodes exist any more.
  for (const _ of ['first', 'again']) {
    await view.load(`${site.origin}/`);
    await view.focus();
    const found: string[] = [];
    for (const id of ['field', 'other']) {
      await view.evaluate(`${id}.focus()`);
      found.push((await openEditor()).editorId);
    }
    for (const id of ['ready', 'written']) {
      // The frame's window needs the focus first; focusing the body alone would only set the
      // active element inside a document that does not have the keyboard.
      await view.evaluate(`${id}.contentWindow.focus(); ${id}.contentDocument.body.focus()`);
      const editor = await openEditor();
      found.push(editor.editorId);
      expect(await rewrite(editor, () => 'He and I go.', 'draft')).toMatchObject({ ok: true });
      expect(await view.evaluate(`${id}.contentDocument.body.innerText`)).toBe('He and I go.');
    }
    names.push(found);
  }
  // Four fields give four ids within one load, and the next line wants the same ids in the same
  // order after the second. An id must therefore not depend on a random value or on the text,
  // which the rewrites change in both frames.
  expect(new Set(names[0]).size).toBe(4);
  expect(names[1]).toEqual(names[0]);
});

// The page cancels the paste and puts the words in through a Range. Such DOM changes fire no input
// event, so unsent text cannot be recognised here by listening for input.
test('what was written into an editor that takes it in by itself is missed when the page closes', async () => {
  const { site, view, openEditor, rewrite } = await openWritingPage({
    '/': `${rich('<p>Me and him goes to the meeting.</p>')}<script>
      field.onpaste = (event) => {
        event.preventDefault();
        const range = getSelection().getRangeAt(0);
        range.deleteContents();
        range.insertNode(new Text(event.clipboardData.getData('text/plain')));
      };
    </script>`,
  });
  await view.load(`${site.origin}/`);
  await view.focus();
  await view.evaluate('field.focus()');
  // Runs holdsUnsentText inside the main frame and returns its verdict at the time of the call, so
  // it can be asked before and after the rewrite.
  const isMissed = () => view.mainFrame.call(holdsUnsentText, ['closed']);
  const editor = await openEditor();
  // Text that the page came with is not the person's, so an untouched field must not count as
  // unsent.
  expect(await isMissed()).toBe(false);
  const whole = 'Dear Sam, I will be late for the meeting.';
  expect(await rewrite(editor, () => whole, 'draft')).toMatchObject({ ok: true });
  expect(await isMissed()).toBe(true);
});

// This editor makes two difficulties. It adds a zero-width space behind pasted words, so the field
// never equals the text that was applied. It also catches a trusted "z" in the capture phase,
// cancels it and stops the other listeners, while a "z" event made by script passes.
test('an editor may keep a place for the caret beside new words, and hear of keys first', async () => {
  const { site, view, openEditor, rewrite } = await openWritingPage({
    '/': `${rich('<p>Me and him goes.</p>')}<script>
      field.addEventListener('keydown', (event) => {
        if (event.key !== 'z' || !event.isTrusted) return;
        event.preventDefault();
        event.stopImmediatePropagation();
      }, true);
      field.onpaste = (event) => {
        event.preventDefault();
        document.execCommand('insertText', false, event.clipboardData.getData('text/plain') + '\u200b');
      };
    </script>`,
  });
  await view.load(`${site.origin}/`);
  await view.focus();
  await view.evaluate('field.focus()');
  const editor = await openEditor();
  expect(await rewrite(editor, () => 'He and I go.', 'draft')).toMatchObject({ ok: true });
  // Removes the zero-width spaces before comparing, as they belong to the editor and not to the
  // answer.
  const words = () => view.evaluate('field.innerText.replaceAll("\u200b", "")');
  expect(await words()).toBe('He and I go.');
  // The page cancels this key, so the browser's own undo does not run from it. The old text can
  // come back only if the key is noticed ahead of the page's listener and the undo is carried out
  // in another way.
  await view.press({ key: 'z', control: true });
  await vi.waitFor(async () => expect(await words()).toBe('Me and him goes.'));
});

// Plain text pasted inside the bold words pushes the rest of them out of the format; only HTML
// that begins with a b tag is kept within. The editor's history gets each step 10 ms after the
// paste. Its keydown handler knows Ctrl+Z and Ctrl+Y but not Ctrl+Shift+Z, and of two presses of Y
// only the second moves, because isBetween turns true on the first and false on the next.
test('an editor may paste plain text out of a format, keep its steps late, and know but one key to redo', async () => {
  const { site, view, openEditor, rewrite } = await openWritingPage({
    '/': `${rich('<p>We has <b>it look good</b> and teh rest.</p>')}<script>
      const steps = [field.innerHTML];
      let at = 0;
      let isBetween = false;
      field.onpaste = (event) => {
        event.preventDefault();
        const isMarkup = event.clipboardData.getData('text/html').startsWith('<b>');
        const words = new Text(event.clipboardData.getData('text/plain'));
        const range = getSelection().getRangeAt(0);
        range.deleteContents();
        const format = range.startContainer.parentElement.closest('b');
        if (format && !isMarkup) {
          range.setEndAfter(format);
          range.insertNode(range.extractContents());
          range.setStartAfter(format);
          range.collapse(true);
        }
        range.insertNode(words);
        field.normalize();
        setTimeout(() => { steps.splice(++at, Infinity, field.innerHTML); }, 10);
      };
      field.onkeydown = (event) => {
        const step = { z: -1, y: 1 }[event.key];
        if (!event.ctrlKey || !step) return;
        if (step < 0) event.preventDefault();
        // Of two steps forward the first changes nothing, and neither is told to anybody.
        else if ((isBetween = !isBetween)) return;
        at = Math.min(Math.max(at + step, 0), steps.length - 1);
        field.innerHTML = steps[at];
      };
    </script>`,
  });
  await view.load(`${site.origin}/`);
  await view.focus();
  // The caret goes behind "We", outside the bold words, and away from all three places that will
  // be corrected.
  await view.evaluate(`field.focus(); ${select('p', 2)}`);
  const content = () => view.evaluate('field.innerHTML');
  const before = await content();
  const editor = await openEditor();
  const correct = (text: string) =>
    text.replace('has', 'have').replace('look', 'looks').replace('teh', 'the');
  expect(await rewrite(editor, correct, 'draft')).toEqual({
    ok: true,
    mode: 'draft',
    insert: false,
    words: 3,
  });
  const after = '<p>We have <b>it looks good</b> and the rest.</p>';
  // "looks" still stands within the bold element together with "it" and "good", which plain text
  // pasted there would have broken apart.
  expect(await content()).toBe(after);
  await view.press({ key: 'z', control: true });
  // Three corrections may be several steps in this editor's history, so one key press can set off
  // more than one step back. The wait ends when nothing is left to undo, and only then is the
  // content compared.
  await vi.waitFor(async () =>
    expect(await editor.ask({ type: 'undo' })).toMatchObject({ reason: 'nothing' }),
  );
  expect(await content()).toBe(before);
  // A single Ctrl+Y from the person has to bring back all corrections, although this editor needs
  // two presses for one step forward and announces neither.
  await view.press({ key: 'y', control: true });
  await vi.waitFor(async () => expect(await content()).toBe(after));
});

// The first field selects its whole content whenever it gets the focus. If writing into the text
// area took the focus away and gave it back, the next letter would replace what was typed before,
// so the letters act as a detector.
test('a field is written in while the person fills in another one, and no further than it takes', async () => {
  const { site, view, heard, openEditor } = await openWritingPage({
    '/': `${STYLE}<input id="name" onfocus="this.select()"><textarea id="field" maxlength="30">Hi.</textarea>`,
  });
  await view.load(`${site.origin}/`);
  await view.focus();
  await view.evaluate('field.focus()');
  const editor = await openEditor();
  editor.announce(true);
  const capture = () => editor.ask<'capture'>({ type: 'capture', choice: 'draft', kind: 'brief' });
  // Captures first, then moves to the other field and types there, and only then applies. The
  // Escape falls into the time in which an answer is still awaited.
  const apply = async (text: string) => {
    const captured = await capture();
    const captureId = captured.ok ? captured.id : '';
    await view.evaluate('document.getElementById("name").focus()');
    for (const key of ['Escape', 'a']) await view.press({ key });
    return editor.ask({ type: 'apply', captureId, text });
  };
  const written = () => view.evaluate('[document.getElementById("name").value, field.value]');

  // Of the 30 characters that the field takes, "Hi." uses 3 and the blank line before the new text
  // 2, which leaves 25. An answer of 26 is refused as a whole instead of being cut off.
  expect(await capture()).toMatchObject({ ok: true, room: 25 });
  expect(await apply('x'.repeat(26))).toEqual({ ok: false, reason: 'no_room' });
  expect(await apply('See you on Friday.')).toMatchObject({ ok: true });
  await view.press({ key: 'b' });
  // Each of the two apply calls typed an "a", the refused one too, and "b" follows the successful
  // one. "aab" means that no focus event came in between. The text area now holds 3 + 2 + 18 = 23
  // characters.
  expect(await written()).toEqual(['aab', 'Hi.\n\nSee you on Friday.']);
  const closings = () => heard.reports.filter(({ kind }) => kind === 'closed').length;
  // Neither going to the other field nor Escape has closed the panel so far, because a capture was
  // waiting for its answer at those moments.
  expect(closings()).toBe(0);
  editor.announce(true);
  // Now that nothing is awaited, going into the other field does close the panel. The blur is
  // needed because focus() on a field that already has the focus fires no event.
  await view.evaluate('document.getElementById("name").blur(); document.getElementById("name").focus()');
  await vi.waitFor(() => expect(closings()).toBe(1));
});

// The letters a, b and c are typed after the capture, after the apply and after the undo. "abc" in
// the subject proves that its focus and caret survived each of these steps.
test('an undo pressed in the panel leaves the person in the field that they fill in meanwhile', async () => {
  const { site, shell, view, heard, openEditor } = await openWritingPage({
    '/': `${STYLE}<input id="subject"><textarea id="field">Hi teh team.</textarea>`,
  });
  const panel = await shell.views.create({ window: view.window, partition: 'panel', visible: true });
  await view.load(`${site.origin}/`);
  await view.focus();
  await view.evaluate('field.focus()');
  const editor = await openEditor();
  editor.announce(true);
  const captured = await editor.ask<'capture'>({ type: 'capture', choice: 'draft', kind: 'replace' });
  // The person leaves the field while its capture is open, which must neither cancel the capture
  // nor close the panel.
  await view.evaluate('subject.focus()');
  await view.press({ key: 'a' });
  const captureId = captured.ok ? captured.id : '';
  expect(await editor.ask({ type: 'apply', captureId, text: 'Hi the team.' })).toMatchObject({ ok: true });
  editor.announce(true);
  await view.press({ key: 'b' });

  await panel.focus();
  // Waits until the page has lost the keyboard to the panel, so that the undo really runs while
  // the page is without it.
  await vi.waitFor(async () => expect(await view.evaluate('document.hasFocus()')).toBe(false));
  expect(await editor.ask({ type: 'undo' })).toEqual({ ok: true });
  await view.focus();
  await view.press({ key: 'c' });
  expect(await view.evaluate('[subject.value, field.value]')).toEqual(['abc', 'Hi teh team.']);
  const closings = () => heard.reports.filter(({ kind }) => kind === 'closed').length;
  expect(closings()).toBe(0);
  // Nobody awaits an answer any more, so this key is for the panel.
  await view.press({ key: 'Escape' });
  await vi.waitFor(() => expect(closings()).toBe(1));
  editor.announce(true);
  // Who presses there goes on there.
  const { x, y } = (await view.evaluate('subject.getBoundingClientRect().toJSON()')) as DOMRect;
  // Clicks 9px inside the field's corner, clear of its border. The field already had the focus, so
  // the press itself has to be noticed and not a change of focus.
  await view.pointer({ type: 'click', x: x + 9, y: y + 9 });
  await vi.waitFor(() => expect(closings()).toBe(2));

  // The keys that open the panel open it where they are pressed, also when it is still there for the other field.
  await view.evaluate('field.focus()');
  const again = await openEditor();
  again.announce(true);
  // Leaves a capture open, so that going to the subject in the next line does not close the panel
  // and it is still there when the keys are pressed.
  await again.ask({ type: 'capture', choice: 'draft', kind: 'replace' });
  await view.evaluate('subject.focus()');
  // The index that the next opening will get. It has to be read before the key press.
  const { length } = heard.opened;
  await view.press({ key: 'A', alt: true, shift: true });
  await vi.waitFor(() => expect(heard.opened[length]).toMatchObject({ field: { tag: 'input' } }));
  expect(closings()).toBe(3);
});

// Each case is a line of HTML, the words that go and the words that come. The old words occur in
// the HTML as one unbroken piece of text, so the same replace that acts on the plain text also
// yields the expected HTML.
test('words in or beside a link or a bold word are written anew, and it stays, as does the space between', async () => {
  const { site, view, openEditor, rewrite } = await openWritingPage({ '/': rich('') });
  await view.load(`${site.origin}/`);
  await view.focus();
  const cases = [
    ['It were <b>fun</b> today', 'It were', 'That really was'],
    ['Me and him goes to <a href="#day">the day</a>', 'Me and him goes to', 'Tomorrow he and I will join'],
    ['<b>Well</b> it were <i>fun</i>', 'it were', 'that was'],
    ['We had <a href="#fun">fun</a> it were', 'it were', 'that really was'],
    ['We had <b>fun</b> it were', 'it were', 'that really was'],
    ['See <a href="#plan">the plan</a> today', 'the plan', 'our new schedule'],
    ['See <a href="#plan">the plan</a>', 'the plan', 'our schedule'],
  ] as const;
  const found: unknown[] = [];
  for (const [line, old, fresh] of cases) {
    // JSON.stringify makes a quoted script string out of the HTML, including the quotes around its
    // link targets. The first paragraph stays unchanged, which is why only lastChild is read.
    await view.evaluate(`field.innerHTML = ${JSON.stringify(`<p>Hello</p><p>${line}</p>`)}; field.focus()`);
    const editor = await openEditor();
    const answer = await rewrite(editor, (text) => text.replace(old, fresh), 'draft');
    // Editing can leave a non-breaking space where a word meets a format's edge. It looks like a
    // space to the person, so both are treated alike.
    const after = await view.evaluate('field.lastChild.innerHTML.replaceAll("&nbsp;", " ")');
    const undone = await editor.ask({ type: 'undo' });
    const back = await view.evaluate('field.lastChild.innerHTML.replaceAll("&nbsp;", " ")');
    found.push([answer.ok, after, undone.ok, back]);
  }
  // All cases are compared at once, so a failure shows the outcome of every case. For "We had fun
  // it were" with "fun" in bold, the result must be "that really was" behind the bold word, with
  // the space still outside of it.
  expect(found).toEqual(cases.map(([line, old, fresh]) => [true, line.replace(old, fresh), true, line]));

  // Rewritten on both sides of its end, a link is on other words, and the person hears of it.
  await view.evaluate(
    'field.innerHTML = "<p>He goes to <a href=\'#a\'>the meeting</a> tomorrow</p>"; field.focus()',
  );
  // The whole sentence is replaced, and the link ends up on words it was not made for. It counts
  // as lost for the report even though one link element is still there.
  const moved = await rewrite(await openEditor(), () => 'He will join the big session', 'draft');
  expect(moved).toMatchObject({ ok: true, formatsLost: true });
  expect(await view.evaluate('field.querySelectorAll("a").length')).toBe(1);

  // A word that went looks for its like, but not beyond a link that stays.
  await view.evaluate(
    'field.innerHTML = "<p>As <b>agreed</b>, here is the <a href=\'#a\'>project plan</a>; their are three things.</p>"',
  );
  await rewrite(await openEditor(), () => 'Here is the project plan. We need three things.', 'draft');
  const formatted = '[...field.querySelectorAll("a, b")].map((each) => each.textContent)';
  // "agreed" has no counterpart in the answer, so its bold format goes. It must not jump to a word
  // behind "project plan", whose link stays on exactly these two words.
  expect(await view.evaluate(formatted)).toEqual(['project plan']);
});

// The typing has to meet the change at different stages, so every round uses another delay.
// Whether the change then succeeds is left open; what must hold is that the text is either fully
// corrected or fully old, with the typed letters in their place.
test('what is typed while a change is made or taken back goes where the person is', async () => {
  const letter = '<p id="first">Dear Anna</p><p>Me and him <b>really</b> goes. We has alot to do.</p>';
  const { site, view, openEditor } = await openWritingPage({
    '/': `${rich('')}<textarea id="other"></textarea>`,
  });
  await view.load(`${site.origin}/`);
  await view.focus();
  const correct = (text: string) =>
    text.replace('Me and him', 'He and I').replace('goes', 'go').replace('has alot', 'have a lot');
  const content = 'field.innerHTML.replaceAll("&nbsp;", " ")';
  // Sends one key after the other instead of inserting the text at once, so that single letters
  // can fall before, into and behind a step of the change.
  const type = async (text: string) => {
    for (const key of text) await view.press({ key });
  };
  const place = (await view.evaluate('other.getBoundingClientRect().toJSON()')) as DOMRect;

  for (const wait of [0, 40, 80, 160]) {
    const later = () => new Promise((resolve) => setTimeout(resolve, wait));
    // Sets the letter anew for this round, with the caret at offset 9, the end of the first line
    // and outside of everything that gets corrected.
    await view.evaluate(`field.innerHTML = ${JSON.stringify(letter)}; field.focus(); ${select('#first', 9)}`);
    const editor = await openEditor();
    // Returns the pending answer inside an object. An async function that returned the promise
    // itself would wait for it, and nothing could be typed while the change is under way.
    const beginChange = async () => {
      const captured = await editor.ask<'capture'>({ type: 'capture', choice: 'draft', kind: 'replace' });
      if (!captured.ok) throw new Error(captured.reason);
      const { id: captureId, text } = captured;
      return { answer: editor.ask<'apply'>({ type: 'apply', captureId, text: correct(text) }) };
    };
    const changed = await beginChange();
    await later();
    await type('Lee');
    const { ok } = await changed.answer;
    // The expectation follows the answer: if the change was refused, the old letter has to stand
    // there, not a half of each.
    const typed = (ok ? correct(letter) : letter).replace('Anna', 'AnnaLee');
    // The delay is part of both sides merely to show, on failure, which round it was.
    expect([wait, await view.evaluate(content)]).toEqual([wait, typed]);

    await view.evaluate(`field.innerHTML = ${JSON.stringify(letter)}; ${select('#first', 9)}`);
    expect(await (await beginChange()).answer).toMatchObject({ ok: true });
    // Not awaited, so the three letters are typed while the undo is running.
    const undone = editor.ask({ type: 'undo' });
    await type('Lee');
    const text = (await undone).ok ? letter : correct(letter);
    expect([wait, await view.evaluate(content)]).toEqual([wait, text.replace('Anna', 'AnnaLee')]);

    await view.evaluate(
      `field.innerHTML = ${JSON.stringify(letter)}; other.value = ''; ${select('#first', 9)}`,
    );
    const left = await beginChange();
    await later();
    // The click takes the person out of the field while its change may still be going on, and from
    // here on no key may land in the letter.
    await view.pointer({ type: 'click', x: place.x + 9, y: place.y + 9 });
    await type('secrt');
    await view.press({ key: 'ArrowLeft' });
    // With the caret one step left of the "t", the "e" turns "secrt" into "secret". A lost letter,
    // or a caret that was set anew between the keys, would give another word.
    await type('e');
    const isChanged = (await left.answer).ok;
    const both = await view.evaluate(`[other.value, ${content}]`);
    expect([wait, both]).toEqual([wait, ['secret', isChanged ? correct(letter) : letter]]);
  }
});

// The text area and the body in the frame take turns as the field that is rewritten and the field
// that is typed in. The frame's editor cancels a paste and inserts the text only 100 ms later,
// which leaves time to type in the middle of the change.
test('whoever writes in another frame than the one that an answer goes into stays there, accents and all', async () => {
  const { site, view, openEditor, type } = await openWritingPage({
    '/': `${STYLE}<textarea id="field">Me and him goes.</textarea><iframe id="inner"></iframe><script>
      inner.contentDocument.write('<body contenteditable>Me and him goes.');
      inner.contentDocument.close();
      // An editor that takes its time for each change.
      const letter = inner.contentDocument.body;
      const noteBegin = () => (document.title = 'begun');
      field.oninput = noteBegin;
      letter.onpaste = (event) => {
        event.preventDefault();
        noteBegin();
        const text = event.clipboardData.getData('text/plain');
        setTimeout(() => inner.contentDocument.execCommand('insertText', false, text), 100);
      };
    </script>`,
  });
  // Both scripts put the caret at the end. 99 lies beyond the text, and setSelectionRange limits
  // it to the length.
  const goInto = {
    field: 'field.focus(); field.setSelectionRange(99, 99)',
    inner: `inner.contentWindow.focus(); inner.contentDocument.body.focus();
      inner.contentDocument.getSelection().selectAllChildren(inner.contentDocument.body); inner.contentDocument.getSelection().collapseToEnd()`,
  };
  const written = async () => {
    const [field, inner] = (await view.evaluate(
      '[field.value, inner.contentDocument.body.innerText]',
    )) as string[];
    // A space typed or inserted at an edge may be a non-breaking one in the rich body, so it is
    // read as a plain space.
    return { field, inner: inner?.replaceAll('\u00a0', ' ') };
  };
  const go = (place: keyof typeof goInto) => view.evaluate(goInto[place]);

  for (const [place, other] of [
    ['inner', 'field'],
    ['field', 'inner'],
  ] as const) {
    await view.load(`${site.origin}/`);
    await view.focus();
    await go(place);
    const editor = await openEditor();
    editor.announce(true);
    const captured = await editor.ask<'capture'>({ type: 'capture', choice: 'draft', kind: 'replace' });
    await go(other);
    await type('a');
    // The first letter must have arrived before the title is cleared, or a late input event could
    // set it again.
    await vi.waitFor(async () => expect((await written())[other]).toMatch(/a$/));
    // Typing in the text area sets the title to "begun" as well. Cleared here, the title turns to
    // "begun" again only through a new input or paste.
    await view.evaluate('document.title = ""');
    const captureId = captured.ok ? captured.id : '';
    // The answer is awaited later, so that the accented letter and the "b" fall into the running
    // change.
    const answer = editor.ask<'apply'>({ type: 'apply', captureId, text: 'He and I go.' });
    await vi.waitFor(async () => expect(await view.evaluate('document.title')).toBe('begun'));
    await type('éb');
    expect(await answer).toMatchObject({ ok: true });
    await type('c');
    const untouched = { field: 'Me and him goes.', inner: 'Me and him goes.' };
    // Only the captured field gets the new sentence. The other one keeps its old text and gains
    // "aébc" at the end: one letter from before the change, two from during it, one from after it.
    const expected = { ...untouched, [place]: 'He and I go.' };
    await vi.waitFor(async () =>
      expect(await written()).toEqual({ ...expected, [other]: `${expected[other]}aébc` }),
    );
  }
});

// The captured draft is allowed to leave out the empty lines around the words, but the positions
// have to be mapped back correctly. All three br elements must survive, and only one word counts
// as changed.
test('a draft below an empty line is corrected', async () => {
  const { site, view, openEditor, rewrite } = await openWritingPage({
    '/': rich('<div><br>Me and him goes.<br><br></div>'),
  });
  await view.load(`${site.origin}/`);
  await view.focus();
  await view.evaluate('field.focus()');
  const editor = await openEditor();
  const fixed = await rewrite(editor, (text) => text.replace('goes', 'go'), 'draft');
  expect(fixed).toMatchObject({ ok: true, words: 1 });
  expect(await view.evaluate('field.innerHTML')).toBe('<div><br>Me and him go.<br><br></div>');
});

// A caret on a blank line stands between elements and not in a text node, so it cannot be kept as
// an offset in a text. The number in each case counts the child nodes in front of it: 2 lies
// before the second br, 0 before the first one.
test('whoever writes on a blank line stays there, whatever is corrected or taken back around it', async () => {
  const { site, view, openEditor, rewrite } = await openWritingPage({
    '/between': rich('<div>I has went.<br><br>Secund line.</div>'),
    '/below': rich('<p>I has went.<br><br></p><p>Secund line.</p>'),
    '/above': rich('<p><br>I has went.</p><p>Secund line.</p>'),
  });
  for (const [path, place, blank] of [
    ['/between', 2, 'I has went.\n*\nSecund line.'],
    ['/below', 2, 'I has went.\n*\n\nSecund line.'],
    ['/above', 0, '*\nI has went.\n\nSecund line.'],
  ] as const) {
    await view.load(`${site.origin}${path}`);
    await view.focus();
    await view.evaluate(`field.focus(); getSelection().collapse(field.firstElementChild, ${place})`);
    const editor = await openEditor();
    // Corrects words above and below the blank line, or below it only, so text is exchanged close
    // to the caret.
    const fix = (text: string) => text.replace('has went', 'went').replace('Secund', 'Second');
    const content = async () => String(await view.evaluate('field.innerText')).trim();
    expect(await rewrite(editor, fix, 'draft')).toMatchObject({ ok: true });
    await view.insertText('*');
    // Applying fix to the expected text with its "*" gives the result, as the star does not touch
    // any corrected word. Lines of one block are one line feed apart, separate paragraphs two.
    expect(await content()).toBe(fix(blank));
    await view.press({ key: 'Backspace' });
    // A second rewrite is made and taken back, and the star must land on the same blank line as
    // before.
    await rewrite(editor, (text) => text.replace('line', 'one'), 'draft');
    expect(await editor.ask({ type: 'undo' })).toMatchObject({ ok: true });
    await view.insertText('*');
    expect(await content()).toBe(fix(blank));
  }
});

// The chosen paragraph has a line break inside, and further down stands an empty paragraph. The
// break must not end the scope, and the empty one must not make blank lines the only limit, which
// would draw "One." in.
test('a paragraph that the editor marks is one, also in a text with a blank line elsewhere', async () => {
  const { site, view, openEditor } = await openWritingPage({
    '/': rich('<p>One.</p><p id="two">Two.<br>Still two.</p><p><br></p><p>Tom</p>'),
  });
  await view.load(`${site.origin}/`);
  await view.focus();
  await view.evaluate(`field.focus(); ${select('#two', 1)}`);
  const captured = await (await openEditor()).ask({ type: 'capture', choice: 'paragraph', kind: 'replace' });
  expect(captured).toMatchObject({ ok: true, text: 'Two.\nStill two.' });
});

// Three paragraphs need corrections, and each paste takes effect 100 ms late, so there is a
// stretch of time in which only a part has gone in.
test('a rewrite that is called off while it goes in leaves the old text', async () => {
  const letter = '<p>Me and him goes.</p><p>We has alot to do.</p><p>Their is more.</p>';
  const { site, view, openEditor, rewrite } = await openWritingPage({ '/': rich(letter) });
  await view.load(`${site.origin}/`);
  await view.focus();
  // An editor that takes its time for each change.
  await view.evaluate(`field.focus(); field.onpaste = (event) => {
    event.preventDefault();
    const text = event.clipboardData.getData('text/plain');
    setTimeout(() => document.execCommand('insertText', false, text), 100);
  }; 0`);
  const editor = await openEditor();
  editor.announce(true);
  const correct = (text: string) =>
    text.replace('him goes', 'he go').replace('has', 'have').replace('Their', 'There');
  // The pending answer is wrapped in an object, so that awaiting begin does not already wait for
  // the apply.
  const begin = async () => {
    const captured = await editor.ask<'capture'>({ type: 'capture', choice: 'draft', kind: 'replace' });
    if (!captured.ok) throw new Error(captured.reason);
    const { id: captureId, text } = captured;
    return { answer: editor.ask<'apply'>({ type: 'apply', captureId, text: correct(text) }) };
  };
  const content = () => view.evaluate('field.innerHTML.replaceAll("&nbsp;", " ")');
  const { answer } = await begin();
  // Calls the change off while its answer is open. The answer has to be a refusal, and whatever
  // had gone in has to be out again when it arrives.
  editor.announce(false);
  expect(await answer).toEqual({ ok: false, reason: 'unsafe' });
  expect(await content()).toBe(letter);

  // Also by the keys that undo, whether all of it has gone in by then or not.
  const undone = await begin();
  // Waits for the first visible difference, so the undo key meets a change that has begun. The
  // outcome of the answer is not checked, since the key may come before or after the last part.
  await vi.waitFor(async () => expect(await content()).not.toBe(letter));
  await view.press({ key: 'z', control: true });
  await undone.answer;
  await vi.waitFor(async () => expect(await content()).toBe(letter));

  // One that takes in a single change, and gives nothing back.
  await view.evaluate(`field.onkeydown = (event) => event.preventDefault();
    field.onpaste = (event) => {
      event.preventDefault();
      field.onpaste = (next) => next.preventDefault();
      document.execCommand('insertText', false, event.clipboardData.getData('text/plain'));
    }; 0`);
  // The first paste works and exchanges itself for a handler that ignores all later ones, while
  // the keydown handler cancels every key. One part is in and can neither be completed nor taken
  // back, which is what "left_over" reports.
  expect(await rewrite(editor, correct, 'draft')).toEqual({ ok: false, reason: 'left_over' });
});

// The caret starts at offset 4, between "Buy " and the full stop. "bread," is typed after the
// dictation began, so the spoken words have to follow the caret instead of the position from the
// start.
test('what is typed during a dictation stays, and the spoken words come behind it', async () => {
  const { site, view, openEditor } = await openWritingPage({
    '/plain': `${STYLE}<textarea id="field">Buy . Thanks!</textarea>`,
    '/rich': rich('<p>Buy . Thanks!</p>'),
  });
  const cases = [
    ['/plain', 'field.setSelectionRange(4, 4)', 'field.value'],
    ['/rich', select('p', 4), 'field.innerText'],
  ] as const;
  for (const [path, caret, read] of cases) {
    await view.load(`${site.origin}${path}`);
    await view.focus();
    await view.evaluate(`field.focus(); ${caret}`);
    const editor = await openEditor();
    expect(await editor.beginDictation()).toEqual({ ok: true });
    await view.insertText('bread,');
    // The space between "bread," and "milk" is in neither string; it is added when the spoken
    // words go in.
    expect(await editor.insertSpoken('milk and tea')).toEqual({ ok: true });
    // Shows that the caret ends up right behind the spoken words and not at the end of the text.
    await view.insertText('!');
    expect([path, await view.evaluate(read)]).toEqual([path, 'Buy bread, milk and tea!. Thanks!']);
  }
});

// Only captures are made here. Each case either names the text that would be handed over, or the
// reason for refusing it.
test('a scope ends where the own text does, and takes nothing that plain text cannot give back', async () => {
  // One's own answer above a quoted message. The draft must end before the quotation, and a caret
  // within the quotation is refused with "position".
  const quote = '<p id="own">My answer.</p><blockquote><p id="quoted">Your question?</p></blockquote>';
  // The name is a non-editable element with data of its own, which plain text could not restore. A
  // replace across it is locked. An insert may follow it, at offset 3 where the three letters end,
  // but not at offset 2.
  const chip =
    '<p id="one">Dear <span id="chip" contenteditable="false" data-id="7">Ada</span></p><p id="two">Hello there.</p>';
  // The delimiter stands in front of the signature element and not in it, so leaving out that
  // element alone would still put "-- " into the draft.
  const signed =
    '<p id="own">See you.</p><span>-- </span><br><div class="gmail_signature"><p id="name">Ada Lovelace</p></div>';
  // In order: a name for the failure message, the field's HTML, a script that sets the selection,
  // the scope, the kind of capture, and the part of the answer that matters.
  type Case = [string, string, string, ScopeChoice, CaptureKind, object];
  // Some cases look alike and differ in one point. A single selected letter is treated as no
  // selection, so "auto" takes the draft. Text that is not displayed is left out, and so is the
  // hidden mark within "One two.", without leaving a second space behind.
  const cases: Case[] = [
    [
      'a paragraph',
      '<p>One.</p><p><br></p><p id="two">Two.\n</p>',
      select('#two', 1),
      'paragraph',
      'replace',
      { mode: 'paragraph', text: 'Two.' },
    ],
    [
      'lines of one block',
      'One<br><b>two</b><br>',
      select('b', 1),
      'paragraph',
      'replace',
      { mode: 'paragraph', text: 'two' },
    ],
    [
      'hidden text',
      '<p>Seen.</p><p style="display: none">Hidden.</p>',
      '',
      'draft',
      'replace',
      { mode: 'draft', text: 'Seen.' },
    ],
    [
      'one letter is no selection',
      '<p id="one">A b.</p>',
      select('#one', 0, '#one', 1),
      'auto',
      'replace',
      { mode: 'draft' },
    ],
    ['a quoted message', quote, select('#own', 2), 'auto', 'replace', { mode: 'draft', text: 'My answer.' }],
    [
      'a caret in the quoted message',
      quote,
      select('#quoted', 2),
      'paragraph',
      'replace',
      { reason: 'position' },
    ],
    ['a signature with its delimiter', signed, select('#own', 2), 'draft', 'replace', { text: 'See you.' }],
    [
      'in the signature',
      signed,
      select('#name', 0, '#name', 12),
      'auto',
      'replace',
      { reason: 'protected_signature' },
    ],
    [
      'across a mentioned person',
      chip,
      select('#one', 0, '#two', 5),
      'auto',
      'replace',
      { reason: 'locked' },
    ],
    ['after a mentioned person', chip, select('#one', 0, '#chip', 3), 'auto', 'insert', { text: 'Dear Ada' }],
    [
      'within a mentioned person',
      chip,
      select('#one', 0, '#chip', 2),
      'auto',
      'insert',
      { reason: 'locked' },
    ],
    [
      'an image between',
      '<p id="one">One</p><img alt=""><p id="two">two</p>',
      select('#one', 0, '#two', 3),
      'auto',
      'replace',
      { reason: 'locked' },
    ],
    [
      'an editor’s mark of the caret’s place',
      '<p>One <span style="display: none">\ufeff</span>two.</p>',
      '',
      'draft',
      'replace',
      { text: 'One two.' },
    ],
    [
      'the marks of a list',
      `<ol>${['one', 'two'].map((id) => `<li id="${id}"><b contenteditable="false"></b>${id}</li>`).join('')}</ol>`,
      '',
      'draft',
      'replace',
      { text: 'one\ntwo' },
    ],
    [
      'a reply in any mail program',
      '<p>Yes, at 10.</p><div>-- <br>Ada</div><div>On 12/5/2026 at 10:00, Bo wrote:</div><blockquote>Can you come?</blockquote>',
      '',
      'draft',
      'replace',
      { text: 'Yes, at 10.' },
    ],
    ['nothing to replace', '<p><br></p>', '', 'auto', 'replace', { reason: 'empty' }],
  ];
  const { site, view, openEditor } = await openWritingPage({ '/': rich('') });
  await view.load(`${site.origin}/`);
  await view.focus();
  await view.evaluate('field.focus()');
  const editor = await openEditor();
  const found: unknown[] = [];
  for (const [name, content, selection, choice, kind] of cases) {
    // Replaces the whole content, so no case depends on the one before. Where no selection script
    // is given, the choice does not need the caret to be anywhere in particular.
    await view.evaluate(`field.innerHTML = ${JSON.stringify(content)}; ${selection}`);
    found.push([name, await editor.ask({ type: 'capture', choice, kind })]);
  }
  // The empty places in the pattern skip the four middle entries of a case. objectContaining
  // ignores further properties, such as the captured id.
  expect(found).toEqual(cases.map(([name, , , , , expected]) => [name, expect.objectContaining(expected)]));
});

// The answer turns "We needs 14 chairs" into an announcing line and an item. It has more lines
// than the old text, so pairing them one by one would make "We need:" the first item.
test('a line that an answer puts above a list, to announce it, is no item', async () => {
  const list = (...items: string[]) => `<ul>${items.map((item) => `<li>${item}</li>`).join('')}</ul>`;
  const { site, view, openEditor, rewrite } = await openWritingPage({
    '/': rich(`<p>Thank you.</p>${list('We needs 14 chairs', 'and 3 tabels')}`),
  });
  await view.load(`${site.origin}/`);
  await view.focus();
  await view.evaluate('field.focus()');
  const editor = await openEditor();
  const answer = 'Thank you.\n\nWe need:\n- 14 chairs\n- 3 tables';
  expect(await rewrite(editor, () => answer, 'draft')).toMatchObject({ ok: true });
  const expected = `<p>Thank you.</p><p>We need:</p>${list('14 chairs', '3 tables')}`;
  // The dashes are gone, since the list draws its own marks, and the new line has become a
  // paragraph in front of the same list.
  expect(await view.evaluate('field.innerHTML')).toBe(expected);
});

// The link's paragraph is dropped, while the added third item becomes bold. There are two
// formatted pieces before and two after, so a mere count would miss the loss.
test('a link that went is told of, also where another format came', async () => {
  const link = '<p><a href="https://a.example/">Our shop</a></p>';
  const { site, view, openEditor, rewrite } = await openWritingPage({
    '/': rich(`<p>The plan is good.</p>${link}<ul><li>one</li><li><b>two</b></li></ul>`),
  });
  await view.load(`${site.origin}/`);
  await view.focus();
  await view.evaluate('field.focus()');
  const editor = await openEditor();
  // The new item is as bold as the one above it.
  const lost = await rewrite(editor, () => 'The plan is good.\none\ntwo\nthree', 'draft');
  expect(lost).toMatchObject({ ok: true, formatsLost: true });
});

// The draft ends at the quotation or begins after it, so text on the far side can be overlooked by
// its writer. A signature below the quotation is no such text, and without a quotation nothing is
// reported.
test('who writes on below a quotation is told that this is left out', async () => {
  const quote = '<blockquote>Can you come?</blockquote>';
  const [own, signature] = ['<p>Yes, at 10.</p>', '<div>-- <br>Ada</div>'];
  const { site, view, openEditor } = await openWritingPage({ '/': rich('') });
  await view.load(`${site.origin}/`);
  await view.focus();
  await view.evaluate('field.focus()');
  const editor = await openEditor();
  for (const [content, isLeftOut] of [
    [own + quote + own, true],
    [quote + own, true],
    [own + quote + signature, false],
    [own + own, false],
  ] as const) {
    await view.evaluate(`field.innerHTML = ${JSON.stringify(content)}`);
    const summary = await editor.ask({ type: 'summary', choice: 'draft' });
    // Looks for the presence of the property, not its value.
    expect([content, 'endsAtQuote' in summary]).toEqual([content, isLeftOut]);
  }
});

// The rewrites build on each other: each starts from the list that the one before left, and the
// answers write the same list with dashes, with numbers or with nothing but blank lines around it.
test('an answer with marks or blank lines of its own leaves a list one list', async () => {
  const list = (last: string) =>
    `<p>Two mistakes:</p><ul><li>A wrong date</li><li>${last}</li></ul><p>Please mend them.</p>`;
  const { site, view, openEditor, rewrite } = await openWritingPage({ '/': rich(list('No title')) });
  await view.load(`${site.origin}/`);
  await view.focus();
  await view.evaluate('field.focus()');
  const editor = await openEditor();
  const answer = 'Two mistakes:\n\n- A wrong date\n- No heading\n\nPlease mend them.';
  expect(await rewrite(editor, () => answer, 'draft')).toMatchObject({ ok: true });
  // The marks and blank lines have gone into the form of the list, and only "title" became
  // "heading".
  expect(await view.evaluate('field.innerHTML')).toBe(list('No heading'));
  const numbered = 'Two mistakes:\n\n1. A wrong date\n2. No heading\n\nPlease mend them.';
  // Numbers instead of dashes are not a change in a list that draws its own marks. isUnchanged
  // tells this apart from a rewrite that did something.
  expect(await rewrite(editor, () => numbered, 'draft')).toMatchObject({ ok: true, isUnchanged: true });
  expect(await view.evaluate('field.innerHTML')).toBe(list('No heading'));
  const parted = 'Two mistakes:\n\nA wrong date\nNo heading\n\nPlease mend them.';
  expect(await rewrite(editor, () => parted, 'draft')).toMatchObject({ ok: true, isUnchanged: true });
  // Blank lines around it are the answer's way to write a list, and add nothing to this one.
  const spaced = 'Two mistakes:\n\nA wrong date\nNo page numbers\n\nPlease mend them.';
  expect(await rewrite(editor, () => spaced, 'draft')).toMatchObject({ ok: true });
  expect(await view.evaluate('field.innerHTML')).toBe(list('No page numbers'));
  const longer = spaced.replace('numbers', 'numbers\nNo heading');
  expect(await rewrite(editor, () => longer, 'draft')).toMatchObject({ ok: true });
  // The argument closes one item and opens another, so the helper returns a list of three items.
  expect(await view.evaluate('field.innerHTML')).toBe(list('No page numbers</li><li>No heading'));
  // The line below it may become two.
  const warmer = longer.replace(/\n\nPlease.*/, '\nCould you correct these?\nI need it by Monday.');
  // The lines follow the list directly, without a blank line between. They must still be seen as
  // two paragraphs in place of the old closing one, and not as further items.
  expect(await rewrite(editor, () => warmer, 'draft')).toMatchObject({ ok: true });
  const closing = '<p>Could you correct these?</p><p>I need it by Monday.</p>';
  expect(await view.evaluate('field.innerHTML')).toBe(
    list('No page numbers</li><li>No heading').replace(/<p>Please.*/, closing),
  );
});

// Whether a dash is a mark to be dropped or text to be kept depends on where its line ends up:
// within a drawn list, or in a paragraph that has no list around it.
test('marks of an answer go where a list is drawn, and stay where none is', async () => {
  const list = (...items: string[]) => `<ul>${items.map((item) => `<li>${item}</li>`).join('')}</ul>`;
  const [date, title, address] = ['The date is wrong.', 'The title is missing.', 'The address is old.'];
  const [send, call] = ['Please send a new one.', 'Please call Tom about it.'];
  const [fruit, closing] = [['apples', 'pears'], 'Please send a new one and call Tom about it.'];
  const { site, view, openEditor, rewrite } = await openWritingPage({ '/': rich('') });
  await view.load(`${site.origin}/`);
  await view.focus();
  await view.evaluate('field.focus()');
  const editor = await openEditor();
  // The base of all four cases: a heading line, a list of two items and a closing paragraph. In
  // the first two the closing paragraph is split up and its new lines keep "- ", as no list is
  // drawn there.
  const letter = `<p>Mistakes:</p>${list(date, title)}<p>${closing}</p>`;
  // The third case has a second list whose lines the answer leaves unmarked; it must stay a list,
  // with the paragraph between them intact. In the fourth, the marked third line becomes a new
  // item, and the unmarked ones below it become paragraphs.
  for (const [content, answer, expected] of [
    [
      letter,
      `Mistakes:\n${date}\n${title}\n- ${send}\n- ${call}`,
      letter.replace(closing, `- ${send}</p><p>- ${call}`),
    ],
    [
      letter,
      `Mistakes:\n\n- ${date}\n- ${title}\n\nTo do:\n\n- ${send}\n- ${call}`,
      letter.replace(closing, `To do:</p><p>- ${send}</p><p>- ${call}`),
    ],
    [
      letter + list(...fruit),
      `Mistakes:\n- ${date}\n- ${address}\n${closing}\n${fruit.join('\n')}`,
      letter.replace(title, address) + list(...fruit),
    ],
    // What stands below the marked lines is no item.
    [
      letter,
      `Mistakes:\n- ${date}\n- ${title}\n- ${address}\nWe are sorry.\nWrite to us if anything is unclear.`,
      `<p>Mistakes:</p>${list(date, title, address)}<p>We are sorry.</p><p>Write to us if anything is unclear.</p>`,
    ],
  ] as const) {
    await view.evaluate(`field.innerHTML = ${JSON.stringify(content)}`);
    expect(await rewrite(editor, () => answer, 'draft')).toMatchObject({ ok: true });
    expect(await view.evaluate('field.innerHTML')).toBe(expected);
  }
});

// Without elements to go by, the limits have to be found in the characters: the "-- " line of a
// signature, the line that introduces a quotation, and the ">" in front of quoted lines.
test('in plain text, too, nobody’s words are rewritten but the person’s own', async () => {
  // The introducing line is broken before "wrote:", as happens when a mail is wrapped, so it can
  // be recognised only across two lines.
  const quote = 'On Mon, 12 May 2026, Bo <bo@bo.example>\nwrote:\n> Can you came ?\n> Bo';
  const answer = 'I comes at 10.';
  const cases: [text: string, own: string, withNew: string][] = [
    [`${answer}\n`, `${answer}\n`, `${answer}\n\nNew.`],
    [`${answer}\n\n-- \nAda\n\n${quote}`, answer, `${answer}\n\nNew.\n\n-- \nAda\n\n${quote}`],
    [`${answer}\n\n${quote}\n`, answer, `${answer}\n\nNew.\n\n${quote}\n`],
    [`${quote}\n\n${answer}`, answer, `${quote}\n\n${answer}\n\nNew.`],
    [`\n\n${quote}`, '', `New.\n\n${quote}`],
    [`${quote}\n`, '', `${quote}\n\nNew.`],
  ];
  const { site, view, openEditor } = await openWritingPage({
    '/': `${STYLE}<textarea id="field"></textarea>`,
  });
  await view.load(`${site.origin}/`);
  await view.focus();
  await view.evaluate('field.focus()');
  const editor = await openEditor();
  for (const [text, own, withNew] of cases) {
    await view.evaluate(`field.value = ${JSON.stringify(text)}`);
    // With kind "brief" the capture gives the person's own text, but the apply adds to it and does
    // not replace it.
    const found = await editor.ask<'capture'>({ type: 'capture', choice: 'draft', kind: 'brief' });
    expect([text, found]).toEqual([text, expect.objectContaining({ text: own })]);
    await editor.ask({ type: 'apply', captureId: found.ok ? found.id : '', text: 'New.' });
    expect(await view.evaluate('field.value')).toBe(withNew);
  }
});

// The field holds an empty line and a signature. The answer belongs in the empty line, and the
// subject goes into the input of the same dialog if that is possible.
test('a new mail gets its subject where there is a field for it, and its text above the signature', async () => {
  const mail = `${STYLE}<div role="dialog"><input name="subjectbox">
    <div id="field" contenteditable="true"><div><br></div><div class="gmail_signature"><p>Ada</p></div></div></div>`;
  const { site, view, openEditor } = await openWritingPage({ '/': mail });
  await view.load(`${site.origin}/`);
  await view.focus();
  await view.evaluate('field.focus()');
  const editor = await openEditor();
  const subject = 'document.querySelector("input").value';

  async function write(text: string) {
    const captured = await editor.ask<'capture'>({ type: 'capture', choice: 'draft', kind: 'brief' });
    if (!captured.ok) throw new Error(captured.reason);
    return editor.ask({ type: 'apply', captureId: captured.id, text, subject: 'Tomorrow' });
  }
  // The spaces around the text do not count and are not written, as the pattern below demands "I"
  // as the first character.
  expect(await write(' I am coming. ')).toEqual({
    ok: true,
    mode: 'draft',
    insert: true,
    words: 3,
    subject: 'placed',
  });
  expect(await view.evaluate(subject)).toBe('Tomorrow');
  expect(await view.evaluate('field.innerText')).toMatch(/^I am coming\.\n+Ada/);
  // One undo has to take back both the text and the subject. Joining the two in the next line
  // gives "Ada" only if the subject field is empty again.
  expect(await editor.ask({ type: 'undo' })).toEqual({ ok: true });
  expect(await view.evaluate(`${subject} + field.innerText.trim()`)).toBe('Ada');

  await view.evaluate('document.querySelector("input").value = "Mine"');
  // A subject that the person wrote is left as it is, and the answer says so.
  expect(await write('Yes.')).toMatchObject({ subject: 'kept' });
  await view.evaluate('document.querySelector("input").remove()');
  // Without an input for it, the subject is put into the text as a line of its own, above the new
  // words and below those that were there before.
  expect(await write('No.')).toMatchObject({ subject: 'in_body' });
  expect(await view.evaluate('field.innerText')).toMatch(/^Yes\.\n+Tomorrow\n+No\.\n+Ada/);
});

// The paragraph holds an invisible character, a line break and a non-editable hint that is laid
// over it. None of these may count as a word, or be a reason to refuse writing there.
test('what an empty editor says to its writer is no text of theirs', async () => {
  // The editor draws it over the place where the text will stand.
  const hint =
    '<span contenteditable="false" style="position: absolute; pointer-events: none">Write here</span>';
  const { site, view, openEditor } = await openWritingPage({
    '/': rich(`<p><span>\uFEFF<br></span>${hint}</p>`),
  });
  await view.load(`${site.origin}/`);
  await view.focus();
  await view.evaluate('field.focus()');
  const editor = await openEditor();
  expect(await editor.ask({ type: 'summary', choice: 'auto' })).toMatchObject({ hasDraft: false, words: 0 });
  const place = await editor.ask<'capture'>({ type: 'capture', choice: 'draft', kind: 'brief' });
  const captureId = place.ok ? place.id : '';
  expect(await editor.ask({ type: 'apply', captureId, text: 'See you.' })).toMatchObject({ ok: true });
});

// The two variants differ in what can be learned from the active element. A text area is active
// only after it got the focus, whereas a body is also the active element of a document in which
// nothing has it.
test.each([
  ['textarea', '<textarea id="field">Inside</textarea>'],
  // As some editors do it: a body counts as focused wherever the keyboard is.
  ['body', '<body id="field" contenteditable>Inside</body>'],
])(
  "a %s in a frame is offered however late the host knows it, and stays the panel's while the keyboard returns",
  async (name, inner) => {
    const { site, view, heard, world, openEditor } = await openWritingPage({
      '/': `${STYLE}<input id="other"><iframe id="inner" src="/inner"></iframe>`,
      '/inner': inner,
    });
    await view.load(`${site.origin}/`);
    await view.focus();
    const goInside = 'inner.contentWindow.focus(); inner.contentDocument.getElementById("field").focus()';
    // The field gets the focus and the keys are pressed while isTab is false. Once it is true,
    // opening has to work without the field being focused anew.
    world.isTab = false;
    await view.evaluate(goInside);
    await view.press({ key: 'A', alt: true, shift: true });
    world.isTab = true;
    const editor = await openEditor();
    editor.announce(true);

    // The page around it gets the keyboard back, and the field takes it from there.
    const closings = () => heard.reports.filter(({ kind }) => kind === 'closed').length;
    // The focus leaves the frame for the page around it, without any other field being chosen.
    await view.evaluate('inner.blur(); window.focus()');
    const focused = 'document.activeElement.localName + inner.contentDocument.activeElement.localName';
    // Wanted is the frame as the active element outside and the field inside it, so
    // "iframetextarea" or "iframebody".
    await vi.waitFor(async () => expect(await view.evaluate(focused)).toBe(`iframe${name}`));
    expect(closings()).toBe(0);
    expect(await editor.ask({ type: 'summary', choice: 'draft' })).toMatchObject({ ok: true, words: 1 });
    // Only going to a different field counts as leaving, and this closes the panel once.
    await view.evaluate('other.focus()');
    await vi.waitFor(() => expect(closings()).toBe(1));
  },
);

// The steps share one page and the lists in heard, so their order matters: positions in
// heard.opened and the number of closings build up from one step to the next.
test('the toolbar asks for a person only, and in pages of one origin', async () => {
  // The foreign origin is known only after the pages have been opened. The handler for "/around"
  // reads it from this object at the time of the request, and it is filled in before that page is
  // loaded.
  const other = { origin: '' };
  const { site, shell, view, heard, world, openEditor } = await openWritingPage({
    '/writing-panel.html': 'AI Write',
    '/': `${STYLE}<textarea id="field" rows="5">Hello</textarea><input id="other"><button id="away">Away</button>
      <div id="shadow"></div>
      <iframe id="inner" src="/inner" style="position: absolute; left: 100px; top: 300px; border: 5px solid"></iframe>`,
    '/inner': '<textarea id="field" style="margin: 60px 0 0 20px">Inside</textarea>',
    '/around': (_, response) => {
      response.setHeader('content-type', 'text/html');
      response.end(`<iframe src="${other.origin}/inner"></iframe>`);
    },
  });
  other.origin = site.otherOrigin;
  await view.load(`${site.origin}/`);
  await view.focus();
  const place = (await view.evaluate('field.getBoundingClientRect().toJSON()')) as DOMRect;
  // AI Write's button stands alone in the toolbar, right above the field.
  const button = { x: place.right - 18, y: place.top - 8 - 18 };
  // Loading the page and giving it the keyboard asks nothing; the field's focus is what starts a
  // check.
  expect(heard.checks).toEqual([]);

  await view.evaluate('field.focus()');
  const underButton = `document.elementFromPoint(${button.x}, ${button.y}).localName`;
  // The toolbar is there when its element is the topmost one at the point to be clicked. A click
  // before that would hit the page.
  await vi.waitFor(async () => expect(await view.evaluate(underButton)).toBe('orvanta-writing'));
  await view.pointer({ type: 'click', ...button });
  await vi.waitFor(() => expect(heard.opened).toHaveLength(1));
  expect(heard.opened[0]).toMatchObject({ toggle: false, field: { tag: 'textarea', singleLine: false } });
  // Clicking the button must not move the focus out of the field.
  expect(await view.evaluate('document.activeElement.id')).toBe('field');
  // The page makes the same key combination by script. The number of openings stays at one, as
  // such an event does not come from a person.
  await view.evaluate(
    `field.dispatchEvent(new KeyboardEvent('keydown',
    { code: 'KeyA', altKey: true, shiftKey: true, bubbles: true }))`,
    { world: 'page' },
  );

  expect(heard.opened).toHaveLength(1);

  const editor = await openEditor();
  // The keys ask for a toggle, whereas the click on the button before did not.
  expect(heard.opened[1]).toMatchObject({ toggle: true, rect: { left: place.left, top: place.top } });
  editor.announce(true);
  // The typing is inside the wait, so every try changes the text again until a change is reported
  // for this editor.
  await vi.waitFor(async () => {
    await view.insertText('!');
    expect(heard.reports).toContainEqual(
      expect.objectContaining({ editorId: editor.editorId, kind: 'changed' }),
    );
  });

  // The panel gives the keyboard back to the field, and stays.
  const panels: PageView[] = [];
  const panelHost = createWritingPanelHost({
    views: shell.views,
    frontendUrl: () => site.origin,
    currentWindow: () => view.window,
    selectedIn: () => undefined,
    created: (panel) => panels.push(panel),
  });
  panelHost.showPanel({ x: 500, y: 300, width: 200, height: 100 });
  await panelHost.focusPanel(Promise.resolve());
  // The panel has to hold the keyboard before it is given back; otherwise the check after
  // returnKeyboard could pass without any effect of the call.
  await vi.waitFor(() => expect([panels[0]?.state.focused, view.state.focused]).toEqual([true, false]));
  panelHost.returnKeyboard(view);
  await vi.waitFor(() => expect([panels[0]?.state.focused, view.state.focused]).toEqual([false, true]));
  expect(panels[0]?.state.visible).toBe(true);
  panelHost.hidePanel();

  // Escape in the field is for the panel, then for the page again; a press in another field closes it, too.
  const closings = () => heard.reports.filter(({ kind }) => kind === 'closed').length;
  // Counts the Escape keys that reach the page. The 0 at the end makes a number the result of the
  // script instead of the listener.
  await view.evaluate(
    'window.escapes = 0; onkeydown = ({ key }) => { if (key === "Escape") escapes += 1 }; 0',
  );
  await view.press({ key: 'Escape' });
  await vi.waitFor(() => expect(closings()).toBe(1));
  await view.press({ key: 'Escape' });
  // One after two presses: the first was kept from the page because it closed the panel, and the
  // second had nothing to close.
  await vi.waitFor(async () => expect(await view.evaluate('escapes')).toBe(1));
  expect(closings()).toBe(1);
  // Announced anew, because the first Escape closed the panel and a further closing could not be
  // counted otherwise.
  editor.announce(true);
  const next = (await view.evaluate('other.getBoundingClientRect().toJSON()')) as DOMRect;
  await view.pointer({ type: 'click', x: next.left + 5, y: next.top + 5 });
  await vi.waitFor(() => expect(closings()).toBe(2));
  // Once the person has gone to another field, the old handle can no longer bring them back.
  expect(await editor.ask({ type: 'focus' })).toEqual({ ok: false, reason: 'gone' });

  // A field in a frame tells where it lies in the whole page.
  await view.evaluate('inner.contentWindow.focus(); inner.contentDocument.querySelector("textarea").focus()');
  await openEditor();
  const inner = heard.opened.at(-1);
  expect(inner?.frame).not.toBe(view.mainFrame);
  // The position is that in the whole page: 100 for the frame's left edge, 5 for its border, 8 for
  // the browser's default body margin inside and 20 for the text area's own margin, so 133.
  expect(inner?.rect).toMatchObject({ left: 100 + 5 + 8 + 20 });

  // What is selected in a shadow tree cannot be told.
  heard.checks.length = 0;
  await view.evaluate(`shadow.attachShadow({ mode: 'open' }).innerHTML = '<div><p contenteditable="true">Own</p></div>';
    shadow.shadowRoot.querySelector('p').focus()`);
  // Focusing a field that is checked gives the wait something to end on. The list then has to hold
  // the input alone, so no check came for the paragraph in the shadow tree before it.
  await view.evaluate('other.focus()');
  await vi.waitFor(() => expect(heard.checks).not.toEqual([]));
  expect(heard.checks.map(({ field }) => field.tag)).toEqual(['input']);

  world.answer = { allowed: false, reason: 'excluded_site', category: '' };
  // The number before the focus, so that the wait is for a new check and not one from an earlier
  // step. The refusing answer stays in place until that check has come.
  const { length } = heard.checks;
  await view.evaluate('field.focus()');
  await vi.waitFor(() => expect(heard.checks.length).toBeGreaterThan(length));
  world.answer = { allowed: true, aiWrite: 'available' };

  heard.checks.length = 0;
  await view.load(`${site.origin}/around`);
  const goInside = 'document.querySelector("textarea").focus(); document.activeElement.id';
  // The frame of the other origin may still be loading, so finding it and focusing its field are
  // tried again until the field is active.
  await vi.waitFor(async () => {
    const foreign = view.frames.find(({ url }) => url.startsWith(site.otherOrigin));
    expect(await foreign?.evaluate(goInside)).toBe('field');
  });
  // The focus is now in a text area of the foreign frame, and yet nothing was asked about it.
  expect(heard.checks).toEqual([]);
});
