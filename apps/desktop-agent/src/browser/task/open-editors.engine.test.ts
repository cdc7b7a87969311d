/*
 * Runs scripted tasks on pages that save by themselves as soon as a field is left, and checks who
 * may set that off. Each task types into a field and then asks for approval, is stopped or simply
 * ends. The tests then refuse, approve or act as the person, and compare two things: how many PUT
 * requests reached the test site, and what the page shows. All tasks share one set of tabs and one
 * list of requests, so each counts from where the list stood when its page was opened.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';

import { withRequestCancellation } from '../../execution/request-cancellation.ts';
import { openTestTabs, type TestTabs } from '../testing/open-test-tabs.ts';
import { act, click, done, type Move, openScriptedTask, type } from '../testing/scripted-task.ts';
import { refuseApproval } from './approvals.ts';

let tabs: TestTabs;
beforeAll(async () => {
  tabs = await openTestTabs();
  for (const level of ['info', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
afterAll(async () => {
  vi.restoreAllMocks();
  await tabs.close();
});

/** A table whose cells become fields when they are clicked, and are saved when these lose the keyboard. */
const TABLE = `<table role="grid"><tr><td role="gridcell">Ada</td><td role="gridcell" id="seats" onclick="edit(this)">2</td></tr></table>
  <p>Ready</p><button>Save</button><script>
  function edit(cell) {
    if (cell.firstElementChild) return;
    const before = cell.textContent;
    const field = Object.assign(document.createElement('input'), { ariaLabel: 'Seats', value: before });
    cell.replaceChildren(field);
    field.focus();
    let isOver = false;
    function end(text) {
      if (isOver) return;
      isOver = true;
      cell.textContent = text;
      if (text !== before) fetch('/seats', { method: 'PUT', body: text });
    }
    for (const event of ['blur', 'change']) field.addEventListener(event, () => end(field.value));
    field.addEventListener('keydown', ({ key }) => {
      if (key === 'Enter') end(field.value);
      if (key === 'Escape') end(before);
    });
  }</script>`;

/**
 * Enter makes the table save, so it is a commit: the run stops there with a plan to approve or
 * refuse, and the key has not been pressed yet.
 */
const pressEnter: Move = () => act('commit', 'browser_press_key', { key: 'Enter' });
/** Longer than a page takes to save what it wants to. */
const SETTLED_MS = 500;

async function openPage(html: string, moves: readonly Move[]) {
  const task = await openScriptedTask(tabs, html, moves);
  // Later PUTs count whichever page they come from. Pages opened earlier in a test are disposed of
  // only at its end, so a late save by one of them would show up here, too.
  const before = tabs.site.requests.length;
  // `Object.assign` returns the task itself, so `await using` still finds its disposer.
  return Object.assign(task, {
    seats: task.page.locator('#seats'),
    async saved() {
      // A save that comes late would be missed without this wait, and a count of 0 would prove
      // nothing. For the same reason the tests ask for this count before they read the page.
      await sleep(SETTLED_MS);
      return tabs.site.requests.slice(before).filter(({ method }) => method === 'PUT').length;
    },
  });
}
/**
 * The click turns the cell into a field, and typing leaves that open with 5 in it. Nothing is
 * saved until the field loses the keyboard or gets Enter.
 */
const openTable = (moves: readonly Move[]) =>
  openPage(TABLE, [click('prepare', '2'), type('Seats', '5'), ...moves]);

test('what was typed into a cell is saved once it is approved, and not by a no or a stop', async () => {
  await using refused = await openTable([pressEnter]);
  const { sandboxPlan } = await refused.run();
  expect(await refuseApproval(sandboxPlan?.data ?? {})).toBe('taken_back');
  // The cell is plain text again, so the page has ended the edit, but with its old 2. As that is
  // no change, it sends nothing.
  expect([await refused.saved(), await refused.seats.innerHTML()]).toEqual([0, '2']);

  // What they have written there themselves stays, until they go on from it.
  await using theirs = await openTable([pressEnter]);
  const paused = await theirs.run();
  await theirs.person.click(theirs.seats);
  await theirs.person.type('0');
  // Where the click puts the caret isn't fixed, so the text may be "50" or "05". It is read before
  // the refusal, to show afterwards that this has left it alone.
  const text = await theirs.seats.locator('input').inputValue();
  expect([text.length, await refuseApproval(paused.sandboxPlan?.data ?? {})]).toEqual([2, 'unchanged']);
  expect([await theirs.saved(), await theirs.seats.locator('input').inputValue()]).toEqual([0, text]);

  // Nor has whoever only presses something on the page while they are asked.
  await using left = await openTable([pressEnter]);
  const asked = await left.run();
  // This takes the keyboard from the field, which by itself would save the 5. While an approval is
  // open it must not, and approving afterwards comes too late.
  await left.person.click(left.page.getByText('Ready'));
  expect([await left.saved(), await left.seats.innerHTML()]).toEqual([0, '2']);
  expect(await left.approve(asked)).toMatchObject({ reason: 'browser_approval_stale' });
  expect(await left.saved()).toBe(0);

  // A button may be there to save it.
  await using saving = await openTable([pressEnter]);
  await saving.run();
  await saving.person.click(saving.page.getByText('Save'));
  // Save has no handler of its own: the PUT comes from the field that loses the keyboard. `isOver`
  // in the page keeps it at one, though both `change` and `blur` may fire.
  expect([await saving.saved(), await saving.seats.innerHTML()]).toEqual([1, '5']);

  // Whoever asks for something else instead has not agreed to it either.
  const goOn: Move = (ref) => act('prepare', 'browser_click', { target: ref('Ada') });
  await using replaced = await openTable([pressEnter, goOn, done('2')]);
  await replaced.run();
  // The second run goes on with the next move without an approval. Its click on Ada would also
  // take the keyboard away, and still nothing may be saved.
  expect(await replaced.run()).toMatchObject({ ok: true });
  expect([await replaced.saved(), await replaced.seats.innerHTML()]).toEqual([0, '2']);

  const stop = new AbortController();
  const think: Move = () => {
    stop.abort();
    // Never settles, so only the cancellation can end this run. It stops with the 5 typed and
    // before any approval was asked for.
    return new Promise(() => {});
  };
  await using stopped = await openTable([think]);
  await withRequestCancellation(stop.signal, () => stopped.run());
  expect([await stopped.saved(), await stopped.seats.innerHTML()]).toEqual([0, '2']);

  await using approved = await openTable([pressEnter, done('5')]);
  await approved.approve(await approved.run());
  // The counterpart to the zeros above: an approved Enter saves exactly once.
  expect([await approved.saved(), await approved.seats.innerHTML()]).toEqual([1, '5']);
});

test('a refused title goes back, and a refused message stays to be gone on with', async () => {
  const field = (name: string, value: string) =>
    `<input aria-label="${name}" value="${value}" onchange="fetch('/save', { method: 'PUT' })">`;
  const write = (name: string) => [type(name, 'Final'), pressEnter];
  // Each row has the label, the value before and the value expected after a no. Title gets its
  // Draft back, Message keeps Final, and neither may send a PUT.
  for (const [name, before, after] of [
    ['Title', 'Draft', 'Draft'],
    ['Message', '', 'Final'],
  ] as const) {
    await using task = await openPage(field(name, before), write(name));
    await refuseApproval((await task.run()).sandboxPlan?.data ?? {});
    expect([await task.saved(), await task.page.getByLabel(name).inputValue()]).toEqual([0, after]);
  }
});

test('a cell that is not to be saved yet stays open after the task, until the person goes on from it', async () => {
  // The task ends without Enter and without leaving the field, so the 5 stays there unsaved.
  await using task = await openTable([done('Seats')]);
  expect(await task.run()).toMatchObject({ ok: true });
  expect([await task.saved(), await task.seats.locator('input').inputValue()]).toEqual([0, '5']);
  // The same click took the 5 back while an approval was open. Here none is, so the person's going
  // on saves it as the page intends.
  await task.person.click(task.page.getByText('Ready'));
  expect([await task.saved(), await task.seats.innerHTML()]).toEqual([1, '5']);
});
