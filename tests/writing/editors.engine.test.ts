import { expect, test, vi } from 'vitest';

import { writingPagesOnOneEngine } from '../../apps/desktop-agent/host/writing/testing/open-writing-page.ts';
import { type EditorName, editorPage, editorPeers } from '../peers/editors.ts';

const openWritingPage = writingPagesOnOneEngine();

const PARAGRAPHS = ['The first one stays.', 'Me and him goes tomorrow.', 'The last one stays.'];

/** Selects a word, as a person does. */
const select = (word: string) => `{
  const editor = document.querySelector('[contenteditable]:not([contenteditable="false"])');
  const texts = document.createTreeWalker(editor, NodeFilter.SHOW_TEXT);
  while (!texts.nextNode().data.includes(${JSON.stringify(word)}));
  const start = texts.currentNode.data.indexOf(${JSON.stringify(word)});
  editor.focus();
  getSelection().setBaseAndExtent(texts.currentNode, start, texts.currentNode, start + ${word.length});
}`;

/** Those that have their text in the page itself. */
const names = (Object.keys(editorPeers) as EditorName[]).filter(
  (name) => editorPeers[name].folder && name !== 'codemirror 5',
);

const withLists = (['quill', 'trix', 'tinymce in the page'] as const).filter((name) => names.includes(name));

test.each(withLists)('a list in %s is corrected, and stays one', async (name) => {
  const list = '<p>Buy:</p><ul><li>milk</li><li>too breads</li></ul>';
  const { site, view, openEditor, rewrite } = await openWritingPage({
    '/': await editorPage(name, [], list),
  });
  await view.load(`${site.origin}/`);
  await view.focus();
  const lines = async () => {
    const text = await view.evaluate('globalThis.textOfModel?.() ?? ""', { world: 'page' });
    return String(text)
      .replaceAll('\u00a0', ' ')
      .match(/[^\s*•][^\n]*/g);
  };
  await vi.waitFor(async () => expect(await lines()).toEqual(['Buy:', 'milk', 'too breads']));
  await view.evaluate(`${select('milk')} getSelection().collapseToEnd()`);
  const editor = await openEditor();
  const draft = await rewrite(editor, (text) => text.replace('too breads', 'two breads'), 'draft');
  expect(draft).toMatchObject({ ok: true, words: 1 });
  await vi.waitFor(async () => expect(await lines()).toEqual(['Buy:', 'milk', 'two breads']));
  const all = await rewrite(editor, () => 'Please buy\nsome milk\nand bread', 'draft');
  expect(all).toMatchObject({ ok: true });
  await vi.waitFor(async () => expect(await lines()).toEqual(['Please buy', 'some milk', 'and bread']));
  expect(await view.evaluate('document.querySelectorAll("li").length')).toBe(2);
  const longer = () => 'Please buy\n\nsome milk\nand butter\nand bread\n\nThank you!';
  expect(await rewrite(editor, longer, 'draft')).toMatchObject({ ok: true });
  const items = await view.evaluate('[...document.querySelectorAll("li")].map((item) => item.innerText)');
  for (const item of items as string[]) expect(item).toMatch(/^[^\s].*[^\s]$/s);
});

const withMarkup = (
  ['quill', 'tiptap', 'lexical', 'slate', 'tinymce in the page', 'ckeditor'] as const
).filter((name) => names.includes(name));

test.each(withMarkup)('in %s a new line in a list is an item, also of a nested one', async (name) => {
  const pears = '<li>apple</li><li>pear</li>';
  // Lists within others are for each site to add to this one.
  const fruit = name === 'slate' ? pears : `<li>fruit<ul>${pears}</ul></li>`;
  const list = `<p>Buy:</p><ul>${fruit}<li>bread</li></ul><p>Thanks</p>`;
  const box = '<li data-type="taskItem" data-checked="true">milk</li>';
  const { shell, site, view, openEditor, rewrite } = await openWritingPage({
    '/': await editorPage(name, [], list),
    '/tasks': await editorPage(name, [], `<ul data-type="taskList">${box}</ul><p>Thanks</p>`),
  });
  const listsIn = (markup: string) =>
    markup.replace(/<(\/?[uo]l|li)\b[^>]*>|<[^>]*>|\s/g, (_, kept) => (kept ? `<${kept}>` : ''));
  /** What the editor itself holds. */
  const lists = async () =>
    listsIn(String(await view.evaluate('globalThis.markupOfModel?.() ?? ""', { world: 'page' })));
  const open = async (path: string, word: string) => {
    await view.load(site.origin + path);
    await view.focus();
    await vi.waitFor(async () => expect(await lists()).toContain(word));
    await view.evaluate(`${select(word)} getSelection().collapseToEnd()`);
    const editor = await openEditor();
    // The card has the keyboard, as it does when somebody presses its buttons.
    await card.focus();
    await vi.waitFor(() => expect(view.state.focused).toBe(false));
    return editor;
  };
  const card = await shell.views.create({ window: view.window, partition: 'card', visible: true });
  const editor = await open('/', 'bread');
  const before = listsIn(list);
  expect(await lists()).toBe(before);
  for (const [line, lines] of [
    ['bread', ['bread', 'butter']],
    ['pear', ['pear', 'plum']],
    ['apple', ['apple', 'plum', 'kiwi']],
    ['apple', []],
  ] as const) {
    const change = (text: string) =>
      text.replace(`${line}\n`, lines.map((each) => `${each}\n`).join('')).replace('Buy:', 'Get:');
    const answer = await rewrite(editor, change, 'draft');
    expect(answer).toMatchObject({ ok: true });
    expect(answer).not.toHaveProperty('formatsLost');
    const items = lines.map((each) => `<li>${each}`).join('');
    expect(await lists()).toBe(before.replace(`<li>${line}`, items).replace('Buy:', 'Get:'));
    expect(await editor.ask({ type: 'undo' })).toEqual({ ok: true });
    await vi.waitFor(async () => expect(await lists()).toBe(before));
  }
  // A box to tick is drawn by the editor, and no content of the text.
  const ticked = await open('/tasks', 'milk');
  const added = await rewrite(ticked, (text) => text.replace('milk', 'milk\nbread'), 'draft');
  expect(added).toMatchObject({ ok: true });
  expect(await lists()).toBe('<ul><li>milk<li>bread</ul>Thanks');
});

test.each([...withMarkup, ...withLists.filter((name) => name === 'trix')])(
  'in %s lines of an answer go into the list or stay outside, and all comes back',
  async (name) => {
    const list = '<ul><li>milk</li><li>bread</li></ul>';
    const [ending, inside] = [`<p>Buy:</p>${list}`, `<p>Buy:</p>${list}<p>Thanks</p>`];
    const { site, view, openEditor, rewrite } = await openWritingPage({
      '/ending': await editorPage(name, [], ending),
      '/inside': await editorPage(name, [], inside),
    });
    /** What the editor itself holds: items of lists begin with a hyphen. */
    async function lines(): Promise<string> {
      const markup = await view.evaluate('globalThis.markupOfModel?.() ?? ""', { world: 'page' });
      return String(markup)
        .replace(/<li\b[^>]*>(?:\s*<(?:p|span)\b[^>]*>)*/g, '\n-')
        .replace(/<(?:p|div|br|\/[uo]l)\b[^>]*>/g, '\n')
        .replace(/<[^>]*>/g, '')
        .replace(/&nbsp;|\u00a0/g, ' ')
        .replace(/\s*\n\s*/g, '\n')
        .trim();
    }
    async function open(path: string) {
      await view.load(site.origin + path);
      await view.focus();
      await vi.waitFor(async () => expect(await lines()).toContain('Buy:\n-milk\n-bread'));
      await view.evaluate(`${select('milk')} getSelection().collapseToEnd()`);
      return openEditor();
    }

    for (const [path, answer, expected] of [
      ['/ending', 'Buy:\nmilk\nbread\n\nThank you!\n\nBo', 'Buy:\n-milk\n-bread\nThank you!\nBo'],
      ['/ending', 'Buy:\n\n- milk\n- breads\n\nThanks!', 'Buy:\n-milk\n-breads\nThanks!'],
      ['/inside', 'Buy:\nmilk\nbread\nbutter\nMany thanks', 'Buy:\n-milk\n-bread\n-butter\nMany thanks'],
      ['/inside', 'Buy:\nbutter\nmilk\nbread\nThanks', 'Buy:\n-butter\n-milk\n-bread\nThanks'],
      ['/inside', 'Please buy milk and bread.\nThanks', 'Please buy milk and bread.\nThanks'],
    ] as const) {
      const editor = await open(path);
      const before = await lines();
      const changed = await rewrite(editor, () => answer, 'draft');
      // Each site that uses this one decides itself how a list is left.
      const isKept = name === 'slate' && path === '/ending';
      expect(changed).toMatchObject(isKept ? { ok: false, reason: 'in_list' } : { ok: true });
      expect(await lines()).toBe(isKept ? before : expected);
      if (!isKept) expect(await editor.ask({ type: 'undo' })).toEqual({ ok: true });
      await vi.waitFor(async () => expect(await lines()).toBe(before));
    }

    const editor = await open('/ending');
    const place = await editor.ask<'capture'>({ type: 'capture', choice: 'draft', kind: 'brief' });
    if (!place.ok) throw new Error(place.reason);
    await editor.ask({ type: 'apply', captureId: place.id, text: 'Dear Anna,\n\nSee you.' });
    const text = name === 'slate' ? '' : '\nDear Anna,\nSee you.';
    expect(await lines()).toBe(`Buy:\n-milk\n-bread${text}`);
  },
);

test.each([...withMarkup, ...withLists.filter((name) => name === 'trix')])(
  'in %s all that a rewrite merged comes back as it was, with its lists and formats',
  async (name) => {
    const link = '<a href="https://shop.example/">the shop</a>';
    const draft = `<p>I has <strong>really</strong> went to ${link} yesterday and buyed apples.</p>
      <p>The secund line<br>stay as it are.</p><ul><li>one bullit</li><li>anuther one</li></ul><p>Last line is goodly.</p>`;
    const { site, view, openEditor, rewrite } = await openWritingPage({
      '/': await editorPage(name, [], draft.replace(/>\s+</g, '><')),
    });
    const markup = async () =>
      String(await view.evaluate('globalThis.markupOfModel?.() ?? ""', { world: 'page' }));
    await view.load(`${site.origin}/`);
    await view.focus();
    await vi.waitFor(async () => expect(await markup()).toContain('goodly'));
    await view.evaluate(`${select('secund')} getSelection().collapseToEnd()`);
    const before = await markup();
    const editor = await openEditor();
    for (const answer of [
      'Yesterday I went to the shop and bought apples, as the second line says.\n\nThere are two bullets, and the last line is good.',
      'All in one sentence.',
    ]) {
      const merged = await rewrite(editor, () => answer, 'draft');
      expect(merged).toMatchObject({ ok: true });
      expect(await markup()).not.toBe(before);
      expect(await editor.ask({ type: 'undo' })).toEqual({ ok: true });
      expect(await markup()).toBe(before);
    }
    await view.insertText('!');
    await vi.waitFor(async () => expect(await markup()).toBe(before.replace('secund', 'secund!')));
  },
);

test.each([...withMarkup, ...withLists].filter((name) => !['slate', 'tinymce in the page'].includes(name)))(
  'in %s a mail that is written anew keeps its links and formats, and all of it comes back',
  async (name) => {
    const draft = `<p>Hi Anna,</p><p>thank you for <strong>yor</strong> mail. I has read
      <a href="https://a.example/">the plan</a> and it look good.</p>
      <ul><li>We needs 14 chairs</li><li>and 3 <strong>tabels</strong></li></ul><p>See you on monday,</p><p>Bo</p>`;
    const answer = `Dear Anna,\n\nMany thanks for your mail. The plan is good.\n
We need:\n- 14 chairs\n- 3 tables\n- 2 lamps\n\nSee you on Monday.\n\nBest,\nBo`;
    const { site, view, openEditor, rewrite } = await openWritingPage({
      '/': await editorPage(
        name,
        [],
        draft.replace(/\s*\n\s*(<[^a])?/g, (_, tag) => tag ?? ' '),
      ),
    });
    const markup = async () =>
      String(await view.evaluate('globalThis.markupOfModel?.() ?? ""', { world: 'page' }));
    await view.load(`${site.origin}/`);
    await view.focus();
    await vi.waitFor(async () => expect(await markup()).toContain('monday'));
    await view.evaluate(`${select('chairs')} getSelection().collapseToEnd()`);
    const before = await markup();
    const editor = await openEditor();
    const written = await rewrite(editor, () => answer, 'draft');
    expect(written).toMatchObject({ ok: true });
    expect(written).not.toHaveProperty('formatsLost');
    const plain = (await markup()).replace(/&nbsp;/g, ' ').replace(/<\/?(?:span|b)\b[^>]*>/g, '');
    expect(plain).toMatch(/<a [^>]*>The plan<\/a> is good/);
    expect(plain).toMatch(/3 <strong[^>]*>tables<\/strong>/);
    expect(await editor.ask({ type: 'undo' })).toEqual({ ok: true });
    expect(await markup()).toBe(before);
  },
);

const withFormats = (['quill', 'trix', 'tinymce in the page', 'ckeditor'] as const).filter((name) =>
  names.includes(name),
);

test.each(withFormats)(
  'in %s links and formats stay where words are corrected and paragraphs joined or parted',
  async (name) => {
    const link = (text: string) => `<a href="https://a.example/">${text}</a>`;
    const draft = `<p>Hi.</p><p>We ${link('recieve')} it on <strong>monday</strong>, see ${link('teh plan')}.</p><p>Bye!</p>`;
    const { site, view, openEditor, rewrite } = await openWritingPage({
      '/': await editorPage(name, [], draft),
      '/short': await editorPage(
        name,
        [],
        '<p>Their are <strong>two</strong> thing.</p><p>See you tomorow</p>',
      ),
    });
    await view.load(`${site.origin}/`);
    await view.focus();
    const formatted = () =>
      view.evaluate(
        `[...document.querySelectorAll('[contenteditable] :is(a, strong)')].map(({ textContent }) => textContent)`,
      );
    await vi.waitFor(async () => expect(await formatted()).toEqual(['recieve', 'monday', 'teh plan']));
    await view.evaluate(`${select(' it on')} getSelection().collapseToEnd()`);
    const editor = await openEditor();
    const fix = (text: string) =>
      text.replace('We recieve', 'They receive').replace('monday', 'Monday').replace('teh', 'the');
    const answer = await rewrite(editor, fix, 'draft');
    expect(answer).toEqual({ ok: true, mode: 'draft', insert: false, words: 4 });
    await vi.waitFor(async () => expect(await formatted()).toEqual(['receive', 'Monday', 'the plan']));
    expect(await editor.ask({ type: 'undo' })).toEqual({ ok: true });
    await vi.waitFor(async () => expect(await formatted()).toEqual(['recieve', 'monday', 'teh plan']));

    for (const [from, to] of [
      [/\.\s+Bye/, '. Bye'],
      [/\.\s+Bye/, ''],
      [/^Hi\.\s+/, ''],
      [', see', '.\n\nSee'],
    ] as const) {
      const kept = await rewrite(editor, (text) => text.replace(from, to), 'draft');
      expect(kept).toMatchObject({ ok: true });
      expect(kept).not.toHaveProperty('formatsLost');
      expect(await formatted()).toEqual(['recieve', 'monday', 'teh plan']);
      expect(await editor.ask({ type: 'undo' })).toEqual({ ok: true });
    }

    await view.load(`${site.origin}/short`);
    await vi.waitFor(async () => expect(await formatted()).toEqual(['two']));
    await view.evaluate(`${select('thing')} getSelection().collapseToEnd()`);
    const longer = () => 'Only two things need a change: the price.\n\nShall we talk?\n\nBest, Bo';
    expect(await rewrite(await openEditor(), longer, 'draft')).toMatchObject({ ok: true });
    expect(await formatted()).toEqual(['two']);
  },
);

test.each([...withFormats, ...names.filter((name) => name === 'tiptap')])(
  'in %s new words beside a link or bold word are neither',
  async (name) => {
    const link = (text: string) => `<a href="https://a.example/">${text}</a>`;
    const draft = `<p>Hello</p><p>${link('Prices')} rose.</p><p>See ${link('the page')} today.</p><ul><li>Read ${link('the plan')}</li></ul><p>It is <strong>late</strong> now</p>`;
    const { site, view, openEditor, rewrite } = await openWritingPage({
      '/': await editorPage(name, [], draft),
    });
    await view.load(`${site.origin}/`);
    await view.focus();
    const formatted = () =>
      view.evaluate(
        `[...document.querySelectorAll('[contenteditable] :is(a, strong)')].map(({ textContent }) => textContent.replaceAll('\\ufeff', ''))`,
      );
    await vi.waitFor(async () =>
      expect(await formatted()).toEqual(['Prices', 'the page', 'the plan', 'late']),
    );
    await view.evaluate(`${select('today')} getSelection().collapseToEnd()`);
    const editor = await openEditor();
    for (const change of [
      (text: string) =>
        text
          .replace('page', 'page, please,')
          .replace('plan', 'plan, too.')
          .replace('Prices', 'All Prices')
          .replace('late', 'late here'),
      (text: string) => text.replace('page today', 'page of today').replace('plan', 'plan and more'),
    ]) {
      const answer = await rewrite(editor, change, 'draft');
      expect(answer).toMatchObject({ ok: true });
      expect(await formatted()).toEqual(['Prices', 'the page', 'the plan', 'late']);
      expect(await editor.ask({ type: 'undo' })).toEqual({ ok: true });
    }
  },
);

test.skipIf(!names.includes('draft'))(
  'an editor that draws its text itself survives that words with formats go',
  async () => {
    const list = '<ul><li>first item</li><li>second <em>item</em> here</li></ul><p>The last.</p>';
    const { site, view, openEditor, rewrite } = await openWritingPage({
      '/': await editorPage('draft', [], list),
    });
    await view.load(`${site.origin}/`);
    await view.focus();
    const model = () => view.evaluate('globalThis.textOfModel?.()', { world: 'page' });
    const before = 'first item\nsecond item here\nThe last.';
    await vi.waitFor(async () => expect(await model()).toBe(before));
    await view.evaluate(`${select('last')} getSelection().collapseToEnd()`);
    const after = 'first\nsecond\nthird point\nThe last.';
    const { ok } = await rewrite(await openEditor(), () => after, 'draft');
    // Some versions put a line where it doesn't belong. Then it is refused, and nothing may be missing.
    expect(await model()).toBe(ok ? after : before);
    await view.insertText('!');
    await vi.waitFor(async () => expect(await model()).toContain('last!'));
    expect(await view.evaluate('document.querySelector("[contenteditable]").innerText')).toContain('last!');
  },
);

const withOwnMarkup = (['lexical', 'tinymce in the page', 'ckeditor'] as const).filter((name) =>
  names.includes(name),
);

/** `markup` is the editor's own, without new lines and what it adds for looks. */
async function openDraft(editor: Parameters<typeof editorPage>[0], draft: string) {
  const page = await openWritingPage({ '/': await editorPage(editor, [], draft) });
  const { site, view } = page;
  await view.load(`${site.origin}/`);
  await view.focus();
  const markup = async () => {
    const found = await view.evaluate('globalThis.markupOfModel?.() ?? ""', { world: 'page' });
    return String(found).replace(/\n|<\/?(?:span|b)\b[^>]*>| (?:style|dir)="[^"]*"/g, '');
  };
  await vi.waitFor(async () => expect(await markup()).toBe(draft));
  return { ...page, markup };
}

test.skipIf(!names.includes('lexical'))('in lexical the last words of a link stay in it', async () => {
  const link = (text: string) => `<a href="https://a.example/">${text}</a>`;
  const draft = `<p>See ${link('tabel')}, ${link('the tabel')} and ${link('its chairs')}</p><p>Bye</p>`;
  const { view, openEditor, rewrite, markup } = await openDraft('lexical', draft);
  await view.evaluate(`${select('Bye')} getSelection().collapseToEnd()`);
  const editor = await openEditor();
  for (const [tables, chairs] of [
    ['table', 'chair'],
    ['desk', 'places to sit on'],
  ] as const) {
    const fix = (text: string) => text.replaceAll('tabel', tables).replace('chairs', chairs);
    const answer = await rewrite(editor, fix, 'draft');
    expect(answer).toMatchObject({ ok: true });
    expect(answer).not.toHaveProperty('formatsLost');
    expect(await markup()).toBe(fix(draft));
    expect(await editor.ask({ type: 'undo' })).toEqual({ ok: true });
    expect(await markup()).toBe(draft);
  }
});

test.each(withOwnMarkup)(
  'in %s words that are bold or linked, or are so in part, are corrected and stay so',
  async (name) => {
    const link = (text: string) => `<a href="https://a.example/">${text}</a>`;
    const draft = `<p>The <strong>web</strong>sitte is up. We recieve ${link('raport')}s by <strong>A</strong>nser.</p><p>I like <strong>teh</strong> aple, then the tea.</p><p>Bye</p>`;
    const { view, openEditor, rewrite, markup } = await openDraft(name, draft);
    await view.evaluate(`${select('Bye')} getSelection().collapseToEnd()`);
    const editor = await openEditor();
    const fix = (text: string) =>
      text
        .replace('sitte', 'site')
        .replace('recieve', 'receive')
        .replace('raport', 'report')
        .replace('nser', 'nswer')
        .replace('teh', 'the')
        .replace('aple', 'apple');
    const answer = await rewrite(editor, fix, 'draft');
    expect(await markup()).toBe(fix(draft));
    expect(answer).toEqual({ ok: true, mode: 'draft', insert: false, words: 6 });
    expect(await editor.ask({ type: 'undo' })).toEqual({ ok: true });
    expect(await markup()).toBe(draft);
  },
);

test.skipIf(!names.includes('tinymce in the page'))(
  'an editor that keeps several steps of each word takes a translated letter back with its formats',
  async () => {
    const draft = `<p>Dear Ms Tanaka,</p><p>thank you for your letter of 3 May. We have looked at <a href="https://a.example/">the plan</a> and <strong>it looks good</strong> to us.</p><p>Please note:</p><ul><li>The price is fixed until June.</li><li>Delivery takes <em>two</em> weeks.</li></ul><p>Kind regards,</p><p>Bo</p>`;
    const { view, openEditor, rewrite, markup } = await openDraft('tinymce in the page', draft);
    await view.evaluate(`${select('note')} getSelection().collapseToEnd()`);
    const editor = await openEditor();
    const answer = `Sehr geehrte Frau Tanaka,
vielen Dank für Ihren Brief vom 3. Mai. Wir haben uns den Plan angesehen, und er gefällt uns.
Bitte beachten Sie:
Der Preis gilt bis Juni.
Die Lieferung dauert zwei Wochen.
Mit freundlichen Grüßen
Bo`;
    expect(await rewrite(editor, () => answer, 'draft')).toMatchObject({ ok: true });
    expect(await editor.ask({ type: 'undo' })).toEqual({ ok: true });
    expect(await markup()).toBe(draft);
  },
);

test.skipIf(!names.includes('codemirror'))(
  'of a text that an editor draws in part only what is drawn is rewritten',
  async () => {
    const lines = Array.from({ length: 400 }, (_, index) =>
      index % 4 === 3 ? '' : `Line ${index} are long.`,
    );
    const { site, view, openEditor, rewrite } = await openWritingPage({
      '/': await editorPage('codemirror', lines),
    });
    await view.load(`${site.origin}/`);
    await view.focus();
    const model = () => view.evaluate('globalThis.textOfModel?.()', { world: 'page' });
    await vi.waitFor(async () => expect(await model()).toBe(lines.join('\n')));
    await view.evaluate(`${select('Line 4 ')} getSelection().collapseToEnd()`);
    const editor = await openEditor();
    const fix = (text: string) => text.replaceAll('are', 'is');
    const refused = { ok: false, reason: 'partly_drawn' };
    expect(await rewrite(editor, fix, 'draft')).toEqual(refused);
    await view.press({ key: 'a', control: true });
    await vi.waitFor(async () =>
      expect(await editor.ask({ type: 'summary', choice: 'auto' })).toMatchObject({ mode: 'selection' }),
    );
    expect(await rewrite(editor, fix)).toEqual(refused);
    expect(await model()).toBe(lines.join('\n'));

    await view.evaluate(select('Line 5 are'));
    // With everything selected the editor draws the last line, too, until it hears of the new selection.
    const lastDrawn = () => view.evaluate('document.querySelector(".cm-content").lastElementChild.className');
    await vi.waitFor(async () => expect(await lastDrawn()).toBe('cm-gap'));
    expect(await rewrite(editor, fix)).toMatchObject({ ok: true, mode: 'selection', words: 1 });
    await view.evaluate(`${select('Line 9 ')} getSelection().collapseToEnd()`);
    expect(await rewrite(editor, fix, 'paragraph')).toMatchObject({ ok: true, words: 3 });
    const changed = [5, 8, 9, 10];
    expect(await model()).toBe(lines.map((line, at) => (changed.includes(at) ? fix(line) : line)).join('\n'));

    // An editor that hears of the selection only while the text goes in draws other lines then.
    await view.press({ key: 'a', control: true });
    await vi.waitFor(async () => expect(await lastDrawn()).not.toBe('cm-gap'));
    await view.evaluate(`addEventListener('selectionchange', (event) => {
        if (event.isTrusted) event.stopImmediatePropagation();
      }, { capture: true });
      ${select('Line 6 are')}`);
    await rewrite(editor, fix);
    expect(String(await model()).split('\n')).toHaveLength(lines.length);
  },
);

test.skipIf(!names.includes('tiptap'))('a blank line within a paragraph is nothing locked', async () => {
  const { site, view, openEditor, rewrite } = await openWritingPage({
    '/': await editorPage('tiptap', ['I has went.<br><br>Informations here']),
  });
  await view.load(`${site.origin}/`);
  await view.focus();
  const markup = () => view.evaluate('globalThis.markupOfModel?.()', { world: 'page' });
  await vi.waitFor(async () => expect(await markup()).toContain('here'));
  await view.evaluate(`${select('went.')} getSelection().collapseToEnd()`);
  await view.press({ key: 'Enter', shift: true });
  const editor = await openEditor();
  const fix = (text: string) => text.replace('has went', 'went').replace('Informations', 'Information');
  expect(await rewrite(editor, fix, 'draft')).toMatchObject({ ok: true });
  await view.insertText('*');
  await vi.waitFor(async () => expect(await markup()).toBe('<p>I went.<br>*<br><br>Information here</p>'));
});

test.skipIf(!names.includes('tinymce in the page'))('new words come with ordinary spaces', async () => {
  const draft =
    '<p>Thank you for the letter.</p><p>Your <strong>note</strong> came.</p><p>In May, a <strong>last</strong> one.</p><p>We meet at the <em>station</em>.</p><p>Bye.</p>';
  const { view, openEditor, rewrite, markup } = await openDraft('tinymce in the page', draft);
  await view.evaluate(`${select('letter')} getSelection().collapseToEnd()`);
  const change = (text: string) =>
    text
      .replace('letter', 'kind letter')
      .replace('Your', 'Your short')
      .replace('came', 'also came')
      .replace('May', 'June')
      .replace('We meet', 'We will meet')
      .replace('Bye.', 'Bye. See you soon.');
  expect(await rewrite(await openEditor(), change, 'draft')).toMatchObject({ ok: true });
  expect(await markup()).toBe(
    '<p>Thank you for the kind letter.</p><p>Your short <strong>note</strong> also came.</p><p>In June, a <strong>last</strong> one.</p><p>We will meet at the <em>station</em>.</p><p>Bye. See you soon.</p>',
  );
});

test.skipIf(!names.includes('tinymce in the page'))(
  'the space behind a corrected link or bold word stays an ordinary one',
  async () => {
    const link = (text: string) => `<a href="https://a.example/">${text}</a>`;
    const draft = `<p>Read ${link('the raport')} or <strong>teh</strong> other <em>now</em>.</p><p>Bye</p>`;
    const { view, openEditor, rewrite, markup } = await openDraft('tinymce in the page', draft);
    await view.evaluate(`${select('Bye')} getSelection().collapseToEnd()`);
    const editor = await openEditor();
    for (const [report, the] of [
      ['report', 'the'],
      ['plan', 'any'],
    ] as const) {
      const fix = (text: string) => text.replace('raport', report).replace('teh', the);
      expect(await rewrite(editor, fix, 'draft')).toMatchObject({ ok: true });
      expect(await markup()).toBe(fix(draft));
      expect(await editor.ask({ type: 'undo' })).toEqual({ ok: true });
      expect(await markup()).toBe(draft);
    }
  },
);

test.skipIf(!names.includes('ckeditor'))(
  'a draft is rewritten around a table and in its cells, and the table stays',
  async () => {
    const cells = '<tr><td>Prise</td><td>too euro</td></tr><tr><td>Size</td><td>3 kg</td></tr>';
    const table = `<figure class="table"><table><tbody>${cells}</tbody></table></figure>`;
    const draft = `<p>Me goes to the market today and looks for these:</p>${table}<p>Bye</p>`;
    const { site, view, openEditor, rewrite } = await openWritingPage({
      '/': await editorPage('ckeditor', [], draft),
    });
    await view.load(`${site.origin}/`);
    await view.focus();
    const markup = () => view.evaluate('globalThis.markupOfModel?.()', { world: 'page' });
    await vi.waitFor(async () => expect(await markup()).toBe(draft));
    await view.evaluate(`${select('Bye')} getSelection().collapseToEnd()`);
    const editor = await openEditor();
    const correct = (text: string) =>
      text
        .replace('Me goes', 'I go')
        .replace('looks', 'look')
        .replace('Prise', 'The price')
        .replace('too euro', 'two new euros')
        .replace('Bye', 'Good bye');
    const fixed = await rewrite(editor, (text) => correct(text).replace('Good', 'Thanks.\n\nGood'), 'draft');
    expect(fixed).toMatchObject({ ok: true });
    expect(await markup()).toBe(correct(draft).replace('<p>Good', '<p>Thanks.</p><p>Good'));
    expect(await editor.ask({ type: 'undo' })).toEqual({ ok: true });
    expect(await markup()).toBe(draft);
    const free = () =>
      'To all:\n\nI go shopping.\n\nIt is:\n\nPrice\ntwo euros\nSize\n4 kg\n\nThanks.\n\nBye';
    expect(await rewrite(editor, free, 'draft')).toMatchObject({ ok: true });
    const kept = table.replace('Prise', 'Price').replace('too euro', 'two euros').replace('3', '4');
    expect(await markup()).toBe(
      `<p>To all:</p><p>I go shopping.</p><p>It is:</p>${kept}<p>Thanks.</p><p>Bye</p>`,
    );
    expect(await editor.ask({ type: 'undo' })).toEqual({ ok: true });
    for (const answer of ['I go for two euros.', 'Me goes.\nPrice: two euros\nSize\n3 kg\nBye'])
      expect(await rewrite(editor, () => answer, 'draft')).toEqual({ ok: false, reason: 'unsafe' });
    expect(await markup()).toBe(draft);
  },
);

test.skipIf(!names.includes('ckeditor'))('who had a text written goes on behind it', async () => {
  const { shell, site, view, openEditor } = await openWritingPage({
    '/': await editorPage('ckeditor', ['']),
  });
  await view.load(`${site.origin}/`);
  await view.focus();
  await vi.waitFor(() => view.evaluate('document.querySelector("[contenteditable]").focus()'));
  const editor = await openEditor();
  const panel = await shell.views.create({ window: view.window, partition: 'panel', visible: true });
  await panel.focus();
  await vi.waitFor(() => expect(view.state.focused).toBe(false));
  const place = await editor.ask<'capture'>({ type: 'capture', choice: 'draft', kind: 'brief' });
  if (!place.ok) throw new Error(place.reason);
  await editor.ask<'apply'>({ type: 'apply', captureId: place.id, text: 'See you.\n\nAnna' });
  await view.focus();
  await view.insertText('!');
  const text = () => view.evaluate('globalThis.textOfModel()', { world: 'page' });
  await vi.waitFor(async () => expect(await text()).toMatch(/^See you\.\s+Anna!$/));
});

const withParagraphs = names.filter((name) => name !== 'tinymce in a frame');

test.each(withParagraphs)('in %s who presses elsewhere while a change is made writes there', async (name) => {
  const { shell, site, view, openEditor } = await openWritingPage({
    '/': await editorPage(name, PARAGRAPHS),
  });
  await shell.clipboard.write({ text: 'pasted' });
  await view.load(`${site.origin}/`);
  await view.focus();
  const paragraphs = async () => {
    const text = await view.evaluate('globalThis.textOfModel?.() ?? ""', { world: 'page' });
    return String(text).split(/\n+/).filter(Boolean);
  };
  await vi.waitFor(async () => expect(await paragraphs()).toEqual(PARAGRAPHS));
  await view.evaluate(`${select('tomorrow')} getSelection().collapseToEnd()`);
  const editor = await openEditor();
  const captured = await editor.ask<'capture'>({ type: 'capture', choice: 'draft', kind: 'replace' });
  if (!captured.ok) throw new Error(captured.reason);
  const fix = (text: string) => text.replace('one', 'line').replace('goes', 'go');
  const text = PARAGRAPHS.reduce((whole, each) => whole.replace(each, fix(each)), captured.text);
  const end = (await view.evaluate(`{ ${select('first one stays.')}
    const { right, top, height } = getSelection().getRangeAt(0).getBoundingClientRect();
    ${select('tomorrow')} getSelection().collapseToEnd();
    ({ x: right + 40, y: top + height / 2 }) }`)) as { x: number; y: number };
  const answer = editor.ask<'apply'>({ type: 'apply', captureId: captured.id, text });
  await vi.waitFor(async () => expect(await paragraphs()).not.toEqual(PARAGRAPHS));
  await view.pointer({ type: 'click', ...end });
  for (const key of 'Lee') await view.press({ key });
  await view.press({ key: 'v', control: true });
  expect(await answer).toMatchObject({ ok: true });
  const expected = PARAGRAPHS.map(fix).map((each, index) => (index === 0 ? `${each}Leepasted` : each));
  await vi.waitFor(async () => expect(await paragraphs()).toEqual(expected));
  const drawn = await view.evaluate('document.querySelector("[contenteditable]").innerText');
  expect(String(drawn).match(/Leepasted/g)).toHaveLength(1);
});

/** On a busy machine a page's timers come late. The editor draws at once, or when it gets to it. */
const busy = (drawsAtOnce: boolean) => `<script>{
  const later = setTimeout;
  globalThis.setTimeout = (work, wait = 0, ...rest) => later(work, wait + 40, ...rest);
  globalThis.setImmediate = ${drawsAtOnce ? '(work) => void Promise.resolve().then(work)' : 'setTimeout'};
}</script>`;

test.each(
  (
    [
      ['slate', false],
      ['slate without a history', true],
    ] as const
  ).filter(([name]) => names.includes(name)),
)('in %s what is typed while it still draws a change goes where the person is', async (name, drawsAtOnce) => {
  const draft = '<p>I have <strong>recieved</strong> it.</p><p>We will meat tomorrow.</p>';
  const page = await editorPage(name, [], draft);
  const { site, view, openEditor, rewrite } = await openWritingPage({
    '/': page.replace('<style>', `${busy(drawsAtOnce)}<style>`),
  });
  await view.load(`${site.origin}/`);
  await view.focus();
  const markup = () => view.evaluate('globalThis.markupOfModel?.()', { world: 'page' });
  await vi.waitFor(async () => expect(await markup()).toBe(draft));
  await view.evaluate(`${select('tomorrow')} getSelection().collapseToStart()`);
  const editor = await openEditor();
  const fix = (text: string) => text.replace('recieved', 'received').replace('meat', 'meet');
  expect(await rewrite(editor, fix, 'draft')).toMatchObject({ ok: true });
  expect(await markup()).toBe(fix(draft));
  expect(await editor.ask({ type: 'undo' })).toEqual({ ok: true });
  expect(await markup()).toBe(draft);

  const answer = rewrite(editor, fix, 'draft');
  await vi.waitFor(async () => expect(await markup()).not.toBe(draft), { interval: 5 });
  for (const key of '12, ok ') await view.press({ key });
  expect(await answer).toMatchObject({ ok: true });
  await vi.waitFor(async () =>
    expect(await markup()).toBe(fix(draft).replace('tomorrow', '12, ok tomorrow')),
  );
  const drawn = await view.evaluate('document.querySelector("[contenteditable]").innerText');
  expect(drawn).toMatch(/^I have received it\.\s+We will meet 12, ok tomorrow\.$/);

  // Closing the panel calls it off. What is taken back gets selected, and the next key would delete it.
  const typed = fix(draft).replace('tomorrow', '12, ok tomorrow');
  editor.announce(true);
  const refusal = rewrite(editor, (text) => text.replace('received', 'got').replace('meet', 'go'), 'draft');
  await vi.waitFor(async () => expect(await markup()).not.toBe(typed), { interval: 5 });
  editor.announce(false);
  for (const key of 'or so ') await view.press({ key });
  expect(await refusal).toEqual({ ok: false, reason: 'unsafe' });
  await vi.waitFor(async () => expect(await markup()).toBe(typed.replace('tomorrow', 'or so tomorrow')));
});

test.skipIf(names.length === 0)(
  'real editors take a rewrite whole and give it back, or are left as they were',
  async () => {
    const pages = names.map(
      async (name) => [`/${encodeURI(name)}`, await editorPage(name, PARAGRAPHS)] as const,
    );
    const { shell, site, view, openEditor, rewrite } = await openWritingPage(
      Object.fromEntries(await Promise.all(pages)),
    );
    const card = await shell.views.create({ window: view.window, partition: 'card', visible: true });

    /** What the editor itself believes to hold. */
    async function paragraphs(): Promise<string[]> {
      const text = await view.evaluate('globalThis.textOfModel?.() ?? ""', { world: 'page' });
      return String(text).split(/\n+/).filter(Boolean);
    }
    const holds = (...expected: string[]) =>
      vi.waitFor(async () => expect(await paragraphs()).toEqual(expected));
    const type = async (text: string) => {
      for (const key of text) await view.press({ key });
    };
    /** The card has the keyboard, as it does when somebody presses its buttons. */
    const goToCard = async () => {
      await card.focus();
      await vi.waitFor(() => expect(view.state.focused).toBe(false));
    };
    const [first = '', second = '', last = ''] = PARAGRAPHS;

    for (const name of names) {
      await view.load(`${site.origin}/${encodeURI(name)}`);
      await view.focus();
      await holds(...PARAGRAPHS);
      if (name === 'tinymce in a frame') {
        await view.evaluate('document.querySelector("iframe").contentDocument.body.focus()');
        const framed = await openEditor();
        const fixed = await rewrite(framed, (text) => text.replace('goes', 'go'), 'draft');
        expect(fixed).toMatchObject({ ok: true, words: 1 });
        await holds(first, 'Me and him go tomorrow.', last);
        expect(await framed.ask({ type: 'undo' })).toEqual({ ok: true });
        await holds(...PARAGRAPHS);
        continue;
      }
      await view.evaluate(select('goes'));
      const editor = await openEditor();
      await goToCard();
      const word = await rewrite(editor, () => 'go');
      expect([name, word]).toEqual([name, { ok: true, mode: 'selection', insert: false, words: 1 }]);
      await holds(first, 'Me and him go tomorrow.', last);
      expect([name, await editor.ask({ type: 'undo' })]).toEqual([name, { ok: true }]);
      await holds(...PARAGRAPHS);
      expect([name, await view.evaluate('String(getSelection())')]).toEqual([name, 'goes']);

      await view.focus();
      await vi.waitFor(() => expect(view.state.focused).toBe(true));
      // Some editors heed no selection that they hear of when the keyboard is elsewhere.
      await view.evaluate(`${select('him')} getSelection().collapseToEnd();
        document.dispatchEvent(new Event('selectionchange'))`);
      await goToCard();
      const paragraph = await rewrite(editor, () => 'He and I are going.', 'paragraph');
      expect([name, paragraph]).toMatchObject([name, { ok: true, mode: 'paragraph' }]);
      await holds(first, 'He and I are going.', last);
      expect([name, await editor.ask({ type: 'undo' })]).toEqual([name, { ok: true }]);
      await holds(first, second, last);

      // Whatever is typed next goes where the person was writing, and takes nothing away.
      const draft = await rewrite(
        editor,
        (text) => text.replace('goes', 'go').replace('last', 'third'),
        'draft',
      );
      expect([name, draft]).toMatchObject([name, { ok: true, mode: 'draft', words: 2 }]);
      await holds(first, 'Me and him go tomorrow.', 'The third one stays.');
      expect([name, await editor.ask({ type: 'undo' })]).toEqual([name, { ok: true }]);
      await holds(first, second, last);
      await view.insertText('!');
      await holds(first, 'Me and him! goes tomorrow.', last);

      const place = await editor.ask<'capture'>({ type: 'capture', choice: 'draft', kind: 'brief' });
      if (!place.ok) throw new Error(`${name}: ${place.reason}`);
      const text = 'See you.\n\nAnna';
      const added = await editor.ask<'apply'>({ type: 'apply', captureId: place.id, text });
      expect([name, added]).toMatchObject([name, { ok: true, insert: true }]);
      await holds(first, 'Me and him! goes tomorrow.', last, 'See you.', 'Anna');
      expect([name, await editor.ask({ type: 'undo' })]).toEqual([name, { ok: true }]);
      await holds(first, 'Me and him! goes tomorrow.', last);

      // What is typed while an editor takes a change in, or gives it back, waits for its turn, and so does a press.
      await view.evaluate(`${select('him!')} getSelection().collapseToEnd()`);
      await view.press({ key: 'Backspace' });
      await holds(...PARAGRAPHS);
      await view.evaluate(`document.body.insertAdjacentHTML('beforeend',
        '<textarea id="other" style="position: fixed; left: 5px; top: 5px; width: 200px"></textarea>')`);
      const fix = (text: string) =>
        text.replace('first', 'second').replace('goes', 'go').replace('last', 'third');
      const beginChange = async () => {
        const captured = await editor.ask<'capture'>({ type: 'capture', choice: 'draft', kind: 'replace' });
        if (!captured.ok) throw new Error(`${name}: ${captured.reason}`);
        const { id: captureId, text } = captured;
        const answer = editor.ask<'apply'>({ type: 'apply', captureId, text: fix(text) });
        await vi.waitFor(async () => expect(await paragraphs()).not.toEqual(PARAGRAPHS));
        return { answer };
      };
      const changed = await beginChange();
      // Some editors leave letters to the browser, and enter digits by themselves.
      await type('26');
      expect([name, await changed.answer]).toMatchObject([name, { ok: true }]);
      await holds(...[first, 'Me and him26 goes tomorrow.', last].map(fix));
      await rewrite(editor, () => PARAGRAPHS.join('\n'), 'draft');
      await holds(...PARAGRAPHS);

      expect([name, await (await beginChange()).answer]).toMatchObject([name, { ok: true }]);
      const undone = editor.ask({ type: 'undo' });
      await type('Lee');
      const { ok } = await undone;
      const kept = [first, 'Me and himLee goes tomorrow.', last];
      await holds(...(ok ? kept : kept.map(fix)));
      await rewrite(editor, () => PARAGRAPHS.join('\n'), 'draft');
      await holds(...PARAGRAPHS);

      const left = await beginChange();
      await view.pointer({ type: 'click', x: 50, y: 15 });
      await type('secret');
      expect([name, await left.answer]).toMatchObject([name, { ok: true }]);
      expect([name, await view.evaluate('other.value')]).toEqual([name, 'secret']);
      await holds(...PARAGRAPHS.map(fix));
    }
  },
);
