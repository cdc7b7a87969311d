/*
 * Drives whole runs of computer use on Playwright pages, with scripted turns in place of a hosted
 * model. toolsWith sends those turns through the guide that reads a model's replies, and the runs
 * act on the pages opened in the tabs. What a page managed to send is then read from the site's
 * list of requests or from a local socket server, so a barrier is judged by what arrived. The tabs
 * and the list of reviewed actions are shared by all tests, and the tests that count writes use
 * paths of their own.
 */
import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { WebSocketServer } from 'ws';

import { parseReply } from '#shared/ai/replies/replies.ts';
import { type JsonRecord, membersOf } from '#shared/checks.ts';
import { codedError } from '#shared/coded-error.ts';
import { computerUseGuides } from '../../../../../services/hosted/ai/guides/computer-use.ts';
import { readReply } from '../../../../../services/hosted/ai/model/read-reply.ts';
import { openTestPolicy } from '../../hosted/policy/open-test-policy.ts';
import { openTestTabs, type TestTabs } from '../testing/open-test-tabs.ts';
import { authorizeApplicationFillAction, authorizeReadOnlyComputerAction } from './action-checks.ts';
import { runApprovedComputerUse } from './approved.ts';
import {
  type ComputerUseTools,
  runReadOnlyComputerUse,
  tryReadOnlyComputerUseBeforePlanner,
} from './read-only.ts';

let tabs: TestTabs;
beforeAll(async () => {
  tabs = await openTestTabs();
});
afterAll(() => tabs.close());

/** What the model was told of each action that it reviewed. */
const reviewed: unknown[] = [];

/**
 * A function is a turn that first does something in the page while the run waits for the model. It
 * may also reject, to play a model that fails.
 */
type Turn = JsonRecord | (() => Promise<JsonRecord>);

/** A model that writes these turns, the last one again and again, through the real guide. It reviews every action as a commitment. */
function toolsWith(...turns: Turn[]): ComputerUseTools {
  // Given turns A and B, the calls get A, B, B and so on, since the index stops at the last. With
  // no turns the reply holds just the note.
  let next = 0;
  const guide = computerUseGuides.computerTurn;
  return {
    productPolicy: openTestPolicy(),
    ai: {
      async requestAIOperation(operation, facts): Promise<never> {
        if (operation === 'reviewComputerAction') {
          reviewed.push(facts);
          return { allowed: true, effect: 'commit', reason: 'Sends it.' } as never;
        }
        const turn = turns[Math.min(next++, turns.length - 1)]!;
        const written = { note: 'Next.', ...(typeof turn === 'function' ? await turn() : turn) };
        // The turn is written to text and read back, so that a script which the guide would not
        // accept cannot pass for a model's reply.
        return membersOf(guide.finish(readReply(guide, JSON.stringify(written)), membersOf(facts)))
          .result as never;
      },
      verifyTaskEvidenceWithAI: async () =>
        parseReply('verifyTaskEvidenceWithAI', { ok: true, acceptance: { accepted: true } }),
    },
  };
}

async function clickOn(page: Page, selector: string) {
  // The centre of the box: one at x 10 with a width of 40 is clicked at x 30. An element that is
  // not visible has no box, and the test fails here.
  const { x, y, width, height } = (await page.locator(selector).boundingBox())!;
  return { type: 'click', x: x + width / 2, y: y + height / 2 } as const;
}

/**
 * The path must match exactly, so a query string would not count. Any method but GET is taken for
 * a write.
 */
const writesTo = (path: string) =>
  tabs.site.requests.filter(({ method, url }) => method !== 'GET' && url === path);
const LOOK = { actions: [{ type: 'screenshot' }] };

test('a read-only run follows a link and answers', async () => {
  await using tab = await tabs.open(`<a href="${tabs.serve('<p>Team: $12')}">Prices</a>`);
  const tools = toolsWith({ actions: [await clickOn(tab.page, 'a')] }, { answer: 'It is $12.' });
  expect(await runReadOnlyComputerUse(tab.page, 'Price?', { tools })).toMatchObject({
    ok: true,
    message: 'It is $12.',
    trace: [{ type: 'click', ok: true }],
    evidenceCache: { visibleText: 'Team: $12' },
  });
});

test('a read-only run lets no write of the page reach its server', async () => {
  // The first form is sent into the iframe, which leaves the page in place. The second would
  // navigate the page itself.
  await using tab =
    await tabs.open(`<iframe name="side"></iframe><form method="post" action="/write" target="side"></form>
    <form method="post" action="/write"></form><p>Text`);
  const { page } = tab;
  let failed = 0;
  // Of the page's other requests, such as the one for its icon, any may fail on a busy machine.
  const isCounted = (method: string) => method !== 'DELETE';
  page.on('requestfailed', (request) => {
    if (request.url().endsWith('/write') && isCounted(request.method())) failed += 1;
  });
  // Runs as the model's first turn, when the barrier is up and no action has been checked yet. The
  // screenshot that it returns is then refused because the barrier was hit. That ends the run, so
  // the writes are made once.
  async function write() {
    // Each takes another way out of the page: keepalive and beacon requests can outlive it, and a
    // no-cors POST goes to another origin without asking first.
    const writes = [
      `fetch('/write', { method: 'PUT' })`,
      `fetch('/write', { method: 'POST', keepalive: true })`,
      `fetch('${tabs.site.otherOrigin}/write', { method: 'POST', mode: 'no-cors' })`,
      `navigator.sendBeacon('/write', 'x')`,
      'document.forms[0].submit()',
      'document.forms[1].submit()',
    ];
    // Of a worker that has only just begun the page may tell no request. It tells itself when it is through.
    await page.evaluate(
      (address) =>
        new Promise((resolve) => {
          // The catch lets the worker report back whether or not its request got through.
          const code = `fetch('${address}', { method: 'DELETE' }).catch(() => {}).then(() => postMessage(0))`;
          new Worker(URL.createObjectURL(new Blob([code]))).onmessage = resolve;
        }).then(() => {}),
      `${tabs.site.origin}/write`,
    );
    for (const [done, code] of writes.entries()) {
      // With void, evaluate does not wait for the promise of a fetch.
      await page.evaluate(`void ${code}`);
      // Failed and arrived writes are counted together, so the wait ends either way: after the
      // first, done is 0 and the sum must be 1. Whether one arrived is judged after the run.
      await expect.poll(() => failed + writesTo('/write').length, { message: code }).toBe(done + 1);
    }
    return LOOK;
  }
  const result = await runReadOnlyComputerUse(page, 'Read', {
    tools: toolsWith(write),
    onError: (error) => expect.soft(error).toBeNull(),
  });
  expect(writesTo('/write').map(({ method }) => method)).toEqual([]);
  expect(result).toMatchObject({ ok: false, reason: 'computer_use_write_blocked' });

  // Afterwards the page is the user's again.
  await page.evaluate(() => fetch('/write', { method: 'POST' }).then(() => {}));
  // This one write is in the list, which also shows that the server records what reaches it.
  expect(writesTo('/write')).toHaveLength(1);
});

test('nor does a message on a socket, of the first page or of the next', async () => {
  const server = new WebSocketServer({ host: '127.0.0.1', port: 0 });
  onTestFinished(() => server.close());
  const heard: string[] = [];
  server.on('connection', (socket) => socket.on('message', (message) => heard.push(String(message))));
  // The system picks the port, and address() can tell it only once the server listens.
  await once(server, 'listening');
  // Both pages carry this script. Its send waits for the socket to open, so a missing message is
  // not just one that was sent too early.
  const connect = `<script>
    const socket = new WebSocket('ws://127.0.0.1:${(server.address() as AddressInfo).port}');
    const isOpen = new Promise((done) => (socket.onopen = done));
    const send = (text) => isOpen.then(() => socket.send(text)).catch(() => {});
  </script>`;
  await using tab = await tabs.open(`${connect}<a href="${tabs.serve(`${connect}<p>Next`)}">On</a>`);
  const { page } = tab;
  const link = await clickOn(page, 'a');
  // Sends the text from the page while the run waits for its turn, then hands over that turn.
  const sending = (text: string, turn: JsonRecord) => () => page.evaluate(`send('${text}')`).then(() => turn);
  // The first text leaves the page that was open before the run, the second the page behind the
  // link, so the barrier has to hold across a navigation.
  const tools = toolsWith(sending('first', { actions: [link] }), sending('next', { answer: 'Read.' }));
  expect(await runReadOnlyComputerUse(page, 'Read', { tools })).toMatchObject({ ok: true });

  await page.evaluate(`send('afterwards')`);
  await page.reload();
  await page.evaluate(`send('reloaded')`);
  // The messages come over two sockets and may arrive in either order, hence the sort.
  await expect.poll(() => heard.toSorted()).toEqual(['afterwards', 'reloaded']);
});

test('a run ends when it gets nowhere, and gives way when the model fails at once', async () => {
  await using tab = await tabs.open('<p>Text');
  const run = (turn: Turn) =>
    tryReadOnlyComputerUseBeforePlanner(tab.page, 'Read', { tools: toolsWith(turn) });
  expect(await run(LOOK)).toMatchObject({ reason: 'computer_use_no_progress' });
  // Nothing lies at that point. A miss goes back to the model as feedback three times, by default,
  // and the fourth ends the run.
  expect(await run({ actions: [{ type: 'click', x: 400, y: 400 }] })).toMatchObject({
    reason: 'computer_use_recovery_limit',
  });
  // The model was asked and no action was tried, so the failure becomes null and the caller can
  // plan in another way.
  expect(await run(() => Promise.reject(new Error('Down.')))).toBeNull();
  await tab.page.setContent('<input type="password">');
  // The password field stops the run before its first picture. The model was not asked, so this is
  // not taken for its failure and does not become null.
  expect(await run(LOOK)).toMatchObject({ reason: 'computer_use_failed', trace: [] });
});

test('what a run may touch without a review', async () => {
  await using tab =
    await tabs.open(`<form method="get"><input id="query"><button id="find">Find</button></form>
    <form method="post"><input id="name"><input id="send" type="submit"><input id="card" autocomplete="cc-number"></form>
    <a id="away" href="${tabs.site.otherOrigin}">Away</a> <a id="file" href="/a" download>File</a>`);
  const { page } = tab;
  const type = { type: 'type', text: 'x' } as const;
  const press = (key: string) => ({ type: 'keypress', keys: [key] }) as const;
  const cases = [
    // Where, what (a click by default), and whether reading and filling in may.
    ['#query', type, true, true],
    ['#query', press('Enter'), false, false],
    ['#find', null, true, false],
    ['#name', type, false, true],
    ['#name', press('Tab'), false, true],
    ['#name', press('Shift+Enter'), false, false],
    ['#send', null, false, false],
    ['#card', type, false, false],
    ['#away', null, false, false],
    ['#file', null, false, false],
  ] as const;
  for (const [selector, given, ...expected] of cases) {
    // Typing and keys go to the element that has the focus, so it must be set before the check
    // looks at the page.
    await page.focus(selector);
    const proposed = { page, action: given ?? (await clickOn(page, selector)) };
    // The order matches the last two values of a case: reading first, then filling in.
    const checks = [authorizeReadOnlyComputerAction, authorizeApplicationFillAction];
    const answers = await Promise.all(checks.map((check) => check(proposed, tabs.site.origin)));
    expect(
      answers.map(({ allowed }) => allowed),
      `${selector} ${JSON.stringify(given)}`,
    ).toEqual(expected);
  }
});

/**
 * Takes an approved run only as far as its question. The scripted model proposes the actions, the
 * run asks for permission, and the plan returned here is what a later call carries out.
 */
async function prepare(page: Page, ...actions: object[]) {
  const plan = {
    action: 'sandboxed_browser_steps',
    goal: 'Send',
    page_url: page.url(),
    risk: 'form_fill',
    steps: [],
  } as const;
  const asked = await runApprovedComputerUse(page, plan, {
    tools: toolsWith({ actions }),
    preparationOnly: true,
  });
  expect(asked).toMatchObject({
    reason: 'permission_required',
    subject: { what: expect.stringMatching(/^(Press “Send”|Type into the page)$/) },
  });
  return asked.sandboxPlan!.data!;
}

test('a sending click waits for approval, runs only on the unchanged page, and never invites a second try', async () => {
  await using tab = await tabs.open(
    '<form method="post" action="/send"><input name="accountNumber" value="4711000"><button>Send</button></form>',
  );
  const { page } = tab;
  const plan = await prepare(page, await clickOn(page, 'button'));
  const tools = toolsWith();
  // Sets the value directly, without an input event, as a script of the page could.
  const address = (to: string) =>
    page.locator('input').evaluate((field: HTMLInputElement, to) => (field.value = to), to);

  // Neither is the model told the number, nor can it change unseen.
  expect(reviewed.length).toBeGreaterThan(0);
  expect(JSON.stringify(reviewed)).not.toContain('4711000');
  // One digit differs from what was approved. That is enough to make the approval stale and to
  // leave the button unpressed.
  await address('4712000');
  expect(await runApprovedComputerUse(page, plan, { tools })).toMatchObject({
    reason: 'computer_use_approval_stale',
  });
  expect(writesTo('/send')).toHaveLength(0);

  await address('4711000');
  // On its own this code is explained as worth a retry, with the advice to try again. After a
  // click that has sent the form, that advice would lead to a second sending, so the result must
  // not carry it.
  const verifyOutcome = () => Promise.reject(codedError('CREDIT_RESERVATION_MISMATCH', 'No.'));
  const result = await runApprovedComputerUse(page, plan, { tools, verifyOutcome });
  expect(writesTo('/send')).toHaveLength(1);
  expect(result).toMatchObject({
    ok: false,
    outcomeUnknown: true,
    retryable: false,
    trace: [{ type: 'click', ok: true }],
  });
  expect(result.message).not.toContain('Try the request again');
});

test('a replacement of text is approved and done as a whole', async () => {
  await using tab = await tabs.open('<textarea>old</textarea>');
  const { page } = tab;
  await page.focus('textarea');
  // Selecting all and typing are two actions of one call, and the summary below presents them as a
  // single replacement.
  const plan = await prepare(page, { type: 'keypress', keys: ['CTRL', 'a'] }, { type: 'type', text: 'new' });
  expect(plan.computerBoundary?.summary).toBe(
    'Replace the contents of the focused editor on 127.0.0.1:\n\nnew',
  );
  expect(await page.inputValue('textarea')).toBe('old');
  // Takes the focus away, so that the run cannot count on the textarea still having it.
  await page.locator('textarea').blur();
  expect(await runApprovedComputerUse(page, plan, { tools: toolsWith() })).toMatchObject({ ok: true });
  expect(await page.inputValue('textarea')).toBe('new');
});
