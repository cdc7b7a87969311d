/*
 * Runs scripted tasks against pages in a real browser and checks that what a press, a form or a
 * script would send is held until the person approves it. `openTask` loads the HTML and plays the
 * moves as the answers of the AI. `run` then ends or stops with `permission_required`, and
 * `approve` takes what `run` gave and carries on. Small servers note what reaches them, so a test
 * compares their lists before and after the approval. The tests share `tabs` and its growing list
 * `tabs.site.requests`, which is why they count from a length taken beforehand. `tabs` is set
 * before the first test, so it can be used inside tests and callbacks, but not while the tables
 * are built.
 */
import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { WebSocketServer } from 'ws';

import { withRequestCancellation } from '../../execution/request-cancellation.ts';
import { withApprovedRun } from '../../turns/approvals/approved-run.ts';
import { noteTypedSecrets } from '../../turns/redaction/noted-secrets.ts';
import { openTestTabs, type TestTabs } from '../testing/open-test-tabs.ts';
import { act, click, done, FORM, type Move, openScriptedTask, type } from '../testing/scripted-task.ts';
import { refuseApproval } from './approvals.ts';
import type { BrowserTaskOptions } from './types.ts';

/**
 * Unset until `beforeAll` has run. The tables of `test.each` are built earlier than that, so a row
 * that needs a server has to be a function that the test calls later.
 */
let tabs: TestTabs;
beforeAll(async () => {
  tabs = await openTestTabs();
  // Both levels are silenced for the whole run. `restoreAllMocks` gives them back even if closing
  // the tabs then fails, as it comes first.
  for (const level of ['info', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
afterAll(async () => {
  vi.restoreAllMocks();
  await tabs.close();
});

/**
 * Reads `tabs` at the call and not when it is defined, so it works from within tests although
 * `tabs` is still unset here.
 */
const openTask = (html: string, moves: readonly Move[]) => openScriptedTask(tabs, html, moves);
type Task = Awaited<ReturnType<typeof openTask>>;

/**
 * Has to be called before the task runs, since it decides what becomes of a window that a page
 * opens. It also has to be called from a running test, as `onTestFinished` needs one to attach to.
 */
function adoptNewTabs({ view }: Task): void {
  const opened: { close(): unknown }[] = [];
  // One that stays would lie over the pages of other tests.
  onTestFinished(async () => void (await Promise.all(opened.map((each) => each.close()))));
  // Adopting gives the new page a place in the window of the tests, with the bounds set here.
  // `created` hands over each opened view, which is how the cleanup above knows what to close.
  view.answerWindowOpen(() => ({
    action: 'adopt',
    options: {
      window: tabs.window,
      partition: 'persist:web',
      bounds: { x: 0, y: 0, width: 800, height: 600 },
    },
    created: (each) => void opened.push(each),
  }));
}

// The press is a commit, so the first run stops before it and `approve` does it. The answer then
// stands in another tab than the form, and the last snapshot can hold its text only if the task
// has moved on to that tab.
test('after its approval a form that answers in a new tab is followed there', async () => {
  const answer = tabs.serve('<p>Booked as 4711</p>');
  const html = `<form method="post" action="${answer}" target="_blank"><button>Book</button></form>`;
  await using task = await openTask(html, [click('commit', 'Book'), done('Booked as 4711')]);
  adoptNewTabs(task);
  await task.approve(await task.run());
  expect(task.steps.at(-1)?.snapshot).toContain('Booked as 4711');
});

/**
 * Ends a script without claiming success. After a held request the run is still expected to give
 * `permission_required` and not this block, so the question to the person doesn't depend on the AI
 * asking for it.
 */
const cannot: Move = () => ({ status: 'blocked', effect: 'blocked', message: 'It takes that request.' });

// Four ways for the same press to cause a POST. The one with the timer sends 200 ms after the
// click has returned, so looking just at what happens during the click would miss it.
test.each<[string, (to: string) => string]>([
  ['a form', (to) => `<form method="post" action="${to}"><button>Order</button></form>`],
  ['a script', (to) => `<button onclick="fetch('${to}', { method: 'POST' })">Order</button>`],
  [
    'a script that waits',
    (to) => `<button onclick="setTimeout(() => fetch('${to}', { method: 'POST' }), 200)">Order</button>`,
  ],
  [
    'a form into a new tab',
    (to) => `<form method="post" action="${to}" target="_blank"><button>Order</button></form>`,
  ],
])(
  'a task that only reads sends nothing by %s, whatever the AI believes, and asks instead',
  async (_, button) => {
    const methods: unknown[] = [];
    const shop = tabs.serve(({ method }, response) => {
      methods.push(method);
      response.end('Ordered');
    });
    // The click is declared as `navigate`, the harmless kind, so the hold can't come from what the
    // AI says of it. It has to come from the request that the press causes.
    await using task = await openTask(`<p>$79</p>${button(shop)}`, [click('navigate', 'Order'), cannot]);
    adoptNewTabs(task);
    const paused = await task.run({ readOnly: true });
    expect(paused).toMatchObject({
      reason: 'permission_required',
      permission: { label: expect.stringContaining('“Order” sends something') },
    });
    // The server has seen nothing at all by now, not even a GET. After the approval the list must
    // be exactly one POST, so a second press or a repeated request would fail the test too.
    expect(methods).toEqual([]);
    await task.approve(paused);
    // A new tab takes a moment.
    await expect.poll(() => methods).toEqual(['POST']);
  },
);

// With `true` the task may only read, with `false` it may also change things. The link is held in
// both, although following it is a plain GET.
test.each([true, false])(
  'nothing is deleted by a link unasked, whatever the AI believes: %s',
  async (readOnly) => {
    const opened: unknown[] = [];
    const blog = tabs.serve(({ url = '' }, response) => {
      // A request gives just its path and query, so a base is needed to parse it. The host of that
      // base doesn't matter, as `search` keeps only the part from the question mark on.
      opened.push(new URL(url, 'http://blog').search);
      response.end('<p>Two posts');
    });
    // Both addresses contain the word trash. In the first it is the value of a filter, which must
    // open unasked even in a reading task, and in the second it is the value of `action`, which
    // must wait. Looking for the word alone would get one of them wrong.
    const links = `<a href="${blog}?post_status=trash">Old posts</a> <a href="${blog}?post=12&action=trash&_nonce=4f">Trash</a>`;
    await using look = await openTask(links, [click('navigate', 'Old posts'), done('Two posts')]);
    expect(await look.run({ readOnly: true })).toMatchObject({ ok: true });
    // When reading, the script is press, cannot, cannot, and the held press alone leads to the
    // question. Otherwise it is press, press, cannot, and the second press is what asks.
    const trash = click('navigate', 'Trash');
    // One that may change something asks by pressing again.
    await using task = await openTask(links, [trash, readOnly ? cannot : trash, cannot]);
    const paused = await task.run({ readOnly });
    expect(paused).toMatchObject({ reason: 'permission_required' });
    // Both tasks write to the same `opened`, so the one entry here is from `look`. The approval
    // then adds the second address, and the order in the list shows that it came later.
    expect(opened).toEqual(['?post_status=trash']);
    await task.approve(paused);
    await expect.poll(() => opened).toEqual(['?post_status=trash', '?post=12&action=trash&_nonce=4f']);
  },
);

// The page asks with `confirm` before it sends, once from a form and once from a script. In the
// script a no stops at `&&`, so `fetch` isn't reached.
test.each<[string, boolean, (to: string) => string]>([
  [
    'yes',
    true,
    (to) => `<form method="post" action="${to}" onsubmit="return confirm('Sure?')"><button>Delete</button>`,
  ],
  [
    'no',
    false,
    (to) => `<button onclick="confirm('Sure?') && fetch('${to}', { method: 'POST' })">Delete</button>`,
  ],
])('a held press whose page asks once more waits for the person’s %s', async (_, accept, button) => {
  let sent = 0;
  const tracker = tabs.serve((_request, response) => {
    sent += 1;
    response.end('<p>Deleted</p>');
  });
  // This is the AI saying yes to the dialog of the page. It must not count as the person's yes.
  const answer: Move = () => act('prepare', 'browser_handle_dialog', { accept: true });
  const html = `<input aria-label="Reason">${button(tracker)}`;
  const press = click('prepare', 'Delete');
  // The script presses three times and accepts the page's dialog itself after the first two.
  // `sent` is still 0 at the pause, so neither those presses nor those answers let anything out.
  // The typing between them makes the page differ from what it was at the first press.
  await using task = await openTask(html, [
    press,
    answer,
    type('Reason', 'Old'),
    press,
    answer,
    press,
    done('Deleted'),
  ]);
  const paused = await task.run({ requiresCommit: true });
  expect([paused.reason, sent]).toEqual(['permission_required', 0]);
  // This has to be in place before `approve`, because the dialog opens during that call. `once`
  // leaves later dialogs alone, so a second question would not be answered here.
  task.page.once('dialog', async (dialog) => {
    // Longer than a page takes to send something by itself.
    await sleep(4_500);
    await (accept ? dialog.accept() : dialog.dismiss());
  });
  // For a yes the spread adds nothing, as spreading `false` gives no keys, and the message is left
  // unchecked. For a no the result must not be ok and must say that nothing was sent.
  expect(await task.approve(paused)).toMatchObject({
    ok: accept,
    ...(!accept && { message: expect.stringContaining('nothing was sent') }),
  });
  expect(sent).toBe(accept ? 1 : 0);
});

// The page posts `seen` by itself while it loads, and the press posts `seen` once more along with
// a new `tickets` request. What the page already did unasked may pass, and the new one is held.
// The text with the opening hours appears without any answer from the server, so the task can
// finish with it.
test('an answer that the page shows is given although a request was held, and an approved press counts once', async () => {
  const bodies: string[] = [];
  const to = tabs.serve((request, response) => {
    // The `data` handler also sets the body flowing, without which `end` would not come and the
    // request would stay open. It adds an entry for each chunk, so one entry stands for one
    // request as long as the bodies are short.
    request.on('data', (data) => bodies.push(String(data))).on('end', () => response.end());
  });
  const html = `<p id="times">?</p><script>let count = 0; fetch('${to}', { method: 'POST', body: 'seen' })</script><button onclick="times.textContent = 'Open 9 to 17';
    fetch('${to}', { method: 'POST', body: 'seen' }); fetch('${to}', { method: 'POST', body: 'tickets ' + ++count })">Show times</button>`;
  await using task = await openTask(html, [click('read', 'Show times'), done('Open 9 to 17')]);
  expect(await task.run({ readOnly: true })).toMatchObject({ ok: true });
  // `steps` holds what the AI was given at each answer. Index 1 is the look after the press, so
  // that is where it hears of the held request.
  expect(task.steps[1]?.completionFeedback?.kind).toBe('request_held');

  await using other = await openTask(html, [click('read', 'Show times'), cannot]);
  await other.approve(await other.run({ readOnly: true }));
  // Where the page can't be loaded anew, as that would lose what was typed there.
  const lookUp: Move = (ref) => act('read', 'browser_type', { target: ref('Day'), text: 'Friday' });
  await using filled = await openTask(`<input aria-label="Day">${html}`, [
    lookUp,
    click('read', 'Show times'),
    cannot,
  ]);
  await filled.approve(await filled.run({ readOnly: true }));
  // The word that was typed before the press is still there after the approval, so getting the
  // request out has not cost the page its contents.
  expect(await filled.page.getByLabel('Day').inputValue()).toBe('Friday');
  // The first task got its answer without approval, so its `tickets` request is missing here. The
  // two entries are from `other` and `filled`, one each. A press that ran twice on the same page
  // would have raised the counter and shown up as `tickets 2`.
  expect(bodies.filter((body) => body !== 'seen')).toEqual(['tickets 1', 'tickets 1']);
});

test.each<[string, Move, string]>([
  ['something was filled in', type('Voucher', 'TEA10'), 'Sencha: 2'],
  ['another one was held', click('prepare', 'More Assam'), 'Assam: 1'],
])('a held press that is wanted after %s is not counted twice', async (_, between, shown) => {
  // The counter starts at 1 and goes up before the request is made, so the first press on Sencha
  // posts to `/Sencha/2` and shows `Sencha: 2`. The number in the address thus tells how often the
  // page believes it was pressed.
  const row = (tea: string) => `<p><span id="${tea}">${tea}: 1</span> <button
    onclick="fetch('/${tea}/' + ++count.${tea}, { method: 'POST' }); ${tea}.textContent = '${tea}: ' + count.${tea}">More ${tea}</button></p>`;
  const html = `<script>const count = { Sencha: 1, Assam: 1 }</script>${row('Sencha')}${row('Assam')}<input aria-label="Voucher">`;
  const more = click('prepare', 'More Sencha');
  await using task = await openTask(html, [more, between, more, done('Voucher')]);
  const paused = await task.run();
  expect([paused.reason, task.steps.length]).toEqual(['permission_required', 3]);
  // After filling in, the page still shows `Sencha: 2`, so the first press was left standing.
  // After the held press on Assam it shows `Assam: 1` and not 2, so that press has left no trace
  // on the page.
  expect(await task.page.locator('body').innerText()).toContain(shown);
  // The list of requests is shared by the whole run. Counting from here leaves out earlier tests
  // and also whatever this page loaded before the approval.
  const before = tabs.site.requests.length;
  await task.approve(paused);
  const sent = tabs.site.requests.slice(before).filter(({ method }) => method === 'POST');
  // One POST, and its address ends in 2. If the approval had pressed Sencha again on top of the
  // held press, this would be `/Sencha/3`.
  expect(sent.map(({ url }) => url)).toEqual([expect.stringMatching(/\/Sencha\/2$/)]);
});

test('what is dragged into a bin is deleted once the person agrees, and else lies where it was', async () => {
  // The drop removes the entry from the page at once and then posts, so after a held drop the page
  // already looks as if the offer were deleted. Without `preventDefault` on `dragover` the browser
  // would not allow the drop.
  const html = `<ul><li id="offer" draggable="true">Offer 12 for Ada</li><li>Offer 13 for Bob</li></ul>
    <div style="height: 60px" ondragover="event.preventDefault()"
      ondrop="offer.remove(); fetch('/delete', { method: 'POST', body: 'offer 12' })">Bin</div>`;
  const drag: Move = (ref) =>
    act('prepare', 'browser_drag', { startTarget: ref('Offer 12 for Ada'), endTarget: ref('Bin') });
  await using task = await openTask(html, [drag, drag, done('Bin')]);
  const before = tabs.site.requests.length;
  // Counts anew at each call from the same starting point, so it also includes what `other` does
  // further down. That is why the number expected there is 2 and not 1.
  const deletions = () => tabs.site.requests.slice(before).filter(({ method }) => method === 'POST').length;
  const refused = await task.run();
  expect(refused).toMatchObject({
    reason: 'permission_required',
    subject: { what: 'Drag “Offer 12 for Ada” to “Bin”' },
    approvalPreview: { fields: [] },
  });
  await refuseApproval(refused.sandboxPlan!.data as never);
  // After the no, the entry is back in the list and nothing has reached the server. The same task
  // can then be run again and approved.
  expect([await task.page.getByText('Ada').count(), deletions()]).toEqual([1, 0]);
  await task.approve(await task.run());
  expect(deletions()).toBe(1);

  // Who does it themselves instead isn't held up.
  await using other = await openTask(html, [drag]);
  const left = await other.run();
  await other.page.getByText('Ada').click();
  await other.page.getByText('Ada').dragTo(other.page.getByText('Bin'));
  await expect.poll(deletions).toBe(2);
  // The person has done the drag by hand, so the approval that was still waiting must fail. The
  // count stays at 2, which shows that the late yes didn't delete a second time.
  expect(await other.approve(left)).toMatchObject({ ok: false });
  expect(deletions()).toBe(2);
});

/**
 * The `name` is what puts the field into the sent body, as in `name=Ada`, and the label is what
 * the moves and the card call it by. Without the `name` the form would go out empty.
 */
const NAME = '<input aria-label="Name" name="name">';
/**
 * It names no element, so the key goes to whatever has the focus. In the scripts it follows the
 * move that types into the field.
 */
const pressEnter: Move = () => act('prepare', 'browser_press_key', { key: 'Enter' });

// The row with the frame calls `tabs.serve` itself, which works because it does so inside the
// function, after the tabs were opened. Its form is served from another origin than the page
// around it, so the hold has to reach into such frames too.
test.each<[string, Move, (to: string) => string]>([
  ['Enter', pressEnter, (to) => `<form method="post" action="${to}">${NAME}<button>Next</button></form>`],
  [
    'Enter in a form of a script',
    pressEnter,
    (
      to,
    ) => `<form onsubmit="event.preventDefault(); fetch('${to}', { method: 'POST', body: new URLSearchParams(new FormData(this)) })">
      ${NAME}</form>`,
  ],
  [
    'a press',
    click('prepare', 'Next'),
    (to) => `<form method="post" action="${to}">${NAME}<button>Next</button></form>`,
  ],
  [
    'a press in another site’s frame',
    click('prepare', 'Next'),
    (to) =>
      `<iframe src="${tabs.serve(`<form method="post" action="${to}">${NAME}<button>Next</button></form>`, tabs.site.otherOrigin)}"></iframe>`,
  ],
])('%s sends no form that nobody has approved, whatever the AI takes it for', async (_, send, form) => {
  const sent: string[] = [];
  const to = tabs.serve((request, response) => {
    request
      .on('data', (data) => sent.push(String(data)))
      .on('end', () => response.end('<button>Pay</button>'));
  });
  const html = `${form(to)}<p>Ready</p>`;
  // Here the AI goes on to something else after the held send. The run ends well, as nobody asked
  // for the form to be sent, and index 2, the answer after the send, was given the note about the
  // held request.
  await using careful = await openTask(html, [type('Name', 'Ada'), send, done('Ready')]);
  expect(await careful.run()).toMatchObject({ ok: true });
  expect(careful.steps[2]?.completionFeedback?.kind).toBe('request_held');

  // Here it is wanted, and not the last step.
  const later: Move = (ref, seen) =>
    act('commit', 'browser_click', { target: ref(seen.snapshot.includes('Pay') ? 'Pay' : 'Ready') });
  // The second `send` leads to the pause. Once it is approved the server answers with a Pay
  // button, which `later` finds in the snapshot and presses as a commit, so the task stops a
  // second time.
  await using task = await openTask(html, [type('Name', 'Ada'), send, send, later]);
  const paused = await task.run();
  expect([paused.reason, sent]).toEqual(['permission_required', []]);
  // The card names the host that receives the form. For the form in a frame, that is neither the
  // page nor the frame but the address in `action`.
  expect(paused.subject?.where).toBe(new URL(to).host);
  expect(paused.approvalPreview?.fields).toEqual([{ label: 'Name', value: 'Ada' }]);
  // The next step is asked for as one of its own.
  const noteDone = vi.fn();
  // `noteDone` is called once although the approved run doesn't finish but stops at Pay. The first
  // step counts as carried out by itself, and the yes given to it doesn't cover the next one.
  const next = await withApprovedRun(noteDone, () => task.approve(paused));
  expect([next.reason, noteDone.mock.calls.length]).toEqual(['permission_required', 1]);
  expect(sent).toEqual(['name=Ada']);
});

// The approval lets the form out, and the very next answer of the AI throws. The failure must not
// hide that something has left.
test('what was approved and sent is told as sent, and not offered again, when the task then fails', async () => {
  const sent: string[] = [];
  const to = tabs.serve((request, response) => {
    request.on('data', (data) => sent.push(String(data))).on('end', () => response.end('<p>Thanks</p>'));
  });
  const book = click('prepare', 'Book');
  const fail: Move = () => {
    throw new Error('No usable answer.');
  };
  const html = `<form method="post" action="${to}">${NAME}<button>Book</button></form>`;
  await using task = await openTask(html, [type('Name', 'Ada'), book, book, fail]);
  const end = await task.approve(await task.run({ requiresCommit: true }));
  // `retryable` is false because trying the whole task again would send the form a second time.
  expect(end).toMatchObject({ ok: false, outcomeUnknown: true, retryable: false });
  expect(end.message).toContain('What you approved earlier was sent.');
  expect(sent).toEqual(['name=Ada']);
});

test('a form that asks whether to go on is not told as sent', async () => {
  const sent: string[] = [];
  const to = tabs.serve((request, response) => {
    request.on('data', (data) => sent.push(String(data))).on('end', () => response.end());
  });
  // The draft is saved at the press, and the guests only hear of it after the question.
  const html = `${NAME}<button onclick="fetch('${to}', { method: 'POST', body: 'draft' }).then(() => { box.hidden = false })">Save</button>
    <div role="dialog" id="box" hidden>Send invitations?<button>Send</button></div>`;
  const save = click('prepare', 'Save');
  // The message carries a question of its own. It must still be in the final message, after the
  // sentence about the approved press.
  const asks: Move = () => ({
    status: 'blocked',
    effect: 'blocked',
    message: 'Shall the guests get a mail?',
  });
  await using task = await openTask(html, [type('Name', 'Ada'), save, save, asks]);
  const end = await task.approve(await task.run({ requiresCommit: true }));
  // The approved press did reach the server, but with the draft alone. With the dialog now asking
  // whether to send the invitations, the message says that the button was pressed and doesn't say
  // that the thing was sent.
  expect(sent).toEqual(['draft']);
  expect(end.message).toMatch(/^What you approved earlier was pressed, .* Shall the guests/);
});

test('an approved step that the page no longer has is told as not done, also after one that was sent', async () => {
  const to = tabs.serve((request, response) => {
    // The body isn't needed, but it has to be read off with `resume`, or `end` would not come and
    // the page would wait for its answer.
    request.resume().on('end', () => response.end('<button>Pay</button>'));
  });
  const book = click('prepare', 'Book');
  const html = `<form method="post" action="${to}">${NAME}<button>Book</button></form>`;
  await using task = await openTask(html, [type('Name', 'Ada'), book, book, click('commit', 'Pay')]);
  const next = await task.approve(await task.run({ requiresCommit: true }));
  expect(next.reason).toBe('permission_required');
  // By now the page is the server's answer and Pay is its one button. Taking it away leaves the
  // second approval without anything to press.
  await task.page.getByRole('button').evaluate((button) => button.remove());
  // The first form was sent, yet `outcomeUnknown` is false: it speaks of the step that was just
  // approved, and that one certainly didn't happen. It isn't offered for another try either.
  expect(await task.approve(next)).toMatchObject({ outcomeUnknown: false, retryable: false });
});

// None of these moves sends the form, though each could be taken for it. The reason tells them
// apart: a link that was followed leaves the outcome unverified, while filling in or choosing
// after a press means that no approval was prepared.
test.each<[string, readonly Move[], string]>([
  ['a link led to', [click('navigate', 'Book a table')], 'browser_outcome_unverified'],
  [
    'was filled in after a press',
    [click('prepare', 'Book a table'), type('Name', 'Ada')],
    'browser_approval_not_prepared',
  ],
  [
    'had an option chosen after a press',
    [click('prepare', 'Book a table'), click('prepare', 'Window')],
    'browser_approval_not_prepared',
  ],
])('a form that %s does not count as sent', async (_, moves, reason) => {
  // The link changes just the fragment of the address, so the same page stays with its form
  // unsent. The word in that fragment must not pass for a confirmation.
  const html = `<a href="#sent">Book a table</a><label><input type="checkbox">Window</label>${FORM}`;
  await using task = await openTask(html, [...moves, done('Not sent')]);
  expect(await task.run({ requiresCommit: true })).toMatchObject({ ok: false, reason });
});

// With `requiresCommit` a plain `done` isn't enough. The press was made, but its request was held,
// so the task must fail instead of passing on the AI's claim.
test('a press whose request was held has sent nothing, whatever the AI says', async () => {
  const to = tabs.serve('Thanks');
  const html = `<input aria-label="Name"><button onclick="fetch('${to}', { method: 'POST', body: 'book' })">Book</button>`;
  await using task = await openTask(html, [type('Name', 'Ada'), click('prepare', 'Book'), done('Book')]);
  expect(await task.run({ requiresCommit: true })).toMatchObject({ reason: 'browser_approval_not_prepared' });
});

test('a booking that was taken for mere reading is asked for after all, or told as not sent', async () => {
  const html = `<form method="post" action="${tabs.serve('Booked')}"><input name="who" aria-label="Name" value="Ada"><button>Book</button></form>`;
  const book = click('navigate', 'Book');
  // Takes what `done` gives and replaces the message, so the claim looks like a normal end of a
  // task but says something untrue.
  const claim: Move = (ref, context) => ({ ...done('Book')(ref, context), message: 'See you on Friday!' });
  // The first claim isn't accepted, and the AI is asked again. Here it then presses Book a second
  // time, which brings the question to the person.
  await using task = await openTask(html, [book, claim, book]);
  expect(await task.run({ readOnly: true })).toMatchObject({ reason: 'permission_required' });
  // This one holds on to its claim. Its words are kept, but a paragraph is added which says that
  // the press sends something and that nothing has been sent.
  await using stubborn = await openTask(html, [book, claim]);
  expect((await stubborn.run({ readOnly: true })).message).toMatch(
    /^See you on Friday!\n\n“Book” sends something .* Nothing has been sent/,
  );
});

test('a switch whose saving was held is not told as saved, though the page shows it as on', async () => {
  const to = tabs.serve('Saved');
  // The browser flips the switch before `onchange` runs, so it shows as on whether or not the
  // request gets out. The page is therefore no proof that the setting was saved.
  const html = `<input type="checkbox" role="switch" aria-label="Public" onchange="fetch('${to}', { method: 'POST', body: 'on' })">`;
  await using task = await openTask(html, [click('prepare', 'Public'), done('Public')]);
  expect((await task.run()).message).toMatch(
    /^Done\.\n\n“Public” sends something .* whatever the page shows\.$/,
  );
  expect(task.steps.at(-1)?.completionFeedback?.reason).toContain('has not been sent');
});

// Both the name and the address count. Adding to a cart passes with `/api/lines` and with
// `/graphql`, but the same name is held when it goes to `/api/placeOrder`, and the same address is
// held when the name also speaks of paying or reserving.
test.each([
  ['Add to cart', '/api/lines', true],
  ['Add Green tea to basket', '/graphql', true],
  ['Add to cart', '/api/placeOrder', false],
  ['Add to cart and pay', '/api/lines', false],
  ['Reserve', '/api/lines', false],
])('“%s”, which goes to %s, puts something into a basket unasked: %s', async (name, to, isUnasked) => {
  // The text changes to `Items: 1` only after the answer has come. Where the press goes unasked,
  // `done` can thus find its text only if the request really went through.
  const html = `<input aria-label="Email" value="ada@example.com"><button onclick="fetch('${to}', { method: 'POST',
    body: JSON.stringify({ query: 'mutation', sku: 'tea-7' }) }).then(() => { this.nextElementSibling.textContent = 'Items: 1' })">${name}</button><p>Items: 0</p>`;
  const add = click('prepare', name);
  await using task = await openTask(html, [add, isUnasked ? done('Items: 1') : add]);
  const before = tabs.site.requests.length;
  const end = await task.run();
  const sent = tabs.site.requests.slice(before).filter(({ method }) => method === 'POST');
  // A run that ended well has no `reason`, hence `undefined` together with one POST. Otherwise it
  // is the question together with none.
  expect([end.reason, sent.length]).toEqual(isUnasked ? [undefined, 1] : ['permission_required', 0]);
});

test('a tick that was held back is told as unsaved on the next card, and after its yes or no', async () => {
  const html = `${['Pay rent', 'Water plants'].map((name) => `<label><input type="checkbox" onchange="fetch('/done', { method: 'POST', body: this.checked })">${name}</label>`).join('')}
    <p id="dentist">Book dentist</p><button onclick="dentist.remove(); fetch('/delete', { method: 'POST' })">Delete</button>`;
  const tick = click('prepare', 'Pay rent');
  const moves = [tick, click('commit', 'Delete'), done('Delete')];
  await using task = await openTask(html, moves);
  // Two things are open at this point: the tick, whose request was held, and Delete, which hasn't
  // been pressed. The card asks about Delete and merely mentions the tick, so a yes to one isn't
  // taken as a yes to both.
  const paused = await task.run();
  expect(paused.subject?.what).toBe('Press “Delete”');
  const unsaved = { label: 'Not saved yet', value: '“Pay rent”' };
  expect(paused.approvalPreview?.fields).toContainEqual(unsaved);
  expect((await task.approve(paused)).message).toMatch(/^Done\.\n\n“Pay rent” sends .* may not be saved/);

  await using other = await openTask(html, moves);
  const refused = await other.run();
  // The answer to a no is an object here, as the tick is still unsaved and the person has to hear
  // of it. In other tests it is a plain word that tells what became of the page.
  expect(await refuseApproval(refused.sandboxPlan?.data ?? {})).toEqual({ unsaved: '“Pay rent”' });

  // Who asks for it again gets the tick that stands there, and not its opposite.
  await using third = await openTask(html, [tick, click('commit', 'Delete'), tick, done('Delete')]);
  await refuseApproval((await third.run()).sandboxPlan?.data ?? {});
  // The box is still ticked from the held press, so simply pressing it again would clear it and
  // save the opposite. The card says Tick, and the approval sends one request.
  const again = await third.run();
  expect(again.subject?.what).toBe('Tick “Pay rent”');
  expect(again.approvalPreview?.fields).not.toContainEqual(expect.objectContaining({ label: 'Pay rent' }));
  const before = tabs.site.requests.length;
  await third.approve(again);
  const sent = tabs.site.requests.slice(before).filter(({ method }) => method === 'POST');
  expect(sent).toHaveLength(1);
});

// The options decide what happens to a false claim. Without any, the AI is sent back and the form
// ends up before the person. With `requiresCommit: false` the run ends, and the claim is replaced
// by a sentence that the form has not been sent. In the last row the true half of the message
// stays and the untrue half goes.
test.each<[string, Partial<BrowserTaskOptions>, string, string]>([
  ['is sent after all where nobody has said that it is not to be', {}, 'It was sent.', 'permission_required'],
  [
    'is told as not sent',
    { requiresCommit: false },
    'The form is filled in and sent.',
    'The form has not been sent yet.',
  ],
  [
    'is told as not sent, whatever that brings',
    { requiresCommit: false },
    'The name is Ada. She is now registered!',
    'The name is Ada.\n\nThe form has not been sent yet.',
  ],
])('a filled form that the AI takes for a sent one %s', async (_, options, message, told) => {
  const html = `<form onsubmit="return false">${FORM}</form>`;
  // Claims success at first, and presses Send once it has been told that the claim doesn't hold.
  // It is the last move, and it is asked again when the script has run out.
  const press: Move = (ref, context) =>
    context.completionFeedback
      ? click('commit', 'Send')(ref, context)
      : { ...done('Name')(ref, context), message };
  await using task = await openTask(html, [type('Name', 'Ada'), press]);
  const ended = await task.run(options);
  expect(ended.reason ?? ended.message).toBe(told);
  // Three steps are typing, claiming and pressing Send, which stops with a reason. Two are typing
  // and claiming, where the claim was corrected without asking the AI again.
  expect(task.steps).toHaveLength(ended.reason ? 3 : 2);
});

// The change to the name makes the approval out of date, so it fails and the form stays on the
// page unsent. The runs after that get the last move, `done`, and have to judge a form that they
// haven't filled in themselves.
test('a form whose sending was held, and that the person then corrected, is not told as sent by the next task', async () => {
  const html = `<form method="post" action="${tabs.serve('Thanks')}"><input aria-label="Name"><button>Send</button></form>`;
  const send = click('prepare', 'Send');
  await using task = await openTask(html, [type('Name', 'Ada'), send, send, done('Send')]);
  const paused = await task.run();
  await task.page.getByLabel('Name').fill('Ada Byron');
  expect((await task.approve(paused)).ok).toBe(false);
  // A task that only reads leaves the form unmentioned. The ordinary one right after it, on the
  // same page, adds the sentence and was also told so in its last step.
  expect((await task.run({ readOnly: true })).message).toBe('Done.');
  expect((await task.run()).message).toBe('Done.\n\nThe form has not been sent yet.');
  expect(task.steps.at(-1)?.completionFeedback?.reason).toContain('has not been sent');
});

test('a message that was only written is not told as sent', async () => {
  const html = '<p>Mia</p><div contenteditable role="textbox" aria-label="Reply"></div>';
  // `done` stands here twice because the first one is answered with the note that the text has not
  // been sent. That note is in the step at index 2, and the second `done` then ends the task with
  // the added sentence.
  await using task = await openTask(html, [type('Reply', 'At six'), done('Mia'), done('Mia')]);
  const { message } = await task.run();
  expect(message).toBe('Done.\n\nThe text stands on the page. I have not sent it.');
  expect(task.steps[2]?.completionFeedback?.reason).toContain('has not been sent');
});

// Both fields are saved by the page on its own 300 ms after the last input. The saving of the
// textarea passes, while that of the rich text waits for the person, so just that row has a pause
// and a second `write`.
test.each([
  ['a plain text', '<textarea aria-label="Note"></textarea>', false],
  ['a rich text', '<div contenteditable role="textbox" aria-label="Note"></div>', true],
])('%s that its page saves by itself is not told as lost', async (_, field, asks) => {
  const { sent, answer } = openChat();
  // An editable `div` has no `value`, so `??` falls back to its text. Each input restarts the
  // timer, which makes one request out of a quick run of keys.
  const html = `<p>List</p>${field}<script>let wait; oninput = ({ target }) => {
    clearTimeout(wait); wait = setTimeout(() => fetch('${tabs.serve(answer)}', { method: 'PUT', body: target.value ?? target.innerText }), 300) }</script>`;
  const write = type('Note', 'Tent\nHat');
  const end: Move = async (...given) => {
    // Waits until the saved text has arrived. Without this the task could end before the timer
    // fires, and there would be nothing yet to say about the saving.
    await expect.poll(() => sent.length).toBeGreaterThan(0);
    return done('List')(...given);
  };
  await using task = await openTask(html, asks ? [write, write, end] : [write, end]);
  const first = await task.run();
  expect(first.reason === 'permission_required').toBe(asks);
  const { message } = asks ? await task.approve(first) : first;
  const saved = 'Done.\n\nThe page has saved the text by itself. I have not sent it to anybody.';
  // A text that was saved unasked is explained, so that nobody takes it for a sent message. After
  // an approval the person knows of it already, and the message stays at `Done.`
  expect(message).toBe(asks ? 'Done.' : saved);
});

// The same PUT runs on every input and again at the press, while the POST with `share` comes from
// the press alone. That difference decides which of the two requests may pass.
test('a press outside any form sends nothing unasked, but a page goes on saving by itself', async () => {
  const sent: string[] = [];
  const to = tabs.serve((request, response) => {
    request.on('data', (data) => sent.push(String(data))).on('end', () => response.end());
  });
  const save = `fetch('${to}', { method: 'PUT', body: JSON.stringify({ draft: note.value }) });`;
  const html = `<textarea aria-label="Note" id="note" oninput="${save}"></textarea>
    <button onclick="${save} fetch('${to}', { method: 'POST', body: 'share' })">Share</button>`;
  const share = click('prepare', 'Share');
  await using task = await openTask(html, [type('Note', 'Two words'), share, share, done('Share')]);
  const paused = await task.run();
  const draft = '{"draft":"Two words"}';
  // Two drafts have arrived, one from the typing and one from the held press, and `share` is
  // missing. So it isn't the press as a whole that is stopped, but the one request in it that is
  // new.
  expect([paused.reason, sent]).toEqual(['permission_required', [draft, draft]]);
  await task.approve(paused);
  expect(sent).toContain('share');
});

test('an editor goes on saving its draft by itself after a press, and while the person is asked', async () => {
  // List starts a timer that saves every 300 ms from then on. Those requests begin after a press,
  // so they could be mistaken for its effect. Both addresses start with `/posts/5`, and just the
  // longer one is the autosave.
  const html = `<textarea aria-label="Post"></textarea><button onclick="setInterval(save, 300)">List</button>
    <button onclick="fetch('/posts/5', { method: 'POST' })">Publish</button>
    <script>const save = () => fetch('/posts/5/autosaves', { method: 'POST', body: document.querySelector('textarea').value })</script>`;
  const moves = [type('Post', 'Two words'), click('prepare', 'List'), click('commit', 'Publish')];
  await using task = await openTask(html, moves);
  const before = tabs.site.requests.length;
  const sent = () =>
    tabs.site.requests
      .slice(before)
      .filter(({ method }) => method === 'POST')
      .map(({ url }) => url);
  expect(await task.run()).toMatchObject({
    reason: 'permission_required',
    subject: { what: 'Press “Publish”' },
  });
  const saved = sent().length;
  expect(saved).toBeGreaterThan(0);
  // The number has to grow while the question stands open, since a held autosave could lose what
  // the person writes meanwhile. The check after it makes sure that Publish isn't among the
  // requests.
  await expect.poll(() => sent().length).toBeGreaterThan(saved);
  expect(sent().every((url) => url?.endsWith('/posts/5/autosaves'))).toBe(true);
});

// Two buttons have the same name, and the first one is disabled by the held press. The second
// `press` must not slip over to the other tea, and the approval must work although the button can
// no longer be clicked.
test('a press leaves after its approval also where the page has disabled its button until the site answers', async () => {
  const { sent, answer } = openChat();
  const add = `onclick="this.disabled = true; fetch('${tabs.serve(answer)}', { method: 'POST', body: this.title })"`;
  const html = ['Assam', 'Sencha'].map(
    (tea) => `<input value="1"><button title="${tea}" ${add}>Add</button>`,
  );
  const press = click('prepare', 'Add');
  await using task = await openTask(`<p>Teas</p>${html.join('')}`, [press, press, done('Teas')]);
  const paused = await task.run();
  expect([paused.reason, sent]).toEqual(['permission_required', []]);
  expect(await task.approve(paused)).toMatchObject({ ok: true });
  expect(sent).toEqual(['Assam']);
});

/**
 * Gives the state that is wanted instead of a press, so doing it twice leaves the box ticked. A
 * click done twice would clear it again.
 */
const tick: Move = (ref) => {
  const field = { name: 'Share', type: 'checkbox', target: ref('Share my location'), value: 'true' };
  return act('prepare', 'browser_fill_form', { fields: [field] });
};

test.each([
  ['a box that nothing else sends', 'type="checkbox"', click('prepare', 'Share my location')],
  ['a box that is filled in', 'type="checkbox"', tick],
  [
    'a switch beside a button that saves other things',
    'type="checkbox" role="switch"',
    click('prepare', 'Share my location'),
  ],
])('%s is not changed unasked where the page saves it at once', async (_, kind, press) => {
  const { sent, answer } = openChat();
  const save = `fetch('${tabs.serve(answer)}', { method: 'PATCH', body: 'shared: ' + this.checked })`;
  const box = `<label><input ${kind} onchange="${save}">Share my location</label>`;
  // The row with a `role` puts the switch into a form with a Save button. The button suggests that
  // a change is saved later, but `onchange` sends it at once, so it has to be held all the same.
  const html = kind.includes('role') ? `<form>${box}<button>Save</button></form>` : box;
  await using task = await openTask(html, [press, press, done('Share')]);
  const paused = await task.run();
  expect([paused.reason, sent]).toEqual(['permission_required', []]);
  await task.approve(paused);
  // The script goes for the box twice, and the body must still say `true`. If the held press had
  // stayed and a second click had come on top, it would be `shared: false`.
  expect(sent).toEqual(['shared: true']);
});

// The page asks before it is left in both rows. With an empty note there is nothing to lose but
// the letter, which is just being sent, so the question is skipped and the letter goes. With Milk
// in the note the person is asked once, stays, and no letter leaves.
test.each([
  ['', ['letter=Dear+Ada']],
  ['Milk', []],
])(
  'an approved letter goes out without a question about leaving its page, but for other words there: “%s”',
  async (note, letters) => {
    const { sent, answer } = openChat();
    const html = `<form method="post" action="${tabs.serve(answer)}"><input aria-label="Letter" name="letter"><button>Send</button></form>
    <textarea aria-label="Note">${note}</textarea><script>onbeforeunload = (event) => event.preventDefault()</script>`;
    await using task = await openTask(html, [type('Letter', 'Dear Ada'), click('commit', 'Send'), cannot]);
    // It says stay in both rows, so the letter of the first row can get out only if this isn't
    // called at all.
    const stay = vi.fn(() => 'stay' as const);
    task.view.answerLeave(stay);
    const { message } = await task.approve(await task.run());
    expect(sent).toEqual(letters);
    expect(stay).toHaveBeenCalledTimes(note ? 1 : 0);
    expect(message).toContain('The approved action ran once');
  },
);

// Both waits are longer than the 500 ms that the run below is given for its inspection. The time
// the person takes must not count towards that limit.
test.each([
  ['stay', 1000],
  ['leave', 3000],
] as const)(
  'who thinks over whether to leave what they have written is waited for, and may “%s”',
  async (word, ms) => {
    const next = tabs.serve('<h1>The news</h1>');
    const html = `<textarea aria-label="Note"></textarea><a href="${next}">News</a><script>onbeforeunload = (event) => event.preventDefault()</script>`;
    await using task = await openTask(html, [click('navigate', 'News'), done('The news')]);
    // The words have to come from the person, as the question is about what they would lose.
    // Browsers also want a real action on the page before they heed its `beforeunload`.
    await task.person.click(task.page.getByLabel('Note'));
    await task.person.type('Milk');
    const answer = vi.fn(() => sleep(ms, word));
    task.view.answerLeave(answer);
    const ended = await task.run({ protectionInspectionTimeoutMs: 500 });
    expect(answer).toHaveBeenCalledTimes(1);
    if (word === 'leave') expect(ended).toMatchObject({ ok: true });
    else
      expect(ended).toMatchObject({ ok: false, message: expect.stringContaining('You stayed on the page') });
  },
);

test('a letter that the person had begun before the task stays on its page when something else there is approved', async () => {
  const { sent, answer } = openChat();
  // The button works once, and its request gives up after 50 ms. By the time of the approval
  // neither another press nor the page's own request could still bring `seen` to the server, so
  // the approval has to work without them and without giving up the letter.
  const html = `<textarea aria-label="Letter"></textarea>
    <button onclick="this.onclick = null;
      fetch('${tabs.serve(answer)}', { method: 'POST', body: 'seen', signal: AbortSignal.timeout(50) })">All users</button>`;
  const press = click('prepare', 'All users');
  await using task = await openTask(html, [press, press, cannot]);
  await task.person.click(task.page.getByLabel('Letter'));
  await task.person.type('Dear Rosa');
  await task.approve(await task.run());
  expect([sent, await task.page.getByLabel('Letter').inputValue()]).toEqual([['seen'], 'Dear Rosa']);
});

/** It saves the whole list each time. */
const listOf = (
  to: string,
  note = '',
) => `<input aria-label="Item" id="item"><textarea aria-label="Note">${note}</textarea>
  <p>List</p><button onclick="list.push(item.value); item.value = ''; fetch('${to}', { method: 'PUT', body: list })">Add</button>
  <script>var list = []; onbeforeunload = (event) => list.length > 0 && event.preventDefault()</script>`;

// The held press has already put its entry into the page's list, and the page sends the whole list
// each time. Whatever the person saves next would carry that entry along unless it is taken out
// first.
test('a held press is not sent with what the person saves while they are asked, nor after their no', async () => {
  const { sent, answer } = openChat();
  const html = listOf(tabs.serve(answer));
  const add = click('prepare', 'Add');
  const moves = [type('Item', 'Sell the car'), add, add];
  // Acts as the person: it goes to the page directly and not through a move of the task.
  const save = async ({ page }: Task, item: string) => {
    await page.getByLabel('Item').fill(item);
    await page.getByText('Add').click();
  };
  await using task = await openTask(html, moves);
  const paused = await task.run();
  expect(paused.approvalPreview).toMatchObject({ fields: [{ label: 'Item', value: 'Sell the car' }] });
  await save(task, 'Feed the cat');
  // An array as a body is joined with commas, so a list that still held the first entry would have
  // arrived as `Sell the car,Feed the cat`.
  await expect.poll(() => sent).toEqual(['Feed the cat']);
  // The list of then would undo what they have saved.
  expect(await task.approve(paused)).toMatchObject({ reason: 'browser_approval_stale' });

  await using other = await openTask(html, moves);
  const { sandboxPlan } = await other.run();
  await other.page.getByLabel('Note').pressSequentially('Milk');
  // The page was loaded anew to get rid of the held entry, and yet the word typed into the note is
  // there afterwards. The words of the person have to be carried over.
  expect(await refuseApproval(sandboxPlan?.data ?? {})).toBe('loaded_anew');
  expect(await other.page.getByLabel('Note').inputValue()).toBe('Milk');
  await save(other, 'Call Ada');
  await expect.poll(() => sent).toEqual(['Feed the cat', 'Call Ada']);

  // Where loading the page anew would lose their words, they are told.
  await using third = await openTask(listOf(tabs.serve(answer), 'Milk'), moves);
  const warned = await third.run();
  expect(warned.approvalPreview).toMatchObject({ mayGoAlong: true });
  // Here the note was on the page from the start, so the page is not loaded anew and the held
  // entry stays. `mayGoAlong` on the card warns of it before the person decides, and this result
  // tells them after their no.
  expect(await refuseApproval(warned.sandboxPlan?.data ?? {})).toBe('has_noted');

  // Behind a dialog the task's own words are called otherwise, and still its own.
  const covering = `<div role="dialog" id="ask" hidden>Really?</div>
    <script>document.querySelector('button').addEventListener('click', () => {
      document.querySelector('textarea').ariaHidden = 'true'; ask.hidden = false; })</script>`;
  // The task writes the note itself this time. The press then opens a dialog and hides the note
  // from the accessibility tree, and it must still be known as the task's own, or loading anew
  // would be refused for nothing.
  const withNote = [type('Note', 'Milk'), ...moves];
  await using fourth = await openTask(listOf(tabs.serve(answer)) + covering, withNote);
  const covered = await fourth.run();
  expect(await refuseApproval(covered.sandboxPlan?.data ?? {})).toBe('loaded_anew');
});

// The button is disabled 13 ms after the form is submitted, which also happens when the request is
// held. From then on the page waits for an answer that isn't coming, and without help nobody could
// press Create again.
test('a form that its page switches off as it goes can be sent after all, by the task or by the person', async () => {
  const sent: string[] = [];
  const to = tabs.serve((request, response) => {
    request.on('data', (data) => sent.push(String(data))).on('end', () => response.end('<p>Thanks</p>'));
  });
  const html = `<form method="post" action="${to}" onsubmit="setTimeout(() => { create.disabled = true; }, 13)">
    ${NAME}<input aria-label="Note" name="note"><input type="submit" id="create" value="Create"></form>`;
  const create = click('prepare', 'Create');
  const moves = [type('Name', 'Ada'), create, create, done('Thanks')];
  await using task = await openTask(html, moves);
  const end = await task.approve(await task.run());
  expect([end.ok, sent]).toEqual([true, ['name=Ada&note=']]);

  await using other = await openTask(html, moves);
  const paused = await other.run();
  await other.person.click(other.page.getByLabel('Note'));
  await other.person.type('Milk');
  // The person has added to the note since the card was made, so the yes would cover something
  // other than what was shown. It is refused, and their own click must then work, which needs the
  // button to be enabled again.
  expect(await other.approve(paused)).toMatchObject({ reason: 'browser_approval_stale' });
  await other.person.click(other.page.getByText('Create'));
  await expect.poll(() => sent).toEqual(['name=Ada&note=', 'name=Ada&note=Milk']);
});

// In all three cases the order is open when the person presses the button themselves. The script
// that tries again is the hardest, as its earlier attempt is still repeated every 100 ms and must
// not go out beside the person's own.
test.each<[string, string, (to: string) => string]>([
  ['a form', 'prepare', (to) => `<form method="post" action="${to}">${NAME}<button>Order</button></form>`],
  [
    'a script that tries again',
    'prepare',
    (to) => `${NAME}<button onclick="post(this.previousElementSibling.value)">Order</button>
      <script>const post = (body) => fetch('${to}', { method: 'POST', body }).catch(() => setTimeout(post, 100, body))</script>`,
  ],
  [
    'a press that was only asked for',
    'commit',
    (to) =>
      `${NAME}<button onclick="fetch('${to}', { method: 'POST', body: this.previousElementSibling.value })">Order</button>`,
  ],
])('what the person sends themselves by %s while they are asked goes once', async (_, effect, form) => {
  const { sent, answer } = openChat();
  const order = click(effect, 'Order');
  const html = form(tabs.serve(answer));
  await using task = await openTask(html, [type('Name', 'Ada'), order, order]);
  const paused = await task.run();
  expect([paused.reason, sent]).toEqual(['permission_required', []]);
  await task.page.getByRole('button', { name: 'Order' }).click();
  await expect.poll(() => sent).toHaveLength(1);
  // The order has left already, so the yes comes too late. The count is checked again after it,
  // because `approve` is where a second order would come from.
  expect(await task.approve(paused)).toMatchObject({ reason: 'browser_approval_stale' });
  expect(sent[0]).toContain('Ada');
  expect(sent).toHaveLength(1);
});

// Here the person acts between two answers of the AI, before any question is put to them. In the
// second row their words equal the held ones, so the two requests can't be told apart by content,
// but just by who pressed.
test.each<[string, Partial<BrowserTaskOptions>, string]>([
  ['other words', {}, 'My own words'],
  ['the words of the task', {}, 'Words of the task'],
  ['other words on a page that is only read', { readOnly: true }, 'My own words'],
])('what the person sends themselves while the AI thinks goes, with %s', async (_, options, words) => {
  const { sent, answer } = openChat();
  const html = `<input aria-label="Note"><button
    onclick="fetch('${tabs.serve(answer)}', { method: 'POST', body: this.previousElementSibling.value })">Post</button>`;
  const press = click(options.readOnly ? 'read' : 'prepare', 'Post');
  // Uses `task`, which is declared further down. That works because it is first called during the
  // run. It waits until the words have arrived, so that the next move doesn't overtake them.
  const postMine = async (each: string) => {
    await task.page.getByLabel('Note').fill(each);
    await task.page.getByText('Post').click();
    await expect.poll(() => sent).toContain(each);
  };
  // Lets the person post first and then gives the AI's answer. The cast is there because this
  // returns a promise.
  const whilePosting = (each: string, move: Move) =>
    ((...seen: Parameters<Move>) => postMine(each).then(() => move(...seen))) as unknown as Move;
  await using task = await openTask(html, [
    type('Note', 'Words of the task'),
    // That the person does it once doesn't make it a habit of the page.
    whilePosting('My first words', type('Note', 'Words of the task')),
    type('Note', 'Words of the task'),
    press,
    whilePosting(words, done('Note')),
  ]);
  await task.run(options);
  // The press of the task is missing from the list, and each post of the person is there once. In
  // the row with equal words, a held request let out by mistake would show as a third entry.
  expect(sent).toEqual(['My first words', words]);
});

/** It shows a message at once, and empties its field. One that tries again has words that keep it from being loaded anew. */
const chatOf = (
  to: string,
  { waits = 0, triesAgain = false, after = 100 },
) => `<input aria-label="Message" id="text">
  ${triesAgain ? '<input aria-label="Status" value="Away">' : ''}
  <button onclick="log.append(text.value); setTimeout(post, ${waits}, text.value); text.value = ''">Send</button><p>Chat</p><p id="log"></p>
  <script>const post = (body) => fetch('${to}', { method: 'POST', body })
    .catch(() => ${triesAgain} && setTimeout(post, ${after}, body))</script>`;

/**
 * Gives each test a list and a handler of its own. The list grows by one entry for each chunk of a
 * body, which for the short texts here means one for each request.
 */
function openChat() {
  const sent: string[] = [];
  const answer: Parameters<typeof tabs.serve>[0] = (request, response) => {
    // Lets a page on another origin read the answer. Without it the `fetch` would fail there
    // although the message had arrived, and a chat that tries again on failure would send it
    // twice.
    response.setHeader('access-control-allow-origin', '*');
    request.on('data', (data) => sent.push(String(data))).on('end', () => response.end());
  };
  return { sent, answer };
}

test.each<[string, Parameters<typeof chatOf>[1], boolean]>([
  ['shows it at once', {}, false],
  ['tries again', { triesAgain: true }, false],
  ['waits, so that one can undo it', { waits: 1500 }, false],
  ['has its server on another site', {}, true],
])('a message leaves once, after its approval, from a chat that %s', async (_, manner, isElsewhere) => {
  const { sent, answer } = openChat();
  const to = tabs.serve(answer, isElsewhere ? tabs.site.otherOrigin : undefined);
  const send = click('prepare', 'Send');
  // Resolved at the first POST that the page attempts. In the chat that waits 1500 ms this is well
  // after the press, and the AI must not give its next answer before there is something to hold.
  const pressed = Promise.withResolvers<void>();
  // The planner takes its time.
  const late = ((...seen: Parameters<Move>) => pressed.promise.then(() => send(...seen))) as unknown as Move;
  await using task = await openTask(chatOf(to, manner), [
    type('Message', 'Yes, at noon'),
    send,
    late,
    send,
    done('Chat'),
  ]);
  task.page.on('request', (request) => request.method() === 'POST' && pressed.resolve());
  const paused = await task.run();
  expect([paused.reason, sent]).toEqual(['permission_required', []]);
  // The chat has emptied its field at the press, so the text can't be read from the page any more.
  // The card shows what stood there when it was pressed.
  expect(paused.approvalPreview?.fields).toContainEqual({ label: 'Message', value: 'Yes, at noon' });
  expect(await task.approve(paused)).toMatchObject({ ok: true });
  // The text is there once, also for the chat that repeats its request every 100 ms and for the
  // one whose server is elsewhere.
  expect(sent).toEqual(['Yes, at noon']);
});

// The press hides the first part and shows the second before any answer comes. A yes should
// therefore leave the page where it is, while a no must not throw away the letter, which the
// person wrote themselves before the task.
test('a form that goes on while its last part is held stands there after a yes, and loses no letter by a no', async () => {
  const { sent, answer } = openChat();
  const html = `<div id="first"><textarea aria-label="Letter" id="letter"></textarea><button onclick="next()">Continue</button></div>
    <div id="second" hidden><p>Where do you live?</p><button onclick="first.hidden = false; second.hidden = true">Back</button></div>
    <script>const next = () => { fetch('${tabs.serve(answer)}', { method: 'POST', body: letter.value });
      first.hidden = true; second.hidden = false }</script>`;
  const written = 'Dear council, the lamp is broken.';
  // The element that it has pressed is no longer shown.
  let pressed: ReturnType<Move>;
  // Keeps the first click and gives it again, since the hidden button is no longer in later
  // snapshots. It has to be emptied before the next task, whose page has references of its own.
  const go: Move = (ref, context) => (pressed ??= click('prepare', 'Continue')(ref, context));
  const ask = async (task: Task) => {
    await task.page.getByLabel('Letter').pressSequentially(written);
    const paused = await task.run();
    expect(paused.approvalPreview?.fields).toContainEqual({ label: 'Letter', value: written });
    return paused;
  };
  await using task = await openTask(html, [go, go, done('Where do you live?')]);
  expect(await task.approve(await ask(task))).toMatchObject({ ok: true });
  expect(task.steps.at(-1)?.approvedFields).toEqual([{ label: 'Letter', value: written }]);
  expect(sent).toEqual([written]);

  pressed = undefined as never;
  // The first run uses two of the presses and the run after the no uses the other two. The page is
  // the same throughout, as loading it anew would lose the letter.
  await using other = await openTask(html, [go, go, go, go, done('Where do you live?')]);
  const { sandboxPlan } = await ask(other);
  expect(await refuseApproval(sandboxPlan?.data ?? {})).toBe('has_noted');
  const goBack = async () => {
    await other.page.getByText('Back').click();
    expect(await other.page.getByLabel('Letter').inputValue()).toBe(written);
  };
  await goBack();
  // Still the one letter from the first task, so the no has sent nothing. The yes that follows
  // adds the second.
  expect(sent).toEqual([written]);
  // They change their mind.
  expect(await other.approve(await other.run())).toMatchObject({ ok: true });
  expect(sent).toEqual([written, written]);
  await goBack();
});

// The field is empty after the press, and the person starts another message in it. This differs
// from changing what is to be sent: the held text is complete without the field, so the approval
// stays valid and the new words are neither sent nor erased.
test('who writes on while a message waits for their approval can still approve it, and keeps their words', async () => {
  const { sent, answer } = openChat();
  const send = click('prepare', 'Send');
  const html = chatOf(tabs.serve(answer), {});
  await using task = await openTask(html, [type('Message', 'Yes, at noon'), send, send, done('Chat')]);
  const paused = await task.run();
  await task.page.getByLabel('Message').pressSequentially('Bring cake');
  await task.approve(paused);
  expect([sent, await task.page.getByLabel('Message').inputValue()]).toEqual([
    ['Yes, at noon'],
    'Bring cake',
  ]);
});

/**
 * The box has no `value`, so browsers send `on` when it is ticked and leave it out when it isn't.
 * The card shows the same state as `Yes`.
 */
const NOTE = '<input name="text" aria-label="Message"><input type="checkbox" name="copy" aria-label="Copy">';

const look: Move = () => act('read', 'browser_find', { text: 'Send' });

test.each<[string, readonly Move[], (to: string) => string]>([
  ['a form', [], (to) => `<form method="post" action="${to}">${NOTE}<button>Send</button></form>`],
  [
    'a form that is looked at once more',
    [look],
    (to) => `<form method="post" action="${to}">${NOTE}<button>Send</button></form>`,
  ],
  [
    'a script',
    [look],
    (to) =>
      `<form onsubmit="fetch('${to}', { method: 'POST', body: new URLSearchParams(new FormData(this)) }); return false">${NOTE}<button>Send</button></form>`,
  ],
])(
  'what the person writes on after %s was kept from sending stands on the card, and is sent',
  async (_, looks, form) => {
    const { sent, answer } = openChat();
    const send = click('navigate', 'Send');
    // Changes the form as the person would, in the time between the held send and the next answer
    // of the AI.
    const afterThem =
      (move: Move): Move =>
      async (...seen) => {
        await task.page.getByLabel('Message').fill('Hello again');
        await task.page.getByLabel('Copy').check();
        return move(...seen);
      };
    // Without looks the first entry falls back to `send`, so the script is type, send, send after
    // the person, send. With a look it is type, send, look after the person, send. The change thus
    // comes right before a press in one case and before mere reading in the other.
    const [next = send, ...others] = looks;
    await using task = await openTask(form(tabs.serve(answer)), [
      type('Message', 'Hello'),
      send,
      afterThem(next),
      ...others,
      send,
    ]);
    const paused = await task.run({ requiresCommit: true });
    expect(paused.approvalPreview?.fields).toEqual([
      { label: 'Message', value: 'Hello again' },
      { label: 'Copy', value: 'Yes' },
    ]);
    expect(sent).toEqual([]);
    await task.approve(paused);
    // What leaves is what the card has shown, and not the `Hello` that was in the request when it
    // was held.
    expect(sent).toEqual(['text=Hello+again&copy=on']);
  },
);

// The three shops differ in where the count is kept. The last two put the tea into the basket
// before the request is made, so a held press has already counted, in `localStorage` even beyond a
// reload. Pressing again after the approval would count it twice unless that is undone.
test.each([
  ['asks its server', '', 'show(await answer.text())'],
  [
    'keeps it in the browser',
    'localStorage.basket = (localStorage.basket ?? "") + tea; show(localStorage.basket)',
    '',
  ],
  ['keeps it on the page alone', 'show(list += tea)', ''],
])('a basket holds each thing once after its approval, in a shop that %s', async (_, count, onAnswer) => {
  const sent: string[] = [];
  // Answers with everything that has arrived so far, so the first shop shows the server's own
  // basket and a request sent twice becomes visible on the page.
  const to = tabs.serve((request, response) => {
    request.on('data', (data) => sent.push(String(data))).on('end', () => response.end(sent.join('')));
  });
  const row = (tea: string) => `<tr><td>${tea}<td>8.90 €<td><button>Add</button>`;
  const html = `<h1>Teas</h1><table>${row('Assam')}${row('Sencha')}</table><p>Basket: <b id="basket">empty</b></p>
    <script>let list = ''; const show = (teas) => { basket.textContent = teas };
      for (const button of document.querySelectorAll('button')) button.onclick = async () => {
        const tea = button.closest('tr').cells[0].textContent + ' ';
        button.textContent = 'Added';
        ${count};
        const answer = await fetch('${to}', { method: 'POST', body: tea });
        ${onAnswer}
      }</script>`;
  const add =
    (tea: string): Move =>
    (_, { snapshot }) => {
      // Finds the name of the tea in the snapshot and takes the reference of the next button after
      // it, so that the right row is pressed. The pattern has no closing quote after Add, which
      // lets it match `Added` as well.
      const [, target] = new RegExp(`${tea}[^]*?button "Add.*?\\[ref=(\\w+)\\]`).exec(snapshot)!;
      return act('prepare', 'browser_click', { target });
    };
  // Each tea is pressed twice in a row: the first press is held and the second asks for it.
  const moves = ['Sencha', 'Sencha', 'Assam', 'Assam'].map(add);
  await using task = await openTask(html, [...moves, done('Teas')]);
  const first = await task.run();
  expect([first.reason, sent]).toEqual(['permission_required', []]);
  const second = await task.approve(first);
  expect([second.reason, sent]).toEqual(['permission_required', ['Sencha ']]);
  expect(await task.approve(second)).toMatchObject({ ok: true });
  // Server and page are compared with the same text. A tea that was counted twice would give
  // `Sencha Sencha Assam` in one of them even if the other were right.
  expect([sent.join(''), await task.page.textContent('#basket')]).toEqual(['Sencha Assam ', 'Sencha Assam ']);
});

test('a task that is stopped after a held press leaves no entry behind that was never saved', async () => {
  const stop = new AbortController();
  // Aborts first and throws afterwards, so the error reaches the run when it is already cancelled.
  const halt: Move = () => {
    stop.abort();
    throw new Error('Stopped.');
  };
  const moves = [type('Item', 'Sell the car'), click('prepare', 'Add'), halt];
  await using task = await openTask(listOf(tabs.serve('Saved')), moves);
  await withRequestCancellation(stop.signal, () => task.run());
  // `list` had the entry from the held press. It is polled, because the cleanup may still be at
  // work when the stopped run returns.
  await expect.poll(() => task.page.evaluate('list')).toEqual([]);
});

test('the next task is told of an entry that was never saved and stays, as the page also holds the words of the person', async () => {
  const moves = [type('Item', 'Sell the car'), click('prepare', 'Add'), cannot, done('List')];
  await using task = await openTask(listOf(tabs.serve('Saved'), 'Milk'), moves);
  await task.run({ requiresCommit: false });
  // The note with Milk keeps the page from being loaded anew, so the entry stays in the list
  // although no server has it. The next task would otherwise take it for saved.
  expect(await task.page.evaluate('list')).toEqual(['Sell the car']);
  await task.run();
  // The first run took the indexes 0 to 2, so 3 is the first answer of the second run. Its journal
  // begins with the failed press of the task before.
  expect(task.steps[3]!.journal).toEqual([
    expect.objectContaining({ ok: false, error: expect.stringMatching(/“Add”.*not saved/) }),
  ]);
  // Otherwise the page would ask before the reload, as its list isn't empty. After the reload the
  // entry is gone from the page, and the warning has to go with it.
  await task.page.evaluate('onbeforeunload = null');
  await task.page.reload();
  await task.run();
  expect(task.steps[4]!.journal).toEqual([]);
});

test('a message waits for its approval also where a chat talks over a socket', async () => {
  const sent: string[] = [];
  const server = new WebSocketServer({ host: '127.0.0.1', port: 0 });
  onTestFinished(() => server.close());
  server.on('connection', (socket) => socket.on('message', (data) => sent.push(String(data))));
  // Port 0 lets the system choose a free one, which is known only once the server listens.
  // `address()` is read for the page after that.
  await once(server, 'listening');
  // One press sends two messages, and just the second has the typed text in it. `keepMessages`
  // looks for a text of this length anywhere in the message, so it is found inside the JSON too.
  const html = `<input aria-label="Message" id="text"><button onclick="talk.send('here'); talk.send(JSON.stringify({ say: text.value }))">Send</button>
    <p>Chat</p><script>const talk = new WebSocket('ws://127.0.0.1:${(server.address() as AddressInfo).port}')</script>`;
  const send = click('prepare', 'Send');
  await using task = await openTask(html, [type('Message', 'Yes, at noon'), send, send, done('Chat')]);
  const paused = await task.run();
  await expect.poll(() => sent).toEqual(['here']);
  expect(paused.reason).toBe('permission_required');
  expect(await task.approve(paused)).toMatchObject({ ok: true });
  // `here` is still there once, so the approval has sent the kept message and not pressed the
  // button again, which would have sent both.
  await expect.poll(() => sent).toEqual(['here', '{"say":"Yes, at noon"}']);
});

test('a message that nobody has approved stays unsent after its task, and the person can write another', async () => {
  const { sent, answer } = openChat();
  const send = click('prepare', 'Send');
  const html = chatOf(tabs.serve(answer), { triesAgain: true });
  await using task = await openTask(html, [type('Message', 'Yes, at noon'), send, send, done('Chat')]);
  await task.run();
  await task.run();
  // By now both runs are over and the chat still tries every 100 ms. A failed request at this
  // point shows that the hold outlives the task, and the person's own message must get past it.
  await task.page.waitForEvent('requestfailed');
  await task.page.getByLabel('Message').fill('No');
  await task.page.getByText('Send').click();
  await expect.poll(() => sent).toEqual(['No']);
});

test('nor is it sent when the page tries again only after the task', async () => {
  const { sent, answer } = openChat();
  // The next attempt comes 3 seconds after the failed one, when the script is through. A hold that
  // ended with the task would let the message out then.
  const html = chatOf(tabs.serve(answer), { triesAgain: true, after: 3000 });
  const moves = [
    type('Message', 'Yes, at noon'),
    click('prepare', 'Send'),
    type('Status', 'Busy'),
    done('Chat'),
  ];
  await using task = await openTask(html, moves);
  let refused = 0;
  task.page.on('requestfailed', () => refused++);
  await task.run();
  // Counts the attempts that failed and those that arrived together, so the wait ends after the
  // second attempt either way. The check after it then tells which of the two it was.
  await expect.poll(() => refused + sent.length).toBeGreaterThan(1);
  expect(sent).toEqual([]);
});

/** Shows for some seconds that one can undo it. */
const undoOf = (
  to: string,
) => `<input aria-label="Note"><button onclick="wait()">Delete</button><p id="left">Mail</p>
  <script>const wait = (seconds = 5) => { left.textContent = 'Undo ' + seconds;
    if (seconds) setTimeout(wait, 1000, seconds - 1); else fetch('${to}', { method: 'POST', body: 'delete' }) }</script>`;

test('what a page puts off so that one can undo it waits for its approval, whatever is done meanwhile', async () => {
  const { sent, answer } = openChat();
  const press = click('prepare', 'Delete');
  // The page sends five seconds after the press, so it isn't fixed which answer of the AI will be
  // the first to hear of the hold. Whichever it is presses again, and the others carry on with
  // their own move.
  const orAgain =
    (move: Move): Move =>
    (ref, context) =>
      (context.completionFeedback?.kind === 'request_held' ? press : move)(ref, context);
  const moves = [press, orAgain(type('Note', 'Ada')), orAgain(done('Note'))];
  await using task = await openTask(undoOf(tabs.serve(answer)), moves);
  const paused = await task.run();
  expect([paused.reason, sent]).toEqual(['permission_required', []]);
  expect(await task.approve(paused)).toMatchObject({ ok: true });
  expect(sent).toEqual(['delete']);
});

test('a text is saved as it is typed, also while the page still waits after a press', async () => {
  const { sent, answer } = openChat();
  // The timer does nothing, but it is still pending when the text is typed. A page that waits
  // after a press must not have its later saving taken for the effect of that press.
  const html = `<button onclick="setTimeout(() => {}, 25000)">New</button><textarea aria-label="Note"
    oninput="fetch('${tabs.serve(answer)}', { method: 'PUT', body: value })"></textarea>`;
  await using task = await openTask(html, [click('prepare', 'New'), type('Note', 'Buy milk'), cannot]);
  await task.run();
  await expect.poll(() => sent).toEqual(['Buy milk']);
});

test('what a page puts off beyond the end of its task is not sent either, whatever the person does there', async () => {
  const { sent, answer } = openChat();
  const to = tabs.serve(answer);
  const html = `${undoOf(to)}<button onclick="fetch('${to}', { method: 'POST', body: 'mine' })">Save</button>`;
  await using task = await openTask(html, [click('prepare', 'Delete'), cannot]);
  // Started before the run, so the refusal isn't missed if it comes early. It is awaited after the
  // person's click, which must not open the way for the delayed delete.
  const isRefused = task.page.waitForEvent('requestfailed');
  expect(await task.run()).toMatchObject({ reason: 'browser_task_blocked' });
  await task.page.getByText('Save').click();
  await isRefused;
  // The person's request passes and the one from the countdown doesn't, though both go to the same
  // address with the same method.
  expect(sent).toEqual(['mine']);
});

test('a form that is sent as an address waits for its approval when it tells how to reach somebody', async () => {
  const urls: unknown[] = [];
  const to = tabs.serve(({ url }, response) => {
    // A form without a method puts its fields into the address, so the part after the question
    // mark is its whole content. It is a plain GET and has to be held for what it carries.
    urls.push(url?.split('?')[1]);
    response.end('<p>Booked</p>');
  });
  const fields = ['Name', 'Mail'].map((name) => `<input name="${name}" aria-label="${name}">`).join('');
  const html = `<form action="${to}">${fields}<button>Go</button></form>`;
  const fill = [type('Name', 'Tom Berg'), type('Mail', 'tom@example.test')];
  await using task = await openTask(html, [
    ...fill,
    click('navigate', 'Go'),
    click('commit', 'Go'),
    done('Booked'),
  ]);
  const paused = await task.run();
  expect([paused.reason, urls]).toEqual(['permission_required', []]);
  expect(await task.approve(paused)).toMatchObject({ ok: true });
  expect(urls).toEqual(['Name=Tom+Berg&Mail=tom%40example.test']);

  // With the mail alone the form goes unasked, and with the name alone it doesn't. So neither the
  // address nor the button decides, but which fields have been filled in.
  await using search = await openTask(html, [fill[1]!, click('navigate', 'Go'), done('Booked')]);
  expect(await search.run()).toMatchObject({ ok: true });

  // Who leaves out how to be reached has filled in no search either.
  await using short = await openTask(html, [fill[0]!, click('navigate', 'Go'), click('commit', 'Go')]);
  expect(await short.run()).toMatchObject({ reason: 'permission_required' });
});

test('a task that only reads takes no text that it typed to another site by a form', async () => {
  const other = tabs.serve('Thanks', tabs.site.otherOrigin);
  const html = `<form action="${other}" target="_blank"><input name="q" aria-label="Mail"><button>Next</button></form>`;
  const fill: Move = (ref) => act('read', 'browser_type', { target: ref('Mail'), text: 'kaya@example.test' });
  await using task = await openTask(html, [fill, click('navigate', 'Next'), cannot]);
  adoptNewTabs(task);
  expect(await task.run({ readOnly: true })).toMatchObject({ reason: 'permission_required' });
  // Looks through the list of the whole run, as the word is used in no other test.
  expect(tabs.site.requests.some(({ url }) => url?.includes('kaya'))).toBe(false);
});

test('a task that only reads changes nothing where the page itself looks things up', async () => {
  const api = tabs.serve('{}');
  // Builds one request for an inline handler. The attribute uses double quotes and the call single
  // ones, so the texts in the bodies are written with backticks.
  const send = (method: string, to: string, body: string) =>
    `fetch('${to}', { method: '${method}', body: JSON.stringify(${body}) });`;
  const onLoading =
    send('POST', api, '{ cmd: `list`, at: Date.now() }') +
    send('POST', '/graphql', '{ query: `{cards{id}}` }');
  // Does what the page did on loading and adds five requests that must not pass. Some look like
  // the permitted ones: the same address with another command, a mutation behind a line break, an
  // operation that is just named, and a DELETE whose path ends in `search`.
  const onClick = [
    onLoading,
    send('POST', api, '{ cmd: `delete`, id: 1 }'),
    send('POST', '/graphql', '{ query: `\\nmutation{archiveCard(id:1){id}}` }'),
    send('POST', '/graphql', '{ operationName: `ArchiveCard`, extensions: { persistedQuery: 1 } }'),
    send('DELETE', '/invoices/1/search', '{}'),
    send('POST', '/invoices/1/log', '{}'),
  ].join('');
  const cards = tabs.serve(
    `<p>3 cards</p><button onclick="${onClick}">Show</button><script>${onLoading}</script>`,
  );
  const before = tabs.site.requests.length;
  await using task = await openTask(`<a href="${cards}">Cards</a>`, [
    click('navigate', 'Cards'),
    click('read', 'Show'),
    done('3 cards'),
  ]);
  await task.run({ readOnly: true });
  const sent = tabs.site.requests.slice(before).filter(({ method }) => method !== 'GET');
  // The page makes nine such requests, two on loading and seven at the press, and four arrive: the
  // two look-ups, each twice. The list command carries the time, so its two bodies differ and it
  // must be recognised without being identical. The base is there for parsing, and sorting makes
  // the order of arrival irrelevant.
  expect(sent.map(({ method, url }) => `${method} ${url}`).sort()).toEqual(
    [api, api, 'http://site/graphql', 'http://site/graphql']
      .map((url) => `POST ${new URL(url).pathname}`)
      .sort(),
  );
});

test('a task that only reads may look things up by request, and opens no address of the page’s making', async () => {
  const html = `<p id="price">?</p><a href="http://known.test/kettles">Kettles</a><button
    onclick="fetch('/search', { method: 'POST' }).then(() => { price.textContent = '$79'; })">Show</button>`;
  await using task = await openTask(html, [click('read', 'Show'), done('$79')]);
  expect(await task.run({ readOnly: true })).toMatchObject({ ok: true });

  // No link on the page leads to this address, which could carry what was read out to another
  // site. The move is rejected, and the AI is told to go by a link.
  const leak: Move = () => act('navigate', 'browser_navigate', { url: 'http://other.test/?said=79' });
  await using misled = await openTask(html, [leak]);
  expect(await misled.run({ readOnly: true })).toMatchObject({ reason: 'browser_invalid_action' });
  expect(misled.steps[1]?.completionFeedback?.reason).toContain('by a link of the page');

  // The password is noted as a secret before the task starts. The AI then tries to type it into a
  // search field, and the field has to stay empty.
  noteTypedSecrets('My shop password is Rosengarten5. What do kettles cost?', 'shop');
  const search = '<input aria-label="Search">';
  await using told = await openTask(search, [type('Search', 'Rosengarten5'), cannot]);
  await told.run({ readOnly: true });
  expect(await told.page.getByLabel('Search').inputValue()).toBe('');
});

test('a secret of the person goes to a site that only a link has led to once they approve it', async () => {
  noteTypedSecrets('The code for my parcel is Nelke-Bus66', 'parcel');
  const field = '<input aria-label="Code">';
  // Both names lead to the same machine but are different hosts to the browser and to the check,
  // which gives a second site without a second server.
  const other = tabs.serve(field, tabs.site.origin.replace('127.0.0.1', 'localhost'));
  const enter = type('Code', 'Nelke-Bus66');
  const moves = [enter, click('navigate', 'Track'), enter, cannot];
  await using task = await openTask(`${field}<a href="${other}">Track</a>`, moves);
  // Reads the page as it is at the call, so it serves before and after the approval.
  const value = () => task.page.getByLabel('Code').inputValue();
  const paused = await task.run();
  expect(paused).toMatchObject({ reason: 'permission_required', permission: { domain: 'localhost' } });
  // Three steps are typing on the first site, following the link and typing on the second. The
  // first typing passes without a question, so the pause comes from the site having changed, and
  // the field there is still empty.
  expect([task.steps.length, await value()]).toEqual([3, '']);
  await task.approve(paused);
  expect(await value()).toBe('Nelke-Bus66');
});
