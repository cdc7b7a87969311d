/*
 * Drives the browser tools against third-party widgets and rich-text editors in real tabs, and
 * checks the result in what the page itself reports. Widget pages are put together here from
 * library files and worked through openScriptedTask with a list of moves, while most editor tests
 * call the tools on a tab's session and compare the outcome with the page's textOfModel or
 * markupOfModel. The libraries are optional, so a test skips before it touches the files of one
 * that was not found. The tests share one set of tabs, opened before the first of them and closed
 * after the last.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';

import { type EditorName, editorPage, editorPeers } from '../../../../../tests/peers/editors.ts';
import { findOptionalPeer, npmPeer } from '../../../../../tests/peers/peer.ts';
import { whileRendering } from '../native/render-lease.ts';
import { collectSurroundings } from '../session/surroundings.ts';
import { collectMCPFieldState } from '../targets/field-state.ts';
import { openTestTabs, type TestTabs } from '../testing/open-test-tabs.ts';
import { act, done, type Move, openScriptedTask } from '../testing/scripted-task.ts';
import { keepingPlace } from './own-words.ts';

/** Widgets of many websites, with the files that a page loads. */
const WIDGETS = {
  carousel: ['@splidejs/splide', '4.1.4', 'dist/js/splide.min.js', 'dist/css/splide.min.css'],
  calendar: ['flatpickr', '4.6.13', 'dist/flatpickr.min.js', 'dist/flatpickr.min.css'],
  slider: ['nouislider', '15.8.1', 'dist/nouislider.min.js', 'dist/nouislider.min.css'],
  list: ['sortablejs', '1.15.7', 'Sortable.min.js'],
  editor: ['quill', '2.0.3', 'dist/quill.js', 'dist/quill.snow.css'],
  choice: ['tom-select', '2.7.0', 'dist/js/tom-select.complete.min.js', 'dist/css/tom-select.css'],
} as const;
type Widget = keyof typeof WIDGETS;

/**
 * Holds only the widgets whose package was found. The lookup is awaited while the module loads, so
 * the map is complete before a test asks it whether to skip.
 */
const folders = new Map<Widget, string>();
for (const [widget, [name, version]] of Object.entries(WIDGETS)) {
  const folder = await findOptionalPeer(npmPeer(name, version));
  if (folder) folders.set(widget as Widget, folder);
}

let tabs: TestTabs;
beforeAll(async () => {
  tabs = await openTestTabs();
  // Silences info and warn only; errors still reach the console.
  for (const level of ['info', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
afterAll(async () => {
  vi.restoreAllMocks();
  // The variable stays unset if opening the tabs failed, hence the optional call.
  await tabs?.close();
});

/**
 * Returns the widget's files as inline tags, so the page needs no server for them. The widget must
 * be in folders, as its path is used unchecked; callers skip first. A closing script tag inside
 * the library text would end the inline script early, so its slash is escaped, which means the
 * same within a JavaScript string.
 */
async function load(widget: Widget): Promise<string> {
  const [name, , ...files] = WIDGETS[widget];
  const tags = files.map(async (file) => {
    const text = await readFile(join(folders.get(widget)!, 'node_modules', name, file), 'utf8');
    return file.endsWith('.css')
      ? `<style>${text}</style>`
      : `<script>${text.replaceAll('</script', '<\\/script')}</script>`;
  });
  // Files are read at the same time, but Promise.all keeps the order of the list, so scripts run
  // in the order given in WIDGETS.
  return (await Promise.all(tags)).join('');
}

/**
 * Keeps the page changing during the whole task: the clock and the title change every 300 ms and
 * the carousel moves on after 700 ms. The first tick shows 09:58, from 598 % 60. The scripts reach
 * elements by their id as globals, such as clock. The main element is left open so that what
 * follows lands inside it.
 */
const RUNNING = `<p>Offer ends in <b id="clock"></b></p><section class="splide" id="news" aria-label="News"><div class="splide__track">
  <ul class="splide__list"><li class="splide__slide"><h2>Kettles from $ 29</h2><li class="splide__slide"><h2>Pans</h2></ul></div></section>
  <script>let left = 599; setInterval(() => { clock.textContent = '09:' + (--left % 60); document.title = left; }, 300);
  new Splide('#news', { type: 'loop', autoplay: true, interval: 700, speed: 100 }).mount()</script><main>`;

/**
 * Finds a control that has no name by the line below it in the snapshot: the ref comes from one
 * line, and the next must be an "/unnamed:" line that contains the given looks. Without a match
 * the target is undefined.
 */
const pressUnnamed =
  (looks: string): Move =>
  (_, { snapshot }) => {
    const [, target] =
      new RegExp(`ref=(\\w+)\\][^\\n]*\\n\\s*- /unnamed: [^\\n]*${looks}`).exec(snapshot) ?? [];
    return act('prepare', 'browser_click', { target });
  };

/**
 * Makes a move that clicks the element of that name. The ref is looked up when the move runs, not
 * when the list is written, so it belongs to the page as it is at that step.
 */
const on =
  (name: string, args: object = {}, effect = 'prepare'): Move =>
  (ref) =>
    act(effect, 'browser_click', { target: ref(name), ...args });

// Each row gives a title, the widget, its markup and the moves, and each widget writes its own
// result into the "out" element. The slider starts at 20, so 17 steps of 1 give 37; the click
// comes first because the keys need the focus on the handle. In the editor, ops[1] is the bold
// run: bold splits the text into "Dear ", "Ada Lovelace" and ", hello". The bold button may or may
// not have a name in the snapshot, so both ways of finding it are tried.
test.for<[string, Widget, string, Move[]]>([
  [
    'a day is chosen',
    'calendar',
    `<input id="day" aria-label="Day"><script>
      flatpickr(day, { defaultDate: '2031-05-03', onChange: (_, text) => { out.textContent = text; } })</script>`,
    [on('Day', {}, 'read'), on('May 17, 2031'), done('2031-05-17')],
  ],
  [
    'a handle without a name is moved by seventeen steps',
    'slider',
    `<div id="bar" style="margin: 40px"></div><script>noUiSlider.create(bar, { start: 20, step: 1, range: { min: 0, max: 100 } })
      .on('update', ([value]) => { out.textContent = 'At ' + Math.round(value); })</script>`,
    [
      (_, { snapshot }) =>
        act('prepare', 'browser_click', { target: /slider .*?ref=(\w+)/.exec(snapshot)?.[1] }),
      () => act('prepare', 'browser_press_key', { key: 'ArrowRight', times: 17 }),
      done('At 37'),
    ],
  ],
  [
    'the first item is dragged to the end',
    'list',
    `<ul id="items"><li>One<li>Two<li>Three</ul><script>new Sortable(items, { forceFallback: true,
      onEnd: () => { out.textContent = items.innerText.replace(/\\s+/g, ' ').trim(); } })</script>`,
    [
      (ref) => act('prepare', 'browser_drag', { startTarget: ref('One'), endTarget: ref('Three') }),
      done('Two Three One'),
    ],
  ],
  [
    'two words are made bold',
    'editor',
    `<div id="text"><p>Dear Ada Lovelace, hello</p></div><script>const made = new Quill('#text', { theme: 'snow' });
      made.on('text-change', () => { out.textContent = made.getContents().ops[1].insert; })</script>`,
    [
      on('Dear Ada Lovelace, hello', { text: 'Ada Lovelace', select: true }, 'read'),
      (ref, context) =>
        /button "bold"/.test(context.snapshot)
          ? on('bold')(ref, context)
          : pressUnnamed('ql-bold')(ref, context),
      done('Ada Lovelace'),
    ],
  ],
])('%s while a clock and a carousel run', async ([, widget, html, moves], { skip }) => {
  skip(!folders.has(widget) || !folders.has('carousel'), 'The widgets could not be installed.');
  // Order matters: the libraries come before the scripts that use them, and "out" stands before
  // the widget's markup.
  const page = `${await load('carousel')}${await load(widget)}${RUNNING}<p id="out">-</p>${html}`;
  await using task = await openScriptedTask(tabs, page, moves);
  const ended = await task.run();
  expect(ended).toMatchObject({ ok: true });
  // One step for each move, so an extra or a missing step fails the test even if the result is
  // right.
  expect(task.steps).toHaveLength(moves.length);
});

test('what was only searched for in a list is told to the AI, and no card says that it is sent', async ({
  skip,
}) => {
  skip(!folders.has('choice'), 'The widget could not be installed.');
  // The typed word "export" is not among the options, and typing alone selects nothing, so the
  // form's only filled field is Town.
  const form = `<form><button>Create</button><input name="town" role="combobox" aria-label="Town" value="Graz">
    <label for="labels">Labels</label><select id="labels" name="labels" multiple><option>billing</select></form>
    <script>new TomSelect('#labels', { create: true })</script>`;
  const search: Move = (_, { snapshot }) => {
    const [, target] = /combobox "Labels".*? \[ref=(\w+)/.exec(snapshot) ?? [];
    return act('prepare', 'browser_type', { target, text: 'export' });
  };
  await using task = await openScriptedTask(tabs, `${await load('choice')}${form}`, [
    search,
    on('Create', {}, 'commit'),
  ]);
  const { approvalPreview } = await task.run({ requiresCommit: true });
  // The last step's journal ends with the outcome of the move before it, the typing into Labels.
  expect(task.steps.at(-1)?.journal.at(-1)).toMatchObject({
    error: expect.stringContaining('only searches'),
  });
  // An exact match, so a Labels entry with "export" would fail here.
  expect(approvalPreview?.fields).toEqual([{ label: 'Town', value: 'Graz' }]);
});

test('where the person has moved a slider it stays, and the card says so', async ({ skip }) => {
  skip(!folders.has('slider'), 'The widget could not be installed.');
  // The format makes the slider report "18" instead of noUiSlider's default "18.00". The bar is
  // 300 px wide for 0 to 100, so 3 px are one step.
  const form = `<form><input aria-label="Name" value="Ada"><div id="bar" style="margin: 40px; width: 300px"></div><button>Book</button></form>
    <script>noUiSlider.create(bar, { start: 18, step: 1, range: { min: 0, max: 100 }, handleAttributes: [{ 'aria-label': 'Guests' }],
      format: { to: String, from: Number } })</script>`;
  // Clicks through the page itself and not through a tool, so that the change counts as the
  // person's. At x = 81 the value becomes 81 / 300 * 100 = 27. The short wait is the step the task
  // itself takes.
  const wait: Move = async () => {
    // On its bar, as a hand does.
    await task.page.locator('#bar').click({ position: { x: 81, y: 5 } });
    return act('read', 'browser_wait_for', { time: 0.1 });
  };
  await using task = await openScriptedTask(tabs, `${await load('slider')}${form}`, [
    wait,
    on('Book', {}, 'commit'),
  ]);
  const { approvalPreview } = await task.run({ requiresCommit: true });
  // The empty object stands for the Name field, whose state is not checked here, though both
  // fields must be present.
  expect(task.steps.at(-1)?.fieldState).toMatchObject([{}, { value: '27', changedByPerson: true }]);
  expect(approvalPreview?.fields).toContainEqual({ label: 'Guests', value: '27' });
});

/** A tab with the editor, which is called "Letter". */
async function openEditor(name: EditorName, paragraphs: readonly string[]) {
  const tab = await tabs.open(await editorPage(name, paragraphs));
  // Trimmed, so a line break that an editor keeps at its end does not count. Until the page
  // defines the function this gives the word "undefined", which the wait below simply tries again.
  const textOfModel = async () => String(await tab.page.evaluate('globalThis.textOfModel?.()')).trim();
  await vi.waitFor(async () => expect(await textOfModel()).toBe(paragraphs.join('\n')));
  // Runs only once the model holds the paragraphs. The locator must match exactly one element, or
  // evaluate throws. The label is what lets callers find the editor by ref('Letter').
  await tab.page.locator('[contenteditable=""], [contenteditable="true"], textarea').evaluate((editor) => {
    editor.role = 'textbox';
    editor.ariaLabel = 'Letter';
  });
  // The caller owns the tab and has to dispose of it.
  return { tab, textOfModel };
}

test.for(['lexical', 'slate', 'ckeditor'] as const)(
  '%s holds what was typed into it',
  async (name, { skip }) => {
    skip(!editorPeers[name].folder, 'The editor could not be installed.');
    const { tab, textOfModel } = await openEditor(name, ['']);
    await using _ = tab;
    // Covers umlauts, a line break, Chinese characters and an emoji that takes two UTF-16 units.
    const text = 'Grüße aus Köln\n東京 😀';
    await tab.session.call('browser_type', { target: (await tab.look()).ref('Letter'), text });
    await vi.waitFor(async () => expect(await textOfModel()).toBe(text));
  },
);

// Two lines are replaced by a single one, so a leftover "hello" or a doubled text shows up in the
// comparison.
test.for([
  ['codemirror 5', {}],
  ['codemirror 5', { slowly: true }],
  ['codemirror', { slowly: true }],
  ['draft', { slowly: true }],
  ['trix', { slowly: true }],
] as const)('%s holds only the new text where one stood, typed with %o', async ([name, how], { skip }) => {
  skip(!editorPeers[name].folder, 'The editor could not be installed.');
  const { tab, textOfModel } = await openEditor(name, ['Dear Ada,', 'hello']);
  await using _ = tab;
  const target = (await tab.look()).ref('Letter');
  await whileRendering(tab.page, () =>
    tab.session.call('browser_type', { target, text: 'Dear Bob', ...how }),
  );
  await vi.waitFor(async () => expect(await textOfModel()).toBe('Dear Bob'));
});

test.for(['quill', 'tinymce in the page', 'ckeditor'] as const)(
  '%s keeps its paragraphs when the text that was read there is typed again with more lines',
  async (name, { skip }) => {
    skip(!editorPeers[name].folder, 'The editor could not be installed.');
    await using tab = await tabs.open(await editorPage(name, ['Hello Bo,', '', 'We meet on Friday.', 'Ada']));
    const read = () => tab.page.evaluate<string | undefined>('globalThis.markupOfModel?.()');
    // Line breaks and non-breaking spaces differ without meaning in the markup, so they are evened
    // out before comparing.
    const markup = async () => (await read())?.replaceAll('\n', '').replaceAll('&nbsp;', ' ');
    // Waits for the first markup that is not empty, as the editor may still be starting.
    const before = await vi.waitUntil(markup);
    const { snapshot } = await collectSurroundings(tab.page, await tab.session.call('browser_snapshot'));
    const [{ target, value } = { target: '', value: '' }] = await collectMCPFieldState(tab.page, snapshot);
    // Starts from the value as the field state reports it, as an AI would that had read the text,
    // changes one word and adds three lines, the middle one empty.
    const text = `${value.replace('Friday', 'Monday')}\nand\n\nBen`;
    await whileRendering(tab.page, () => tab.session.call('browser_type', { target, text }));
    // Splits after each closing paragraph tag and takes the second piece, which is how this editor
    // writes an empty paragraph. The expected markup can then be built without knowing that form
    // for each editor.
    const [, empty] = before.split(/(?<=<\/p>)/);
    const more = `<p>and</p>${empty}<p>Ben</p>`;
    await vi.waitFor(async () => expect(await markup()).toBe(before.replace('Friday', 'Monday') + more));
  },
);

test.for(['quill', 'trix', 'lexical', 'draft'] as const)(
  '%s keeps its links, lists and bold words when some of its words change and a line comes',
  async (name, { skip }) => {
    skip(!editorPeers[name].folder, 'The editor could not be installed.');
    const letter =
      `<h1>Plan</h1><p>Meet <a href="https://ben.test/">Ben</a> at <strong>noon</strong> in the garden.</p>
      <ul><li>tea</li><li>cake</li></ul>`.replace(/\n\s*/, '');
    await using tab = await tabs.open(await editorPage(name, [], letter));
    // Where the page offers no markup, the plain text is compared instead.
    const read = () => tab.page.evaluate<string>('(globalThis.markupOfModel ?? globalThis.textOfModel)?.()');
    const before = (await vi.waitUntil(read)).replaceAll('&nbsp;', ' ');
    // Used on both sides: on the value that is typed, with "cake\nmilk", and on the earlier markup
    // to get the expected one, with "cake, milk".
    const change = (text: string, added: string) =>
      text.replace('Meet', 'See').replace('garden', 'kitchen').replace('cake', added);
    const { snapshot } = await collectSurroundings(tab.page, await tab.session.call('browser_snapshot'));
    const [{ target, value } = { target: '', value: '' }] = await collectMCPFieldState(tab.page, snapshot);
    await tab.session.call('browser_type', { target, text: change(value, 'cake\nmilk') });
    // Some make an item of the new line, others a line of the last one.
    const after = async () => (await read()).replaceAll('&nbsp;', ' ').replace(/cake.+milk/s, 'cake, milk');
    // For example, "cake</li><li>milk" and "cake<br>milk" both become "cake, milk" before the
    // comparison.
    await vi.waitFor(async () => expect(await after()).toBe(change(before, 'cake, milk')));
  },
);

test.for(['quill', 'trix', 'prosemirror', 'slate', 'draft'] as const)(
  'whoever writes in %s, in which the task writes, too, goes on where they were',
  async (name, { skip }) => {
    skip(!editorPeers[name].folder, 'The editor could not be installed.');
    const { tab, textOfModel } = await openEditor(name, ['Dear Tomm', 'we come on Sunday.']);
    await using _ = tab;
    const { page, session, person, view } = tab;
    const target = (await tab.look()).ref('Letter');
    const write = (text: string) =>
      whileRendering(page, () => keepingPlace(page, () => session.call('browser_type', { target, text })));
    await person.click(page.getByText('Dear Tomm'));
    await view.press({ key: 'End' });
    // The caret stood after "Tomm" and must now be after "Tom", so that the next typed words make
    // "Dear Tom and".
    await write('Dear Tom\nwe come on Monday.\nAda');
    await person.type(' and');
    // Not awaited, so that the person can type while it is still being written.
    const writing = write('Dear Tom and\nwe will come by bus on Monday or so.\nAda and Ben');
    // What it writes last it writes first.
    await page.waitForFunction('document.body.innerText.includes("Ben")', undefined, { polling: 5 });
    // By now "Ben" is there, though the lines above may still be changing. The text being written
    // knows nothing of " Ann", which must nevertheless stay behind "and" in the first line.
    await person.type(' Ann');
    await writing;
    await person.type(',');
    // Runs of line breaks count as one, since models differ in how they part paragraphs.
    const lines = async () => (await textOfModel()).replaceAll('\u00A0', ' ').replace(/\n+/g, '\n');
    const whole = 'Dear Tom and Ann,\nwe will come by bus on Monday or so.\nAda and Ben';
    await vi.waitFor(async () => expect(await lines()).toBe(whole));
  },
);

test('codemirror 5 holds only the new text where one stood, set with other fields', async ({ skip }) => {
  skip(!editorPeers['codemirror 5'].folder, 'The editor could not be installed.');
  // Takes the first textbox of the snapshot, as the editor is not given a label here.
  const setFields: Move = (_, { snapshot }) => {
    const target = /textbox .*?ref=(\w+)/.exec(snapshot)?.[1];
    return act('prepare', 'browser_set_fields', { fields: [{ target, kind: 'fill', value: 'Dear Bob' }] });
  };
  const page = await editorPage('codemirror 5', ['Dear Ada,', 'hello']);
  await using task = await openScriptedTask(tabs, page, [setFields, done('Dear Bob')]);
  await task.run();
  // Read straight after the run and untrimmed, so the model must already hold exactly this text.
  expect(await task.page.evaluate('textOfModel()')).toBe('Dear Bob');
});
