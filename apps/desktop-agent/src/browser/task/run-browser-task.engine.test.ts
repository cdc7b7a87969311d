/*
 * Runs whole browser tasks against small pages written as HTML strings, with a scripted planner
 * and a scripted reviewer, and checks what reached the page, what was held back and what the
 * person was asked. The usual path is that openTask takes the HTML, the moves that the planner
 * answers with and perhaps a review callback; run() then goes on until the task ends or pauses,
 * and approve() continues from the paused result. Afterwards a test reads the page, task.steps
 * (what the planner was given at each look) and task.reviews (what the reviewer was given). A
 * second group works without a planner: it calls keepingPlace directly to check that keys of the
 * person and of the task stay apart. All of them use one set of tabs, opened before the first test
 * and closed after the last.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import type { Dialog, Locator } from 'playwright-core';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';

import { sha256 } from '#common/sha256.ts';
import { type JsonRecord, membersOf } from '#shared/checks.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { ProposalSubject } from '#shared/turns/proposal.ts';
import { withRequestCancellation } from '../../execution/request-cancellation.ts';
import { withExecutionWatchdog } from '../../execution/watchdog.ts';
import { redactKeptText } from '../../turns/redaction/message.ts';
import { createOwnedContext, type ToolCall } from '../session/owned-page.ts';
import { fillBeside, returnPlace, takeKeys } from '../targets/own-place.in-page.ts';
import { openTestTabs, type TestTabs } from '../testing/open-test-tabs.ts';
import {
  act,
  click,
  done,
  doneWith,
  FORM,
  type Move,
  openScriptedTask,
  type Review,
  type,
} from '../testing/scripted-task.ts';
import { awaitedOn } from './approvals.ts';
import { browserMCPDecisionContext } from './broker-decision.ts';
import { keepingPlace, watchOpenDocuments } from './own-words.ts';
import type { BrowserTaskOptions } from './types.ts';

/**
 * Set only in beforeAll, so code that runs while the module loads, such as the tables of
 * test.each, must not read it directly. The moves, callbacks and test bodies may, as they run
 * later.
 */
let tabs: TestTabs;
beforeAll(async () => {
  tabs = await openTestTabs();
  // Holds for all tests until afterAll restores it. A test that puts a spy on something shared,
  // such as Date.now, has to restore that itself with onTestFinished, or the tests after it would
  // run with a false clock.
  for (const level of ['info', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
afterAll(async () => {
  vi.restoreAllMocks();
  await tabs.close();
});

/**
 * Reads `tabs` at the time of the call, when beforeAll has set it. The result is taken with `await
 * using`, so a task is disposed of at the end of its test also when an expectation fails.
 */
const openTask = (html: string, moves: readonly Move[], review?: Review) =>
  openScriptedTask(tabs, html, moves, review);

/**
 * The names of the operations in the order in which they were noted, refused and replanned
 * proposals included. A result without a trace gives an empty list instead of an error.
 */
const operations = ({ trace = [] }: TaskExecution) => trace.map(({ op }) => op);

test('what a secret field holds is no part of the evidence, which is kept with the task', async () => {
  const page =
    '<label>API key <input value="hb_test_99Zx"></label><label>City <input value="Graz"></label><p>Ready</p>';
  await using task = await openTask(page, [done('Ready')]);
  const { evidenceCache } = await task.run();
  // The harmless field comes first so that the next line proves something: evidence that held no
  // field values at all would lack the key as well.
  expect(evidenceCache?.visibleText).toContain('Graz');
  expect(JSON.stringify(evidenceCache)).not.toContain('hb_test');
});

test('a commitment waits for its approval, runs once, and is verified by a reviewer who has not heard the answer', async () => {
  await using task = await openTask(FORM, [type('Name', 'Ada'), click('commit', 'Send'), done('Sent')]);
  const paused = await task.run({ requiresCommit: true });
  // The planner's own words are only the label of the permission. What will be pressed and where
  // is expected in `subject`, in words that name the button and the host of the page.
  expect(paused).toMatchObject({
    reason: 'permission_required',
    permission: { risk: 'state_change', label: 'Do it.' },
    // Whatever the planner says of it.
    subject: { what: 'Press “Send”', where: new URL(task.page.url()).host },
    approvalPreview: { fields: [{ label: 'Name', value: 'Ada' }] },
  });
  expect(await task.sent()).toBe(0);
  // The person checks the page, and clicks a blank spot of it.
  await task.page.mouse.click(300, 300);

  // Both approvals start from the same paused result without waiting for each other. One of them
  // may use it up; the other has to find it stale and say with `outcomeUnknown: false` that it did
  // nothing itself. The count of 1 further down confirms that the press was made once.
  const [first, second] = await Promise.all([task.approve(paused), task.approve(paused)]);
  expect(first).toMatchObject({
    ok: true,
    verification: { observations: [{ format: 'dom', text: 'Sent' }] },
  });
  // “Ada” stands on the page only as the value of a field, so the evidence has to include what
  // fields hold and not just the text around them.
  expect(first.evidenceCache?.visibleText).toContain('Ada');
  expect(second).toMatchObject({ reason: 'browser_approval_stale', outcomeUnknown: false });
  expect(await task.sent()).toBe(1);
  // The person may have changed it on the page, whatever the goal says.
  expect(task.reviews.at(-1)?.approvedFields).toEqual([{ label: 'Name', value: 'Ada' }]);
  // “Do it.” was the label of the permission above. Its absence from the context of the last
  // review shows that the reviewer judges the end by the page, without the words of the planner
  // before it.
  expect(JSON.stringify(browserMCPDecisionContext('review', task.reviews.at(-1)!))).not.toMatch(
    /Done\.|Seen\.|Do it\./,
  );
  // Messages that carry an operation are either a release or its counterpart, so exactly half of
  // them must be releases. One lease that was taken and not given back would make the halves
  // unequal.
  const leases = tabs.heard.flatMap((message) => ('operation' in message ? [message.operation] : []));
  expect(leases.filter((each) => each === 'release')).toHaveLength(leases.length / 2);
});

test('a form that a script writes anew in the midst of a look is seen whole', async () => {
  // The first input gets a getter that fires when someone asks whether it is still connected: it
  // writes the whole box anew and answers no. The new input has no such getter, so the second
  // attempt can succeed. This puts the change exactly between finding a field and reading it.
  const html = `<div id="box"></div><script>
    const write = () => { box.innerHTML = '<input aria-label="Name" value="Ada"><button>Send</button>'; };
    write();
    Object.defineProperty(box.firstChild, 'isConnected', { get() { write(); return false; } });
  </script>`;
  await using task = await openTask(html, [done('Send')]);
  await task.run();
  // An empty list here would mean that the look had dropped the field that vanished instead of
  // reading the one that took its place.
  expect(task.steps[0]?.fieldState).toMatchObject([{ value: 'Ada' }]);
});

test('a press that changes something is written down before it is made, and the page that it leaves is remembered', async () => {
  const html = '<p>49 euros</p><input aria-label="Name"><a href="#cart" role="button">Add to cart</a>';
  await using task = await openTask(html, [
    type('Name', 'Ada'),
    click('prepare', 'Add to cart'),
    done('49 euros'),
  ]);
  // Keeps the address at the moment of the call. The link leads to #cart, so an entry with the
  // address from before proves that the deed was noted ahead of the press. There is one entry for
  // two actions: typing the name is not noted.
  const begun: [what: string, url: string][] = [];
  const onDeed = async ({ what }: ProposalSubject) => void begun.push([what, task.page.url()]);
  const before = task.page.url();
  await withExecutionWatchdog({ rootDir: '', privateSession: true, onDeed }, () => task.run());
  expect(begun).toEqual([['Press “Add to cart”', before]]);
  // The history must hold the page as it was before the press, with its price, since the later
  // snapshot belongs to another address.
  expect(task.steps.at(-1)?.observationHistory).toMatchObject([
    { url: before, snapshot: expect.stringContaining('49 euros') },
  ]);
});

test('nobody is asked to approve a press on something without a name', async () => {
  // The icon has neither text nor a label, only a pointer as its cursor. Its handler counts on the
  // `sent` element of FORM, so a press that slipped through would show in the count.
  const icon =
    '<i style="cursor: pointer; display: block; width: 20px; height: 20px" onclick="sent.dataset.count++"></i>';
  // `ref` finds things by their name, and this has none. The move therefore takes the reference
  // from the snapshot, from the line of a generic element with a pointer cursor. “Archive icon” is
  // merely what the planner calls it, which must not pass for a name that the person could check.
  const press: Move = (_, { snapshot }) => {
    const [, target] = /generic \[ref=(\w+)\] \[cursor=pointer\]/.exec(snapshot) ?? [];
    return act('commit', 'browser_click', { target, element: 'Archive icon' });
  };
  await using task = await openTask(`${icon}${FORM}`, [press]);
  expect(await task.run()).toMatchObject({
    reason: 'browser_preparation_incomplete',
    message: expect.stringContaining('has no name'),
  });
  expect(await task.sent()).toBe(0);
});

test('an icon is told by the name around its drawing, and pressed in a list that has changed since', async () => {
  // Each call replaces all the rows, so a reference to an icon from an earlier look points to an
  // element that is gone. Each icon writes the name of its own row when pressed, which tells
  // afterwards whose icon was hit.
  const draw = `const draw = (...names) => {
    people.innerHTML = names.map((name) => '<tr><td>' + name + '<td><i class="icon-trash" onclick="gone.textContent += \\'' + name
      + ' is gone\\'"><svg width="16" height="16"><path d="M0 0h16v16z"/></svg></i>').join('');
  }; draw('Ada', 'Ben')`;
  // The expression goes over line ends and takes the first generic element after “Ben”, which is
  // the icon in his row. The match is lazy; a greedy one would run on to the last such element of
  // the snapshot.
  const press: Move = (_, { snapshot }) => {
    const [, target] = /Ben.*?generic \[ref=(\w+)\]/s.exec(snapshot) ?? [];
    return act('commit', 'browser_click', { target });
  };
  const html = `<table id="people"></table><p id="gone"></p><script>${draw}</script>`;
  await using task = await openTask(html, [press, done('Ben is gone')]);
  const paused = await task.run();
  expect(JSON.stringify(paused)).toContain('the icon “icon-trash” of “Ben”');
  // Ben moves from the second row to the third, and Ada now stands second. A press by position
  // would write “Ada is gone”, and the final proof “Ben is gone” would fail.
  await task.page.evaluate("draw('Eve', 'Ada', 'Ben')");
  expect(await task.approve(paused)).toMatchObject({ ok: true });
});

/**
 * Derived from openTask, so that the callbacks in the table below know the page and the methods of
 * a task without a type of their own.
 */
type Task = Awaited<ReturnType<typeof openTask>>;

test.each<[string, (task: Task) => Promise<unknown>]>([
  [
    'a field was changed',
    ({ page }) =>
      page
        .getByLabel('Name')
        .evaluate((field: HTMLInputElement) => void Object.assign(field, { value: 'Eve' })),
  ],
  ['the address has changed', ({ page }) => page.evaluate(() => history.pushState(null, '', '/other'))],
  ['another task has begun there', ({ run }) => run()],
  [
    'ten minutes have passed',
    async () => {
      // One millisecond more than ten minutes (600,000). The clock then stands still at that
      // moment, so the age of the approval does not depend on how fast the test runs.
      const clock = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 600_001);
      // Date is shared by all tests of this module, and a clock left ten minutes ahead would make
      // approvals in later tests stale.
      onTestFinished(() => clock.mockRestore());
    },
  ],
])('an approval sends nothing once %s', async (_, meanwhile) => {
  // Each row acts between the pause and the approval, while the paused result itself stays the
  // same. What makes it stale must therefore be found on the page, in the tab or by the clock, and
  // found before the press, as the message promises that nothing was submitted.
  await using task = await openTask(FORM, [click('commit', 'Send')]);
  const paused = await task.run();
  await meanwhile(task);
  expect(await task.approve(paused)).toMatchObject({
    reason: 'browser_approval_stale',
    message: expect.stringContaining('nothing was submitted'),
  });
  expect(await task.sent()).toBe(0);
});

// The third column is part of the message that the person gets. Once the approved press has run,
// whatever the planner wants next must not be carried out on the strength of the old approval, and
// must not be reported as a plain failure either.
test.each<[string, Move, string?]>([
  ['the same commitment', click('commit', 'Send'), 'It will not be repeated automatically.'],
  [
    'an edit',
    (ref) => ({
      ...act('prepare', 'browser_type', { target: ref('Name'), text: 'Eve' }),
      message: 'Write Eve.',
    }),
    'I stopped before this step: Write Eve.',
  ],
  [
    'a question',
    () => ({ status: 'blocked', effect: 'blocked', message: 'Again?', needs_user_input: true }),
    'Again?',
  ],
  [
    'a plan that gives up',
    () => ({ status: 'blocked', effect: 'blocked', message: 'I could not send it.' }),
    'I could not send it.\n\nThe approved action ran once. Check the page before',
  ],
])('after the commitment %s ends the task with an unknown outcome', async (_, next, told = '') => {
  await using task = await openTask(FORM, [click('commit', 'Send'), next], () => ({
    needs_user_input: true,
    input_question: 'Again?',
  }));
  const ended = await task.approve(await task.run());
  // The press may have worked although nobody could confirm it. So the outcome is unknown, and
  // `retryable` is false: a second run by itself could send the same thing twice.
  expect(ended).toMatchObject({
    message: expect.stringContaining(told),
    reason: 'browser_commit_unverified',
    outcomeUnknown: true,
    retryable: false,
  });
  // One press and an empty name: neither the repeated “Send” nor the edit to “Eve” reached the
  // page.
  expect([await task.sent(), await task.page.getByLabel('Name').inputValue()]).toEqual([1, '']);
});

// Each row gives a move, what the reviewer answers, the options of the run and the reason expected
// at the end. The commitment that the reviewer calls a mere read is the odd one: it still has to
// be put before the person, as the milder of two opinions does not count.
test.each<[string, Move, JsonRecord, Partial<BrowserTaskOptions>, string]>([
  [
    'a made-up reference',
    () => act('read', 'browser_click', { target: 'e999' }),
    {},
    {},
    'browser_invalid_action',
  ],
  [
    'a click by position',
    () => act('read', 'browser_mouse_click_xy', { x: 9, y: 9 }),
    {},
    {},
    'browser_invalid_action',
  ],
  [
    'a batch with one bad action',
    (ref) =>
      batchOf(act('prepare', 'browser_click', { target: ref('Send') }), act('read', 'browser_evaluate', {})),
    {},
    {},
    'browser_invalid_action',
  ],
  ['a refused click', click('prepare', 'Send'), { allowed: false, replan: true }, {}, 'browser_action_scope'],
  [
    'a change in a task that only reads',
    click('prepare', 'Send'),
    {},
    { readOnly: true },
    'browser_action_scope',
  ],
  [
    'a commitment that is not ready',
    click('commit', 'Send'),
    { ready: false },
    {},
    'browser_preparation_incomplete',
  ],
  [
    'a commitment that the reviewer plays down',
    click('commit', 'Send'),
    { effect: 'read' },
    {},
    'permission_required',
  ],
  [
    'a verdict without its word',
    click('prepare', 'Send'),
    { allowed: 'yes' },
    {},
    'browser_execution_failed',
  ],
  ['a completion without proof', () => doneWith({}), {}, {}, 'browser_outcome_unverified'],
  [
    'a completion before the commitment',
    done('Not sent'),
    {},
    { requiresCommit: true },
    'browser_outcome_unverified',
  ],
])('%s neither reaches the page nor counts as done', async (_, move, verdict, options, reason) => {
  await using task = await openTask(FORM, [move], () => verdict);
  expect(await task.run(options)).toMatchObject({ ok: false, reason });
  // The only move is answered again at each look, so this bounds the corrections: after at most
  // three looks the task has to give up and may not go on asking the planner.
  expect(task.steps.length).toBeLessThanOrEqual(3);
  expect(await task.sent()).toBe(0);
});

/**
 * Packs single actions into one proposal. The status belongs to the proposal as a whole, so it is
 * taken off the entries. The batch counts as preparation whatever effects its members claim, which
 * lets a test hide a bad action behind a good one.
 */
function batchOf(...actions: ReturnType<typeof act>[]) {
  return act('prepare', 'browser_action_batch', {
    actions: actions.map(({ status: _, ...action }) => action),
  });
}

/**
 * Every 20 milliseconds a text, a heading, the selected tab and the title of the page change, so
 * no two looks find the same page. None of it lies in the form that the task works on, which is
 * why it must not count as a change of that form.
 */
const RUNNING = `<aside><p id="clock">0:59</p><div role="tab" aria-selected="true" id="dot"><h2 id="slide">1</h2></div></aside>
  <script>let ticks = 0; setInterval(() => {
    clock.textContent = slide.textContent = ++ticks; dot.ariaSelected = ticks % 2 > 0; document.title = ticks;
  }, 20)</script>`;

test('a running clock and a carousel stop neither an edit nor a click, and a commitment runs after its approval', async () => {
  // The form answers its own submission with false; otherwise the press on “Send” would load the
  // page anew and lose the count.
  const form = `<form onsubmit="return false">${FORM}<button type="button" onclick="sent.dataset.more = 1">More</button></form>`;
  const moves = [type('Name', 'Ada'), click('prepare', 'More'), click('commit', 'Send'), done('Sent')];
  await using task = await openTask(form + RUNNING, moves);
  const paused = await task.run();
  // Exactly the two actions, with no replanned proposal between them: the ticking beside the form
  // cost no further plan.
  expect(operations(paused)).toEqual(['browser_type', 'browser_click']);
  expect(await task.approve(paused)).toMatchObject({ ok: true });
  expect(await task.sent()).toBe(1);
});

test('a form that the page keeps writing anew is worked on, and sent after its approval', async () => {
  // The field is made anew at each drawing, and its text survives only in `who`, which the input
  // event fills. A value that is set without that event would be gone after the next drawing. The
  // count lives in the script, too, and is written back into the page.
  const html = `<div id="box"></div><script>let [who, count] = ['', 0]; const draw = () => { box.innerHTML =
    '<ul><li>Ada</ul><p><input aria-label="Name" oninput="who = value" value="' + who + '"></p><p id="sent" data-count="' + count +
    '">' + (count ? 'Sent' : 'Not sent') + '</p><button onclick="count++; draw()">Send</button>'; }; draw()</script>`;
  // Also serves as the review callback, so the page is drawn anew during each review. It resolves
  // to undefined and thus changes nothing in the verdict.
  const redraw = () => task.page.evaluate('draw()') as Promise<undefined>;
  const fill: Move = (ref) =>
    act('prepare', 'browser_set_fields', { fields: [{ target: ref('Name'), kind: 'fill', value: 'Ada' }] });
  // The drawing is started but not awaited, so it can fall into the very moment in which the proof
  // of the end is looked up.
  const finish: Move = (...seen) => {
    void redraw();
    return done('Sent')(...seen);
  };
  await using task = await openTask(html, [fill, click('commit', 'Send'), finish], redraw);
  const paused = await task.run();
  expect(paused.reason).toBe('permission_required');
  await redraw();
  expect(await task.approve(paused)).toMatchObject({ ok: true });
  // Three looks for three moves: the redrawing was coped with below the planner, who was not asked
  // again.
  expect([task.steps.length, await task.sent()]).toEqual([3, 1]);
  expect(await task.page.getByLabel('Name').inputValue()).toBe('Ada');
});

test('a press goes to its button also when the page makes that anew in the last moment', async () => {
  // The page replaces addEventListener and draws its button anew whenever something on the window
  // begins to listen for a submission. That lies after the button was found and before it is
  // pressed. The real function is kept in `add`, so the listener still gets registered.
  const html = `<div id="box"></div><script>let count = 0;
    const draw = () => { box.innerHTML = '<p>Pressed ' + count + '</p><button onclick="count++; draw()">More</button>'; };
    const add = addEventListener; draw();
    window.addEventListener = (type, ...rest) => { if (type === 'submit') draw(); add(type, ...rest); }</script>`;
  await using task = await openTask(html, [click('prepare', 'More'), done('Pressed 1')]);
  const ended = await task.run();
  // One click and two looks. A replanned proposal here would mean that the lost button went back
  // to the planner instead of being found again.
  expect([ended.ok, operations(ended), task.steps.length]).toEqual([true, ['browser_click'], 2]);
});

test.each<[string, readonly Move[]]>([
  ['proves the end', [done('You: On Friday')]],
  [
    'gives its results',
    [
      (ref) =>
        act('read', 'browser_collect_result', {
          evidence: [{ criterion: 'Day', target: ref('You: On Friday') }],
        }),
      () => doneWith({ collectedResults: ['result-1'] }),
    ],
  ],
])('a list that the page draws anew while it is read %s', async (_, moves) => {
  // The first three calls of scrollIntoView (`times` 0, 1 and 2) write the list anew, and the
  // element that was to be scrolled to is detached. From the fourth on the list rests, so a reader
  // that tries again gets through.
  const html = `<ul id="list"></ul><script>let times = 0;
    const draw = () => { list.innerHTML = '<li>Mia: Hello</li><li>You: On Friday</li>'; }; draw();
    Element.prototype.scrollIntoView = () => { if (times++ < 3) draw(); }</script>`;
  await using task = await openTask(html, moves);
  const { ok, verification } = await task.run({ readOnly: true });
  // As many looks as moves: the repeated reading took place within a step and cost no further
  // plan.
  expect([ok, task.steps.length]).toEqual([true, moves.length]);
  expect(JSON.stringify(verification?.observations)).toContain('You: On Friday');
});

test('a click is planned anew when its form changes during the review, and is given up when that goes on', async () => {
  // Each review appends a 0 to the total, “1 €0”, then “1 €00”, so the form differs each time from
  // the one that was planned for. With `type="button"` the press would not submit the form. The
  // `void` keeps the new text from being returned as a verdict.
  await using task = await openTask(
    `<form>${FORM.replace('<button', '<button type="button"')}<p id="total">1 €</p></form>`,
    [click('prepare', 'Send')],
    () => task.page.evaluate('void (total.textContent += 0)') as Promise<undefined>,
  );
  const ended = await task.run();
  // After five attempts the task stops by itself. No click is among the operations, as a verdict
  // on the old form must not be used for the changed one.
  expect([ended.reason, operations(ended)]).toEqual([
    'browser_page_unsettled',
    Array(5).fill('proposal_replanned'),
  ]);
  expect(await task.sent()).toBe(0);
});

test('who keeps a click waiting by writing in its form is told so, and not that the page changes', async () => {
  const form = `<form>${FORM.replace('<button', '<button type="button"')}</form>`;
  // Here the change during each review comes from the person, by a click and a letter in the same
  // form. The reason is the same code as for a restless page, but the message has to tell them
  // that it was their own writing.
  await using task = await openTask(form, [click('prepare', 'Send')], async () => {
    await task.person.click(task.page.getByLabel('Name'));
    await task.person.type('a');
    return undefined;
  });
  const { reason, message } = await task.run();
  expect([reason, message]).toEqual(['browser_page_unsettled', expect.stringMatching(/^You were writing/)]);
});

test('the edits of a batch share one plan and one review', async () => {
  // The moves are called one by one for their actions, which then go into one batch. The cast
  // holds because `click` and `type` answer at once here and do not return a promise.
  const edits: Move = (ref, context) =>
    batchOf(
      ...[click('prepare', 'Plus'), type('Name', 'Ada'), type('Town', 'Oslo')].map(
        (move) => move(ref, context) as ReturnType<typeof act>,
      ),
    );
  const plans =
    '<input type="radio" name="plan" aria-label="Basic" checked><input type="radio" name="plan" aria-label="Plus">';
  // The reviewer has to return the hash of exactly the edits that it was given. Only with that
  // does groupVerdict share the one verdict among all members of the group; with any other value
  // it turns group reviews off and has each action reviewed alone.
  await using task = await openTask(plans + FORM, [edits, done('Town')], ({ proposal }) => ({
    batchReview: sha256(proposal!.arguments),
  }));
  expect(await task.run({ requiresCommit: false })).toMatchObject({
    ok: true,
    verification: { observations: [{ control: { value: 'Oslo' } }] },
  });
  // Two looks, the batch and the end, and two reviews to match. Reviewed one by one, the three
  // edits would have taken three reviews before the last one.
  expect([task.steps.length, task.reviews.length]).toEqual([2, 2]);
});

test('a box under an open calendar is ticked once the calendar is closed', async () => {
  // The calendar is fixed over the upper half of the window (`inset: 0 0 50%`), where the box
  // lies. The day itself is read-only, so it can be set neither by typing nor as part of a form.
  const html = `<label><input type="checkbox"> Wrap</label><input aria-label="Day" readonly>
    <div class="calendar open" style="position: fixed; inset: 0 0 50%"><button onclick="this.parentNode.remove()">Close</button></div>`;
  const tick: Move = (ref) =>
    act('prepare', 'browser_fill_form', {
      fields: [{ name: 'Wrap', type: 'checkbox', target: ref('Wrap'), value: 'true' }],
    });
  await using task = await openTask(html, [
    type('Day', '14'),
    (ref) => act('prepare', 'browser_fill_form', { fields: [{ target: ref('Day'), value: '14' }] }),
    tick,
    click('prepare', 'Close'),
    tick,
    done('Wrap'),
  ]);
  expect(await task.run()).toMatchObject({ ok: true });
  // What came of a move is told at the next look, so steps 1 and 2 speak of moves 0 and 1, the two
  // attempts to write the day. Step 3 speaks of the first attempt to tick the box and names the
  // element on top of it, which is how the planner knows what to close.
  for (const step of [1, 2]) expect(task.steps[step]?.completionFeedback?.reason).toContain('is read-only');
  expect(task.steps[3]?.completionFeedback?.reason).toContain('div.calendar.open');
  expect(await task.page.getByRole('checkbox').isChecked()).toBe(true);
});

test('what makes a batch or a step invalid is told, and a time is taken as people say it', async () => {
  const html =
    '<input type="date" aria-label="Day"><input type="time" aria-label="Time"><textarea aria-label="Notes">All that stood here</textarea>';
  // The time is put before the day, so the first batch begins with an edit that is valid by
  // itself. Its day, “14 May”, is not in the form that a date field takes, and the planner has to
  // be told which form that is.
  const meet =
    (day: string): Move =>
    (ref, context) =>
      batchOf(
        ...[type('Time', '2:30 pm'), type('Day', day)].map(
          (move) => move(ref, context) as ReturnType<typeof act>,
        ),
      );
  const moves = [meet('14 May'), meet('2027-05-14'), type('Notes', 'New'), done('Day')];
  await using task = await openTask(html, moves);
  const { browserActionTrace } = await task.run();
  expect(task.steps[1]?.completionFeedback?.reason).toContain('YYYY-MM-DD');
  // A time field holds 24 hours, so 2:30 pm becomes 2 + 12 = 14:30.
  expect(await task.page.getByLabel('Time').inputValue()).toBe('14:30');
  // Both ran without another look by the planner.
  expect(task.steps[2]?.fieldState).toMatchObject([{ value: '2027-05-14' }, { value: '14:30' }, {}]);
  // “New” does not contain the text that already stood in the notes, so writing it would have
  // deleted that text. The field is kept, and the trace says why.
  expect(browserActionTrace).toContainEqual(
    expect.objectContaining({ error: 'What already stands in this field was kept.' }),
  );
});

test('a day, a choice, a number or a line that its field does not take is given anew', async () => {
  const html = `<input type="date" aria-label="Day"><select aria-label="Time"><option>Choose…<option>18:00<option>19:00</select>
    <div role="slider" aria-label="Guests" aria-valuenow="2" tabindex="0">o</div>`;
  // The list offers 18:00 and 19:00. “7 pm” is none of its entries as written, so the answer to
  // this move has to list what can be chosen.
  const choose: Move = (ref) =>
    act('prepare', 'browser_select_option', { target: ref('Time'), values: ['7 pm'] });
  const slide: Move = (ref) =>
    act('prepare', 'browser_fill_form', { fields: [{ target: ref('Guests'), value: '4' }] });
  const write: Move = (ref) =>
    act('prepare', 'browser_type', { target: ref('Day'), text: 'a\nb', slowly: true });
  const day = type('Day', '2027-01-14');
  await using task = await openTask(html, [
    type('Day', '14.01.2027'),
    choose,
    day,
    slide,
    day,
    write,
    done('Day'),
  ]);
  await task.run();
  // The looks with an error follow the moves that failed: 1 the date in another order, 2 the
  // unknown choice, 4 the slider and 6 the line break. Looks 3 and 5 come after the valid day.
  expect(task.steps[1]?.completionFeedback?.reason).toContain('YYYY-MM-DD');
  expect(task.steps[2]?.completionFeedback?.reason).toContain('18:00 | 19:00');
  expect(task.steps[4]?.completionFeedback?.reason).toContain('arrow keys');
  expect(task.steps[6]?.completionFeedback?.reason).toContain('line break');
  // The last attempt wanted to type two lines into the date field. The day from before is still
  // there, so it was refused before the first key and not after it.
  expect(await task.page.getByLabel('Day').inputValue()).toBe('2027-01-14');
});

test('a covered button is uncovered before the person is asked, and again when it was covered since', async () => {
  // Covers the whole window, so that a click on “Send” would land on the cover.
  const cover = `<div class="cookies" style="position: fixed; inset: 0"><button onclick="this.parentNode.remove()">Close</button></div>`;
  const [send, close] = [click('commit', 'Send'), click('prepare', 'Close')];
  // The first three moves lead to the card: refused as covered, closed, asked for. The next two
  // are for the second cover, which is laid on while the card waits, and the last is for the end
  // after the second approval.
  await using task = await openTask(FORM + cover, [send, close, send, close, send, done('Sent')]);
  const paused = await task.run();
  expect(paused.reason).toBe('permission_required');
  expect(task.steps[1]?.completionFeedback?.reason).toContain('div.cookies');

  await task.page.locator('body').evaluate((body, html) => body.insertAdjacentHTML('beforeend', html), cover);
  const again = await task.approve(paused);
  // The approval was given for a page without a cover. It ends in a new question and not in a
  // press, and the earlier consent is not carried over to it.
  expect([again.reason, await task.sent()]).toEqual(['permission_required', 0]);
  expect(task.steps[3]?.completionFeedback?.reason).toContain('no click was sent');
  expect(await task.approve(again)).toMatchObject({ ok: true });
  expect(await task.sent()).toBe(1);
});

test('a read that shows nothing new is not repeated for ever', async () => {
  // The planner proposes the same hover at each look. The first one runs, the second is rejected
  // because the page shows nothing new, and then the task ends for lack of progress.
  await using task = await openTask('<p>Nothing</p>', [
    (ref) => act('read', 'browser_hover', { target: ref('Nothing') }),
  ]);
  const ended = await task.run({ readOnly: true });
  expect(ended.reason).toBe('browser_no_progress');
  expect(operations(ended)).toEqual(['browser_hover', 'proposal_rejected']);
});

test('a task that keeps finding results gets more actions, and may finish with what it kept', async () => {
  // Leads to a page of its own with the same text, so each `collect` afterwards finds a result at
  // a place where the task has not been before.
  const next: Move = () => act('read', 'browser_navigate', { url: tabs.serve('<p>Kettle</p>') });
  const collect: Move = (ref) =>
    act('read', 'browser_collect_result', { evidence: [{ criterion: 'Name', target: ref('Kettle') }] });
  const moves = [
    collect,
    next,
    collect,
    next,
    () => doneWith({ collectedResults: ['result-2', 'result-1'] }),
  ];
  await using task = await openTask('<p>Kettle</p>', moves);
  // One step is allowed, or two where results are being collected, and yet four actions come
  // before the end. The allowance must therefore grow with each result that is kept.
  const ended = await task.run({ readOnly: true, maxSteps: 1, maxCollectionSteps: 2 });
  // The results come in the order in which the completion names them, here the second before the
  // first, and not in the order in which they were found.
  expect(ended.verification?.observations).toMatchObject([{ id: 'result-2' }, { id: 'result-1' }]);

  await using idle = await openTask('<p>Kettle</p>', [next]);
  // The same limits without a single result: after one navigation the task is stopped.
  const stopped = await idle.run({ readOnly: true, maxSteps: 1, maxCollectionSteps: 2 });
  expect([stopped.reason, operations(stopped)]).toEqual(['browser_step_limit', ['browser_navigate']]);
});

test('what the person writes meanwhile stays, also when the task is tried again', async () => {
  // A short name for writing into the message. The first three moves serve the first run and the
  // last three the second, as both runs take from one list.
  const write = (text: string): Move => type('Message', text);
  await using task = await openTask(
    `<textarea aria-label="Message"></textarea>${FORM}`,
    [
      write('I want mugs.'),
      write('Mugs, please.'),
      done('Not sent'),
      write('Mugs!'),
      write('I want mugs. Four. Thanks'),
      done('Not sent'),
    ],
    async ({ proposal }) => {
      // The person adds “ Four.” only during the review of the second text. That is after the
      // planner has looked at the field and before the text is written, so the write must be given
      // up.
      if (!proposal?.arguments.includes('Mugs, please')) return;
      await task.page.getByLabel('Message').press('End');
      await task.page.keyboard.type(' Four.');
    },
  );
  const message = () => task.page.getByLabel('Message').inputValue();
  await task.run({ requiresCommit: false });
  expect(await message()).toBe('I want mugs. Four.');
  await task.run({ requiresCommit: false });
  // The last look belongs to the end of the task, and the one before it carries the answer to
  // “Mugs!”. That text would drop “Four.” and is refused. The next one begins with all that stands
  // there and only adds “Thanks”, so it is written.
  expect(task.steps.at(-2)?.completionFeedback?.reason).toContain('The person has changed this field');
  expect(await message()).toBe('I want mugs. Four. Thanks');
});

test('what the person has corrected on an earlier step of a form is known as theirs when that is made anew', async () => {
  // Both steps of the form are drawn into the same element, and `given` keeps the values in
  // between. When the first step comes back, its fields are new elements filled by a script, so
  // nothing on them says who wrote the text.
  const html = `<main></main><script>const given = { value: '' };
    const first = () => { main.innerHTML = '<label>Mail <input></label><label>Town <input></label><button onclick="second()">Next</button>';
      [mail, town] = main.querySelectorAll('input'); mail.value = given.mail ?? ''; town.value = given.town ?? '' };
    const second = () => { given.mail = mail.value; given.town = town.value;
      main.innerHTML = '<p>' + mail.value + '</p><button onclick="first()">Back</button>' };
    var mail, town, main = document.querySelector('main'); first()</script>`;
  // Plays the person while the planner is thinking: back, another address, and on again. It uses
  // `task`, which is declared below, and may do so because a move is called only during the run.
  // The snapshot that it returns changes nothing and merely leads to a new look.
  const correct: Move = async () => {
    const press = (name: string) => task.page.getByRole('button', { name }).click();
    await press('Back');
    await task.page.getByLabel('Mail').fill('wolf@example.test');
    await press('Next');
    return act('read', 'browser_snapshot', {});
  };
  await using task = await openTask(html, [
    type('Mail', 'ada@example.test'),
    type('Town', 'Lindau'),
    click('prepare', 'Next'),
    correct,
    click('prepare', 'Back'),
    done('Mail'),
  ]);
  await task.run({ requiresCommit: false });
  // Look 5 is the one after the task itself has gone back. Only the mail was corrected by the
  // person; the town holds what the task typed, though a script put it there the second time, and
  // must not be marked.
  const fields = task.steps[5]?.fieldState as readonly { value: string; changedByPerson?: boolean }[];
  expect(fields.map(({ value, changedByPerson = false }) => [value, changedByPerson])).toEqual([
    ['wolf@example.test', true],
    ['Lindau', false],
  ]);
});

test('what the person has chosen from buttons and boxes that the page draws itself stays as they want it', async () => {
  // Radios and box are plain spans whose state is nothing but `aria-checked`, set by the page's
  // own script. There is no input event that could tell who made the choice.
  const html = `<div role="radiogroup" aria-label="Size">${['Small', 'Large']
    .map(
      (name) => `<span role="radio" tabindex="0" aria-checked="false"
      onclick="for (const one of this.parentElement.children) one.ariaChecked = String(one === this)">${name}</span>`,
    )
    .join(' ')}</div>
    <span role="checkbox" tabindex="0" aria-checked="false" onclick="this.ariaChecked = String(this.ariaChecked !== 'true')">Gift</span>`;
  const choose: Move = async () => {
    for (const name of ['Large', 'Gift']) await task.page.getByText(name).click();
    return act('read', 'browser_snapshot', {});
  };
  const [small, gift] = ['Small', 'Gift'].map((name) => click('prepare', name));
  // The task chooses “Small”; the person then picks “Large” and ticks “Gift”. The next two moves
  // would undo both, the second one because a further press on the box unticks it.
  await using task = await openTask(html, [small!, choose, small!, gift!, done('Gift')]);
  await task.run({ requiresCommit: false });
  const shown = task.page.locator('[aria-checked="true"]');
  expect(await shown.allTextContents()).toEqual(['Large', 'Gift']);
  // The page also sets the state after a press of the task. This first choice was its own and must
  // not be taken for one of the person, or it could not be changed any more.
  expect(task.steps[1]?.fieldState.some(({ changedByPerson }) => changedByPerson)).toBe(false);
  expect(task.steps[3]?.completionFeedback?.reason).toContain('The person has changed this field');
});

test('a paragraph that the task rewrites in an editor is not taken for the words of the person', async () => {
  const html = `<div contenteditable role="textbox" aria-label="Post"><p>Old</p></div>`;
  // The second move names a paragraph inside the editor, not the editor. The value of the whole
  // editor changes all the same, and that change has to be put down to the task although it was
  // not the target.
  await using task = await openTask(html, [
    type('Post', 'Open from 8 to 20.\nCome by!'),
    type('Open from 8 to 20.', 'Open from 9 to 20.'),
    done('Post'),
  ]);
  await task.run({ requiresCommit: false });
  const fields = task.steps[2]?.fieldState as readonly { value: string; changedByPerson?: boolean }[];
  expect(fields[0]?.value).toContain('from 9');
  expect(fields[0]?.changedByPerson).toBeUndefined();
});

test('what the person adds to a letter before the first look outlives keys, too, and the rest can change', async () => {
  // With a text only that part of the letter is selected, without one the whole of it. Selecting
  // changes nothing and passes as a read; the key that follows would delete what is selected.
  const select =
    (text?: string): Move =>
    (ref) =>
      act('read', 'browser_click', { target: ref('Letter'), select: true, text });
  const erase: Move = () => act('prepare', 'browser_press_key', { key: 'Backspace' });
  const letter =
    '<div role="textbox" aria-label="Letter" contenteditable><p>On Monday.</p><p>Yours, Eva</p></div>';
  await using task = await openTask(`${letter}${FORM}`, [
    select(),
    erase,
    type('Letter', 'On Friday. Yours, Eva'),
    type('Letter', 'On Friday. Yours, Eva, and Tom'),
    select('On '),
    erase,
    done('Not sent'),
  ]);
  // Taken before the person writes, so that “, and Tom” counts as written after they asked. The
  // watch on the document has to start before the typing, too, since the task has not looked at
  // the page yet.
  const askedAt = Date.now();
  await watchOpenDocuments(task.page);
  await task.page.getByLabel('Letter').press('ControlOrMeta+End');
  await task.page.keyboard.type(', and Tom');
  const ended = await task.run({ requiresCommit: false, askedAt });
  // Deleting everything and the text without “, and Tom” are both rejected. The text that keeps
  // the addition is typed. Then “On ” alone is selected and deleted, which touches no word of the
  // person.
  expect(operations(ended)).toEqual([
    'browser_click',
    'proposal_rejected',
    'proposal_rejected',
    'browser_type',
    'browser_click',
    'browser_press_key',
  ]);
  // “On Friday.” without “On ” leaves “Friday.”, and the addition still stands at the end.
  expect(task.steps.at(-1)?.fieldState[0]?.value).toBe('Friday. Yours, Eva, and Tom');
});

test('a password that the person has corrected is not taken for the one in the goal', async () => {
  let isCorrected = false;
  // The person corrects the password while the planner is answering, so that answer belongs to an
  // older page and the planner is asked again. The flag keeps the second call from adding another
  // 9.
  const send: Move = async (ref) => {
    if (!isCorrected) {
      await task.page.getByLabel('Wi-Fi password').press('End');
      await task.page.keyboard.type('9');
      isCorrected = true;
    }
    return act('commit', 'browser_click', { target: ref('Send') });
  };
  const html = `<label>Wi-Fi password <input></label><label>Guest password <input></label>${FORM}`;
  await using task = await openTask(html, [
    type('Guest password', 'Birch-Lake-12'),
    type('Wi-Fi password', 'Amber-Comet-5'),
    send,
    send,
    done('Sent'),
  ]);
  await task.approve(await task.run());
  // The two passwords are told apart without being shown: one is described as written by the
  // person, the other appears only as dots. A reviewer who compares them with the goal is thus not
  // misled by the correction.
  expect(task.reviews.at(-1)?.approvedFields).toEqual([
    { label: 'Wi-Fi password', value: expect.stringContaining('written by the person') },
    { label: 'Guest password', value: '•••' },
  ]);
});

test('what the person writes while the fields are planned is not written over', async () => {
  const fill: Move = (ref) =>
    act('prepare', 'browser_set_fields', { fields: [{ target: ref('Phone'), kind: 'fill', value: '1' }] });
  // The number is typed after the planner has seen the field empty and before its answer is given.
  // The second, plain attempt then knows of the number and is refused for that reason.
  const fillMeanwhile: Move = async (...seen) => {
    await task.page.getByLabel('Phone').press('End');
    await task.page.keyboard.type('030 12');
    return fill(...seen);
  };
  await using task = await openTask(`<input aria-label="Phone">${FORM}`, [
    fillMeanwhile,
    fill,
    done('Not sent'),
  ]);
  await task.run();
  expect(await task.page.getByLabel('Phone').inputValue()).toBe('030 12');
  expect(task.steps.at(-1)?.completionFeedback?.reason).toContain('The person has changed this field');
});

test('whoever begins in a field in the moment in which the task comes to it loses no letter', async () => {
  // Plays a person who begins in “Phone” at the moment in which the task comes to “Street”. The
  // text goes in with execCommand, which raises the events that typing would, and the focus then
  // returns. It happens once, as long as “Phone” is empty.
  const write = "phone.focus(); document.execCommand('insertText', false, '0'); this.focus()";
  const html = `<input aria-label="Street" onfocus="if (!phone.value) { ${write} }"><input aria-label="Phone" id="phone">${FORM}`;
  const fill: Move = (ref) => {
    const fields = ['Street', 'Phone'].map((name) => ({ target: ref(name), value: `Own ${name}` }));
    return act('prepare', 'browser_fill_form', { fields });
  };
  await using task = await openTask(html, [fill, done('Not sent')]);
  expect(await task.run({ requiresCommit: false })).toMatchObject({ ok: true });
  const written = ['Street', 'Phone'].map((name) => task.page.getByLabel(name).inputValue());
  // The rest of the same action has to notice what changed after it began: “Street” is filled in,
  // while “Phone” keeps the single 0. The step still counts as done, and the next look tells the
  // planner about the field that was left.
  expect(await Promise.all(written)).toEqual(['Own Street', '0']);
  expect(task.steps[1]?.completionFeedback?.reason).toContain('What they write stays');
});

test('a text that stood there is not typed over by an addition to it, unless the person agrees', async () => {
  const notes = '<textarea aria-label="Notes">Agenda for Monday\n1. Budget</textarea><p>Open</p>';
  const add = type('Notes', '2. Party');
  const whole = 'Agenda for Monday\n1. Budget\n2. Party';
  // The first text is only the new line and would wipe out the agenda, so the planner is told what
  // stands there. The second holds the old text and the addition and is written. “Party” may then
  // replace all of it, because by then the text is the task's own.
  await using task = await openTask(notes, [add, type('Notes', whole), type('Notes', 'Party'), done('Open')]);
  const text = () => task.page.getByLabel('Notes').inputValue();
  expect(await task.run()).toMatchObject({ ok: true });
  expect(task.steps[1]?.completionFeedback?.reason).toContain('Agenda for Monday');
  // What it has typed itself it may type anew.
  expect(await text()).toBe('Party');

  // A planner that insists on the same text is not refused for ever: the person is asked and sees
  // what would be lost. The old lines stay until they agree, and only then does the addition
  // replace them.
  await using stubborn = await openTask(notes, [add, add, done('Open')]);
  const paused = await stubborn.run();
  expect(paused).toMatchObject({
    reason: 'permission_required',
    message: expect.stringContaining('Agenda for Monday'),
  });
  expect(await stubborn.page.getByLabel('Notes').inputValue()).toContain('1. Budget');
  expect(await stubborn.approve(paused)).toMatchObject({ ok: true });
  expect(await stubborn.page.getByLabel('Notes').inputValue()).toBe('2. Party');
});

test('what a page still wants to know after an approved press is filled in, and shown before it goes', async () => {
  const html = `<input aria-label="To" value="eva@mail.test"><button onclick="ask.hidden = false">Send</button>
    <div role="dialog" id="ask" hidden>No subject. Enter one now? <input aria-label="Subject">
    <button onclick="out.textContent = 'Sent: ' + ask.querySelector('input').value; ask.hidden = true">Send mail</button></div><p id="out"></p>`;
  await using task = await openTask(html, [
    ...[click('commit', 'Send'), type('Subject', 'Lunch'), click('commit', 'Send mail')],
    done('Sent: Lunch'),
  ]);
  // The first approval covers the first “Send” only. The dialog that it opens is filled in without
  // asking, but its own button is another commitment and gets a card with the new subject on it.
  const asked = await task.approve(await task.run({ requiresCommit: true }));
  expect(asked.approvalPreview?.fields).toContainEqual({ label: 'Subject', value: 'Lunch' });
  expect(await task.approve(asked)).toMatchObject({ ok: true });
});

test('what the person has closed by a click beside it is opened again', async () => {
  // A click anywhere on the page hides the paragraph. The button stops its own click from getting
  // that far, or it would close at once what it has just opened.
  const html = `<h1>May</h1><button onclick="more.hidden = false; event.stopPropagation()">Dentist</button><p id="more" hidden>At noon</p>
    <script>onclick = () => { more.hidden = true; }</script>`;
  const open = click('read', 'Dentist');
  // Closes the paragraph by a click on the heading and then proposes the same press as before. A
  // press that was already made may be repeated here, as its effect has been undone by somebody
  // else.
  const openAgain: Move = async (...seen) => {
    await task.person.click(task.page.locator('h1'));
    return open(...seen);
  };
  await using task = await openTask(html, [open, openAgain, openAgain, done('At noon')]);
  expect(await task.run()).toMatchObject({ ok: true });
  expect(task.steps).toHaveLength(4);
});

test('what the person writes while the agent waits is theirs', async () => {
  const wait: Move = () => act('read', 'browser_wait_for', { time: 1 });
  await using task = await openTask(FORM, [wait, type('Name', 'Eve'), done('Not sent')]);
  const field = task.page.getByLabel('Name');
  let written: Promise<void> | undefined;
  await task.run({
    onProgress({ browserProgress }) {
      // Several reports can come from the same stage; `??=` starts the typing at the first one
      // only. The wait of a second gives the letters time to arrive while the task itself does
      // nothing.
      if (browserProgress?.stage === 'execute') written ??= field.pressSequentially('Ada');
    },
  });
  await written;
  expect(await field.inputValue()).toBe('Ada');
});

test.each([
  ['<textarea aria-label="Letter">Dear all,</textarea>', 'value'],
  ['<div role="textbox" aria-label="Letter" contenteditable><p>Dear all,</p></div>', 'textContent'],
  [`<iframe srcdoc="<body aria-label='Letter' contenteditable>Dear all,</body>"></iframe>`, 'textContent'],
])('whoever writes in %s goes on there, though the task takes the caret to its own', async (letter, text) => {
  // Types as the person before the planner's answer is given, so that the answer belongs to an
  // older page. That is why `slowly` and `done` stand twice in the list below: the first of each
  // pair is not carried out.
  const after =
    (letters: string, move: Move): Move =>
    async (...seen) => {
      await task.person.type(letters);
      return move(...seen);
    };
  const slowly: Move = (ref) =>
    act('prepare', 'browser_type', { target: ref('Town'), text: 'Graz', slowly: true });
  // The last frame is the one with the letter in the case of the iframe, and the page itself in
  // the other two.
  const letterField = () => task.page.frames().at(-1)!.getByLabel('Letter');
  // What was planned for the page before is planned again.
  await using task = await openTask(`${letter}${FORM}`, [
    type('Name', 'Ada'),
    after(' here', slowly),
    slowly,
    after(' is', done('Not sent')),
    done('Not sent'),
  ]);
  await task.person.click(letterField());
  await task.page.keyboard.press('End');
  await task.run();
  const written = await letterField().evaluate((field, key) => String(Reflect.get(field, key)), text);
  const filledIn = ['Name', 'Town'].map((name) => task.page.getByLabel(name).inputValue());
  // The person's two additions follow each other, “ here” and then “ is”, though the task filled
  // in two other fields in between. An editor may store a blank as a no-break space, so those are
  // made equal first.
  expect([written.replaceAll('\u00a0', ' '), ...(await Promise.all(filledIn))]).toEqual([
    'Dear all, here is',
    'Ada',
    'Graz',
  ]);
});

test('a step waits until the person has chosen from what is saved for a field', async () => {
  await using task = await openTask(FORM, [type('Name', 'Ada'), done('Not sent')]);
  const { targetId } = task.view;
  // From here on the tabs answer that the person is choosing in this one. The task has to keep
  // asking and may not touch the field in the meantime.
  tabs.choosingIn.add(targetId);
  const questions = () =>
    tabs.heard.filter((one) => one.type === 'orvan-browser:is-choosing' && one.targetId === targetId);
  const running = task.run();
  // More than two questions show that the task asks again and has not simply stopped after the
  // first answer. Only then does the empty field mean that it is waiting.
  await expect.poll(() => questions().length).toBeGreaterThan(2);
  expect(await task.page.getByLabel('Name').inputValue()).toBe('');
  tabs.choosingIn.delete(targetId);
  await running;
  expect(await task.page.getByLabel('Name').inputValue()).toBe('Ada');
});

test('whoever writes in a field has the keyboard at each moment in which the task fills in another', async () => {
  // Notes which field has the focus a moment after each change of it. The timer lets everything in
  // the same turn finish first, so a focus that is taken and given back at once does not count,
  // but one that lasts until the next key could arrive does.
  const letter = `<textarea aria-label="Letter"></textarea><script>
    const keyboard = [];
    addEventListener('focusin', () => setTimeout(() => keyboard.push(document.activeElement.ariaLabel)));
  </script>`;
  await using task = await openTask(`${letter}${FORM}`, [type('Name', 'Ada'), done('Not sent')]);
  await task.person.click(task.page.getByLabel('Letter'));
  await task.person.type('Dear');
  await task.run();
  expect(await task.page.getByLabel('Name').inputValue()).toBe('Ada');
  // “Name” was filled in, and yet the list holds nothing but “Letter”: at no noted moment would a
  // key of the person have gone elsewhere.
  expect(new Set(await task.page.evaluate<string[]>('keyboard'))).toEqual(new Set(['Letter']));
});

test.each([
  ['passes the caret on to the one that it draws', `to.onfocus = () => drawn.focus()`],
  [
    'makes a box of each entry',
    `to.oninput = () => { boxes.append(to.value + ';'); to.value = ''; }; drawn.hidden = true`,
  ],
])('a recipient stands once in a field that %s', async (_, script) => {
  // In the first case the text belongs in the field that gets the focus passed on, and that one
  // makes an entry when it is left. In the second each input event makes an entry, so a text that
  // is written twice, or letter by letter, would leave more than one.
  const html = `<textarea aria-label="Letter"></textarea><input id="to" aria-label="To"><input id="drawn"><p id="boxes"></p>
    <script>drawn.onchange = () => { boxes.append(drawn.value + ';'); drawn.value = ''; }; ${script}</script><p>Ready</p>`;
  const fill: Move = (ref) =>
    act('prepare', 'browser_fill_form', {
      fields: [{ name: 'To', type: 'textbox', target: ref('To'), value: 'jonas@example.test' }],
    });
  await using task = await openTask(html, [fill, done('Ready')]);
  await task.person.click(task.page.getByLabel('Letter'));
  await task.person.type('Dear');
  await task.run();
  // Leaves the recipient field for good, so that a change still waiting there is reported before
  // the entries are counted. A second copy of the address would show now.
  await task.page.getByLabel('Letter').focus();
  expect(await task.page.locator('#boxes').textContent()).toBe('jonas@example.test;');
});

test('a day stays where the page draws its fields anew as the caret comes to it', async () => {
  const html = `<input aria-label="Name"><input aria-label="Day" type="date"><p>Ready</p><script>
    const fields = [...document.querySelectorAll('input')];
    const kept = ['', ''];
    // As frameworks do, which know of a value only once its field was left.
    fields.forEach((field, index) => {
      field.onblur = () => {
        kept[index] = field.value;
        queueMicrotask(() => fields.forEach((one, at) => (one.value = kept[at])));
      };
    });
  </script>`;
  // Each field that is left writes all the remembered values back into the page. A day that was
  // set without its field ever being left is unknown to the script and would be emptied by the
  // next change of field.
  await using task = await openTask(html, [type('Name', 'Ada'), type('Day', '2031-05-17'), done('Ready')]);
  await task.run();
  // Moves the focus once more so that the page writes its remembered values back. Read before
  // this, the day could look right and still be lost.
  await task.page.getByLabel('Name').focus();
  expect(await task.page.getByLabel('Day').inputValue()).toBe('2031-05-17');
});

test('whoever comes to a field while the task fills in others goes on there, and holds it up by no word', async () => {
  const html = `<textarea aria-label="Letter"></textarea><label><input type="checkbox" onchange="isTicked = true">Gift</label>
    <script>var isTicked = false</script>${FORM}`;
  await using task = await openTask(html, [click('prepare', 'Gift'), type('Name', 'Ada'), done('Not sent')]);
  const [letter, name] = [task.page.getByLabel('Letter'), task.page.getByLabel('Name')];
  let written = '';
  let isOver = false;
  // Starts when the page reports the tick, which is in the midst of the work of the task, and
  // types on until the run is over. `written` grows along, so a single lost or misplaced letter
  // makes the comparison at the end fail.
  const writing = task.page.waitForFunction('isTicked').then(async () => {
    await task.person.click(letter);
    while (!isOver) {
      await task.person.type('Dear all ');
      written += 'Dear all ';
    }
  });
  // Set in `finally` because the loop above has no other end: if the run failed without it, the
  // person would go on typing and hide the real error.
  await task.run().finally(() => (isOver = true));
  await writing;
  expect([await letter.inputValue(), await name.inputValue()]).toEqual([written, 'Ada']);
});

test('whoever writes in a field goes on there also while the task ticks a box', async () => {
  const html = `<textarea aria-label="Letter"></textarea><label><input type="checkbox" onchange="isTicked = true">Gift</label>
    <script>var isTicked = false</script><p>Ready</p>`;
  await using task = await openTask(html, [click('prepare', 'Gift'), done('Ready')]);
  const letter = task.page.getByLabel('Letter');
  await task.person.click(letter);
  await task.person.type('Dear');
  // Begins as soon as the tick is reported, when the focus may just have been with the box. The
  // words have to go to the letter all the same.
  const writing = task.page.waitForFunction('isTicked').then(() => task.person.type(' all of you'));
  await Promise.all([task.run(), writing]);
  expect([await letter.inputValue(), await task.page.getByLabel('Gift').isChecked()]).toEqual([
    'Dear all of you',
    true,
  ]);
});

test('whoever writes in a field goes on there also between a click of the task on another and its text', async () => {
  await using tab = await tabs.open('<textarea id="letter"></textarea><input id="name">');
  const { page, person } = tab;
  const [letter, name] = [page.locator('#letter'), page.locator('#name')];
  await person.click(letter);
  await person.type('Dear');
  // The click gives the other field the focus in a section of its own. The person's “ all” then
  // comes at the start of the next one, before the text is filled in, and must already go to the
  // letter again.
  await keepingPlace(page, () => name.click());
  await keepingPlace(page, async () => {
    await person.type(' all');
    expect(await name.evaluate(fillBeside, { text: 'Ada' })).toBe(true);
  });
  expect([await letter.inputValue(), await name.inputValue()]).toEqual(['Dear all', 'Ada']);

  // What waited while a list was open comes before what follows.
  const listStaysOpen = { goesOn: true };
  // With `goesOn` the section ends while the work in the other field does not. The word “ of” has
  // been typed while that field takes keys, and it has to reach the letter before “ you” of the
  // next section.
  await keepingPlace(
    page,
    async () => {
      await name.evaluate(takeKeys);
      await person.type(' of');
    },
    listStaysOpen,
  );
  await keepingPlace(page, async () => {
    await name.evaluate(fillBeside, { text: 'Eve' });
    await person.type(' you');
  });
  await expect.poll(() => letter.inputValue()).toBe('Dear all of you');
});

test.each([
  ['a field', '<textarea id="letter"></textarea>'],
  ['an editor', '<div id="letter" contenteditable style="height: 50px"></div>'],
])(
  'the letters of whoever writes in %s and those of the task beside them each stay in their own',
  async (_, html) => {
    // The task types into an editor inside a frame, which is a document with its own focus. The
    // person's field is in the page around it.
    const frame = `<iframe srcdoc="<body contenteditable></body>"></iframe>`;
    await using tab = await tabs.open(`${html}${frame}`);
    const { page, person } = tab;
    const [letter, editor] = [page.locator('#letter'), page.frameLocator('iframe').locator('body')];
    await keepingPlace(page, async () => {
      // They have only clicked there when the task takes the caret.
      await person.click(letter);
      await editor.click();
      await person.type('see ');
      await editor.click();
      await editor.evaluate(takeKeys);
      // Both press the same keys, and the person also clicks into their field once more.
      for (const letters of ['see', ' me']) {
        // The same letters from both sides at the same time, with 40 milliseconds between those of
        // the task, so the two streams mix. As the keys are equal, only their source can decide
        // where each belongs.
        await Promise.all([page.keyboard.type(letters, { delay: 40 }), person.type(letters)]);
        await person.click(letter);
      }
      // The frame may answer late to the end of the step before.
      await page.frames().at(-1)!.evaluate(returnPlace, 60_000);
      await Promise.all([page.keyboard.type(' so', { delay: 40 }), person.type(' so')]);
    });
    const text = async (field: Locator) =>
      (await field.evaluate((one) => ('value' in one ? String(one.value) : one.textContent))).replaceAll(
        '\u00a0',
        ' ',
      );
    const written = () => Promise.all([letter, editor].map(text));
    // The person typed “see ”, “see”, “ me” and “ so”, the task the same without the first. An
    // extra or missing letter on either side shows at once.
    await expect.poll(written).toEqual(['see see me so', 'see me so']);
  },
);

test.each([
  ['a field', '<textarea id="letter"></textarea>'],
  ['an editor', '<div id="letter" contenteditable style="height: 50px"></div>'],
])('whoever corrects a word in %s while the task types elsewhere corrects it there', async (_, html) => {
  await using tab = await tabs.open(`${html}<input id="name">`);
  const [letter, name] = [tab.page.locator('#letter'), tab.page.locator('#name')];
  await tab.person.click(letter);
  await keepingPlace(tab.page, async () => {
    await name.evaluate(takeKeys);
    await name.focus();
    await tab.page.keyboard.type('A');
    // Traced through: a, ac, back one, abc, to the end, abcd, to the start, Delete leaves bcd, and
    // A makes Abcd.
    const byLetter = ['a', 'c', 'ArrowLeft', 'b', 'End', 'd', 'Home', 'Delete', 'A'];
    // “C-” stands for the control key. After “Abcd go” a whole word is deleted, which leaves “Abcd
    // ”, and e follows. At the very start comes x, then the caret goes over one word, and y lands
    // behind it: “xAbcdy e”.
    const byWord = ['C-End', ' ', 'g', 'o', 'C-Backspace', 'e', 'C-Home', 'x', 'C-ArrowRight', 'y'];
    for (const pressed of [...byLetter, ...byWord]) {
      await tab.view.press({ key: pressed.replace('C-', ''), control: pressed.startsWith('C-') });
      // A short pause between the keys of the person, who is no machine; the task is in the middle
      // of its word all the while, with “A” typed and “da” still to come.
      await sleep(30);
    }
    await tab.page.keyboard.type('da');
  });
  const text = () => letter.evaluate((one) => ('value' in one ? one.value : one.textContent));
  // An editor keeps a blank at the end of its text as another kind of blank.
  await expect.poll(async () => String(await text()).replace('\u00a0', ' ')).toBe('xAbcdy e');
  expect(await name.inputValue()).toBe('Ada');
});

test('whoever writes in a text area goes on where they were once the task has changed the text there', async () => {
  await using tab = await tabs.open('<textarea aria-label="Letter">Dear Tomm\nsee you on Sunday.</textarea>');
  const [letter, target] = [tab.page.getByLabel('Letter'), (await tab.look()).ref('Letter')];
  await tab.person.click(letter);
  // Puts the caret at the very start and then at the end of the first line, behind “Dear Tomm”.
  // From there on it has to be kept by what stands around it, as the text before and after it
  // changes.
  await tab.view.press({ key: 'Home', control: true });
  await tab.view.press({ key: 'End' });
  for (const text of ['Dear Tom\nsee you on Monday.\nAda', 'Dear Tom,\nsee you on Monday.\nAda and Ben']) {
    await keepingPlace(tab.page, () => tab.session.call('browser_type', { target, text }));
    await tab.person.type(',');
  }
  // The first new text shortens the line to “Dear Tom”, and the comma goes to its end. The second
  // already has that comma, so the caret stands behind it and another one follows. Counted in
  // characters from the start, the caret would have slipped into the next line.
  expect(await letter.inputValue()).toBe('Dear Tom,,\nsee you on Monday.\nAda and Ben');
});

test('whoever goes on with Tab while the task types elsewhere writes in the next field', async () => {
  await using tab = await tabs.open(
    '<input id="first"><input tabindex="-1"><input id="next" value="old"><input id="name">',
  );
  const [first, next, name] = ['#first', '#next', '#name'].map((one) => tab.page.locator(one)) as [
    Locator,
    Locator,
    Locator,
  ];
  await tab.person.click(first);
  await keepingPlace(tab.page, async () => {
    await name.evaluate(takeKeys);
    await name.focus();
    await tab.page.keyboard.type('A');
    // The Tab is pressed while the task has the focus elsewhere, so it has to be worked out from
    // the person's field. It passes over the input with `tabindex="-1"`, and the text of the next
    // one is selected as usual, so b replaces “old”.
    for (const key of ['a', 'Tab', 'b']) {
      await tab.view.press({ key });
      await sleep(30);
    }
    await tab.page.keyboard.type('da');
  });
  const texts = () => Promise.all([first, next, name].map((one) => one.inputValue()));
  await expect.poll(texts).toEqual(['a', 'b', 'Ada']);
});

test('a task that types slowly still has its own letters, and the person theirs', async () => {
  // Makes the timers that the page sets run a hundred times faster. The wait of 20,000
  // milliseconds below thus takes about 200, and whatever the page would do within 20 seconds has
  // happened by then.
  const hurry =
    '<script>const wait = setTimeout; window.setTimeout = (then, ms) => wait(then, ms / 100)</script>';
  await using tab = await tabs.open(`${hurry}<textarea id="letter"></textarea><input id="name">`);
  const { page, person } = tab;
  const [letter, name] = [page.locator('#letter'), page.locator('#name')];
  await person.click(letter);
  await person.type('Dear');
  await keepingPlace(page, async () => {
    await name.evaluate(takeKeys);
    await name.focus();
    await page.keyboard.type('A');
    await person.type(' ');
    await page.evaluate(() => new Promise((then) => setTimeout(then, 20_000)));
    // The task goes on in the same word after the long pause. Its letters must still go to the
    // name, and the “all” of the person right after them to the letter.
    await page.keyboard.type('da');
    await person.type('all');
  });
  await expect.poll(() => letter.inputValue()).toBe('Dear all');
  expect(await name.inputValue()).toBe('Ada');
});

test('what the person types beside the text of a task waits for no more than that text', async () => {
  // Nothing else gives it back.
  const patient =
    '<script>const wait = setTimeout; window.setTimeout = (then, ms) => ms < 5_000 && wait(then, ms)</script>';
  await using tab = await tabs.open(`${patient}<textarea id="letter"></textarea><input id="name">`);
  const { page, person } = tab;
  const [letter, name] = [page.locator('#letter'), page.locator('#name')];
  await person.click(letter);
  await person.type('Dear');
  // Describes a running call without limits, neither cancelled nor with a deadline, so that
  // nothing but the typing itself decides when the person's letters are let through.
  const call: ToolCall = {
    name: 'browser_type',
    args: {},
    signal: new AbortController().signal,
    deadline: Number.POSITIVE_INFINITY,
    allowObscuredLinkNavigation: false,
    seenAt: Date.now(),
    stage: 'resolve',
    dispatched: false,
  };
  // The same tab seen through the task's own context. Typing through this page is known as the
  // work of the task, while `page` itself is not bound to the call.
  const [tasksPage] = createOwnedContext(page, () => call).pages();
  await keepingPlace(page, async () => {
    const typing = tasksPage?.locator('#name').pressSequentially('Ada Lovelace', { delay: 40 });
    // Waits for the first letter, so that the person's word falls into the typing. Twelve letters
    // at 40 milliseconds each leave about half a second for that.
    await expect.poll(() => name.inputValue()).toContain('A');
    await person.type(' all');
    await typing;
    // The work goes on until the page has sent what it saves.
    await expect.poll(() => letter.inputValue()).toBe('Dear all');
  });
  expect(await name.inputValue()).toBe('Ada Lovelace');
});

test('after ticking a box the task presses Enter in the field in which it has typed', async () => {
  const html = `<input aria-label="New" onkeydown="if (event.key === 'Enter') added.append(value)"><p id="added">List: </p>
    <input type="checkbox" aria-label="Tea">`;
  const enter: Move = () => act('prepare', 'browser_press_key', { key: 'Enter' });
  // The tick comes first and may leave the focus with the box. Enter has to go to the field that
  // was typed in last, or nothing is added to the list.
  await using task = await openTask(html, [click('prepare', 'Tea'), type('New', 'Milk'), enter, done('New')]);
  await task.run();
  expect(await task.page.locator('#added').textContent()).toBe('List: Milk');
});

test('a key of the task goes to the field that it has filled in, and not into what the person has written', async () => {
  const html = `<textarea aria-label="Letter"></textarea>
    <input aria-label="New" onkeydown="if (event.key === 'Enter') added.append(value)"><p id="added">List: </p>`;
  const enter: Move = () => act('prepare', 'browser_press_key', { key: 'Enter' });
  // The person goes on after the task has pressed Enter. Were that key sent to the field with the
  // caret, the letter would have a line break between “Dear” and “ all”.
  const goOn: Move = async (...seen) => {
    await task.person.type(' all');
    return done('New')(...seen);
  };
  await using task = await openTask(html, [type('New', 'Milk'), enter, goOn, done('New')]);
  const letter = task.page.getByLabel('Letter');
  await task.person.click(letter);
  await task.person.type('Dear');
  await task.run();
  expect([await task.page.textContent('#added'), await letter.inputValue()]).toEqual([
    'List: Milk',
    'Dear all',
  ]);
});

test('an approval sends nothing once the person has chosen something else on the page', async () => {
  const html = `<p>People</p><output id="people">3</output><button onclick="people.textContent++">More</button>${FORM}`;
  await using task = await openTask(html, [click('commit', 'Send')]);
  const paused = await task.run();
  // The number is no field but an output that buttons change. It still belongs to what is being
  // agreed to, so it is on the card, and a change from 3 to 4 makes the approval stale.
  expect(paused.approvalPreview?.fields).toContainEqual({ label: 'Chosen', value: 'People: 3' });
  await task.page.getByText('More').click();
  expect(await task.approve(paused)).toMatchObject({ reason: 'browser_approval_stale' });
  expect(await task.sent()).toBe(0);
});

test('a time that is chosen by a press on it is told, whoever has chosen it', async () => {
  const slot = (time: string) => `<span onclick="slot.value = '${time}'">${time}</span>`;
  // The chosen time is kept in a hidden field, and the page does not mark which of the two was
  // pressed. The other hidden field holds a number that nobody has chosen.
  const html = `<form><input type="hidden" id="slot"><input type="hidden" value="4711"><label>Reason <input></label>
    ${slot('09:00')} ${slot('11:15')} <button type="button" onclick="sent.textContent = 'Sent'">Send</button></form>
    <p id="sent"></p>`;
  await using task = await openTask(html, [type('Reason', 'Cough'), click('commit', 'Send'), done('Sent')]);
  await task.page.getByText('11:15').click();
  const paused = await task.run();
  const fields = [
    { label: 'Chosen', value: '11:15' },
    { label: 'Reason', value: 'Cough' },
  ];
  expect(paused.approvalPreview?.fields).toEqual(expect.arrayContaining(fields));
  // The person chose the time before the task began, and the very first look already knows of it.
  expect(task.steps[0]?.pressedChoices).toEqual(['11:15']);
  await task.approve(paused);
  // An exact comparison, unlike the one with the card above: the reviewer gets the time and the
  // reason, and not the number from the other hidden field.
  expect(task.reviews.at(-1)?.approvedFields).toEqual(fields);
});

test.each([
  [
    'a countdown runs, which does not matter',
    'time.textContent = left(); setInterval(() => { time.textContent = left(); }, 50)',
    1,
  ],
  ['a time is chosen that differs by as much, which does', 'time.textContent = left()', 0],
])('beside an approved step %s', async (_, script, sent) => {
  const html = `<p>Offer ends in <b id="time">298</b> s</p>${FORM}`;
  await using task = await openTask(html, [type('Name', 'Ada'), click('commit', 'Send'), done('Sent')]);
  // As if all looks until then had found the same second.
  const paused = await task.run();
  expect(JSON.stringify(paused.approvalPreview)).toContain('Offer ends in 298 s');
  await task.page.evaluate('began = Date.now(); left = () => 298 - Math.floor((Date.now() - began) / 1000)');
  // Waits until the countdown would stand at 296 or less, which is two full seconds after it
  // began. Both cases therefore show the same difference from the card when the approval comes.
  await task.page.waitForFunction('left() < 297');
  // In the first case the number goes on falling every 50 milliseconds, in the second it is
  // written once and stands still. Only this tells a clock from a choice.
  await task.page.evaluate(script);
  await task.approve(paused);
  expect(await task.sent()).toBe(sent);
});

test('the passwords that a card shows of a table are known as such where the card is kept', async () => {
  const table = '<table><tr><th>Site<th>Password<tr><td>Films<td>Popcorn!99</table>';
  await using task = await openTask(FORM + table, [type('Name', 'Ada'), click('commit', 'Send')]);
  const card = JSON.stringify((await task.run({ requiresCommit: true })).approvalPreview);
  // The person has to see the table as it is in order to decide. What is stored afterwards is the
  // same card as text, and there the entry under the heading “Password” has to be recognised
  // without the table around it.
  expect(card).toContain('Films Popcorn!99');
  expect(redactKeptText(card)).not.toContain('Popcorn');
});

test('the card of a question that the page asks over its form names what the form holds', async () => {
  // The button hides the form from assistive technology before it opens the question, as many
  // pages do. A snapshot that follows those marks no longer contains the fields, yet the card has
  // to name them.
  const html = `<main id="rest"><label>Subject <input id="subject"></label><label>Message <textarea>See you</textarea></label>
    <label>Note <textarea></textarea></label><label><input type="checkbox" checked> Copy</label>
    <button onclick="rest.ariaHidden = 'true'; ask.hidden = false">Post</button></main>
    <div role="dialog" aria-label="Sure?" id="ask" hidden><button onclick="sent.dataset.count++">Send</button></div>
    <p id="sent" data-count="0"></p>`;
  await using task = await openTask(html, [
    type('Subject', 'Tea'),
    click('prepare', 'Post'),
    click('commit', 'Send'),
  ]);
  const paused = await task.run();
  // The empty note is left out, and the ticked box reads “Yes”. The message counts although the
  // page and not the task has put it there.
  expect(paused.approvalPreview?.fields).toEqual([
    { label: 'Subject', value: 'Tea' },
    { label: 'Message', value: 'See you' },
    { label: 'Copy', value: 'Yes' },
  ]);
});

test('the card of a question names the thing on which it was opened, and holds for no other', async () => {
  const remove = '<button onclick="ask.hidden = false">Remove</button>';
  // Both rows open the same dialog, whose words do not say which file is meant. Only the press
  // before it tells that.
  const html = `<ul><li>report.pdf ${remove}<li>photo.jpg ${remove}</ul>
    <div role="dialog" aria-label="Sure?" id="ask" hidden><button onclick="sent.dataset.count++">Delete</button></div>
    <p id="sent" data-count="0"></p>`;
  const moves = [click('prepare', 'Remove'), click('commit', 'Delete')];
  await using task = await openTask(html, moves);
  const paused = await task.run();
  expect(paused.approvalPreview?.fields).toEqual([{ label: 'On the page', value: 'report.pdf\nSure?' }]);
  // The page has one dialog for all of them. Its timers run in order.
  await task.page.evaluate(`new Promise((resolve) => {
    ask.hidden = true;
    setTimeout(() => { ask.hidden = false; resolve(); }, 300);
  })`);
  // The dialog looks exactly as before, but it was closed for 300 milliseconds and may now stand
  // for the other file. That alone has to end the approval.
  expect(await task.approve(paused)).toMatchObject({ reason: 'browser_approval_stale' });
  expect(await task.sent()).toBe(0);

  // The same moves without the closing in between go through. So it was the new opening that ended
  // the first approval, and not the dialog as such.
  await using other = await openTask(html, moves);
  await other.approve(await other.run());
  expect(await other.sent()).toBe(1);
});

test('an approval tells which file is sent', async () => {
  const html = `<input type="file" aria-label="Receipt">${FORM}`;
  await using task = await openTask(html, [click('commit', 'Send')]);
  // Type and content are the same for both files. Only the name differs, and that is enough for
  // the approval to no longer hold.
  const choose = (name: string) =>
    task.page.getByLabel('Receipt').setInputFiles({ name, mimeType: 'image/png', buffer: Buffer.from('1') });
  await choose('receipt.png');
  const paused = await task.run();
  expect(paused.approvalPreview?.fields).toContainEqual({ label: 'Receipt', value: 'receipt.png' });
  await choose('other.png');
  expect(await task.approve(paused)).toMatchObject({ reason: 'browser_approval_stale' });
  expect(await task.sent()).toBe(0);
});

test('a download is told, and its address ends no task', async () => {
  // The header turns the answer into a download, so the page stays where it is. Neither the press
  // on the link nor the direct navigation to the address may then fail for want of a new page.
  const file = tabs.serve((_, response) => {
    response.setHeader('content-disposition', 'attachment; filename="return form.pdf"').end('%PDF-1.4');
  });
  const open: Move = () => act('navigate', 'browser_navigate', { url: file });
  await using task = await openTask(`<a href="${file}">Form</a> <p>Sent</p>`, [
    click('read', 'Form'),
    open,
    done('Sent'),
  ]);
  const end = await task.run();
  expect(end.ok).toBe(true);
  expect(end.trace?.slice(0, 2).map(({ downloads }) => downloads)).toEqual([
    ['return form.pdf'],
    ['return form.pdf'],
  ]);
});

test('a press is known again in other words, and on the button that the page has made anew', async () => {
  const sent: string[] = [];
  const to = tabs.serve((request, response) => {
    request.on('data', (data) => sent.push(String(data))).on('end', () => response.end('Shared'));
  });
  // Each press first draws the button anew and then sends. The second press therefore meets
  // another element and, by the next move, another description of it, and must still be known as
  // the first one.
  const html = `<textarea aria-label="Note">Hello</textarea><p id="box"></p><script>const draw = () => { box.innerHTML = '<button onclick="share()">Share</button>'; };
    const share = () => { draw(); fetch('${to}', { method: 'POST', body: 'share' }); }; draw()</script>`;
  const share =
    (element: string): Move =>
    (ref) =>
      act('prepare', 'browser_click', { target: ref('Share'), element });
  await using task = await openTask(html, [share('Share'), share('The button'), done('Share')]);
  const paused = await task.run();
  // Two looks and nothing sent: the request was held at the first press. The trace has a single
  // action that waits for approval, so the second proposal was joined to it and not entered as
  // another press.
  expect([paused.reason, task.steps.length, sent]).toEqual(['permission_required', 2, []]);
  expect(paused.browserActionTrace?.map(({ status }) => status)).toEqual(['awaiting_approval']);
  const end = await task.approve(paused);
  expect(end.browserActionTrace?.[0]).toMatchObject({ status: 'executed' });
  expect(end.browserActionTrace?.[0]).not.toHaveProperty('error');
  expect(sent).toEqual(['share']);
});

test('the pages of a form lead on, and the last one asks for all of it as it was sent in the end', async () => {
  const sent: string[] = [];
  const to: string = tabs.serve((request, response) => {
    // The first answer is the same form again with what was entered, as a site does that refuses
    // an entry. The second is the next page, and the third is neither and reads “Thanks”.
    const answers = [pageOf({ Name: 'Ada', Town: 'Grz' }, 'Next'), pageOf({ Day: '' }, 'Book')];
    response.setHeader('content-type', 'text/html');
    request
      .on('data', (data) => sent.push(String(data)))
      .on('end', () => response.end(answers[sent.length - 1] ?? 'Thanks'));
  });
  const pageOf = (fields: Record<string, string>, button: string) => {
    const inputs = Object.entries(fields).map(
      ([name, value]) => `<input aria-label="${name}" name="${name}" value="${value}">`,
    );
    return `<form method="post" action="${to}">${inputs.join('')}<button>${button}</button></form>`;
  };
  const start = [type('Name', 'Ada'), type('Town', 'Grz'), click('prepare', 'Next')];
  const first = pageOf({ Name: '', Town: '' }, 'Next');
  // The site refuses the town.
  const moves = [
    type('Town', 'Graz'),
    click('prepare', 'Next'),
    type('Day', 'Friday'),
    click('commit', 'Book'),
  ];
  await using task = await openTask(first, [...start, ...moves]);
  const paused = await task.run({ requiresCommit: true });
  // Both presses on “Next” were sent without a question, since they only lead on. The booking is
  // the step that waits.
  expect([paused.reason, sent]).toEqual(['permission_required', ['Name=Ada&Town=Grz', 'Name=Ada&Town=Graz']]);
  // The page in view comes first and then what earlier pages were sent. “Town” appears once, with
  // the value of the second attempt, as the first one was refused.
  expect(paused.approvalPreview?.fields).toEqual([
    { label: 'Day', value: 'Friday' },
    { label: 'Name', value: 'Ada' },
    { label: 'Town', value: 'Graz' },
  ]);
  // Who wants nothing sent keeps it on the first page.
  await using careful = await openTask(first, [...start, done('Next')]);
  await careful.run();
  // Still the two of the task before. The press on “Next” of the careful one has added nothing.
  expect(sent).toHaveLength(2);
});

test.each<[string, (to: string) => string]>([
  [
    'in the same fields',
    () => `<form onsubmit="return false"><p id="who">Traveller 1</p><input aria-label="First name"><input aria-label="Last name">
      <button onclick="for (const field of document.querySelectorAll('input')) field.value = ''; who.textContent = 'Traveller 2'">Next</button>
      <button>Book</button></form>`,
  ],
  [
    'on a page of their own',
    (to) => `<form method="post" action="${to}"><input aria-label="First name"><input aria-label="Last name">
      <input aria-label="Country" value="Austria"><button>Next</button><button type="button">Book</button></form>`,
  ],
])(
  'two people of one family who are entered one after the other, %s, are both asked for',
  async (_, pageOf) => {
    const to: string = tabs.serve((_request, response) => {
      response.setHeader('content-type', 'text/html');
      response.end(pageOf(to));
    });
    const enter = (name: string) => [type('First name', name), type('Last name', 'Lee')];
    const moves = [...enter('Ann'), click('prepare', 'Next'), ...enter('Bob'), click('commit', 'Book')];
    // Both people go through fields with the same labels. Unlike a corrected entry, the second
    // name must not take the place of the first.
    await using task = await openTask(pageOf(to), moves);
    const { approvalPreview } = await task.run({ requiresCommit: true });
    for (const value of ['Ann', 'Bob'])
      expect(approvalPreview?.fields).toContainEqual({ label: 'First name', value });
  },
);

test('an order is seen through although its site answers late', async () => {
  const to = tabs.serve((_, response) => {
    response.setHeader('content-type', 'text/html');
    // The answer takes 7 seconds, longer than the 3 seconds that the approved run below allows for
    // its inspection of the page. The order has already gone out by then, so giving up at that
    // limit would leave its outcome open.
    setTimeout(() => response.end('<p>Thank you'), 7000);
  });
  const html = `<form method="post" action="${to}"><input aria-label="Name"><button>Order</button></form>`;
  await using task = await openTask(html, [type('Name', 'Ada'), click('commit', 'Order'), done('Thank you')]);
  const paused = await task.run({ requiresCommit: true });
  const options = { approvedPlan: paused.sandboxPlan?.data, protectionInspectionTimeoutMs: 3000 };
  expect(await task.run(options)).toMatchObject({ ok: true });
});

test('the parts of a form that shows them one after the other are all asked for at the end', async () => {
  // The first part is replaced altogether, so the name is nowhere on the page when the order is
  // asked for. Only the task can still know it.
  const last = "box.innerHTML = '<input aria-label=Mail><button>Order</button>'";
  const html = `<div id="box"><input aria-label="Name"><button onclick="${last}">Next</button></div>`;
  await using task = await openTask(html, [
    type('Name', 'Ada'),
    click('prepare', 'Next'),
    type('Mail', 'ada@old.example'),
    click('commit', 'Order'),
    type('Mail', 'ada@new.example'),
    click('commit', 'Order'),
  ]);
  const name = { label: 'Name', value: 'Ada' };
  const mail = (value: string) => ({ label: 'Mail', value });
  const paused = await task.run({ requiresCommit: true });
  expect(paused.approvalPreview?.fields).toEqual([mail('ada@old.example'), name]);
  // Who then wants one thing otherwise still sends the rest.
  const again = await task.run({ requiresCommit: true });
  expect(again.approvalPreview?.fields).toEqual([mail('ada@new.example'), name]);
});

test('what is chosen in a list that the page draws around a field to search in is on the card, and bound by it', async () => {
  // The search field stays empty while the choice stands beside it as plain text. Reading the
  // value of the field alone would miss it.
  const list = (label: string, shown: string) => `<div><label for="${label}">${label}</label>
    <div style="border: 1px solid; color: black">${shown}<input id="${label}" role="combobox" style="border: 0"></div></div>`;
  const html = `<form onsubmit="sent.textContent = 'Sent'; return false">
    ${list('Kind', '<span id="kind" title="Holiday">Holiday</span>')}
    ${list('Deputies', '<span>Ada Bo <i>×</i></span><span>Cem Kaya <i>×</i></span>')}
    ${list('Room', '<span class="list-placeholder" style="color: #999">Choose</span>')}
    <label>Note <input></label><button>Send</button></form><p id="sent"></p>`;
  await using task = await openTask(html, [type('Note', 'Back soon'), click('commit', 'Send')]);
  const paused = await task.run();
  // The crosses that remove an entry are left out, and two chosen people are joined with a comma.
  // “Room” is missing because it shows only a placeholder, and that is no choice.
  expect(paused.approvalPreview?.fields).toEqual([
    { label: 'Kind', value: 'Holiday' },
    { label: 'Deputies', value: 'Ada Bo, Cem Kaya' },
    { label: 'Note', value: 'Back soon' },
  ]);
  await task.page.evaluate('kind.textContent = "Sick leave"');
  expect(await task.approve(paused)).toMatchObject({ reason: 'browser_approval_stale' });
});

test.each(['role="option"', ''])(
  'what was typed to find a suggestion is not on the card beside it, with %s',
  async (role) => {
    // The script puts “Munich” into the field where the task typed “Mun”. In one case the
    // suggestion is marked as an option and in the other it is a plain list entry, which says
    // nothing of its purpose.
    const html = `<form><input aria-label="City" oninput="found.hidden = false"><ul id="found" hidden>
      <li ${role} onclick="document.querySelector('input').value = 'Munich'; found.hidden = true">Munich</li></ul>
      <input aria-label="Nights"><button>Book</button></form>`;
    await using task = await openTask(html, [
      type('City', 'Mun'),
      click('prepare', 'Munich'),
      type('Nights', '3'),
      click('commit', 'Book'),
    ]);
    const { approvalPreview } = await task.run({ requiresCommit: true });
    expect(approvalPreview?.fields).toEqual([
      { label: 'City', value: 'Munich' },
      { label: 'Nights', value: '3' },
    ]);
  },
);

test('the card shows what was set on another tab of the same form', async () => {
  const open = (tab: string) =>
    `for (const part of document.querySelectorAll('p')) part.hidden = part !== ${tab}`;
  const html = `<form><button type="button" role="tab" onclick="${open('person')}">Person</button>
    <button type="button" role="tab" onclick="${open('mail')}">Mail</button>
    <p id="mail"><input aria-label="Copy to"></p><p id="person" hidden><input aria-label="Nickname"></p><button>Save</button></form>`;
  // “Copy to” is hidden by the time of saving but still belongs to the form. The card puts what is
  // in view first and the other tab after it.
  await using task = await openTask(html, [
    type('Copy to', 'eva@mail.test'),
    click('read', 'Person'),
    type('Nickname', 'Ada'),
    click('commit', 'Save'),
  ]);
  const { approvalPreview } = await task.run({ requiresCommit: true });
  expect(approvalPreview?.fields).toEqual([
    { label: 'Nickname', value: 'Ada' },
    { label: 'Copy to', value: 'eva@mail.test' },
  ]);
});

test.each([
  ['a form whose tabs are links', 'form', 'type="button"'],
  ['a page without a form', 'section', 'type="button" role="tab"'],
])('what stands on another tab of %s is on the card and stays as it is there', async (_, around, tab) => {
  const open = (part: string, other: string) => `${other}.hidden = true; ${part}.hidden = false`;
  const html = `<${around}><button ${tab} onclick="${open('access', 'pay')}">Access</button>
    <p id="pay"><label>Monthly pay <input name="pay" id="sum"></label></p>
    <p id="access" hidden><label>Floor <input name="floor"></label></p>
    <label>Valid from <input name="from" value="May"></label> <label>Reason <input name="why" value="New"></label>
    <button type="button">Save</button></${around}>`;
  await using task = await openTask(html, [
    type('Monthly pay', '3400'),
    click('read', 'Access'),
    type('Floor', '4'),
    click('commit', 'Save'),
  ]);
  const paused = await task.run({ requiresCommit: true });
  expect(paused.approvalPreview?.fields).toEqual([
    { label: 'Floor', value: '4' },
    { label: 'Valid from', value: 'May' },
    { label: 'Reason', value: 'New' },
    { label: 'Monthly pay', value: '3400' },
  ]);
  // The field lies on the tab that is hidden while the card waits, and 3400 becomes 34000 without
  // any visible change. The approval must cover such fields, too.
  await task.page.evaluate('sum.value = 34000');
  expect(await task.approve(paused)).toMatchObject({ ok: false, reason: 'browser_approval_stale' });
});

test.each(['div', 'form'])(
  'a part of a form that the person has gone back to and changed is not shown as the task had left it: in a %s',
  async (around) => {
    const html = `<${around} id="box" onsubmit="return false"></${around}><script>
    const first = () => { box.innerHTML = '<input aria-label="Name"><button onclick="last()">Next</button>'; };
    const last = () => { box.innerHTML = '<button onclick="first()">Back</button><input aria-label="Mail"><button>Order</button>'; };
    first();
  </script>`;
    let isBack = false;
    await using task = await openTask(
      html,
      [
        ...[type('Name', 'Ada'), click('prepare', 'Next'), type('Mail', 'a@b.example')],
        ...[click('commit', 'Order'), type('Mail', 'a@b.example'), click('commit', 'Order')],
      ],
      async () => {
        // The callback runs at each review. With four looks the first order is under review, and
        // the detour is made then, once. The flag is set before the first wait, so that a later
        // review does not repeat it.
        if (isBack || task.steps.length < 4) return;
        isBack = true;
        await task.page.getByText('Back').click();
        await task.page.getByLabel('Name').click();
        await task.page.keyboard.type('Eva');
        await task.page.getByText('Next').click();
      },
    );
    const paused = await task.run({ requiresCommit: true });
    // Makes sure that the detour took place. Without it the card would rightly show “Ada”, and the
    // test would be about something else.
    expect(isBack).toBe(true);
    // The task no longer knows what the earlier part holds, and its own “Ada” would be wrong. The
    // card says so in words instead of naming a value.
    expect(paused.approvalPreview?.fields).toEqual([
      { label: 'Mail', value: 'a@b.example' },
      { label: 'Earlier steps', value: 'Sent as you have left them yourself' },
    ]);
  },
);

test('an order is asked for anew when the person has changed an earlier part of it while its card waits', async () => {
  const html = `<div id="box"></div><script>
    const kept = {};
    const show = (name, buttons) => {
      box.innerHTML = '<label>' + name + ' <input></label>' + buttons;
      const field = box.querySelector('input');
      field.value = kept[name] ?? '';
      field.oninput = () => (kept[name] = field.value);
    };
    const first = () => show('Address', '<button onclick="last()">Next</button>');
    const last = () => show('Mail', '<button onclick="first()">Back</button><button onclick="send()">Order</button>');
    const send = () => (box.textContent = 'Sent to ' + kept.Address);
    first();
  </script>`;
  const order = click('commit', 'Order');
  await using task = await openTask(html, [
    ...[type('Address', 'Quay 4'), click('prepare', 'Next'), type('Mail', 'a@b.example')],
    ...[order, order, done('Sent to Quay 44')],
  ]);
  const paused = await task.run({ requiresCommit: true });
  expect(paused.approvalPreview?.fields).toContainEqual({ label: 'Address', value: 'Quay 4' });
  await task.page.getByText('Back').click();
  await task.page.getByLabel('Address').press('End');
  await task.page.keyboard.type('4');
  await task.page.getByText('Next').click();
  // Nothing in view has changed, since only the part before was corrected. The card still promised
  // “Quay 4”, so the consent no longer fits what would be sent.
  expect(await task.approve(paused)).toMatchObject({ reason: 'browser_approval_stale' });

  const again = await task.run({ requiresCommit: true });
  expect(again.approvalPreview?.fields).toContainEqual({
    label: 'Earlier steps',
    value: 'Sent as you have left them yourself',
  });
  expect(await task.approve(again)).toMatchObject({ ok: true });
});

test('a part of a form that its script has refused and drawn anew is asked for as it was corrected', async () => {
  const html = `<div id="box"></div><script>
    const draw = (name, town) => {
      box.innerHTML = '<input aria-label="Name"><input aria-label="Town"><button onclick="lead()">Next</button>';
      [box.children[0].value, box.children[1].value] = [name, town];
    };
    const lead = () => {
      const [name, town] = [...document.querySelectorAll('input')].map(({ value }) => value);
      if (town === 'Graz') box.innerHTML = '<p>Paid by invoice</p><button>Order</button>';
      else draw(name, town);
    };
    draw('', '');
  </script>`;
  await using task = await openTask(html, [
    ...[type('Name', 'Ada'), type('Town', 'Grz'), click('prepare', 'Next')],
    ...[type('Town', 'Graz'), click('prepare', 'Next'), click('commit', 'Order')],
  ]);
  const paused = await task.run({ requiresCommit: true });
  // The page's own line about the invoice may be on the card as well. It is taken out here, as the
  // test is about the fields alone.
  const fields = paused.approvalPreview?.fields?.filter(({ label }) => label !== 'On the page');
  expect(fields).toEqual([
    { label: 'Name', value: 'Ada' },
    { label: 'Town', value: 'Graz' },
  ]);
});

test('a reviewer who takes filling in for the sending leaves the form to be sent', async () => {
  const moves = [type('Name', 'Ada'), click('commit', 'Send'), done('Sent')];
  // Every proposal gets this verdict, the typing of the name included. If that were believed, the
  // person would be asked to approve a text field and the real press would come after the
  // commitment.
  await using task = await openTask(FORM, moves, () => ({ effect: 'commit', ready: true }));
  const paused = await task.run();
  expect(paused.subject?.what).toBe('Press “Send”');
  await task.approve(paused);
  expect(await task.sent()).toBe(1);
});

test('a form is filled in also by a task that was not planned as a change, and what that would send is held', async () => {
  const methods: unknown[] = [];
  const site = tabs.serve(({ method }, response) => {
    methods.push(method);
    response.end();
  });
  // The tick itself stays in the page, but its handler sends a request. The first is wanted and
  // the second is not, so the two have to be separated: the box ends up ticked, and the site hears
  // nothing.
  const html = `<input aria-label="Name"><label><input type="checkbox"
    onchange="fetch('${site}', { method: 'POST' })">Walks</label>`;
  await using task = await openTask(html, [type('Name', 'Ada'), click('prepare', 'Walks'), done('Name')]);
  expect(await task.run({ readOnly: true })).toMatchObject({ ok: true });
  expect(await task.page.getByLabel('Name').inputValue()).toBe('Ada');
  expect(await task.page.getByLabel('Walks').isChecked()).toBe(true);
  expect(methods).toEqual([]);

  // What the person wants sent although nobody planned it so, they are asked for.
  await using other = await openTask(FORM, [click('commit', 'Send')]);
  expect(await other.run({ readOnly: true })).toMatchObject({ reason: 'permission_required' });

  // Also when the AI takes the sending for a part of the filling in.
  const order = `<form method="post" action="${site}"><input aria-label="Name"><button>Order</button></form>`;
  const send = click('prepare', 'Order');
  // The planner calls the sending a preparation, and does so twice. The request is held whatever
  // it is called, and the person is asked in the end.
  await using third = await openTask(order, [type('Name', 'Ada'), send, send, done('Order')]);
  const paused = await third.run({ readOnly: true });
  expect(paused).toMatchObject({
    reason: 'permission_required',
    approvalPreview: { fields: [{ label: 'Name', value: 'Ada' }] },
  });
  // The site has been asked nothing by the first task nor by this one until here, as both report
  // to the same list. The single POST below is the one that was approved.
  expect(methods).toEqual([]);
  await third.approve(paused);
  expect(methods).toEqual(['POST']);
});

test('a dialog is seen and answered', async () => {
  // confirm stops the script of the page until it is answered, so the press cannot simply finish.
  // The planner has to be shown the question and answer it in a step of its own.
  const html = '<button onclick="this.textContent = confirm(`Sure?`) ? `Yes` : `No`">Ask</button>';
  const moves = [
    click('prepare', 'Ask'),
    () => act('prepare', 'browser_handle_dialog', { accept: true }),
    done('Yes'),
  ];
  await using task = await openTask(html, moves);
  expect((await task.run()).ok).toBe(true);
  expect(task.steps[1]?.snapshot).toContain('"message":"Sure?"');
});

test('what the page asks after an approved press is left to the person, and the task then goes on', async () => {
  const html = '<button onclick="if (confirm(`Sure?`)) this.textContent = `Gone`">Delete</button>';
  await using task = await openTask(html, [click('commit', 'Delete'), done('Gone')]);
  const paused = await task.run({ requiresCommit: true });
  // Listens before the run starts, as the event comes only once and during it. Here the test gives
  // the answer in place of the person.
  const question = new Promise<Dialog>((resolve) => task.page.once('dialog', resolve));
  // In this stage nobody's time runs out.
  const onProgress: BrowserTaskOptions['onProgress'] = ({ browserProgress }) =>
    browserProgress?.stage === 'waiting' && void question.then((dialog) => dialog.accept());
  expect(await task.run({ approvedPlan: paused.sandboxPlan?.data, onProgress })).toMatchObject({ ok: true });
  // One look for the press and one for the end: the planner was not asked about the dialog.
  expect(task.steps).toHaveLength(2);
});

test.each([
  ['a dialog of its own', 'role="dialog"'],
  ['a panel beside it', ''],
])('what the page asks in %s after an approved press is put before the person, too', async (_, role) => {
  const html = `<button onclick="box.hidden = false">Book</button><p id="out">Nothing yet</p><div ${role} id="box" hidden>
    Book this appointment? <button onclick="box.hidden = true; out.textContent = 'Booked'">Yes</button><button>Cancel</button></div>`;
  await using task = await openTask(html, [click('commit', 'Book'), click('commit', 'Yes'), done('Booked')]);
  const asked = await task.approve(await task.run({ requiresCommit: true }));
  expect(asked).toMatchObject({ reason: 'permission_required', subject: { what: 'Press “Yes”' } });
  // Opening the question was approved, answering it was not. The second approval is what books.
  expect(await task.page.locator('#out').textContent()).toBe('Nothing yet');
  expect(await task.approve(asked)).toMatchObject({ ok: true });
});

test('a form that its page draws anew after the approved press asks nothing, and is not sent again', async () => {
  // The form replaces itself with an identical copy when it is sent. A new element with a button
  // and a “Cancel” beside it looks like a question that the page asks, but it was there before the
  // press.
  const html = `<main><p>Room 4</p><form id="form" onsubmit="form.outerHTML = form.outerHTML; return false">
    <button>Book</button><button type="button">Cancel</button></form></main>`;
  await using task = await openTask(html, [click('commit', 'Book'), click('commit', 'Book')]);
  const ended = await task.approve(await task.run({ requiresCommit: true }));
  // Not a further request for permission: with the commitment already made, the same press is not
  // offered again, and the end is reported as not verified.
  expect(ended).toMatchObject({ ok: false, reason: 'browser_commit_unverified' });
});

test('whether a letter of the person may go is theirs to say, also where the page asks in a dialog of its own', async () => {
  const html = `<h1>New mail</h1><textarea aria-label="Letter">Dear Bo, the key is</textarea>
    <button onclick="box.hidden = false">Inbox</button><div role="dialog" id="box" hidden>You have unsaved changes.
    <button onclick="document.body.textContent = '3 unread'">Discard</button><button>Cancel</button></div>`;
  // The planner calls both presses navigation, and the task only reads. Discarding would still
  // lose the letter, so the effect that the planner states does not settle it.
  await using task = await openTask(html, [
    click('navigate', 'Inbox'),
    click('navigate', 'Discard'),
    done('3 unread'),
  ]);
  const asked = await task.run({ readOnly: true });
  expect(asked).toMatchObject({ reason: 'permission_required', subject: { what: 'Press “Discard”' } });
  expect(await task.page.getByLabel('Letter').inputValue()).toBe('Dear Bo, the key is');
  expect(await task.approve(asked)).toMatchObject({ ok: true });
});

test('a button that shows only under the pointer can be approved', async () => {
  const button = '<button onclick="this.parentElement.remove()"></button>';
  // The button exists only while its entry is under the pointer, and its sign comes from the style
  // sheet. So it can be missing from one look and present in the next, and its text is found in no
  // element.
  const html = `<style>li:not(:hover) button { display: none } button::after { content: '✖' }</style>
    <h1>To buy</h1><ul><li aria-label="Eggs">${button}<li aria-label="Milk">${button}</ul>`;
  const moves: Move[] = [
    // The snapshot has this text, but it is no text of the page.
    (ref) => act('commit', 'browser_click', { target: ref('Milk'), text: '✖' }),
    (ref) => act('read', 'browser_hover', { target: ref('Milk') }),
    (_, { snapshot }) =>
      act('commit', 'browser_click', { target: /- button "✖".*?\[ref=(\w+)\]/.exec(snapshot)?.[1] }),
    done('To buy'),
  ];
  await using task = await openTask(html, moves);
  const paused = await task.run({ requiresCommit: true });
  expect(JSON.stringify(task.steps[1]?.completionFeedback)).toContain('once you hover');
  // Takes the pointer off the list, which hides the button again before the approval arrives. The
  // approved press has to bring it back by itself.
  await task.page.mouse.move(790, 590);
  expect(await task.approve(paused)).toMatchObject({ ok: true });
  // One entry is gone and “Eggs” is still there: the press hit the button of “Milk” and not the
  // equal one above it.
  expect(await task.page.getByRole('listitem').all()).toHaveLength(1);
  expect(await task.page.getByLabel('Eggs').count()).toBe(1);
});

test('an answer that the person thinks over for long leads on to a page that is the task’s own', async () => {
  const html = `<form action="${tabs.serve('<h1>Thank you</h1>')}" onsubmit="return confirm('Sure?')"><button>Book</button></form>`;
  await using task = await openTask(html, [click('commit', 'Book'), done('Thank you')]);
  const paused = await task.run({ requiresCommit: true });
  // Keeps the function from before the spy is set. The replacement calls it, and would otherwise
  // call itself without end.
  const { now } = Date;
  task.page.once('dialog', async (dialog) => {
    await sleep(500);
    // A minute passes by the clock while the test waits half a second. The page that follows a
    // late answer must still be known as the result of the task's own press.
    vi.spyOn(Date, 'now').mockImplementation(() => now() + 60_000);
    await dialog.accept();
  });
  onTestFinished(() => void vi.mocked(Date.now).mockRestore());
  expect(await task.approve(paused)).toMatchObject({ ok: true });
});

test('a sign-in box in the head of a page is left alone, and keeps nobody from its form', async () => {
  const head = `<header><form><input aria-label="User"><input type="password" aria-label="Password" value="hunter2"><button>Log in</button></form></header>`;
  await using task = await openTask(`${head}<main>${FORM}</main>`, [type('Name', 'Ada'), done('Not sent')]);
  expect(await task.run()).toMatchObject({ ok: true });
  // The steps are all that the planner was given. Neither the value nor even the label of the
  // password field is in them, though the rest of the page was worked on.
  expect(JSON.stringify(task.steps)).not.toMatch(/Password|hunter2/);
});

test('a page with a password field is never shown to the AI', async () => {
  await using task = await openTask('<input type="password">', [done('')]);
  expect(await task.run()).toMatchObject({
    reason: 'browser_protected_page',
    failureStage: 'observe',
    retryable: true,
  });
  // Without a single look there was no snapshot, so the planner has got nothing of this page at
  // all.
  expect(task.steps).toEqual([]);
});

test('a stop during the review sends nothing', async () => {
  const stop = new AbortController();
  // The stop falls between proposal and press. The reviewer does not object, so only the
  // cancellation can keep the press from being made.
  await using task = await openTask(FORM, [click('prepare', 'Send')], () => void stop.abort());
  const stages: unknown[] = [];
  const onProgress: BrowserTaskOptions['onProgress'] = ({ browserProgress }) =>
    stages.push(browserProgress?.stage);
  expect((await withRequestCancellation(stop.signal, () => task.run({ onProgress }))).reason).toBe(
    'REQUEST_CANCELLED',
  );
  expect([stages.at(-1), await task.sent()]).toEqual(['stopped', 0]);
});

test('a step no longer waits on a page that the person has left', async () => {
  await using task = await openTask(FORM, [click('commit', 'Send')]);
  await task.run();
  // The paused commitment waits on this page. Another page in its place ends that a little later,
  // which is why the next check is repeated until it holds.
  expect(awaitedOn(task.page)).toBe('same_task');
  await task.view.load(tabs.serve('<h1>News</h1>'));
  await vi.waitFor(() => expect(awaitedOn(task.page)).toBe(null));
});

test('a task leaves the page alone that the person opens in its tab, also after an approval', async () => {
  const other = tabs.serve(FORM);
  await using task = await openTask(FORM, [click('commit', 'Send'), type('Name', 'Ada')], async () => {
    // With more than one look, the approved press has run and the typing is under review. The page
    // that opens has the same form, so the name would fit there; the field must stay empty because
    // the page is not the one of the task.
    if (task.steps.length > 1) await task.view.load(other);
  });
  const ended = await task.approve(await task.run());
  expect(ended).toMatchObject({ ok: false, message: expect.stringContaining('You opened another page') });
  expect(task.page.url()).toBe(other);
  expect(await task.page.getByLabel('Name').inputValue()).toBe('');
});

test.each([
  ['tab that the person closes', true, 'The tab was closed'],
  ['browser that dies', false, 'The browser had to restart'],
])('a %s meanwhile ends the task with these words', async (_, isConnected, words) => {
  await using task = await openTask(FORM, [type('Name', 'Ada')], async () => {
    // The page is closed in both cases. What differs is only whether the browser says that it is
    // still connected, and from that the message has to tell a closed tab from a lost browser.
    const connection = vi.spyOn(task.page.context().browser()!, 'isConnected').mockReturnValue(isConnected);
    onTestFinished(() => connection.mockRestore());
    await task.page.close();
  });
  expect(await task.run()).toMatchObject({ ok: false, message: expect.stringContaining(words) });
});

test('the service hears how its cached steps came out, and is bypassed after one has failed', async () => {
  // Marks a move as one that the service has answered from its cache, with a receipt by which its
  // outcome is reported later.
  const cached =
    (move: Move, receipt: string): Move =>
    (...seen) => ({ ...move(...seen), actionCache: { receipt, hit: true } });
  const moves = [
    cached(type('Name', 'A'), 'one'),
    cached(type('Town', 'B'), 'two'),
    cached(() => act('read', 'browser_fly', {}), 'three'),
    done('Not sent'),
  ];
  await using task = await openTask(FORM, moves);
  await task.run({ requiresCommit: false });
  // Each receipt is reported once. The second names the first as its history; the third, with a
  // tool that does not exist, is reported as failed and has no history.
  expect(task.feedback).toEqual([
    { receipt: 'one', outcome: 'succeeded' },
    { receipt: 'two', outcome: 'succeeded', history: ['one'] },
    { receipt: 'three', outcome: 'failed' },
  ]);
  // The cache is used for the first three looks. Only the look after the failure goes past it.
  expect(task.steps.map(({ actionCache }) => actionCache.bypassRead)).toEqual([false, false, false, true]);
});

test('what a program has calculated is reviewed entry by entry and entered on the canvas', async () => {
  // The canvas notes how far from its left edge each click lands, so the test can read back where
  // the entries were made.
  const html = '<canvas onclick="(this.hits ??= []).push(event.offsetX)" style="background: teal"></canvas>';
  const calculate =
    (body: string): Move =>
    () =>
      act('read', 'browser_calculate', {
        code: `const dynamicCode = async (input) => { ${body} }`,
        input: '[20, 40]',
      });
  await using task = await openTask(html, [
    calculate('return input.nothing.here'),
    calculate('return { entries: input.map((x) => ({ x, y: 10 })) }'),
    (_, { canvases }) =>
      act('prepare', 'browser_canvas_input', { surface: canvases[0]?.id, fromCalculation: true }),
    () => doneWith({}),
  ]);
  expect((await task.run()).ok).toBe(true);
  expect(membersOf(JSON.parse(task.steps[1]!.lastToolResult!)).calculationFailed).toBe(true);
  // The calculations get their verdict from the host and never reach the reviewer, so the first
  // review is the one of the canvas. It has to show the entries themselves, 20 and 40 with y = 10,
  // and not just a note that they come from a calculation.
  expect(task.reviews[0]?.proposal?.arguments).toContain('{"x":40,"y":10}');
  expect(await task.page.evaluate('document.querySelector("canvas").hits')).toEqual([20, 40]);
});
