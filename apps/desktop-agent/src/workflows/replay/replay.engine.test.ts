/*
 * Replays recorded workflows on live browser pages and checks three things: what the page holds
 * afterwards, what the replay reports, and what the AI was told. One helper ties a test together:
 * it opens a page, saves the recording in a directory of its own and returns the replay next to a
 * faked AI. Most markup writes "Done" when the right element is used, and the faked verifier
 * accepts an outcome by that word. Other tests skip the replay and ask the element finder directly
 * whether it finds the same element again or rather nothing. The browser is shared by the whole
 * run, while page, directory and fakes are made anew by each call of the helper.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Dialog } from 'playwright-core';
import { afterAll, expect, onTestFinished, test, vi } from 'vitest';

import { parseReply } from '#shared/ai/replies/replies.ts';
import { type JsonRecord, listOf } from '#shared/checks.ts';
import type { RecordedStep } from '#shared/workflows/recording.ts';
import { type RecordedBeside, tellApart } from '#shared/workflows/tell-apart.in-page.ts';
import { adaptRecordedWorkflowReplay } from '../../browser/steps/adapt-replay.ts';
import { watchWriting, workOn } from '../../browser/task/own-words.ts';
import { openTestTabs } from '../../browser/testing/open-test-tabs.ts';
import { withRequestCancellation } from '../../execution/request-cancellation.ts';
import { openTestPolicy } from '../../hosted/policy/open-test-policy.ts';
import { createUserWorkflows } from '../library/user-store.ts';
import { testSkills } from '../testing/test-skills.ts';
import { recordedUrlStateMatches } from './addresses.ts';
import { textInField } from './elements.in-page.ts';
import { recordedElementLocator } from './find-element.ts';
import { PATIENCE } from './patience.ts';
import { createReplays } from './replays.ts';

/**
 * One browser serves the whole run, as opening one per test would be slow. It is closed only after
 * the last test, so a test has to clean up its own tabs, which openReplay does.
 */
const tabs = await openTestTabs();
afterAll(tabs.close);

/**
 * Taken from the parameter of `open`, so that it follows that signature. The tests pass either
 * markup or a request handler, the latter where a page has to count its loads or answer
 * differently the second time.
 */
type TestPage = Parameters<typeof tabs.open>[0];

/** A page, and a workflow that was recorded on it. The AI finds the outcome proven when the page says "Done". */
async function openReplay(markup: TestPage, steps: RecordedStep[], path = '', name = 'Do it') {
  const tab = await tabs.open(markup);
  // A directory per call keeps run counts and saved repairs of one test out of the next one, since
  // the store writes below `rootDir`.
  const rootDir = await mkdtemp(join(tmpdir(), 'replay-'));
  // Registered right after both exist, so the tab and the directory go away even if the rest of
  // the set-up or the test itself throws. The last `then` drops the array of results, as the hook
  // expects nothing back.
  onTestFinished(() =>
    Promise.all([tab[Symbol.asyncDispose](), rm(rootDir, { recursive: true })]).then(() => {}),
  );
  // Changes the address without loading anything, so the markup stays. It has to come before the
  // start address is read below: with '/list' the recording then begins at '/list' and not at the
  // address under which the tab was opened.
  if (path) await tab.page.evaluate((to) => history.replaceState(null, '', to), path);

  // The defaults let a replay through: the check declares as many steps harmless as it is given,
  // the verifier accepts an answer that contains "Done", and the planner has nothing to offer.
  // They are mocks, so a test can replace a single reply or count the calls.
  const ai = {
    analyzeRecordedWorkflowWithAI: vi.fn(
      async ({ steps }: JsonRecord): Promise<JsonRecord> => ({
        ok: true,
        data: { recording_complete: true, safe_step_count: listOf(steps).length },
      }),
    ),
    verifyTaskEvidenceWithAI: vi.fn(async ({ answer }: JsonRecord) =>
      parseReply('verifyTaskEvidenceWithAI', {
        ok: true,
        acceptance: { accepted: String(answer).includes('Done') },
        data: { reason: 'Looked' },
      }),
    ),
    planSandboxedBrowserSteps: vi.fn(async (_facts: JsonRecord) => planOf()),
    // Fails loudly instead of returning something, so a replay that falls back on pictures can't
    // pass by accident.
    requestAIOperation: () => Promise.reject(new Error('No model sees pictures.')),
  };
  const productPolicy = openTestPolicy();
  const store = createUserWorkflows({ rootDir, productPolicy, skills: () => testSkills, announce() {} });
  // A plain copy of the store's functions with the submission replaced. Being a plain object, it
  // also lets a test swap `recordWorkflowRun` for one that fails. Submitting is refused by
  // default, which shows that a replay has to survive that.
  const library = {
    ...store,
    submitRecordedWorkflowForReview: vi.fn(() => Promise.reject(new Error('Offline.'))),
  };
  // The real replay code with two waits cut short: an element is given up after 300 ms instead of
  // 8000, and the pause after the last step is left out. The other waits keep their length, and
  // some tests below depend on them, such as the one after typing.
  const replays = createReplays({
    rootDir,
    ai,
    library,
    environment: 'test',
    serverOrigin: '',
    patience: { ...PATIENCE, element: 300, settling: 0 },
    billing: { billTask: (_name, work) => work() },
    browser: {
      getRuntime: async () => tabs.browserRuntime,
      currentRuntime: async () => tabs.browserRuntime,
      createPage: ({ context }) => context.newPage(),
    },
    // The recovery itself is real and only its planner is faked. A plan from a test is therefore
    // carried out on the page with the checks that a recovery has, rather than merely noted.
    adaptRecordedWorkflowReplay: (...request) =>
      adaptRecordedWorkflowReplay({ ai, productPolicy }, ...request),
  });
  // Read from the page and not from `path`, so it is a full address, including whatever was set by
  // `replaceState` above.
  const startUrl = tab.page.url();
  // The last address in the recording is where it ended; steps without one are passed over. For
  // goto /list, click, goto /list#Tea, click this gives /list#Tea. A recording that has no address
  // at all ends where it began.
  const endUrl = steps.findLast(({ url }) => url)?.url ?? startUrl;
  const input = { name, recording: { startUrl, endUrl, steps } };
  const { id } = await store.saveUserWorkflow(input);
  // Read from the store at each call, as a replay may have saved a repaired recording or a higher
  // run count meanwhile. A second `replay()` in a test therefore runs what the first one left
  // behind.
  const stored = async () => (await store.getUserWorkflow(id)) ?? { id };
  return {
    ai,
    library,
    stored,
    page: tab.page,
    view: tab.view,
    person: tab.person,
    // Checks the same input that was saved above, but without running it on the page.
    validate: () => replays.validateRecordedWorkflowBeforeSave(input),
    // The three switches are off unless a test asks for them. `stored()` is awaited on every call,
    // so that repeated replays use the current state of the workflow.
    replay: async ({ submitForReview = false, startsAnew = false, isInUse = false } = {}) =>
      replays.replayRecordedWorkflow(await stored(), {
        submitForReview,
        startsAnew,
        isInUse,
        page: tab.page,
        // The lock is granted at once, and its release does nothing: a test has the page to
        // itself.
        acquireBrowserPageLock: async () => () => {},
      }),
  };
}

/**
 * Goes through the same parser as a real reply, so a plan that doesn't have the expected form
 * fails here. Without steps `ok` is false, which makes `planOf()` the planner that knows no way.
 */
function planOf(...steps: readonly object[]) {
  return parseReply('planSandboxedBrowserSteps', { ok: steps.length > 0, data: { steps } });
}

/**
 * An inline handler reaches the element with the id "out" as a global by that name, so this needs
 * `OUT` in the same document. Assigning the text, rather than adding to it, lets the last click
 * decide what stands there.
 */
const SAYS_DONE = `onclick="out.textContent = 'Done'"`;
const OUT = '<p id="out"></p>';
/**
 * The selector "#gone" matches nothing unless a page defines that id, so the button has to be
 * found by its role and label. `more` is spread last and can replace any of the defaults.
 */
const click = (label: string, more: Partial<RecordedStep> = {}): RecordedStep => ({
  action: 'click',
  selectors: ['#gone'],
  role: 'button',
  label,
  ...more,
});

// One row for each way back to an element. In many rows a tempting wrong element stands where a
// selector points, such as the first row of a list when the recorded one has moved, and only the
// right one writes "Done".
test.each<[string, string, RecordedStep]>([
  [
    'its second selector',
    `<b id="a" hidden></b><b class="b" ${SAYS_DONE}>x</b>`,
    { action: 'click', selectors: ['#a', '.b'] },
  ],
  ['its name with another number', `<button ${SAYS_DONE}>4 items in cart</button>`, click('3 items in cart')],
  [
    'its label, where it is a choice',
    `<div id="gone">Medium</div><div role="option" ${SAYS_DONE}>Large</div>`,
    click('Large', { role: 'option' }),
  ],
  [
    'the row that it stands in',
    `<ul><li><b>Tea</b><i>×</i></li><li><b>Milk</b><i ${SAYS_DONE}>×</i></li></ul>`,
    { action: 'click', selectors: ['#gone'], label: '×', scope: { selectors: ['#row'], label: 'Milk' } },
  ],
  [
    'the text of its row, which has moved',
    `<style>li button { visibility: hidden } li:hover button { visibility: visible }</style>
     <ul><li><p>Tea</p><button>×</button></li><li><p>Milk</p><button ${SAYS_DONE}>×</button></li></ul>`,
    {
      ...click('×', { selectors: ['ul > li:nth-of-type(1) > button'] }),
      scope: { selectors: ['ul > li:nth-of-type(1)'], label: 'Milk ×' },
    },
  ],
  [
    'its words, which are all that its row says',
    `<ul><li><label>Call Sam today</label></li><li><label ${SAYS_DONE}>Call Sam</label></li></ul>`,
    {
      action: 'click',
      selectors: ['ul > li:nth-of-type(1) > label'],
      label: 'Call Sam',
      scope: { selectors: ['ul > li:nth-of-type(1)'], role: 'listitem', label: 'Call Sam' },
    },
  ],
  [
    'a path that begins outside its row',
    `<ul><li id="row"><input type="checkbox" ${SAYS_DONE}></li></ul>`,
    { action: 'check', checked: true, selectors: ['ul > li > input'], scope: { selectors: ['#row'] } },
  ],
  [
    'a round button over which the page draws a face of its own',
    `<style>label { position: relative } span { position: absolute; inset: 0; background: teal }</style>
     <label><input id="a" type="radio" ${SAYS_DONE}>Morning<span></span></label>`,
    { action: 'check', checked: true, selectors: ['#a'] },
  ],
  [
    'both ends of a drag',
    `<p id="a" draggable="true">A</p><p id="b" ondragover="return false" ondrop="out.textContent = 'Done'">B</p>`,
    { action: 'drag', selector: '#a', label: 'A', destination: { selector: '#b', label: 'B' } },
  ],
  [
    'its name, where another link stands in its place',
    `<p><a href="#">New</a><a href="#" ${SAYS_DONE}>Orders</a></p>`,
    { action: 'click', selectors: ['p > a:nth-of-type(1)'], role: 'link', label: 'Orders' },
  ],
  [
    'pointing at the menus that it stands in',
    `<style>ul ul { display: none } li:hover > ul { display: block }</style>
     <ul><li>Products<ul><li>Rooms<ul><li id="a" ${SAYS_DONE}>Tables</li></ul></li></ul></li></ul>`,
    {
      ...{ action: 'click', selectors: ['#a'], label: 'Tables', control: { tag: 'li' } },
      scope: { selectors: ['ul > li > ul > li'], role: 'listitem', label: 'Rooms Tables' },
    },
  ],
  [
    'a double click, which opens it',
    `<p id="a" ondblclick="out.textContent = 'Done'">Milk</p>`,
    { action: 'click', selectors: ['#a'], twice: true },
  ],
  [
    'the keys that were held, which choose several entries',
    `<p id="a" onclick="if (event.shiftKey && event.ctrlKey) out.textContent = 'Done'">Milk</p>`,
    { action: 'click', selectors: ['#a'], held: ['Shift', 'ControlOrMeta'] },
  ],
  [
    'the keys that were held, which tick several boxes',
    `<input id="a" type="checkbox" onclick="if (event.shiftKey) out.textContent = 'Done'">`,
    { action: 'check', selectors: ['#a'], checked: true, held: ['Shift'] },
  ],
  [
    'the place where it was clicked',
    `<p id="a" style="width: 200px; height: 9px" onclick="if (Math.abs(event.offsetX - 150) < 9) out.textContent = 'Done'"></p>`,
    { action: 'click', selectors: ['#a'], position: { x: 0.75, y: 0.5 } },
  ],
  [
    'the keys, to which it answers',
    `<input id="a" onkeyup="if (value === 'Ber') out.textContent = 'Done'">`,
    { action: 'fill', selectors: ['#a'], value: 'Ber' },
  ],
  [
    'all that was chosen in it',
    `<select id="a" multiple onchange="if (selectedOptions.length === 2) out.textContent = 'Done'">
     <option>Alpha</option><option>Beta</option><option>Gamma</option></select>`,
    { action: 'select', selectors: ['#a'], value: 'Alpha', values: ['Alpha', 'Gamma'] },
  ],
])('an element is found by %s', async (_how, markup, step) => {
  // Most rows leave `OUT` to this line; their handlers need it, and it comes last so that it
  // doesn't shift the paths that the selectors count.
  const { replay } = await openReplay(markup + OUT, [step]);
  // No adaptive attempt may have been made: with the empty plan a recovery couldn't help anyway,
  // but the zero shows that the element was found without asking for one. The opening of the page
  // isn't counted, as the tab already stands there.
  expect(await replay()).toMatchObject({ completed: true, stepCount: 1, adaptiveAttemptCount: 0 });
});

// After the first click the pointer rests inside `nav`, whose menu stays open over the second
// target as long as it is hovered. clickRecordedElement notices in a trial hover that something
// else would get the pointer, and moves it to -1, -1 before it clicks.
test('a menu that opens under the pointer does not stay before what is clicked next', async () => {
  const markup = `<style>nav div { display: none; position: absolute; width: 90%; height: 99px; background: white } nav:hover div { display: block }</style>
    <nav>Actions<div><button id="a">Put into album</button></div></nav><p id="b" ${SAYS_DONE}>Anna.jpg</p>${OUT}`;
  const { replay } = await openReplay(markup, [
    { action: 'click', selectors: ['#a'], label: 'Put into album' },
    { action: 'click', selectors: ['#b'], label: 'Anna.jpg' },
  ]);
  expect(await replay()).toMatchObject({ completed: true, stepCount: 2 });
});

// Two kinds of cover that moving the pointer away doesn't remove. A listbox here stays for 1e6 ms,
// so only a click beside it helps; the other one leaves after 3000 ms, well within the 7000 ms
// that a click waits for its target.
test.each([
  ['a list that stays open over what is clicked next is closed by a click beside it', 'role="listbox"', 1e6],
  ['what is covered while it loads is waited for, since a click beside it would discard it', '', 3000],
])('%s', async (_what, role, gone) => {
  // The handler on `onmousedown` punishes a wrong click beside the cover by removing the section
  // with the next button. With a listbox the click must land inside the section; without that role
  // any click beside it loses the button, and the replay can't finish.
  const markup = `<main style="height: 100vh"><button id="a" onclick="cover.hidden = false; setTimeout(() => (cover.hidden = true), ${gone})">Guests</button>
    <section style="width: 300px; padding: 20px"><button id="b" ${SAYS_DONE}>Next</button></section></main>${OUT}
    <p id="cover" ${role} hidden style="position: absolute; inset: 30px auto auto 0; width: 150px; height: 90px; background: white">Anna</p>
    <script>onmousedown = ({ target }) => {
      if (cover.hidden || cover.contains(target)) return;
      if (!cover.role || !target.closest('section')) document.querySelector('section').remove();
      cover.hidden = true;
    }</script>`;
  const { replay } = await openReplay(markup, [
    { action: 'click', selectors: ['#a'], label: 'Guests' },
    { action: 'click', selectors: ['#b'], label: 'Next' },
  ]);
  // Two steps and not three: the click that closes the list is the replay's own help and is not
  // counted as a recorded one.
  expect(await replay()).toMatchObject({ completed: true, stepCount: 2 });
});

/**
 * A real entry before the stray clicks. It shows afterwards that skipping those has neither
 * stopped the replay nor touched the field.
 */
const GUEST: RecordedStep = { action: 'fill', selectors: ['input'], label: 'Guest', value: 'Ann' };
// A click on the blank part of a form does nothing by itself, so its place may be missing or say
// other words the next day. In the last row a control now lies at the clicked point, one per cent
// from the left edge, and a click there would write "Deleted".
test.each<[string, string, Partial<RecordedStep>, string]>([
  ['other words stand there', '<form>', { label: 'Small Guest Next' }, 'form'],
  ['it is a part of the page that says nothing of itself', '<div>', { label: 'Small Guest Next' }, 'div'],
  [
    'it was on a text that is another one now',
    '<form>',
    { label: '3 new messages', control: { tag: 'p' }, selectors: ['p.greeting'] },
    'form',
  ],
  [
    'a control has come to its place',
    '<form id="a">',
    { label: 'Guest Next', position: { x: 0.01, y: 0.5 } },
    'form',
  ],
])('a click beside the controls stops nothing the next day, where %s', async (_how, tag, more, name) => {
  const markup = `${tag}<button type="button" onclick="out.textContent = 'Deleted'">Large</button>
    <label>Guest <input></label><button type="button" ${SAYS_DONE}>Next</button></${name}>${OUT}`;
  // `more` comes last and may replace the selectors: the row about the greeting has one that
  // matches nothing here.
  const beside: RecordedStep = { action: 'click', control: { tag: name }, selectors: ['#a', name], ...more };
  // The stray click is recorded twice, once in the middle and once at the end, as a step without
  // successors might be treated differently from one that others follow.
  const { replay, page } = await openReplay(markup, [GUEST, beside, click('Next'), beside]);
  // Of the four recorded steps, the fill and "Next" are done and both stray clicks are passed
  // over. No planner is asked about them.
  expect(await replay()).toMatchObject({ completed: true, stepCount: 2, adaptiveAttemptCount: 0 });
  expect(await page.inputValue('input')).toBe('Ann');
});

// A click on a switch turns it over, whatever it was before. The recorded `checked` tells the
// state that was wanted: "#a" already has it and is left out, while "#b" doesn't and is clicked,
// so one step is counted.
test('what a site has kept from the last run is not switched off again', async () => {
  const markup = `<button id="a" role="switch" aria-checked="true" onclick="ariaChecked = 'false'">Dark</button>
    <button id="b" aria-pressed="false" onclick="ariaPressed = 'true'; out.textContent = 'Done'">Star</button>${OUT}`;
  const steps = ['#a', '#b'].map((selector) => ({ action: 'click', selector, checked: true }) as const);
  const { replay, page } = await openReplay(markup, steps);
  expect(await replay()).toMatchObject({ completed: true, stepCount: 1 });
  expect(await page.locator('#a').getAttribute('aria-checked')).toBe('true');
});

// The first selector leads to an email field in the sign-in form, and the second one to the search
// field in the other form. Only the recorded kind of control tells that the email field is not
// what was used, although a selector matches it.
test.each<[string, string, object]>([
  [
    'a sign-in is left to the user',
    `<form method="post" onsubmit="return false"><label>Email <input type="email"></label><input type="password"><button ${SAYS_DONE}>Sign in</button></form>`,
    { needsLogin: true, executedStepCount: 0 },
  ],
  [
    'a search that has lost its label is used',
    `<form onsubmit="return false"><input type="email"><input><button ${SAYS_DONE}>Find</button></form>`,
    { completed: true, stepCount: 2 },
  ],
])('where another control stands in the place of the recorded one, %s', async (_what, markup, expected) => {
  // The order of the selectors matters for the first row: "form > label > input" hits the email
  // field there. In the second row that path is gone, and "form > input:nth-of-type(2)" reaches
  // the text field without a label.
  const { replay, page } = await openReplay(markup + OUT, [
    {
      action: 'fill',
      selectors: ['form > label > input', 'form > input:nth-of-type(2)'],
      value: 'chairs',
      label: 'Search',
      control: { tag: 'input', inputType: 'text' },
    },
    click('Find', {
      selectors: ['button'],
      control: { tag: 'button', inputType: 'submit', formMethod: 'get' },
    }),
  ]);
  expect(await replay()).toMatchObject(expected);
  // In both forms the first input is the one for the email address. It has to stay empty, as
  // "chairs" written there would mean that position won over kind.
  expect(await page.locator('input').first().inputValue()).toBe('');
});

// The counterpart to "4 items in cart" above, where a changed number is harmless. Here the number
// is the name itself: another time or seat is another choice, even if it is the last one left and
// stands exactly where the recorded one did.
test.each([
  ['time', ['09:00', '11:00'], '10:00'],
  ['last time', ['11:00'], '10:00'],
  ['seat', ['Seat 11', 'Seat 13'], 'Seat 12'],
])('where the chosen %s is gone, no other is taken', async (_what, left, chosen) => {
  // Every choice is there as a button and as a link, since the two kinds could be matched by
  // different rules. Each of them writes "Done", so any wrong click shows up.
  const choices = left.flatMap((one) => [
    `<button ${SAYS_DONE}>${one}</button>`,
    `<a href="#" ${SAYS_DONE}>${one}</a>`,
  ]);
  // `as const` keeps the role and tag as exact words and not as plain strings. The selector points
  // at the first choice of that kind, such as "09:00" for the recorded "10:00", so going by
  // position alone would take it.
  for (const [role, tag] of [['button', 'button'] as const, ['link', 'a'] as const]) {
    const { replay, page } = await openReplay(`<p>${choices.join('')}</p>${OUT}`, [
      click(chosen, { role, selectors: [`p > ${tag}:nth-of-type(1)`], control: { tag } }),
    ]);
    await expect(replay()).rejects.toThrow('is no longer on this page');
    expect(await page.locator('#out').textContent()).toBe('');
  }
});

// Both selectors match the one button that is left, and its label is right, too. Only the recorded
// row "Milk ×" tells that it belongs to something else, namely to "Tea".
test('where the row is gone, the same button of another row is left alone, also by the AI', async () => {
  const { replay, page, ai } = await openReplay(
    `<ul><li><p>Tea</p><button class="x" ${SAYS_DONE}>×</button></li></ul>${OUT}`,
    [
      {
        ...click('×', { selectors: ['button.x', 'ul > li > button'] }),
        scope: { selectors: ['ul > li'], label: 'Milk ×' },
      },
    ],
  );
  // The planner proposes just that click, so the refusal has to hold for a recovery as well and
  // not merely for the search by selectors.
  ai.planSandboxedBrowserSteps.mockResolvedValue(planOf({ op: 'click_text', text: '×' }));
  await expect(replay()).rejects.toThrow('is no longer on this page');
  expect(await page.locator('#out').innerText()).toBe('');
});

// The row was recorded as "Cohen Oslo new", and the workflow then enters "active". A row that now
// says "Cohen Oslo active" differs only by what an earlier run has written itself; "lost" has
// another cause, and "Diaz" is another person.
test.each([
  ['that has what the last run entered is the same', 'Cohen Oslo active', true],
  ['that was changed otherwise is left alone', 'Cohen Oslo lost', false],
  ['of somebody else is left alone', 'Diaz Oslo active', false],
])('a row %s', async (_which, row, isThere) => {
  const { replay, page } = await openReplay(
    `<ul><li>Adler Ulm active <button>Edit</button></li><li>${row} <button ${SAYS_DONE}>Edit</button></li></ul><input>${OUT}`,
    [
      {
        ...click('Edit', { selectors: ['ul > li:nth-of-type(2) > button'] }),
        scope: { selectors: ['ul > li:nth-of-type(2)'], label: 'Cohen Oslo new Edit' },
      },
      { action: 'fill', selectors: ['input'], value: 'active' },
    ],
  );
  // The error names both possibilities, a row that is gone and one that says something else, as
  // the words alone can't tell which of the two has happened.
  if (isThere) await replay();
  else await expect(replay()).rejects.toThrow('or says something else now');
  expect(await page.locator('#out').textContent()).toBe(isThere ? 'Done' : '');
});

// The number in the cell is what changes from day to day, so neither it nor the position can
// identify the cell. The name at the head of its row does: "Team 1 7" was recorded first and now
// stands second, as "Team 1" with a 4.
test.each([
  ['is that of the same row', ['Team 2 9', 'Team 1 4'], 'Team 1'],
  ['is left alone where its row is gone', ['Team 2 9', 'Team 3 4'], null],
])('a cell in which another number stands now %s', async (_what, rows, expected) => {
  // Splits the last number off into a cell of its own: "Team 2 9" becomes "Team 2<td>9". The "$"
  // keeps the 2 in the name of the team where it is.
  const cells = rows.map((row) => row.replace(/ (\d)$/, '<td>$1'));
  const { page } = await openReplay(`<table><tr><td>${cells.join('<tr><td>')}</table>`, []);
  const found = await recordedElementLocator(page, {
    ...{ action: 'click', label: '7', control: { tag: 'td' } },
    selectors: ['table > tbody > tr:nth-of-type(1) > td:nth-of-type(2)'],
    scope: { selectors: ['table > tbody > tr:nth-of-type(1)'], label: 'Team 1 7' },
  });
  // The cell before the found one holds the name of the team. `found &&` passes the null on, which
  // is what the second row expects.
  const name = found && (await found.evaluate((cell) => cell.previousElementSibling?.textContent));
  expect(name).toBe(expected);
});

// Recorded was "Toner black 5 left". With "Paper" beside it, the toner row is recognised although
// it now says 6. Beside another toner row the numbers may be what tells them apart, and a row that
// stands alone offers nothing to compare with, so both are left.
test.each([
  ['with another count is the same', ['Paper 106 left', 'Toner black 6 left'], true],
  ['whose number is its name is left alone', ['Toner black 4 left', 'Toner black 6 left'], false],
  ['that stands alone is left alone', ['Toner black 6 left'], false],
])('a row %s', async (_which, rows, isThere) => {
  const { page } = await openReplay(
    `<table>${rows.map((row) => `<tr><td>${row}</td><td><button>Show</button></td></tr>`).join('')}</table>`,
    [],
  );
  // The first selector points at the first row, which in the first case is the one for paper. A
  // result must therefore come from the words and not from the path.
  const found = await recordedElementLocator(page, {
    ...click('Show', { selectors: ['tr:nth-of-type(1) > td > button'], control: { tag: 'button' } }),
    scope: { selectors: ['tr:nth-of-type(1)'], label: 'Toner black 5 left Show' },
    beside: { look: 'submit Show', words: 'Toner black 5 left', place: 0, among: 1 },
  });
  // `textContent` puts nothing between two cells, hence "leftShow" in one word.
  expect(found && (await found.evaluate((button) => button.closest('tr')?.textContent))).toBe(
    isThere ? 'Toner black 6 leftShow' : null,
  );
});

// While the calendar is open, the label of the second field reads "End January 1 2 3" instead of
// "End". What lies in a dialog inside the label must not count as a part of the name.
test('a field is the same one while a calendar is open in its label', async () => {
  const { page } = await openReplay(
    '<label>Start <input></label><label>End <input><b role="dialog">January <i role="grid">1 2 3</i></b></label>',
    [],
  );
  // The path of the first field comes first on purpose. Whoever stopped at the first match would
  // return "Start", and the check below would fail.
  const selectors = ['label:nth-of-type(1) > input', 'label:nth-of-type(2) > input'];
  const found = await recordedElementLocator(page, { action: 'fill', label: 'End', selectors });
  expect(await found?.evaluate((one) => one.parentElement?.textContent)).toContain('End');
});

// All the buttons say "Add", so `beside` has to tell them apart by the word "Coffee" in their
// card. Where two cards carry that word there is no telling which was meant, and nothing is
// clicked.
test.each([
  ['is used where it stands now', ['Green tea', 'Coffee', 'Cocoa'], true],
  ['is used where it is the last', ['Coffee'], true],
  ['is not taken for another', ['Green tea', 'Cocoa'], false],
  ['is not taken for the only other', ['Green tea'], false],
  ['is left alone where two have its name', ['Coffee', 'Coffee'], false],
])('the button of a card %s', async (_what, names, isThere) => {
  // Adds to the text instead of replacing it, so a second click or one on the wrong card can't be
  // hidden by the right one. "Done Coffee" means one click on one card.
  const cards = names.map(
    (name) =>
      `<div class="card"><h3>${name}</h3><p>€5</p><button onclick="out.textContent += 'Done ${name}'">Add</button></div>`,
  );
  // The first selector leads to whichever card stands first now, and plain "button" matches all of
  // them. Both find something in each case, so the refusals can't come from selectors that fail.
  const { replay, page } = await openReplay(`<main>${cards.join('')}</main>${OUT}`, [
    click('Add', {
      selectors: ['main > div:nth-of-type(1) > button', 'button'],
      control: { tag: 'button', inputType: 'submit' },
      beside: { look: 'submit Add', words: 'Coffee', place: 0, among: 1 },
    }),
  ]);
  if (isThere) await replay();
  else await expect(replay()).rejects.toThrow('is no longer on this page');
  expect(await page.locator('#out').textContent()).toBe(isThere ? 'Done Coffee' : '');
});

// A list has no name here but the words of its row. "Coffee €9.9" is still recognised as "Coffee
// €10.4" in another place, because "Coffee" is left; for two rows called "Seat" the price was the
// only difference, and "€12" matches neither.
test.each([
  [
    'is that of the same row after its price has changed',
    ['Tea €4', 'Coffee €9.9'],
    ['Coffee €10.4', 'Tea €4'],
    0,
  ],
  ['is not taken for that of another price', ['Seat €4', 'Seat €9'], ['Seat €4', 'Seat €12'], null],
])('a list in a row %s', async (_what, recorded, now, expected) => {
  const rowsOf = (names: string[]) =>
    `<table>${names.map((name) => `<tr><td>${name}<td><select><option>1<option>2</select>`).join('')}</table>`;
  const { page } = await openReplay(rowsOf(recorded), []);
  // A piece of page code as text, which is put into the next expression twice: as the set of
  // similar elements and, with an index, as the one that is to be told apart from them.
  const lists = '[...document.querySelectorAll("select")]';
  // tellApart is turned into its source and run in the page, as the recorder would note it,
  // instead of writing its result by hand. This works because the function needs nothing from
  // outside its own body.
  const beside = await page.evaluate<RecordedBeside>(`(${tellApart})(${lists}, ${lists}[1])`);
  // Replaces the content in the same document, so that the description from before meets a page
  // that has changed since.
  await page.locator('body').evaluate((body, rows) => (body.innerHTML = rows), rowsOf(now));
  const found = await recordedElementLocator(page, { action: 'select', control: { tag: 'select' }, beside });
  // `rowIndex` of the second row is 1 and of the first 0, so `?? null` is needed here: `||` would
  // turn a right answer in the first row into null.
  expect((await found?.evaluate((list) => list.closest('tr')?.rowIndex)) ?? null).toBe(expected);
});

/**
 * Neither of the two has a text, a label or a title. Whatever names them has to come from the
 * words around them.
 */
const SWITCH = '<button class="switch" aria-pressed="false"><b></b></button>';
const BOX = '<input type="checkbox">';
// The state "Off" or "On" beside a switch is no part of its name, as it changes with each use.
// Where a second box has come into the row or the text, the words no longer belong to one box
// alone, and null is the right answer.
test.each([
  ['where another one stands above it now', `<p>News ${SWITCH}`, `<p>Public ${SWITCH}<p>News ${SWITCH}`, 1],
  ['not where another one has taken its place', `<p>News ${SWITCH}`, `<p>Public ${SWITCH}`, null],
  ['where it says how it stands', `<p>News ${SWITCH} Off`, `<p>Public ${SWITCH} Off<p>News ${SWITCH} On`, 1],
  ['in a text', `${BOX} News<br>${BOX} Public`, `${BOX} News<br>${BOX} Public`, 0],
  ['not in a text with others', `${BOX} News<br>${BOX} Public`, `${BOX} Sound<br>${BOX} News`, null],
  [
    'not where its row has got another one before it',
    `<table><tr><td>News<td>${BOX}</table>`,
    `<table><tr><td>News<td>${BOX}<td>${BOX}</table>`,
    null,
  ],
])('a switch without a name is found by the words around it, %s', async (_where, recorded, now, expected) => {
  const { page } = await openReplay(recorded, []);
  const tag = recorded.includes(BOX) ? 'input' : 'button';
  const all = `[...document.querySelectorAll("${tag}")]`;
  // The selectors are weak on purpose: "button.switch" matches each switch, and
  // "input:nth-of-type(1)" stays on the first box of its parent whatever is written beside it. The
  // words noted in `beside` have to decide.
  const step: RecordedStep = {
    ...{ action: tag === 'input' ? 'check' : 'click', checked: true, control: { tag } },
    selectors: tag === 'input' ? ['td:nth-of-type(2) > input', 'input:nth-of-type(1)'] : ['button.switch'],
    beside: await page.evaluate<RecordedBeside>(`(${tellApart})(${all}, ${all}[0], true)`),
  };
  await page.locator('body').evaluate((body, markup) => (body.innerHTML = markup), now);
  const found = await recordedElementLocator(page, step);
  // The place is counted among the elements with the same tag. In the first row the recorded
  // switch has moved from 0 to 1, because one for "Public" now stands above it.
  const place =
    found &&
    (await found.evaluate((one) => [...one.ownerDocument.querySelectorAll(one.localName)].indexOf(one)));
  expect(place).toBe(expected);
});

// Nothing was noted beside these elements, as there was nothing to tell them apart from. When two
// appear, the recording can't say which one is meant, so the first is no better a guess than the
// second.
test.each([
  [
    'a switch without a name',
    { action: 'check', checked: true, control: { tag: 'input', inputType: 'checkbox' } },
    BOX,
  ],
  [
    'a button',
    { action: 'click', label: 'Add', role: 'button', control: { tag: 'button' } },
    '<button>Add</button>',
  ],
] as const)('%s that was the only one is left alone once there are several', async (_what, step, markup) => {
  const { page } = await openReplay(`<div>${markup}</div>`, []);
  const wanted = { ...step, selectors: [`div > ${step.control.tag}`, `body > div > ${step.control.tag}`] };
  // Shows first that the element is found while it is alone. Without this the null at the end
  // could just as well come from a selector that never worked.
  expect(await recordedElementLocator(page, wanted)).not.toBeNull();
  // The same block twice, so each selector now matches two elements and the label fits both.
  await page
    .locator('body')
    .evaluate((body, more) => (body.innerHTML = more), `<div>${markup}</div>`.repeat(2));
  expect(await recordedElementLocator(page, wanted)).toBeNull();
});

/**
 * The name is in `aria-label`, and the visible text is a mere "+". A card has to be recognised by
 * its own words, as the button says nothing about it.
 */
const ADD = '<button class="add" aria-label="Add to cart">+</button>';
const cardsOf = (...cards: string[]) =>
  `<main>${cards.map((card) => `<div class="card">${card}</div>`).join('')}</main>`;
// Recorded was one button, on the card for the blue mug. The third row is the tempting one: price,
// date, count and position are all as before, but the card is now the red one. The second row has
// the opposite: everything but the name has changed.
test.each([
  [
    'is used where it stands now',
    `<b>Red mug</b> €8 ${ADD}`,
    `<b>Blue mug</b> €12 by 12 March, 1 review ${ADD}`,
    1,
  ],
  [
    'is used once its price, date and count are others',
    `<b>Blue mug</b> €9.50 by 3 May, 12 reviews ${ADD}`,
    '<b>Red mug</b> Sold out',
    0,
  ],
  [
    'is not taken for that of the card in its place',
    `<b>Red mug</b> €12 by 12 March, 1 review ${ADD}`,
    '<b>Blue mug</b> Sold out',
    null,
  ],
])('the button of a card that was the only one %s', async (_what, first, second, expected) => {
  const { page } = await openReplay(
    cardsOf(`<b>Blue mug</b> €12 by 12 March, 1 review ${ADD}`, '<b>Red mug</b> Sold out'),
    [],
  );
  const all = '[...document.querySelectorAll("button")]';
  // All three selectors are honest ones that a recorder could note, and each of them matches the
  // single button that is left. That is why a match alone proves nothing once the other mug is the
  // one for sale.
  const step: RecordedStep = {
    ...click('Add to cart', { control: { tag: 'button', inputType: 'submit' } }),
    selectors: ['button.add', 'button[aria-label="Add to cart"]', 'main > div:nth-of-type(1) > button'],
    beside: await page.evaluate<RecordedBeside>(`(${tellApart})(${all}, ${all}[0], true)`),
  };
  await page.locator('body').evaluate((body, markup) => (body.innerHTML = markup), cardsOf(first, second));
  const found = await recordedElementLocator(page, step);
  // Gives the position of the card among the children of `main`, and so tells which mug the button
  // belongs to rather than which button it is.
  const place =
    found &&
    (await found.evaluate((one) =>
      [...(one.closest('main')?.children ?? [])].indexOf(one.parentElement as Element),
    ));
  expect(place).toBe(expected);
});

// The path says that the component was the first of exactly two. With three of them the first is
// the third from the end, nothing matches, and picking one would be a guess.
test.each([
  ['is the one in the same component', 2, 0],
  ['is left alone once there are more of those', 3, null],
])('a button in a component that stands several times on the page %s', async (_what, count, expected) => {
  // The button lies in an open shadow root, so it isn't in the document's own tree. A selector
  // from Playwright reaches into open shadow roots, and the blank before "span.more" relies on
  // that.
  const { page } = await openReplay(
    `<main>${'<x-count></x-count>'.repeat(count)}</main><script>for (const one of document.querySelectorAll('x-count'))
      one.attachShadow({ mode: 'open' }).innerHTML = '<p><span class="more">b</span></p>'</script>`,
    [],
  );
  const found = await recordedElementLocator(page, {
    ...{ action: 'click', label: 'b', control: { tag: 'span' } },
    selectors: ['main > x-count:nth-of-type(1):nth-last-of-type(2) span.more'],
  });
  const all = page.locator('x-count span');
  // Asks for each button whether it and the found one are the same element: `and` matches what
  // both locators match, so the count is 1 for that button and 0 for the others.
  const places = await Promise.all(
    (await all.all()).map(async (one) => found && (await found.and(one).count())),
  );
  // Keeps a null as it is. Without the check on `found` the list would hold nulls, and `indexOf`
  // would answer -1.
  expect(found && places.indexOf(1)).toBe(expected);
});

// The words of the card and its button are both inside a shadow root, and the `x-card` around it
// is the border of the card. No selector is given, so label, tag and the word "Rice" have to be
// enough.
test('the button of a card that is an element of its own is found by the words of that', async () => {
  const { page } = await openReplay(
    `<main><x-card>Soup</x-card><x-card>Rice</x-card></main><script>for (const card of document.querySelectorAll('x-card'))
      card.attachShadow({ mode: 'open' }).innerHTML = '<h3>' + card.textContent + '</h3><button>Pick</button>'</script>`,
    [],
  );
  const beside = { look: 'submit Pick', words: 'Rice', place: 0, among: 1 };
  const found = await recordedElementLocator(page, { label: 'Pick', control: { tag: 'button' }, beside });
  expect(await found?.evaluate((one) => one.previousElementSibling?.textContent)).toBe('Rice');
});

// After the list has doubled, the recorded path leads to the first "Bread", which may well be the
// older entry. Two entries say the same, so the box must not be ticked for either of them, even
// though path, row and kind of control all fit.
test.each([
  ['beside others', ['Tea', 'Bread'], 2],
  ['when it was the only one', ['Bread'], 1],
])(
  'the box of an entry, recorded %s, is not taken for that of an older one that says the same',
  async (_, names, place) => {
    const entries = (names: string[]) =>
      `<ul>${names.map((name) => `<li><input type="checkbox"><b>${name}</b></li>`).join('')}</ul>`;
    // `place` is where "Bread" stood in the list, counted from 1. A note on its neighbours exists
    // only where there were any, just as for a recording that was made with a single entry.
    const step: RecordedStep = {
      ...{ action: 'check', checked: true, selectors: [`ul > li:nth-of-type(${place}) > input`] },
      ...{
        control: { tag: 'input', inputType: 'checkbox' },
        scope: { selectors: [`ul > li:nth-of-type(${place})`], label: 'Bread' },
      },
      ...(names.length > 1 && { beside: { look: 'checkbox', words: 'Bread', place: 0, among: 1 } }),
    };
    const { page } = await openReplay(entries(names), []);
    expect(await recordedElementLocator(page, step)).not.toBeNull();
    // For "Tea, Bread" this gives Tea, Bread, Tea, Bread: the path to the second entry still
    // matches, and now there is another "Bread" in the fourth place.
    await page.setContent(entries([...names, ...names]));
    expect(await recordedElementLocator(page, step)).toBeNull();
  },
);

// A Playwright locator looks for its element anew at each use. If the one returned here rested on
// the hint "Where?", it would find nothing once that is gone, so the words may help to find the
// field but not to hold it.
test('a field stays the same one when typing takes away the hint before it', async () => {
  const { page } = await openReplay(
    '<main><div><i>Who?</i><input id="who"></div><div><i>Where?</i><input id="where"></div></main>',
    [],
  );
  const beside = { look: 'text', words: 'Where?', place: 0, among: 1 };
  const found = await recordedElementLocator(page, { role: 'textbox', control: { tag: 'input' }, beside });
  // Removes both hints, as a page does when something has been typed. The locator was made before
  // and is used after this.
  await page.locator('i').evaluateAll((hints) => {
    for (const hint of hints) hint.remove();
  });
  expect(await found?.getAttribute('id')).toBe('where');
});

// The same danger for a locator that counts: if it held the entry by its number among all `div`s,
// the two that are drawn earlier in the document would shift it by two, and it would no longer
// lead to "Bo".
test('an entry that was found stays the same one while its list draws more before it', async () => {
  const entries = ['Ann', 'Bo', 'Cy'].map((name) => `<div title="${name}"><div>${name}</div></div>`);
  const { page } = await openReplay(`<p id="copy"></p><section>${entries.join('')}</section>`, []);
  const beside = { look: 'Bo', words: 'Ann Cy', place: 0, among: 1 };
  const found = await recordedElementLocator(page, { label: 'Bo', control: { tag: 'div' }, beside });
  await page.locator('#copy').evaluate((copy) => (copy.innerHTML = '<div></div><div></div>'));
  expect(await found?.textContent()).toBe('Bo');
});

// Each link says "Edit", and the recorded one belonged to "Bernd" in the first row. What follows
// decides how strict to be: where a number is filled in, the entry must be the same one, while a
// workflow that merely opens and reads may take the first row of today.
test.each([
  ['the link that leads to the same entry is used', ['Anna', 'Bernd'], true, 'Bernd'],
  ['the link that leads to another entry is left alone', ['Carla', 'Doris'], true, ''],
  ['one who only reads gets what is there now', ['Carla', 'Doris'], false, 'Carla'],
])('where the rows of a list have moved, %s', async (_what, names, isFilledIn, opened) => {
  // The page learns which entry was opened from `window.name`, which the click on the link sets.
  // An arrival by any other way would not show the name of that entry.
  const form = tabs.serve(
    '<h1></h1><input><script>document.querySelector("h1").textContent = "Done " + name</script>',
  );
  const rows = names.map(
    (name) => `<tr><td>${name}<td><a href="${form}#${name}" onclick="window.name = '${name}'">Edit</a>`,
  );
  // The last step is the only difference between a workflow that writes and one that reads. The
  // address in the step before it names "Bernd", which is what a link can be compared with.
  const { replay, page } = await openReplay(`<table>${rows.join('')}</table>`, [
    {
      ...click('Edit', { role: 'link', selectors: ['tr:nth-of-type(1) > td:nth-of-type(2) > a'] }),
      scope: { selectors: ['tr:nth-of-type(1)'], label: 'Bernd Edit' },
    },
    { action: 'goto', url: `${form}#Bernd` },
    ...(isFilledIn ? [{ action: 'fill', selector: 'input', value: '030 123' } as const] : []),
  ]);
  // The run is allowed to fail here, as leaving a wrong entry alone ends in an error. What counts
  // is which page was opened in the end.
  await replay().catch(() => {});
  // The list has no `h1`, so an empty array means that no entry was opened at all.
  expect(await page.locator('h1').allTextContents()).toEqual(opened ? [`Done ${opened}`] : []);
});

// A cookie banner appears on some days and not on others, so its button may be missing without
// harm. An ordinary choice may not: going on without the gift wrapping would give another result
// than the recorded one.
test.each([
  ['Accept all cookies', true],
  ['Gift wrapping', false],
])('without a button “%s”, the rest is done: %s', async (name, isDispensable) => {
  const { replay, page } = await openReplay('<input id="name">', [
    click(name, { control: { tag: 'button', inputType: 'button' } }),
    { action: 'fill', selector: '#name', value: 'Done' },
  ]);
  if (isDispensable) expect(await replay()).toMatchObject({ stepCount: 1, adaptiveAttemptCount: 0 });
  else await expect(replay()).rejects.toThrow('is no longer on this page');
  // Also shows that the refusal comes in time: the field after the missing button is still empty.
  expect(await page.inputValue('#name')).toBe(isDispensable ? 'Done' : '');
});

// In the first row both buttons are gone, but the missing banner explains nothing, so the message
// should name "Search". Where the banner's button was the last step, there is no later one to
// blame, and it is named itself.
test.each([
  ['the next one, once only a banner’s button is gone too', 'Search', [click('Accept all'), click('Search')]],
  ['the button itself, where it was the last one', 'Accept', [click('Accept')]],
])('of controls that are gone, a failed run names %s', async (_which, named, steps) => {
  const { replay } = await openReplay('<h1>News</h1>', steps);
  await expect(replay()).rejects.toThrow(`“${named}” is no longer on this page`);
});

// The entry ignores a click within 400 ms of the last letter, like a list that is still being
// narrowed down. It passes because the pause after typing is 600 ms, which openReplay leaves at
// its full length.
test('an entry of a list that follows the typing is chosen once the list has done so', async () => {
  const { replay } = await openReplay(
    `<input id="guest" oninput="typedAt = performance.now()"><b id="entry" role="option"
     onclick="if (performance.now() - typedAt > 400) out.textContent = 'Done'">Anna Berg</b>${OUT}`,
    [
      { action: 'fill', selectors: ['#guest'], value: 'berg' },
      { action: 'click', selectors: ['#entry'], role: 'option', label: 'Anna Berg' },
    ],
  );
  expect(await replay()).toMatchObject({ completed: true });
});

const NAMES = ['Anna', 'Bruno'];
/**
 * Builds the whole list anew from its names, which throws away each tick and puts each number back
 * to 40. An entry that was made too early is thus undone and not merely delayed.
 */
const redraw = `list.innerHTML = all.filter((name) => name.includes(who.value)).map((name) =>
  '<p>' + name + ' <input type="checkbox" aria-label="' + name + '"><input class="' + name + '" value="40"></p>').join('')`;

// Three causes for a late load: a click, a timer after typing, and the page itself. In the third
// row the recorded button "Got it" doesn't exist, so the replay has to wait although no step of
// its own has asked for anything.
test.each<[string, string, RecordedStep]>([
  ['a click', `<button onclick="load()">Low</button><input id="who">`, click('Low')],
  [
    'a moment after the typing',
    '<input id="who" oninput="setTimeout(load, 300)">',
    { action: 'fill', selectors: ['#who'], value: 'Bruno' },
  ],
  ['the page itself', '<input id="who"><script>onload = () => load()</script>', click('Got it')],
])('what is entered in a list that is loaded by %s stays there', async (_how, control, first) => {
  // The answer takes 900 ms. That is longer than the first pause after a click or a typed text, so
  // only somebody who watches the traffic of the page, as comeToRest does, waits long enough.
  const late = tabs.serve((_request, response) => {
    setTimeout(() => response.end(JSON.stringify(NAMES)), 900);
  });
  // The list is drawn at once with the same names and again when the answer comes. The boxes can
  // therefore be found and ticked too early, and no missing element holds the replay up.
  const { replay, page } = await openReplay(
    `<script>async function load() { draw(await (await fetch('${late}')).json()); title = 'Done'; }
     function draw(all) { ${redraw} }</script>${control}<div id="list"></div><p>Done</p>
     <script>draw(${JSON.stringify(NAMES)})</script>`,
    [
      first,
      { action: 'check', selectors: ['[aria-label="Bruno"]'], label: 'Bruno', checked: true },
      { action: 'fill', selectors: ['.Bruno'], value: '25' },
    ],
  );
  await replay({ startsAnew: true });
  // Both values are checked, since the redraw could fall between the tick and the number and undo
  // just one of them.
  expect([await page.isChecked('[aria-label="Bruno"]'), await page.inputValue('.Bruno')]).toEqual([
    true,
    '25',
  ]);
});

// A text field fires `change` when it is left, so the last one would never be saved if the replay
// simply ended in it. Where a step that sends is held back, leaving the field could already send
// something, and "c3 " must be missing.
test.each([
  ['each is left', [], 'a2 b1 c3 '],
  [
    'the last is not left where something is held back',
    [click('Send', { control: { submit: true } })],
    'a2 b1 ',
  ],
])('of fields that save themselves %s', async (_what, more, saved) => {
  // Writes id and value of whatever was saved, so the text on the page is a record in the order of
  // saving: "a2 b1 " means that two fields were saved and the third was not.
  const saves = `onchange="out.textContent += id + value + ' '"`;
  const { replay, page } = await openReplay(
    `<input id="a" ${saves}><select id="b" ${saves}><option>0<option>1</select><input id="c" ${saves}>
     <button>Send</button><p>Done</p>${OUT}`,
    [
      { action: 'fill', selectors: ['#a'], value: '2' },
      { action: 'select', selectors: ['#b'], value: '1' },
      { action: 'fill', selectors: ['#c'], value: '3' },
      ...more,
    ],
  );
  await replay();
  expect(await page.locator('#out').textContent()).toBe(saved);
});

// After the field is left, its value is no longer what was typed: it is empty in the first row and
// "€ 25.00" instead of "25" in the second. Neither may be mistaken for a page that has set the
// value back.
test.each([
  ['takes its text when it is left', 'Milk', '', "out.textContent = value; value = ''"],
  ['shows a price in its own form, as after the last run', '25', '€ 25.00', "value = '€ 25.00'"],
])('a field that %s has not lost it', async (_what, value, before, onLeave) => {
  const { replay } = await openReplay(
    `<input id="a" value="${before}" onchange="${onLeave}"><p>Done</p>${OUT}`,
    [{ action: 'fill', selectors: ['#a'], value, control: { tag: 'input' } }],
  );
  expect(await replay()).toMatchObject({ completed: true });
});

// In a time field the arrow keys change the part that has the focus. The fill has already entered
// the whole time, so repeating the recorded keys after it would turn 21:30 into something else.
test('keys that lead from part to part of a time leave it as it was entered', async () => {
  const target = { selectors: ['#at'], control: { tag: 'input', inputType: 'time' } };
  const { replay, page } = await openReplay('<input id="at" type="time"><p>Done</p>', [
    { action: 'fill', ...target, value: '21:30' },
    { action: 'press', ...target, key: 'Tab' },
    { action: 'press', ...target, key: 'ArrowDown' },
  ]);
  await replay();
  expect(await page.inputValue('#at')).toBe('21:30');
});

// With `isInUse` the page was there before the replay. Reloading is fine as long as what stands in
// it came from a replay, and becomes a loss as soon as the person has typed something.
test('on a page that was open before it begins anew, and not at all once the person has written there', async () => {
  let loads = 0;
  const { replay, page } = await openReplay(
    (_request, response) => {
      // Counts the loads on the server, which shows whether the page really began anew. The script
      // asks before leaving, so a careless reload would open a dialog.
      loads++;
      response.end(`<!doctype html><input id="a"><p>Done</p>
        <script>addEventListener('beforeunload', (event) => event.preventDefault())</script>`);
    },
    [{ action: 'fill', selectors: ['#a'], value: '5' }],
  );
  // Dismissing means staying on the page. The dialog must not appear in the first place, and
  // should it do so, the answer keeps the reload from passing unnoticed.
  const asked = vi.fn((dialog: Dialog) => void dialog.dismiss());
  page.on('dialog', asked);
  await replay({ isInUse: true });
  await replay({ isInUse: true });
  expect(asked).not.toHaveBeenCalled();
  // One load for opening the tab and one for each of the two replays make 3, and the field holds
  // "5" from the second.
  expect([loads, await page.inputValue('#a')]).toEqual([3, '5']);
  // "End" only moves the caret, and the 6 goes behind the 5. The replay has to tell this "56",
  // which the person has a part in, from the "5" that it wrote itself.
  await page.locator('#a').press('End');
  await page.keyboard.type('6');
  await expect(replay({ isInUse: true })).rejects.toThrow('would be lost');
  // Still 3 loads: the refusal comes before the page is touched.
  expect([loads, await page.inputValue('#a')]).toEqual([3, '56']);
});

// A text with an account number in it isn't kept in the recording, so the replay can't write the
// letter. Running the test on the open page would wipe what the person has there and put nothing
// in its place.
test('the test of a recording leaves a letter on its page that was not kept for the number in it', async () => {
  const { replay, page } = await openReplay('<textarea id="a"></textarea><input id="b"><p>Done</p>', [
    { action: 'fill', selectors: ['#a'], value: 'Please pay to DE89 3704 0044 0532 0130 00' },
    { action: 'fill', selectors: ['#b'], value: 'Welcome' },
  ]);
  await page.locator('#a').pressSequentially('Please pay');
  // Counted before the replay, so that the last check can tell whether a page that was opened for
  // it is still around.
  const open = page.context().pages().length;
  // The answer has to admit that something was left out and why, since "Welcome" alone doesn't
  // make the form complete.
  expect(await replay({ startsAnew: true })).toMatchObject({
    answer: expect.stringMatching(/filled in, but for what isn’t kept.* nor any text with one in it/),
  });
  expect(await page.inputValue('#a')).toBe('Please pay');
  // Polled, because a page may take a moment to close after the replay has returned.
  await expect.poll(() => page.context().pages().length).toBe(open);
});

test('whoever stays on a page with something unsent is told that nothing was done, and no AI goes on there', async () => {
  const markup = `<input id="a"><p>Done</p><script>addEventListener('beforeunload', (event) => event.preventDefault())</script>`;
  const { replay, page, view, ai } = await openReplay(markup, [
    { action: 'fill', selectors: ['#a'], value: '5' },
  ]);
  await page.locator('#a').press('7');
  // Plays the person who answers the question before leaving with "stay". The replay can't begin
  // on a fresh page then, and must neither fill in the old one nor let a recovery try.
  view.answerLeave(() => 'stay');
  await expect(replay({ startsAnew: true })).rejects.toThrow('You stayed on the page');
  expect(await page.inputValue('#a')).toBe('7');
  expect(ai.planSandboxedBrowserSteps).not.toHaveBeenCalled();
});

test('a tab that is just going to the first page by itself gets there', async () => {
  let loads = 0;
  // The type has to be written out, as `first` is used in its own initializer. The handler also
  // uses `view`, which is declared further down; that works because no request comes before the
  // replay runs.
  const first: string = tabs.serve((_request, response) => {
    // This takes the place of the replay's own way there, which gets no answer.
    if (++loads === 1) void view.load(first);
    else response.end(`<!doctype html><button ${SAYS_DONE}>Go</button>${OUT}`);
  });
  // The tab opens empty, and the recording begins with the opening of `first`. That first request
  // starts a second load of the same address and gets no answer itself, so the replay sees its own
  // navigation interrupted.
  const { replay, view } = await openReplay('', [{ action: 'goto', url: first }, click('Go')]);
  // The interrupted navigation counts as done, since the tab arrives at the wanted address all the
  // same: one step for opening and one for the click.
  expect(await replay()).toMatchObject({ url: first, completed: true, stepCount: 2 });
});

// "Done" is put together from two clicks, "Do" after the question was accepted and "ne"
// afterwards. It can only come out if the second click waits for the answer to the first.
test('a question that the page asks is left to the person, however long they take', async () => {
  const { replay, page } = await openReplay(
    `<button onclick="if (confirm('Sure?')) out.textContent = 'Do'">Empty</button><button onclick="out.textContent += 'ne'">Go</button>${OUT}`,
    [click('Empty'), click('Go')],
  );
  // 9000 ms are more than the 7000 that the click itself waits, so the click fails with a timeout
  // first. Then hasAsked finds that the page doesn't answer, and goes on waiting for up to 90
  // seconds.
  page.once('dialog', (dialog) => void setTimeout(() => dialog.accept(), 9000));
  expect(await replay()).toMatchObject({ completed: true, stepCount: 2 });
});

// The page puts 40 back at each input, so "25" never stays. Since "Done" stands on the page from
// the start, asking the verifier would give a wrong success; the replay has to notice this itself
// and stop before it.
test('a value that the page sets back is told, and is not verified', async () => {
  const { replay, ai } = await openReplay('<input id="a" value="40" oninput="value = 40"><p>Done</p>', [
    { action: 'fill', selector: '#a', label: 'Quantity', value: '25', control: { tag: 'input' } },
  ]);
  await expect(replay()).rejects.toThrow('has set “Quantity” back');
  expect(ai.verifyTaskEvidenceWithAI).not.toHaveBeenCalled();
});

// These choices tell nothing about their state, so a replay can't know whether they were made.
// Repeating them is right here, while a step that is recognisably done may be passed over.
test('a choice without a name is made again, also on the page that still shows it', async () => {
  const markup = `<form><i onclick="out.textContent = 'Do'">x</i><b><i onclick="out.textContent += 'ne'">x</i></b>
    <input id="next"></form>${OUT}`;
  // The control has a form around it but no label and no `checked`, which is what makes it a
  // choice without a name.
  const choose = (selector: string): RecordedStep => ({
    action: 'click',
    selectors: [selector],
    control: { tag: 'i', formMethod: 'get' },
  });
  const { replay, page } = await openReplay(markup, [
    ...[choose('form > i'), choose('form > b > i')],
    { action: 'fill', selector: '#next', value: 'on' },
  ]);
  // Makes both choices beforehand, so the page says "Done" before the replay begins. A replay that
  // went by this would skip the clicks.
  for (const one of await page.locator('i').all()) await one.click();
  // Opening the page, two clicks and the text make four steps, and none of them is skipped.
  expect(await replay({ startsAnew: true })).toMatchObject({ stepCount: 4, skippedStepCount: 0 });
  expect(await page.locator('#out').innerText()).toBe('Done');
});

// The page holds three things that mustn't reach the AI: the typed "kettle", the selector "#q",
// and the code that stands in the field called "otp".
test('an unchanged outcome needs no AI, which never learns a selector, a typed value or a secret', async () => {
  const markup = `<input id="q" aria-label="Search"><input name="otp" value="424242"><button ${SAYS_DONE}>Find</button>${OUT}`;
  const fill: RecordedStep = { action: 'fill', selector: '#q', label: 'Search', value: 'kettle' };
  const { replay, ai, page, stored, library } = await openReplay(markup, [fill, click('Find')]);
  // The submission is refused by the fake, and that shows up as a reason in the result. The replay
  // itself still counts as done, and so does its run.
  expect(await replay({ submitForReview: true })).toMatchObject({
    workflowSubmission: { submitted: false, reason: 'Offline.' },
  });
  expect((await stored()).runCount).toBe(1);

  // Clears the outcome of the first run, so that "Done" has to be reached again.
  await page.reload();
  // Makes counting the run fail from now on. The person still gets the answer, as a number that
  // wasn't saved doesn't change what was done on the page.
  library.recordWorkflowRun = () => Promise.reject(new Error('The disk is full.'));
  expect(await replay()).toMatchObject({ answer: 'Replayed “Do it”. Looked.' });
  // Each was called once over both replays: the second one reached the same outcome and needed
  // neither the check of its steps nor the verifier.
  expect(
    [ai.analyzeRecordedWorkflowWithAI, ai.verifyTaskEvidenceWithAI].map(({ mock }) => mock.calls.length),
  ).toEqual([1, 1]);
  // The pattern looks for the typed value, the selector and the local address in everything that
  // the check was given.
  expect(JSON.stringify(ai.analyzeRecordedWorkflowWithAI.mock.calls)).not.toMatch(/kettle|#q|127\.0/);
  expect(JSON.stringify(ai.verifyTaskEvidenceWithAI.mock.calls)).not.toContain('424242');
});

// The search field has neither a label nor an `aria-label`. Its placeholder serves as the name for
// the check, which otherwise couldn't tell what "Enter" would set off.
test('who judges the steps knows a search field by what stands in it, where it has no label', async () => {
  const field = {
    ...{ selectors: ['input[placeholder="Search products"]'], role: 'textbox' },
    control: { tag: 'input', inputType: 'text' },
  };
  const { replay, ai } = await openReplay(
    `<input placeholder="Search products" onkeydown="if (event.key === 'Enter') out.textContent = 'Done'">${OUT}`,
    [
      { action: 'fill', value: 'kettle', ...field },
      { action: 'press', key: 'Enter', ...field },
    ],
  );
  await replay();
  const { steps } = ai.analyzeRecordedWorkflowWithAI.mock.lastCall?.[0] ?? {};
  // The first entry is the opening of the page, which was put before the two recorded steps. It is
  // left open here, as only the names of the other two matter.
  expect(steps).toMatchObject([{}, { label: 'Search products' }, { key: 'Enter', label: 'Search products' }]);
});

test('text is typed into the editor in whose frame it was recorded, and is seen there', async () => {
  // Four places could take the text: a field on the page itself and one in each frame. Two frames
  // are written by script and the third has its content in `srcdoc`, so none of them has an
  // address of its own to go by.
  const editors = `<textarea id="main"></textarea><iframe id="one"></iframe><iframe id="two"></iframe>
    <iframe id="three" srcdoc="<body contenteditable>"></iframe><script>for (const { contentDocument: written } of [one, two]) {
    written.open(); written.write('<textarea></textarea>'); written.close(); }</script>`;
  const fill = (frame: string, selector: string, value: string): RecordedStep => ({
    action: 'fill',
    selectors: [selector],
    frame,
    value,
  });
  // The selector "textarea" fits the main page and two frames, so only `frame` leads to the right
  // one. "Done" goes into the third frame, and the outcome is accepted only if what stands in
  // there is read, too.
  const { replay, page } = await openReplay(editors, [
    fill('#two', 'textarea', 'Milk'),
    fill('#three', 'body', 'Done'),
  ]);
  expect(await replay()).toMatchObject({ stepCount: 2, adaptiveAttemptCount: 0 });
  const field = (frame: string) => page.frameLocator(frame).locator('textarea').inputValue();
  // The first two must have stayed empty: these are where a search that ignored the frame, or took
  // the first one, would have written.
  expect([await page.inputValue('#main'), await field('#one'), await field('#two')]).toEqual([
    '',
    '',
    'Milk',
  ]);
});

// The text "Done" exists nowhere but in the field inside the frame. The replay completes only if
// the value of that field is among what the verifier gets.
test('a form in a frame with an address of its own is seen by whoever judges the outcome', async () => {
  const pageUrl = tabs.serve('<input name="why">');
  const { replay } = await openReplay(`<iframe src="${pageUrl}"></iframe>`, [
    { action: 'fill', selectors: ['[name="why"]'], frame: 'iframe', pageUrl, value: 'Done' },
  ]);
  expect(await replay()).toMatchObject({ stepCount: 1, adaptiveAttemptCount: 0 });
});

test('an editor keeps its lines and its bold words', async () => {
  // `preventDefault` on the mouse button keeps focus and caret in the editor, as toolbars do.
  // Without it the click would take the focus away, and "bold" wouldn't apply to what is typed
  // next.
  const editor = `<div id="text" contenteditable></div>
    <script>document.execCommand('defaultParagraphSeparator', false, 'p')</script>
    <button type="button" onmousedown="event.preventDefault()" onclick="document.execCommand('bold')">Bold</button>`;
  const write = (value: string): RecordedStep => ({ action: 'fill', selector: '#text', value });
  // Each fill holds the whole text up to then and not the addition. The last one finds
  // "Done,\nplease " in place, types just "read", and this lands in the bold text that the click
  // has begun. Writing it all anew would lose that.
  const { replay, page } = await openReplay(editor, [
    write('Done,'),
    { action: 'press', selector: '#text', key: 'Enter' },
    write('Done,\n\nplease '),
    click('Bold'),
    write('Done,\n\nplease read'),
  ]);
  expect(await replay()).toMatchObject({ stepCount: 5 });
  const text = page.locator('#text');
  expect([await text.innerText(), await text.locator('b').innerText()]).toEqual([
    'Done,\n\nplease read',
    'read',
  ]);
});

test('what is corrected or pasted in an editor leaves its empty lines and its list', async () => {
  // A text with an empty line, a list and a letter outside the basic plane, which takes two code
  // units in JavaScript. Each of these is lost easily when more is rewritten than has changed.
  const letter = `<div id="text" contenteditable><div>Done Bob,</div><div><br></div><ul><li>Tea 😀</li><li>Milk</li></ul></div>`;
  const write = (value: string): RecordedStep => ({ action: 'fill', selector: '#text', value });
  // Four corrections of the same text: a name at its start, one emoji for another, lines pasted at
  // its end, and some of the breaks taken out again. The two emojis share their first code unit,
  // so the place of the difference must move back by one to keep the pair whole.
  const { replay, page } = await openReplay(letter, [
    write('Done dear Eva,\n\n\nTea 😀\nMilk'),
    write('Done dear Eva,\n\n\nTea 😁\nMilk'),
    write('Done dear Eva,\n\n\nTea 😁\nMilk, please\n\n\n\n\nBob'),
    write('Done dear Eva,\n\n\nTea 😁\nMilk, please\n\n\nBob'),
  ]);
  const text = page.locator('#text');
  expect(await replay()).toMatchObject({ stepCount: 4 });
  // The number of breaks has to be exact, two empty lines in both places. This is the work of
  // restoreEmptyLines, since the comparison before it treats several breaks as one.
  expect(await text.innerText()).toBe('Done dear Eva,\n\n\nTea 😁\nMilk, please\n\n\nBob');
  // The changed line is still an entry of the list, so it was corrected in place.
  expect(await text.locator('li').allInnerTexts()).toEqual(expect.arrayContaining(['Tea 😁']));
});

// The positions leave out blanks: "Done," takes 0 to 5 and "please" 5 to 11. That is why the range
// fits the bold word although the blank before it would shift it by one in the plain text.
test('words are made bold as they were recorded, and a format that is lost is told', async () => {
  const write = (as: string, from: number, to: number): RecordedStep => ({
    action: 'fill',
    selector: '#text',
    value: 'Done, please read',
    formats: [{ as, from, to }],
  });
  const { replay, page } = await openReplay('<div id="text" contenteditable></div>', [write('b', 5, 11)]);
  expect(await replay()).toMatchObject({ answer: expect.not.stringContaining('format') });
  expect(await page.locator('b, strong').innerText()).toBe('please');

  // A link can't be made with a key as bold can, and restoreFormats returns false for it. The text
  // is written all the same, and the answer says what is lacking.
  const linked = await openReplay('<div id="text" contenteditable></div>', [write('link', 5, 11)]);
  expect(await linked.replay()).toMatchObject({ answer: expect.stringContaining('Not all of the text has') });
});

test.each([
  ['a field', '<textarea id="text">Done\nBest week</textarea>'],
  ['an editor', '<div id="text" contenteditable><div>Done</div><div><b>Best</b> week</div></div>'],
])('a line is added to %s in which others have written since', async (_where, markup) => {
  // Nothing was replaced, and the addition lies behind the first 4 characters and reaches the end.
  // From "Done\nRan" this takes "\nRan", which goes behind what stands there today, "Best week"
  // included.
  const change = { start: 4, end: 0, replaced: 0 };
  // The last value contains both lines, since the recording holds the whole text at each step.
  // Written as it is, it would wipe out "Best week", and added blindly it would bring "Ran" in
  // twice.
  const { replay, page } = await openReplay(markup, [
    { action: 'press', selector: '#text', key: 'Enter' },
    { action: 'fill', selector: '#text', value: 'Done\nRan', change },
    { action: 'press', selector: '#text', key: 'Enter' },
    { action: 'fill', selector: '#text', value: 'Done\nRan\n5 km', change },
  ]);
  await replay();
  expect(await page.locator('#text').evaluate(textInField)).toBe('Done\nBest week\nRan\n5 km');
});

// The step replaced something in the middle of a longer text, but the field now says just "Done".
// There is no place to apply the correction to, and a planner could only guess, so it isn't asked.
test('a text is left alone, and nothing else tried, where what was corrected in it is gone', async () => {
  const change = { start: 6, end: 5, replaced: 1 };
  const { replay, page, ai } = await openReplay('<textarea id="text">Done</textarea>', [
    { action: 'fill', selector: '#text', label: 'Notes', value: 'Anna: 6 km\nBo', change },
  ]);
  await expect(replay()).rejects.toThrow('The text in “Notes” is another one');
  expect(await page.inputValue('#text')).toBe('Done');
  expect(ai.planSandboxedBrowserSteps).not.toHaveBeenCalled();
});

// The mark after "Friday" and the line break behind it come from the browser and not from the
// person. `type` cuts both off the end before it compares and writes, so the text ends with its
// last word.
test('what an editor keeps after bold words for the caret adds no line to a text', async () => {
  const { replay, page } = await openReplay('<div id="text" contenteditable></div><p>Done</p>', [
    { action: 'fill', selector: '#text', value: 'Hello all\nParty on Friday\ufeff\n' },
  ]);
  await replay();
  expect(await page.innerText('#text')).toBe('Hello all\nParty on Friday');
});

// The button "Next" opens only when "#b" says "Call me", so the replay waits until the person has
// finished that text. Going on with the recorded "Ring twice" would then overwrite an entry that
// was made a moment ago.
test('what the person writes in a field that is still to be filled in is left alone', async () => {
  const fill = (id: string, value: string): RecordedStep => ({
    ...{ action: 'fill', selector: `#${id}`, label: id, value },
    control: { tag: 'input' },
  });
  const { replay, page, ai } = await openReplay(
    `<input id="a" oninput="if (value === 'Milk') console.log('Your turn')">
     <input id="b" oninput="next.disabled = value !== 'Call me'"><button id="next" disabled>Next</button>`,
    [
      ...[fill('a', 'Tea'), fill('a', 'Milk'), click('Next')],
      { ...fill('b', ''), action: 'click' },
      fill('b', 'Ring twice'),
    ],
  );
  // The page reports when "#a" has got its final value, and that is the cue for the person.
  // Listening begins before the replay, so the cue can't be missed; `void` leaves the typing to
  // run beside it.
  page.once('console', () => void page.locator('#b').pressSequentially('Call me'));
  await expect(replay()).rejects.toThrow('You have changed “b” yourself');
  expect([await page.inputValue('#a'), await page.inputValue('#b')]).toEqual(['Milk', 'Call me']);
  expect(ai.planSandboxedBrowserSteps).not.toHaveBeenCalled();
});

test('what an agent has filled in on the page before is no change of the person, but what they corrected is', async () => {
  const { replay, page } = await openReplay(
    `<input id="a" aria-label="a"><input id="b" aria-label="b"><button ${SAYS_DONE}>Go</button>${OUT}`,
    [
      click('Go'),
      ...['a', 'b'].map((id) => ({ action: 'fill', selector: `#${id}`, label: id, value: 'Tea' }) as const),
    ],
  );
  await watchWriting(page);
  // A span of time in which whatever is written counts as the agent's own. The end is open at
  // first and is set once the agent is done.
  const input = { from: Date.now(), to: Number.POSITIVE_INFINITY, targets: [] };
  // Notes the span as the agent's work on this page. The object stays shared, so setting `to` on
  // it later also closes the span that was noted here.
  workOn(page, 'Order milk', false).ownInputs.push(input);
  for (const id of ['#a', '#b']) await page.fill(id, 'Milk');
  input.to = Date.now();
  // Waits until the clock has moved on by at least a millisecond. Otherwise the next entry could
  // carry the same time as the end of the span and count as the agent's.
  await expect.poll(() => Date.now()).toBeGreaterThan(input.to);
  // Lies after the span, so it is the person's correction. Of the two fields that the agent has
  // filled in, only this one is off limits to the replay.
  await page.fill('#b', 'Oat milk');
  await expect(replay()).rejects.toThrow('You have changed “b” yourself');
  // "#a" was overwritten with the recorded text, as "Milk" there came from the agent. "#b" keeps
  // what the person made of it.
  expect([await page.inputValue('#a'), await page.inputValue('#b')]).toEqual(['Tea', 'Oat milk']);
});

// Three controls that are changed without typing text. In each row the recorded value differs both
// from the start and from what the key makes of it: the slider goes from 0 to 1, for example,
// while "10" was recorded.
test.each([
  ['a list', '<select id="b"><option>Home<option>Office<option>Away</select>', 'ArrowDown', 'select', 'Away'],
  ['a box', '<input id="b" type="checkbox">', 'Space', 'check', false],
  ['a slider', '<input id="b" type="range" value="0">', 'ArrowRight', 'fill', '10'],
] as const)(
  '%s that the person has changed since the start is left as it is',
  async (_, field, key, action, to) => {
    // "Next" stays disabled until the control reports an input. The replay thus can't reach the
    // last step before the person has made the change.
    const { replay, page } = await openReplay(
      `<button onclick="console.log('Your turn')">Begin</button>${field}<button id="next" disabled>Next</button>
     <script>b.oninput = () => { next.disabled = false }</script>`,
      [
        click('Begin'),
        click('Next'),
        {
          action,
          selector: '#b',
          label: 'b',
          ...(action === 'check' ? { checked: to } : { value: to }),
        } as RecordedStep,
      ],
    );
    // Reads value and tick together, so one function serves the list, the box and the slider: for
    // a box the value stays "on" and only the tick changes.
    const now = () => page.locator('#b').evaluate((b: HTMLInputElement) => `${b.value} ${b.checked}`);
    let chosen = '';
    // Notes the state right after the key, which is what has to be there at the end. It doesn't
    // have to be spelled out for each kind of control.
    page.once('console', async () => {
      await page.locator('#b').press(key);
      chosen = await now();
    });
    await expect(replay()).rejects.toThrow('You have changed “b” yourself');
    expect(await now()).toBe(chosen);
  },
);

// Two write at the same time: the person in the letter through `person`, the replay in seven other
// controls. A replay that took the focus, even for a moment, would catch letters of the person in
// its fields.
test('whoever writes in another field goes on there while the page is filled in', async () => {
  const names = ['Name', 'Street', 'Town', 'Country'];
  const fields = names.map((name) => `<input id="${name}">`).join('');
  // The script on the page delays every timer of 0 ms to 25 ms. This widens the gap between one
  // action of the replay and the next, in which a letter could go astray.
  const { replay, page, person } = await openReplay(
    `<button onclick="out.textContent = 'Done'">Begin</button>${OUT}<textarea id="letter"></textarea>${fields}
     <input id="red" type="radio" name="hue"><input id="blue" type="radio" name="hue"><select id="size"><option>S<option>M</select>
     <script>// A busy page comes late to what is to be done next.
       const { setTimeout: later } = window;
       window.setTimeout = (work, ms = 0, ...more) => later(work, ms || 25, ...more);
     </script>`,
    [
      click('Begin'),
      ...names.flatMap((name): RecordedStep[] => {
        // Each field is clicked before it is filled in, as a person does. The click is the step
        // that would move the focus away from the letter.
        const field = { selector: `#${name}`, control: { tag: 'input' } };
        return [
          { action: 'click', ...field },
          { action: 'fill', ...field, value: `My ${name}` },
        ];
      }),
      ...['#red', '#blue'].map((selector): RecordedStep => ({ action: 'check', selector, checked: true })),
      { action: 'select', selector: '#size', value: 'M' },
    ],
  );
  let written = '';
  let isOver = false;
  // Starts once the first click has shown its effect, so the person begins when the replay is
  // already running. The loop then goes on until the replay is over.
  const writing = page.waitForFunction("out.textContent === 'Done'").then(async () => {
    await person.click(page.locator('#letter'));
    while (!isOver) {
      await person.type('Dear all ');
      written += 'Dear all ';
    }
  });
  // `finally` also ends the loop where the replay fails. Otherwise the person would write on
  // forever, and the test would hang instead of showing the error.
  await replay().finally(() => (isOver = true));
  await writing;
  // Compares the letter with everything that was sent to it: one lost letter, or one that landed
  // in another field, breaks the equality.
  const values = () => Promise.all(['letter', ...names, 'size'].map((name) => page.inputValue(`#${name}`)));
  // A busy page is some letters behind.
  await expect.poll(values).toEqual([written, ...names.map((name) => `My ${name}`), 'M']);
  // Both radio buttons belong to one group, so the later one wins. It shows that both were used in
  // their order.
  expect(await page.isChecked('#blue')).toBe(true);
});

// Harder than the test before, as "Enter" goes to whatever has the focus. Here the replay needs
// the focus for the key itself, while the person's letters must still arrive in the letter.
test.each([
  ['a field', '<textarea id="letter"></textarea>'],
  ['an editor', '<div id="letter" contenteditable></div>'],
])('whoever writes in %s loses no letter to a replay that presses keys', async (_, letter) => {
  const control = { tag: 'input' };
  const days = ['Mon', 'Tue', 'Wed', 'Thu', 'Fri'];
  // The page handles "Enter" by moving the day into the list and emptying the field. A key that
  // went elsewhere leaves a gap in the list, and one that came twice leaves an extra blank.
  const { replay, page, person } = await openReplay(
    `<button onclick="out.textContent = 'Done'">Begin</button>${OUT}${letter}
     <input id="day" onkeydown="if (event.key === 'Enter') { days.append(value + ' '); value = '' }"><p id="days"></p>
     <div id="note" contenteditable></div>`,
    [
      click('Begin'),
      ...days.flatMap((value): RecordedStep[] => [
        { action: 'fill', selector: '#day', control, value },
        { action: 'press', selector: '#day', control, key: 'Enter' },
      ]),
      { action: 'fill', selector: '#note', value: 'Call them all back' },
    ],
  );
  let written = '';
  let isOver = false;
  const writing = page.waitForFunction("out.textContent === 'Done'").then(async () => {
    await person.click(page.locator('#letter'));
    while (!isOver) {
      await person.type('Dear all ');
      written += 'Dear all ';
    }
  });
  await replay().finally(() => (isOver = true));
  await writing;
  // Editors put in no-break spaces for some blanks, such as one at the end of a line. They are
  // turned into plain ones, as the comparison is about letters and not about how a blank is kept.
  const text = async (id: string) =>
    (await page.locator(id).evaluate(textInField)).replaceAll('\u00a0', ' ').trim();
  await expect.poll(() => text('#letter')).toBe(written.trim());
  // The five days in order prove that each "Enter" came after its own text. The note is an editor,
  // which is filled in by another path than the input.
  expect([await page.textContent('#days'), await text('#note')]).toEqual([
    `${days.join(' ')} `,
    'Call them all back',
  ]);
});

// Aims at one short moment: the replay has clicked the field and is about to fill it in. If the
// focus stays there, what the person types next goes into the name.
test.each([
  ['a field', '<textarea id="letter"></textarea>'],
  ['an editor', '<div id="letter" contenteditable></div>'],
])(
  'whoever writes in %s goes on there also between a click on another one and its text',
  async (_, letter) => {
    const field = { selector: '#name', control: { tag: 'input' } };
    // Wraps the getter of `value` so that each look takes 200 ms and blocks the page. If the field
    // has the focus at that time, it reports this, which is the cue for the person to go on
    // typing.
    const { replay, page, person } = await openReplay(
      `${letter}<input id="name"><p>Done</p><script>
      // The fill looks at the field first, and a key that comes meanwhile waits until it has.
      const { get, set } = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value');
      Object.defineProperty(document.querySelector('#name'), 'value', {
        set,
        get() {
          if (document.activeElement === this) console.log('Your turn');
          for (const end = performance.now() + 200; performance.now() < end; );
          return get.call(this);
        },
      });
    </script>`,
      [
        { action: 'click', ...field },
        { action: 'fill', ...field, value: 'Ada' },
      ],
    );
    await person.click(page.locator('#letter'));
    await person.type('Dear');
    // The listener is set up before the replay starts. The person types " all" exactly when the
    // other field has the focus, so the letters would go wrong if nobody held them back.
    const writing = page.waitForEvent('console').then(() => person.type(' all'));
    await Promise.all([replay(), writing]);
    const written = ['letter', 'name'].map((id) => page.locator(`#${id}`).evaluate(textInField));
    expect(await Promise.all(written)).toEqual(['Dear all', 'Ada']);
  },
);

// `sensitive` stands in place of a value, so there is nothing to type. The click after it still
// succeeds, and the answer has to say that the replay is complete but for this.
test('a password that was typed is not kept, and the person is told to fill it in', async () => {
  const { replay } = await openReplay(
    `<input id="p" type="password"><button ${SAYS_DONE}>Go</button>${OUT}`,
    [{ action: 'fill', selector: '#p', sensitive: true }, click('Go')],
  );
  expect(await replay()).toMatchObject({ answer: expect.stringContaining('fill them in yourself') });
});

// The page never says "Done", so the verifier turns the outcome down. The error names the likely
// reason, the file that has to be chosen by hand, rather than just saying that nothing was proven.
test('where nothing proves the outcome, the person is told that the choice of a file is not kept', async () => {
  const { replay } = await openReplay(`<input id="f" type="file"><button>Next</button>`, [
    { action: 'fill', selector: '#f', sensitive: true },
    click('Next'),
  ]);
  await expect(replay()).rejects.toThrow('files aren’t kept');
});

test('what was not reached is named beside what was verified', async () => {
  const post = { submit: true, formMethod: 'post' } as const;
  // "Show tea" already brings "Done" to the page, so the outcome could be verified although most
  // of the steps were not reached. The next button is called "Add" and not "Add to basket", and it
  // sends something, so it isn't taken for the recorded one.
  const { replay } = await openReplay(`<button ${SAYS_DONE}>Show tea</button><button>Add</button>${OUT}`, [
    click('Show tea'),
    click('Add to basket', { control: post }),
    { action: 'press', selector: 'button', label: 'Add to basket', key: 'Tab' },
    click('Pay', { scope: { role: 'row', label: 'Tea' } }),
    click('Pay', { scope: { role: 'row', label: 'Milk' } }),
    { action: 'press', selector: '#a', label: 'Code', key: 'Enter' },
    { action: 'fill', selector: '#a', label: 'Code', value: '7' },
  ]);
  // The two buttons have the same name, so their rows are named as well. A list with "Pay" twice
  // would look like a mistake.
  const pays = '“Pay” beside “Tea”, “Pay” beside “Milk”';
  // Pressing "Tab" is missing from the list, as moving on from a control is nothing that the
  // person would have to do later.
  const rest = `Not done: “Add to basket”, ${pays}, pressing Enter in “Code”, filling in “Code” again.`;
  // Accepted and yet not complete: the answer says how far the outcome was verified and then what
  // is left to do.
  expect(await replay()).toMatchObject({
    completed: false,
    answer: `Verified “Do it” up to “Add to basket” on the current page. Looked. ${rest}`,
  });
});

/**
 * Marks a control that has a form around it. It is shared by the steps below that touch the form
 * without filling in a field.
 */
const IN_FORM = { formMethod: 'get' };
// After the last text each of these does something that sends nothing: a key that moves on, a
// click on a plain word, a click in a calendar. The form counts as filled in and ready in all
// three cases.
test.each<[string, RecordedStep[]]>([
  ['a field', [{ action: 'press', selector: '#a', key: 'Tab' }]],
  ['a part of it that is no field', [{ action: 'click', selector: '#b', control: { tag: 'i', ...IN_FORM } }]],
  [
    'a calendar that its field has opened',
    [
      { action: 'click', selector: '#a', control: { tag: 'input', ...IN_FORM } },
      { action: 'click', selector: '#c', control: { tag: 'td' } },
    ],
  ],
])(
  'a form that ends with %s is judged as one that is ready, and the person is told to send it',
  async (_what, last) => {
    const markup = '<form><input id="a"><i id="b">Other</i></form><table><td id="c">12</table><p>Done</p>';
    const { replay, ai } = await openReplay(markup, [
      { action: 'fill', selector: '#a', value: 'Green' },
      ...last,
    ]);
    const rest = 'It is filled in. If it has to be sent, review the open page and do that yourself.';
    expect(await replay()).toMatchObject({ answer: `Verified “Do it” on the current page. Looked. ${rest}` });
    // The verifier is told that approval is still needed. It then judges whether the form is
    // ready, and doesn't miss a confirmation that can't be there yet.
    expect(ai.verifyTaskEvidenceWithAI.mock.calls).toMatchObject([
      [{ evidenceCache: { extractedData: { approvalRequired: true } } }],
    ]);
    // The second run says "Replayed" instead of "Verified", as its outcome matches the one that
    // was accepted before. The hint about sending has to come all the same.
    expect(await replay({ startsAnew: true })).toMatchObject({ answer: `Replayed “Do it”. Looked. ${rest}` });
  },
);

/**
 * In the second and third entry a number stands behind "Hall", once as a count in brackets and
 * once as a price. A count may change without making it another entry, whereas the price tells two
 * halls apart.
 */
const ROOMS = { 1: 'Aula', 2: 'Hall (3)', 3: 'Hall €5' };
// The words count for more than the value, as sites number their entries anew. In the row with "1"
// and "2" the recorded value 1 is at the same time the word of another entry; the right one is the
// entry that says "2".
test.each<[string, object, string[], string | null]>([
  ['whatever its value is now', { 1: 'Bar', 2: 'Aula' }, ['1', 'Aula'], 'Aula'],
  ['not by the value that another one has now', { 1: 'Bar' }, ['1', 'Aula'], null],
  ['not by the value that is the word of another one', { 0: '1', 1: '2' }, ['1', '2'], '2'],
  ['also where more are in it now', { 1: 'Hall (7)' }, ['1', 'Hall (3)'], 'Hall (7)'],
  ['not where only the price told it from others', ROOMS, ['2', 'Hall €9'], null],
  ['also where they have grown', { 1: 'Bar', 2: 'Hall by the sea' }, ['2', 'Hall'], 'Hall by the sea'],
  ['not where another one has grown out of them', { 1: 'Hall by the sea', 2: 'Bar' }, ['2', 'Hall'], null],
  ['not where its number has grown', { 1: 'Hall 1 000' }, ['1', 'Hall 1'], null],
  ['by its value alone where the words were not noted', ROOMS, ['1'], 'Aula'],
])('an entry of a list is chosen by its words, %s', async (_how, entries, [value, name], expected) => {
  // Each key becomes the value and its text the words of an option, so the two can disagree with
  // the recording independently of each other.
  const options = Object.entries(entries).map(([key, words]) => `<option value="${key}">${words}</option>`);
  // A list in a label has its entries there, too. Earlier recordings took those for a part of its name.
  const { replay, page } = await openReplay(
    `<label>Room <select id="a"><option>${options.join('')}</select></label><p>Done</p>`,
    [
      {
        ...{ action: 'select', selectors: ['label > select'], control: { tag: 'select' }, value },
        ...(name ? { label: 'Room', options: [name] } : { label: 'Room Aula Bar' }),
      },
    ],
  );
  if (expected) await replay();
  else await expect(replay()).rejects.toThrow('no longer offers what you chose');
  // An empty option stands first in the list and is selected at the start. An empty text therefore
  // means that nothing was chosen, not even for a moment that the page could have answered.
  expect(await page.locator('#a option:checked').textContent()).toBe(expected ?? '');
});

// The list jumps to "Bar" as soon as it fires `change`. Choosing "Hall" once more would set that
// off, so the right value at the end proves that the list wasn't touched.
test('a list that already stands on what was chosen is left as it is', async () => {
  const { replay, page } = await openReplay(
    `<select id="a" onchange="value = 'Bar'"><option>Bar<option selected>Hall</select><p>Done</p>`,
    [{ action: 'select', selector: '#a', value: 'Hall', options: ['Hall'] }],
  );
  await replay();
  expect(await page.inputValue('#a')).toBe('Hall');
});

test.each<[string, Partial<RecordedStep>, boolean]>([
  ['is told as that, also to the AI', {}, true],
  ['is no business of the AI where it is a secret', { control: { autocomplete: 'cc-exp-month' } }, false],
])('a choice that a list no longer has %s', async (_what, more, isTold) => {
  const { replay, ai } = await openReplay('<select id="a"><option>Greenhouse</option></select>', [
    { action: 'select', selector: '#a', label: 'Room', value: 'Green', ...more },
  ]);
  await expect(replay()).rejects.toThrow('“Room” no longer offers what you chose');
  // The page itself offers "Greenhouse", which the word boundary in the pattern leaves out. A
  // match can thus only be the recorded "Green", which may be told for a room but not for a part
  // of a card.
  expect(/Green\b/.test(JSON.stringify(ai.planSandboxedBrowserSteps.mock.calls))).toBe(isTold);
});

test('who mends a replay sees what stands in the fields, and puts no guess in place of what was typed', async () => {
  // The list offers only "Rough", so choosing "Fine" fails and a recovery begins. By then "Teas"
  // has its text from the replay, while "Code" is still empty.
  const { replay, ai, page } = await openReplay(
    `<label>Teas <input id="a"></label><select id="b"><option>Rough</select><label>Code <input id="c"></label>
     <label>Town <input id="d"></label><input name="otp" value="424242">
     <button onclick="out.textContent = 'Done: ' + [a, c, d].map(({ value }) => value)">Find</button>${OUT}`,
    [
      { action: 'fill', selector: '#a', value: 'green' },
      { action: 'select', selector: '#b', value: 'Fine' },
      { action: 'fill', selector: '#c', value: 'A7' },
      click('Find'),
    ],
  );
  const fill = (label: string, value: string) => ({ op: 'fill_label', label, value });
  const find = { op: 'click_text', text: 'Find' };
  // The planner guesses in two fields whose texts are known, "green tea" for "green" and "1" for
  // "A7", and fills in "Town", which the recording doesn't mention.
  ai.planSandboxedBrowserSteps.mockResolvedValue(
    planOf(fill('Teas', 'green tea'), fill('Code', '1'), fill('Town', 'Ulm'), find),
  );
  expect(await replay()).toMatchObject({ adaptiveStepCount: 4 });
  // The button writes the three values at the moment of the click. The recorded texts won over
  // both guesses, and only "Ulm" was taken from the plan.
  expect(await page.innerText('#out')).toBe('Done: green,A7,Ulm');
  const { page: seen } = ai.planSandboxedBrowserSteps.mock.lastCall?.[0] ?? {};
  // The planner sees the value that stands in the field. Of the other entries only their number is
  // checked here.
  expect(seen).toMatchObject({ formState: [{ label: 'Teas', value: 'green' }, {}, {}, {}] });
  expect(JSON.stringify(seen)).not.toContain('424242');
  // Whoever judges the outcome knows what was not chosen.
  expect(JSON.stringify(ai.verifyTaskEvidenceWithAI.mock.lastCall)).toContain('“Fine”');
});

// "Done" stands on the page from the start, so a verifier would accept it although the single step
// was not done. Nothing but the opening took place, and that proves nothing.
test('nobody is asked to verify anything where at most the page was opened, or to go on where it can’t be', async () => {
  const { replay, page, ai } = await openReplay('<p>Done</p>', [click('Show tea')]);
  await expect(replay()).rejects.toThrow('no longer on this page');
  // Forgets the calls of the first run, in which a recovery may be tried. The verifier is not
  // reset, so its check at the end covers both runs.
  ai.planSandboxedBrowserSteps.mockClear();
  // Makes each request fail, as without a connection. A new start can't load the page then, and a
  // planner couldn't do anything about that.
  await page.route('**/*', (route) => route.abort());
  await expect(replay({ startsAnew: true })).rejects.toThrow('can’t be reached');
  expect(ai.verifyTaskEvidenceWithAI).not.toHaveBeenCalled();
  expect(ai.planSandboxedBrowserSteps).not.toHaveBeenCalled();
});

test('while a busy page does not say what stands in its place, no other choice is taken for the recorded one', async () => {
  await using tab = await tabs.open(`<p><label><input type="radio" id="window">Window</label>
    <label><input type="radio" id="aisle">Aisle</label></p>`);
  // Blocks the page four times for 1.5 seconds with hardly a gap between. A question to the page
  // may run out of time meanwhile, and no answer must not be read as "the label fits".
  await tab.page.evaluate(() => {
    let times = 0;
    setTimeout(function work() {
      for (const end = Date.now() + 1500; Date.now() < end; );
      if (++times < 4) setTimeout(work);
    });
  });
  // The path leads to "Window", the label says "Aisle". If the label can't be read in time, the
  // path alone would pick the wrong seat.
  const found = await recordedElementLocator(tab.page, {
    action: 'check',
    selectors: ['body > p > label:nth-of-type(1) > input'],
    role: 'radio',
    label: 'Aisle',
    control: { tag: 'input', inputType: 'radio' },
  });
  expect(await found?.getAttribute('id')).toBe('aisle');
});

// Both links stand in the recorded place and neither has the recorded label. A headline is a new
// one each day and its place is what was meant, while "Log Out" in the place of "Admin" is simply
// another command.
test.each([
  ['Admin', 'Log Out', null],
  ['Tea prices have doubled', 'Snow in the north on Monday', 'first'],
])(
  'in the place of the link “%s”, which is gone, “%s” is taken for it only in a list of news',
  async (label, now, id) => {
    await using tab = await tabs.open(
      `<nav><a href="/now" id="first">${now}</a> <a href="/help">Help</a></nav>`,
    );
    const found = await recordedElementLocator(tab.page, {
      action: 'click',
      selectors: ['nav > a:nth-of-type(1)'],
      role: 'link',
      label,
      control: { tag: 'a' },
    });
    expect((await found?.getAttribute('id')) ?? null).toBe(id);
  },
);

test.each([
  ['it stands there', 'Plants beside a row of leeks', 'plants'],
  ['another one stands in its place', 'Soup with a lot of leeks', 'soup'],
])(
  'what was written behind an entry is written there alone, also by the AI: %s',
  async (_what, title, id) => {
    // One server plays the whole wiki: an address with "do=edit" gives the form, and any other one
    // a page whose link leads to the form for the same entry.
    const wiki = tabs.serve(({ url = '' }, response) => {
      response.setHeader('content-type', 'text/html');
      response.end(url.includes('do=edit') ? 'Done <input id="text">' : `<a href="${url}&do=edit">Edit</a>`);
    });
    // The label, the address and the text all belong to the entry "plants". In the second case the
    // same place holds the one for "soup", which has an "Edit" of its own, so the steps after it
    // would work there, too.
    const { replay, page, ai } = await openReplay(`<dl><dt><a href="${wiki}?id=${id}">${title}</a></dl>`, [
      click('Plants beside a row of leeks', {
        ...{ role: 'link', control: { tag: 'a' }, selectors: ['dl > dt:nth-of-type(1) > a'] },
      }),
      { action: 'goto', url: `${wiki}?id=plants` },
      click('Edit', { role: 'link' }),
      { action: 'goto', url: `${wiki}?id=plants&do=edit` },
      { action: 'fill', selector: '#text', value: 'Kale' },
    ]);
    // In both cases the planner would open whatever entry stands there, if it is asked. The replay
    // has to compare the address that this leads to with the recorded one.
    ai.planSandboxedBrowserSteps.mockResolvedValueOnce(planOf({ op: 'click_text', text: title }));
    await replay().catch(() => {});
    const fields = await page.locator('#text').all();
    const written = await Promise.all(fields.map((field) => field.inputValue()));
    // For "soup" there must not even be an open form: an empty array means that no field with this
    // id is on the page.
    expect(written).toEqual(id === 'plants' ? ['Kale'] : []);
  },
);

test('an entry that was only hidden is opened once the AI has cleared the way, also from another entry', async () => {
  // The link is there but hidden, so the recorded step fails until "Show all" is clicked. Its
  // `href` is relative and leads from /wiki/start to /wiki/plants.
  const { replay, page, ai } = await openReplay(
    `<button onclick="plants.hidden = false">Show all</button>
    <a id="plants" hidden href="plants" onclick="history.pushState(null, '', href); out.innerHTML = 'Done <input>'; return false">Plants</a>${OUT}`,
    [
      click('Plants', { role: 'link', selectors: ['#plants'] }),
      { action: 'goto', url: `${tabs.site.origin}/wiki/plants` },
      { action: 'fill', selector: 'input', value: 'Kale' },
    ],
    '/wiki/start',
  );
  // Just one plan, which clears the way and doesn't open the entry. That has to be done by the
  // recorded steps, which then go on to the text.
  ai.planSandboxedBrowserSteps.mockResolvedValueOnce(planOf({ op: 'click_text', text: 'Show all' }));
  await replay();
  expect(await page.inputValue('input')).toBe('Kale');
});

// "soup" and "plants" are names of two different entries. 12 and 11 are mere numbers for a draft
// that is made anew each time, so another number is still the same kind of place.
test.each([
  ['/wiki/soup', '/wiki/plants', false],
  ['/drafts/12', '/drafts/11', true],
])('a form at %s is where that at %s was: %s', async (opens, recorded, isThere) => {
  const link = `<a href="${opens}" onclick="history.pushState(null, '', href); return false">Write</a><input>`;
  const { replay, ai } = await openReplay(link + OUT, [
    click('Write', { role: 'link' }),
    { action: 'goto', url: tabs.site.origin + recorded },
    { action: 'fill', selector: 'input', value: 'Kale' },
  ]);
  await replay().catch(() => {});
  // Where the new address counts as the recorded one, it also takes its place as the expected
  // address. Otherwise the recorded one stays, and whoever judges can see the difference.
  expect(ai.verifyTaskEvidenceWithAI.mock.calls[0]?.[0]).toMatchObject({
    evidenceCache: {
      extractedData: {
        reachedExpectedReviewUrl: isThere,
        expectedReviewUrl: tabs.site.origin + (isThere ? opens : recorded),
      },
    },
  });
});

// Neither label is quite "Reports", and both contain the word. "All reports" only adds how many,
// while "Delete reports" leads to an address that does something else.
test.each([
  ['#all', 'All reports', true],
  ['/reports/delete', 'Delete reports', false],
])('a link to %s called “%s” is taken for “Reports”: %s', async (href, label, isTaken) => {
  const { replay, page } = await openReplay(
    `<a href="${href}" onclick="out.textContent = 'Done'; return false">${label}</a>${OUT}`,
    [click('Reports', { role: 'link' }), { action: 'goto', url: `${tabs.site.origin}/reports` }],
  );
  await replay().catch(() => {});
  expect(await page.innerText('#out')).toBe(isTaken ? 'Done' : '');
});

// The address changes without a load, by `pushState`, as in many apps. The recorded goto after the
// click is therefore something to watch for and not an address to open, and "old1234x" no longer
// exists anyway.
test('a navigation that a click causes is watched, with whatever id it now has', async () => {
  const link = `<a href="/orders/new5678x" onclick="history.pushState(null, '', href); out.textContent = 'Done'; return false">Orders</a>`;
  const opened: RecordedStep = { action: 'goto', url: `${tabs.site.origin}/orders/old1234x` };
  const { replay } = await openReplay(link + OUT, [click('Open Orders', { role: 'link' }), opened]);
  expect(await replay()).toMatchObject({ url: `${tabs.site.origin}/orders/new5678x`, stepCount: 2 });
});

test.each([
  ['the newest entry of a list is another one each day', '/invoices/473', '/invoices/471', true],
  ['it may stand directly below the site, where its link leads', '/spring-is-here', '/my-first-post', true],
  ['a page of another kind is told to whoever judges the outcome', '/sorry/473', '/invoices/471', false],
])('%s', async (_what, opens, recorded, isThere) => {
  // In the third case the link promises an invoice and the click leads elsewhere, as with an error
  // page. In the other two the address that opens is the one in the link.
  const href = isThere ? opens : '/invoices/473';
  const link = `<a href="${href}" onclick="history.pushState(null, '', '${opens}'); out.textContent = 'Done'; return false">View</a>`;
  const url = tabs.site.origin + recorded;
  const { replay, ai } = await openReplay(link + OUT, [
    click('View', { role: 'link' }),
    { action: 'goto', url },
  ]);
  await replay();
  // The page says "Done" in every case, so all three are accepted. The difference is in what the
  // verifier is told: a failure is stated as a fact and not left for it to discover.
  expect(ai.verifyTaskEvidenceWithAI.mock.lastCall?.[0]).toMatchObject({
    evidenceCache: {
      extractedData: {
        reachedExpectedReviewUrl: isThere,
        deterministicFailure: isThere ? null : expect.stringContaining('did not open'),
      },
    },
  });
});

// The recording goes to the list, into "Coffee", back to the list and into "Tea". The way back was
// a plain change of address and has no control of its own that could be clicked.
test.each([
  ['', []],
  [', and used something there', [click('More')]],
])('whoever opened the wrong entry first%s goes back from it in the replay, too', async (_what, used) => {
  const url = `${tabs.site.origin}/list`;
  // The part after "#" decides by style alone which paragraph shows, and the links are hidden as
  // long as one does. Without going back, "Tea" can't be clicked at all.
  const { replay } = await openReplay(
    // A script would hear of the new address only after the replay has read the page.
    `<style>p:not(:target), body:has(:target) nav { display: none }</style><button>More</button>
    <nav><a href="#Coffee">Coffee</a> <a href="#Tea">Tea</a></nav><p id="Coffee">Coffee<p id="Tea">Done`,
    [
      { action: 'goto', url },
      click('Coffee', { role: 'link' }),
      { action: 'goto', url: `${url}#Coffee` },
      ...used,
      { action: 'goto', url },
      click('Tea', { role: 'link' }),
      { action: 'goto', url: `${url}#Tea` },
    ],
    '/list',
  );
  expect(await replay()).toMatchObject({ url: `${url}#Tea`, completed: true, adaptiveStepCount: 0 });
});

// The recording is the same in both rows, and only the name of the workflow differs. "Newest post"
// asks for whatever stands first, which is now "Spring"; "Latest news on tea" names its subject,
// so the entry for "Tea" is opened further down.
test.each([
  ['Newest post', 'Spring'],
  ['Latest news on tea', 'Tea'],
])('for “%s” the entry “%s” is opened', async (name, wanted) => {
  const entry = (title: string) =>
    `<article><b>${title}</b> <a href="#${title}" onclick="out.textContent = 'Done'">Read more</a></article>`;
  // The path leads to the first article and the words of the scope to the second. Each of the two
  // would be a valid way to the link, so the name has to decide between them.
  const { replay, page } = await openReplay(
    entry('Spring') + entry('Tea') + OUT,
    [
      click('Read more', {
        selectors: ['body > article:nth-of-type(1) > a'],
        role: 'link',
        scope: { selectors: ['body > article:nth-of-type(1)'], role: 'article', label: 'Tea Read more' },
        control: { tag: 'a' },
      }),
      { action: 'goto', url: `${tabs.site.origin}/list#Tea` },
    ],
    '/list',
    name,
  );
  await replay();
  // Both links write "Done", so only the address shows which one was used.
  expect(new URL(page.url()).hash).toBe(`#${wanted}`);
});

// `tab: 0` tells that the text belongs to the first page, although a second one opened in between.
// That one takes 2500 ms to answer and must not become the place where the text is looked for.
test('what was shown in the first tab after a second had opened is done there, however slow the second is', async () => {
  const letter = '<textarea id="note"></textarea>';
  const url = tabs.serve((_request, response) => void setTimeout(() => response.end('Printed'), 2500));
  const link = `<a href="${url}" target="_blank">Print</a>${letter}`;
  const { replay, page, view } = await openReplay(link, [
    click('Print', { role: 'link' }),
    { action: 'goto', url, tab: 1 },
    { action: 'fill', selector: '#note', value: 'Done', tab: 0 },
  ]);
  const bounds = { x: 0, y: 0, width: 800, height: 600 };
  const options = { window: tabs.window, partition: 'persist:web', visible: true, bounds };
  // Takes in the window that the link opens as a tab of the same browser, with the given size and
  // partition. Without an answer here the second tab of the recording would have no counterpart.
  view.answerWindowOpen(() => ({ action: 'adopt', options, created() {} }));
  expect(await replay()).toMatchObject({ url: page.url(), stepCount: 3 });
  expect(await page.inputValue('#note')).toBe('Done');
});

// A parameter that the recording didn't have, like the page number, and a plain mark after "#"
// don't count. A parameter with another value does, and so does a route after "#/". An id can't be
// replaced by just any word of the same length.
test.each([
  ['https://a.test/list?page=2&tab=open#x', 'https://a.test/list?tab=open', true],
  ['https://a.test/list?tab=closed', 'https://a.test/list?tab=open', false],
  ['https://a.test/p/abcdefgh', 'https://a.test/p/a1b2c3d4', false],
  ['https://a.test/#/all', 'https://a.test/#/active', false],
])('%s is where %s was: %s', (current, recorded, expected) => {
  expect(recordedUrlStateMatches(current, recorded)).toBe(expected);
});

test('it stops before a step that needs approval, and does nothing without the safety check', async () => {
  const markup = `<p>Done</p><button onclick="out.textContent = 'Sent'">Send</button>${OUT}`;
  const { replay, validate, ai, page } = await openReplay(markup, [click('Send')]);
  // The check itself fails now, which is something else than a check that objects. Nothing may be
  // done on the page then, and saving the workflow is refused with a code that allows trying
  // again.
  ai.analyzeRecordedWorkflowWithAI.mockRejectedValue(new Error('Offline.'));
  await expect(validate()).rejects.toMatchObject({
    code: 'WORKFLOW_VALIDATION_UNAVAILABLE',
    retryable: true,
  });
  await expect(replay()).rejects.toThrow('so no browser actions were replayed. Offline.');
  // One step is let through, which is the opening of the page. "Send" is the second, so the replay
  // stops before it, although it would know how to click it.
  ai.analyzeRecordedWorkflowWithAI.mockResolvedValue({ ok: true, data: { safe_step_count: 1 } });
  await expect(replay()).rejects.toThrow('Replay paused before “Send” at step 2');
  expect(await page.locator('#out').innerText()).toBe('');
  // Pausing for approval is no failure to recover from. A planner that was asked here might find
  // another way to send.
  expect(ai.planSandboxedBrowserSteps).not.toHaveBeenCalled();
});

// Filling in is let through by the check and only "Enter" is not. But this field sends its text as
// soon as it is left, as `leaves` tells, so stopping between the two would already send it. Both
// steps are held back together.
test('a field that sends its text when it is left stays empty, and the person is told both things to do', async () => {
  const field = { selectors: ['#a'], label: 'Name', control: { tag: 'input' } };
  const { replay, ai, page } = await openReplay('<input id="a">', [
    { action: 'fill', ...field, value: 'Ada' },
    { action: 'press', ...field, key: 'Enter', leaves: true },
  ]);
  // Two of three steps pass: the opening and the text. That the replay still stops at step 2 and
  // not at step 3 is due to the tie between the last two.
  ai.analyzeRecordedWorkflowWithAI.mockResolvedValue({ ok: true, data: { safe_step_count: 2 } });
  await expect(replay()).rejects.toThrow('before filling in “Name” and pressing Enter at step 2');
  expect(await page.inputValue('#a')).toBe('');
});

// The three links start downloads, and the button asks for something that takes 1500 ms. Judged
// right after the last click, the page would still be empty and one of the files perhaps not there
// yet.
test('the outcome is judged once the site has answered, with the files that came', async () => {
  const late = tabs.serve((_request, response) => void setTimeout(() => response.end('Done'), 1500));
  const file = tabs.serve((_request, response) => {
    response.setHeader('content-disposition', 'attachment; filename="report.csv"');
    response.end('a,b');
  });
  // Announces 9 bytes, sends 3 and breaks the connection. The download begins like the others but
  // never becomes a file.
  const broken = tabs.serve((_request, response) => {
    response.writeHead(200, {
      'content-disposition': 'attachment; filename="half.csv"',
      'content-length': '9',
    });
    response.write('a,b', () => response.destroy());
  });
  const ask = `onclick="fetch('${late}').then((answer) => answer.text()).then((text) => (out.textContent = text))"`;
  const { replay, ai } = await openReplay(
    `<a href="${file}">Download</a><a href="data:text/csv,a" download="hours.csv">Export</a>
     <a href="${broken}">Half</a><button ${ask}>Search</button>${OUT}`,
    [...['Download', 'Half', 'Export'].map((name) => click(name, { role: 'link' })), click('Search')],
  );
  expect(await replay()).toMatchObject({ stepCount: 4, adaptiveAttemptCount: 0 });
  // Two names and a line break: the broken file is left out, so the verifier can't take it for a
  // result. "hours.csv" comes from a data address, without any request to a server.
  expect(ai.verifyTaskEvidenceWithAI.mock.calls).toMatchObject([
    [{ answer: expect.stringContaining('Downloaded: report.csv, hours.csv\n') }],
  ]);
});

test('a box without a label of its own is judged by the row that it ticks', async () => {
  const markup = `<ul><li><input type="checkbox" id="a" ${SAYS_DONE}> Milk</li></ul>${OUT}`;
  const { replay, ai } = await openReplay(markup, [{ action: 'check', selector: '#a', checked: true }]);
  await replay();
  // The row's text follows the word "label" in what the verifier gets. The loose pattern allows
  // for the quotes, which may be escaped where one JSON text lies inside another.
  expect(JSON.stringify(ai.verifyTaskEvidenceWithAI.mock.calls)).toMatch(/"label\W+Milk\W/);
});

// After the repair the button has to be found without any AI. An id makes the better selector;
// where there is none, the place among the buttons has to do, which is the second one here.
test.each([
  ['id', 'id="new"', '#new'],
  ['words', '', 'body > button:nth-of-type(2)'],
])('a changed page is mended once, and its button kept by its %s', async (_by, id, selector) => {
  const { replay, ai, page, stored } = await openReplay(
    `<button>Help</button><button ${id} ${SAYS_DONE}>Show all</button>${OUT}`,
    [click('More')],
  );
  // The recorded "More" exists nowhere on the page, so this plan is what brings "Done".
  ai.planSandboxedBrowserSteps.mockResolvedValue(planOf({ op: 'click_text', text: 'Show all' }));
  expect(await replay()).toMatchObject({ adaptiveStepCount: 1, repairSaved: true });
  // The step from the recovery takes the place of the one that failed, while the opening stays.
  // The recording from before is kept beside it, so the change can be undone.
  expect(await stored()).toMatchObject({
    recording: { steps: [{ action: 'goto' }, { selector }] },
    previousRecording: { steps: [{}, { label: 'More' }] },
  });
  await page.reload();
  // Shows that the saved repair works: the second replay runs the new recording and has no need to
  // adapt anything.
  expect(await replay()).toMatchObject({ answer: 'Replayed “Do it”. Looked.', adaptiveAttemptCount: 0 });
});

// The plan without the text also reaches "Done", so the run completes. But a recording made from
// it would no longer enter the number of visitors, and later replays would quietly leave it out;
// hence it isn't saved.
test.each([
  ['is kept with that', true],
  ['is not kept without it', false],
])('a way into a field of another name, for what was typed there at last, %s', async (_what, fillsIn) => {
  const { replay, ai } = await openReplay(
    `<label>Visitors <input id="v"></label><button ${SAYS_DONE}>Check</button>${OUT}`,
    [
      { action: 'click', selector: '#p', label: 'People' },
      { action: 'fill', selector: '#p', label: 'People', value: '1' },
      { action: 'fill', selector: '#p', label: 'People', value: '14' },
      click('Check'),
    ],
  );
  const fill = { op: 'fill_label', label: 'Visitors', value: '14' };
  const check = { op: 'click_text', text: 'Check' };
  ai.planSandboxedBrowserSteps.mockResolvedValue(fillsIn ? planOf(fill, check) : planOf(check));
  expect(await replay()).toMatchObject({ completed: true, repairSaved: fillsIn });
  // The planner is told the last text of the field, "14". The "1" before it was merely a stage on
  // the way there.
  expect(JSON.stringify(ai.planSandboxedBrowserSteps.mock.lastCall)).toContain('“14”');
});

// The recovery replaces the three steps on the old field, and the recorded ones go on with the
// list and the time. Without a `name` the input has nothing that would find it again alone, so the
// run still completes but its repair is not kept.
test.each([
  ['', 'name="organiser"', true],
  [', which can’t be found again by itself', '', false],
])('behind a field of another name%s the rest of the form is filled in, too', async (_how, name, isSaved) => {
  const { replay, ai, page, stored } = await openReplay(
    `<label>Organiser <input ${name}></label><select id="r"><option>Oak<option>Elm</select><input id="t"><p>Done</p>`,
    [
      { action: 'click', selector: '#who', label: 'Your name' },
      { action: 'fill', selector: '#who', label: 'Your name', value: 'Jo' },
      { action: 'press', selector: '#who', label: 'Your name', key: 'Tab' },
      { action: 'select', selector: '#r', value: 'Elm', options: ['Elm'] },
      { action: 'fill', selector: '#t', value: '14:30' },
    ],
  );
  ai.planSandboxedBrowserSteps.mockResolvedValue(
    planOf({ op: 'fill_label', label: 'Organiser', value: 'Jo' }),
  );
  expect(await replay()).toMatchObject({ completed: true, adaptiveStepCount: 1, repairSaved: isSaved });
  expect(
    await page.locator('input, select').evaluateAll((all) => all.map((one) => 'value' in one && one.value)),
  ).toEqual(['Jo', 'Elm', '14:30']);
  const { recording } = await stored();
  // The steps after the repaired part are still the recorded ones, whether the repair was saved or
  // not.
  expect(recording?.steps.slice(-2)).toMatchObject([{ value: 'Elm' }, { value: '14:30' }]);
});

// One field is used for several entries, and "Enter" takes each of them over. Keeping just the
// last text of the field, as for an ordinary one, would lose "Milk". "Mlik" was corrected before
// "Enter" and is no entry.
test('a list whose field has another name gets each entry again, and what follows is done', async () => {
  const field = { selector: '#new', label: 'New entry', control: { tag: 'input' } };
  const enter = { action: 'press', key: 'Enter', ...field } as const;
  const { replay, ai, page } = await openReplay(
    `<label>Add <input name="add" onkeydown="if (event.key === 'Enter') { added.append(value + ';'); value = '' }"></label>
    <p id="added"></p><button ${SAYS_DONE}>Sort</button>${OUT}`,
    [
      { action: 'fill', value: 'Mlik', ...field },
      { action: 'fill', value: 'Milk', ...field },
      enter,
      { action: 'fill', value: 'Bread', ...field },
      enter,
      click('Sort'),
    ],
  );
  const [press, ...fills] = [
    { op: 'press', key: 'Enter' },
    ...['Milk', 'Bread'].map((value) => ({ op: 'fill_label', label: 'Add', value })),
  ];
  // Gives fill, press, fill, press: four planned steps that stand for the five recorded ones on
  // the old field. "Sort" isn't part of it and is left to the recording.
  ai.planSandboxedBrowserSteps.mockResolvedValue(planOf(...fills.flatMap((fill) => [fill, press])));
  expect(await replay()).toMatchObject({ completed: true, adaptiveStepCount: 4, repairSaved: true });
  expect(JSON.stringify(ai.planSandboxedBrowserSteps.mock.lastCall)).toContain('“Milk”, “Bread”, one after');
  // Each entry came once, in its order, and without the misspelt one.
  expect(await page.textContent('#added')).toBe('Milk;Bread;');
});

// Two obstacles before the same steps. Removing a cover changes nothing about the workflow, so
// "More" stays in the recording; a button that has a new name must replace the old one, so that
// repair is saved.
test.each<[string, string, string, boolean]>([
  [
    'something that lay over the page is gone',
    '<button onclick="f.hidden = false">More</button><p id="cover" style="position: fixed; inset: 0"><button id="no" onclick="cover.remove()">Reject all</button></p>',
    'Reject all',
    false,
  ],
  [
    'a button of another name was found',
    '<button id="x" onclick="f.hidden = false">Extras</button>',
    'Extras',
    true,
  ],
])('once %s, the recorded steps go on: no AI knows what was typed', async (_what, markup, text, isSaved) => {
  const { replay, ai, page, stored } = await openReplay(
    `${markup}<input id="f" hidden><button ${SAYS_DONE}>Next</button>${OUT}`,
    [click('More'), { action: 'fill', selectors: ['#f'], value: 'Ann' }, click('Next')],
  );
  const [first, next] = [text, 'Next'].map((name) => ({ op: 'click_text', text: name }));
  // The plan goes straight on to "Next" and leaves out the name, since the planner isn't told it.
  // The replay has to take over after the first action and fill in "Ann" itself, which is why one
  // adaptive step is expected and not two.
  ai.planSandboxedBrowserSteps.mockResolvedValue(planOf(first ?? {}, next ?? {}));
  expect(await replay()).toMatchObject({ completed: true, adaptiveStepCount: 1, repairSaved: isSaved });
  expect(await page.inputValue('#f')).toBe('Ann');
  const { recording } = await stored();
  expect(recording).toMatchObject({
    steps: [{}, { label: isSaved ? 'Extras' : 'More' }, { value: 'Ann' }, {}],
  });
});

// The button leads to a POST in both rows, in the second one by script and 100 ms after the click.
// Watching the form alone would miss that, so the request itself has to be held back.
test.each([
  ['a form', (to: string) => `<form method="post" action="${to}"><button>Pay</button></form>`],
  [
    'a script, as the forms of many sites do',
    (
      to: string,
    ) => `<form onsubmit="event.preventDefault(); setTimeout(() => fetch('${to}', { method: 'POST' }).catch(() => {}), 100);
      out.textContent = 'Done'"><button>Pay</button></form>${OUT}`,
  ],
])('a recovery sends nothing by %s, whatever the planner calls its step, and says so', async (_by, form) => {
  const methods: unknown[] = [];
  const shop = tabs.serve(({ method }, response) => {
    methods.push(method);
    response.end('Done');
  });
  const { replay, ai, page } = await openReplay(form(shop), [click('More')]);
  // The plan calls its click "read". What counts is what the click does, not this word.
  ai.planSandboxedBrowserSteps.mockResolvedValue(planOf({ op: 'click_text', text: 'Pay', effect: 'read' }));
  await expect(replay()).rejects.toMatchObject({
    code: 'WORKFLOW_APPROVAL_REQUIRED',
    message: expect.stringContaining('Replay paused at “Pay”'),
  });
  // Empty at this point, although the error says that "Pay" was reached: the request was stopped
  // before it left for the server.
  expect(methods).toEqual([]);
  // The page is the person's again.
  await page.click('text=Pay');
  // The person's own click does send. Whatever held the requests back during the recovery must be
  // gone once it is over.
  await expect.poll(() => methods).toEqual(['POST']);
});

// An address below "account" alone proves nothing: many ordinary forms have one. Only the password
// field in the first row makes it a page on which one has to sign in.
test.each([
  ['<input name="user"><input type="password">', { needsLogin: true, stepIndex: 0 }],
  ['<input name="name"><input type="email">', { completed: true }],
])('a page under /account with %s gives %j', async (fields, expected) => {
  const { replay } = await openReplay(
    `${fields}<button ${SAYS_DONE}>Go</button>${OUT}`,
    [click('Go')],
    '#/account/x',
  );
  expect(await replay()).toMatchObject(expected);
});

// The page shows no password field at first, so the missing button looks like a change of the
// page. Only after the recovery has clicked "Log in" does it become clear that signing in is what
// is needed.
test('where a site only hides from strangers what was used, the person is asked to sign in', async () => {
  const { replay, ai } = await openReplay(
    `<button onclick="out.innerHTML = '<input type=password>'">Log in</button>${OUT}`,
    [click('Edit')],
  );
  ai.planSandboxedBrowserSteps.mockResolvedValueOnce(planOf({ op: 'click_text', text: 'Log in' }));
  expect(await replay()).toMatchObject({ needsLogin: true });
});

// The tab still shows the sign-in page from its first load. Loading it once more before asking the
// person to sign in is enough, as the site already knows them.
test('whoever has signed in in another tab meanwhile is let in', async () => {
  let loads = 0;
  const site: TestPage = (_request, response) => {
    const signIn = '<input type="password">';
    response.setHeader('content-type', 'text/html');
    // `loads++` gives 0 for the first request and so the password field; each later one gets the
    // button.
    response.end(loads++ ? `<button ${SAYS_DONE}>Go</button>${OUT}` : signIn);
  };
  const { replay } = await openReplay(site, [click('Go')], '#/login');
  expect(await replay()).toMatchObject({ completed: true });
});

// The second button is disabled, so the replay is waiting for it when the signal arrives. The stop
// has to end that wait as well, and not merely keep the next step from starting.
test('after Stop no further step is made', async () => {
  const markup = `<button onclick="console.log('first')">One</button><button disabled ${SAYS_DONE}>Two</button>${OUT}`;
  const { replay, ai, page } = await openReplay(markup, [click('One'), click('Two')]);
  const stop = new AbortController();
  // The first click writes to the console, and that sets off the stop: late enough for the replay
  // to be under way, and before it can finish.
  page.on('console', () => stop.abort());
  await expect(withRequestCancellation(stop.signal, replay)).rejects.toMatchObject({
    code: 'REQUEST_CANCELLED',
  });
  // Whoever stops a replay wants no judgement on it either. The error is the one for a cancelled
  // request, so it can be told from a replay that has failed.
  expect(ai.verifyTaskEvidenceWithAI).not.toHaveBeenCalled();
});
