import { text } from 'node:stream/consumers';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';

import type { BrowserPlanStep, SandboxBrowserPlan } from '#shared/browser/plan.ts';
import { membersOf } from '#shared/checks.ts';
import { openTestAI } from '../../hosted/ai/open-test-ai.ts';
import { createSiteAddresses } from '../../hosted/policy/site-urls.ts';
import type { AgentTurnOptions } from '../../turns/core/types.ts';
import { withBrowserExecutionOwner } from '../execution-owner.ts';
import { createBrowserOperationCoordinator } from '../locks/coordinator.ts';
import { createRuntimePage } from '../native/launcher.ts';
import { openTestTabs, referenceOf, type TestTabs } from '../testing/open-test-tabs.ts';
import { act } from '../testing/scripted-task.ts';
import { createBrowserSteps } from './browser-steps.ts';

let tabs: TestTabs;
beforeAll(async () => {
  tabs = await openTestTabs();
});
afterAll(() => tabs.close());

async function openSteps() {
  const { ai, productPolicy, root: rootDir, service } = await openTestAI();
  for (const level of ['info', 'warn'] as const) {
    const log = vi.spyOn(console, level).mockImplementation(() => {});
    onTestFinished(() => log.mockRestore());
  }
  const { browserRuntime } = tabs;
  onTestFinished(() => browserRuntime.context.close());
  const steps = createBrowserSteps({
    ai,
    productPolicy,
    rootDir,
    browser: { getRuntime: async () => browserRuntime, createPage: createRuntimePage },
    operations: createBrowserOperationCoordinator(),
    siteAddresses: createSiteAddresses(productPolicy),
  });
  return {
    service,
    task: (url: string, turn: Partial<AgentTurnOptions> = {}, inputs = {}) =>
      withBrowserExecutionOwner('task-1', () =>
        steps.execute({
          action: 'sandboxed_browser_steps',
          parameters: { url_or_query: url, ...inputs },
          browserRuntime,
          turn,
        }),
      ),
    provide: async (plan: SandboxBrowserPlan) =>
      steps.runProvidedSandboxPlan(browserRuntime, 'Do it', plan, {
        browserPage: await createRuntimePage(browserRuntime),
      }),
    approve: (plan: SandboxBrowserPlan) =>
      withBrowserExecutionOwner('task-1', () =>
        steps.runApprovedSandboxPlan(browserRuntime, 'Do it', plan, {
          withBrowserPageLock: (_page, work) => work(),
        }),
      ),
  };
}

test('a task waits at a sign-in page, and goes on in the same page afterwards', async () => {
  const { service, task } = await openSteps();
  service.reply('browserMCPDecision', ({ facts }) => {
    const message = membersOf(membersOf(facts).context).snapshot;
    return { result: { status: 'blocked', effect: 'blocked', message } };
  });
  let html = '<form><input type="password"></form>';
  const url = tabs.serve((_, response) => response.setHeader('content-type', 'text/html').end(html));
  expect(await task(url)).toMatchObject({ needsLogin: true, loginService: '127.0.0.1', url });
  html = '<p>Welcome</p>';
  expect((await task(url, { continuation: 'login_complete' })).message).toContain('Welcome');
  expect(tabs.browserRuntime.context.pages()).toHaveLength(1);

  // The address of the sign-in itself is not loaded again, that of anything else is: the site may have led home.
  const provider = tabs.site.origin.replace('127.0.0.1', 'localhost');
  const home = tabs.serve('<p>Home</p>', provider);
  const signIn = tabs.serve('<form><input type="password"></form>', provider);
  const elsewhere = tabs.serve('<p>News</p>');
  let isSignedIn = false;
  const orders = tabs.serve((_, response) => {
    if (isSignedIn) response.setHeader('content-type', 'text/html').end('<p>Orders</p>');
    else response.writeHead(302, { location: signIn }).end();
  });
  for (const [address, signInSites, left, end] of [
    [signIn, ['localhost'], home, 'Home'],
    [orders, ['127.0.0.1', 'localhost'], home, 'Orders'],
    [signIn, ['localhost'], elsewhere, 'Sign in'],
  ] as const) {
    expect(await task(address)).toMatchObject({ needsLogin: true, signInSites });
    isSignedIn = true;
    await tabs.browserRuntime.context
      .pages()
      .find((page) => page.url() === signIn)!
      .goto(left);
    const after = await task(address, { continuation: 'login_complete' }, { originalCommand: 'Go' });
    expect(after.message).toContain(end);
    isSignedIn = false;
  }

  expect(await task(signIn)).toMatchObject({ needsLogin: true });
  const pendingTask = { action: 'sandboxed_browser_steps', url_or_query: signIn } as const;
  const instead = { message: `Never mind, what does ${home} say?`, pendingTask };
  expect((await task(home, instead, { originalCommand: 'Go' })).message).toContain('Home');

  const nameFirst = `${tabs.serve('<form>Sign in <input type="email"></form>')}#login`;
  expect(await task(nameFirst)).toMatchObject({ needsLogin: true, url: nameFirst });

  // Applications have no forms around their fields.
  const inNoForm = '<input type="password"><button>Sign in</button>';
  expect(await task(tabs.serve(inNoForm))).toMatchObject({ needsLogin: true });

  const profile = '<form><input name="name"><label>New password <input type="password"></label></form>';
  const changed = '<input type="password"><input type="password" placeholder="Confirm"><button>OK</button>';
  for (const page of [profile, changed]) {
    const message = expect.stringContaining('do this step yourself');
    const isLeft = { retryable: false, reason: 'browser_protected_page', message };
    expect(await task(tabs.serve(page))).toMatchObject(isLeft);
  }

  const card = '<form><input><input autocomplete="cc-number"></form>';
  for (const page of [card, `<iframe srcdoc='${card}'></iframe>`]) {
    const message = expect.stringContaining('payment card');
    expect(await task(tabs.serve(page))).toMatchObject({ retryable: false, message });
  }
});

test('a sign-in that follows an approved page of a form is asked for, and the form goes on after it', async () => {
  const { service, task, approve } = await openSteps();
  service.reply('browserMCPDecision', ({ facts }) => {
    const { kind, context } = membersOf(facts);
    const snapshot = String(membersOf(context).snapshot);
    if (kind !== 'step') return { result: { allowed: true, effect: 'prepare', reason: '' } };
    if (snapshot.includes('Day')) return { result: { status: 'blocked', effect: 'blocked', message: 'Day' } };
    return { result: act('prepare', 'browser_click', { target: referenceOf(snapshot, 'Go') }) };
  });
  const pages = ['<button>Go</button>', 'Password <input type="password"><button>Go</button>', 'Day'];
  const methods: unknown[] = [];
  const url = tabs.serve(({ method }, response) => {
    methods.push(method);
    const page = pages[Math.min(methods.length, pages.length) - 1];
    response.setHeader('content-type', 'text/html').end(`<form method="post">${page}</form>`);
  });
  const paused = await task(url);
  expect(paused.reason).toBe('permission_required');
  const asked = await approve(paused.sandboxPlan!.data!);
  expect(asked).toMatchObject({ needsLogin: true, reason: 'browser_login_required' });
  expect(asked.message).toMatch(/^What you approved earlier was sent. Sign in/);
  await tabs.browserRuntime.context.pages()[0]!.evaluate('document.forms[0].submit()');
  await expect.poll(() => methods).toHaveLength(3);
  const { url_or_query, ...pending } = membersOf(asked.pendingTask);
  const after = await task(String(url_or_query), { continuation: 'login_complete' }, pending);
  expect([after.message, methods]).toEqual(['Day', ['GET', 'POST', 'POST']]);
});

test('who says yes to a step gets the same one again, and who names another page gets there', async () => {
  const { service, task } = await openSteps();
  const decisions: unknown[] = [];
  service.reply('browserMCPDecision', ({ facts }) => {
    const { kind, context } = membersOf(facts);
    decisions.push(kind);
    if (kind !== 'step') return { result: { allowed: true, ready: true, effect: 'commit', reason: '' } };
    const target = referenceOf(String(membersOf(context).snapshot), 'Send');
    return { result: act('commit', 'browser_click', { target }) };
  });
  const [url, other] = [tabs.serve('<button>Send</button>'), tabs.serve('<button>Send</button>')];
  const asked = await task(url);
  expect(asked.reason).toBe('permission_required');
  const [activeBrowserPage] = tabs.browserRuntime.context.pages();
  const beside = { activePageContext: true, activeBrowserPage };
  const again = await task(url, { ...beside, message: 'Yes, send it!' });
  expect([again.permission, decisions]).toEqual([asked.permission, ['step', 'review']]);
  expect((await task(other, { ...beside, message: 'Go on there', isContinued: true })).url).toBe(url);
  expect((await task(other, { ...beside, message: `Now on ${other}` })).url).toBe(other);
  // Of an open tab the planner knows the address, though the person only says its name.
  const open = tabs.serve('<button>Send</button>');
  await (await createRuntimePage(tabs.browserRuntime)).goto(open);
  expect((await task(open, { ...beside, message: 'Send it in the other tab' })).url).toBe(open);
});

test('a new task leaves a page alone on which a step waits for approval, unless it changes that step', async () => {
  const { service, task, approve } = await openSteps();
  service.reply('browserMCPDecision', ({ facts }) => {
    const { kind, context } = membersOf(facts);
    if (kind !== 'step') return { result: { allowed: true, ready: true, effect: 'commit', reason: '' } };
    const target = referenceOf(String(membersOf(context).snapshot), 'Send');
    return { result: act('commit', 'browser_click', { target }) };
  });
  const [url, other] = [tabs.serve('<button>Send</button>'), tabs.serve('<button>Send</button>')];
  const first = await task(url, { message: 'Order 2 for Bob' });
  const [activeBrowserPage] = tabs.browserRuntime.context.pages();
  const beside = { activePageContext: true, activeBrowserPage, message: 'Order 7 for Kim' };
  const waits = { ok: false, reason: 'browser_page_awaits_approval' };
  const whole = await task(url, { ...beside, isOneStep: true });
  expect([whole.reason, whole.retryable]).toEqual([waits.reason, undefined]);
  // Asked again as a whole, a longer message would have its other steps done twice.
  expect(await task(url, beside)).toMatchObject({ ...waits, retryable: true });
  // Elsewhere it can begin at once, and the first page stays where it is.
  expect((await task(other, { message: `Order 7 for Kim at ${other}` })).reason).toBe('permission_required');
  expect(activeBrowserPage!.url()).toBe(url);

  const changed = await task(url, { ...beside, isContinued: true });
  expect(changed.reason).toBe('permission_required');
  expect((await approve(first.sandboxPlan!.data!)).reason).toBe('browser_approval_stale');
});

test('a task goes on in its page after the runtime has ended, unless the person has written there', async () => {
  const blocked = { result: { status: 'blocked', effect: 'blocked', message: 'No' } };
  const [form, sent] = [tabs.serve('<input>'), tabs.serve('Thank you')];
  const shown = () => tabs.browserRuntime.context.pages().map((page) => page.url());
  async function taskOfNewRuntime(url: string) {
    const { service, task } = await openSteps();
    service.reply('browserMCPDecision', blocked);
    await task(url, { message: `Order 2 at ${url}` });
  }
  await taskOfNewRuntime(form);
  const [page] = tabs.browserRuntime.context.pages();
  await page!.goto(sent);
  await taskOfNewRuntime(form);
  expect(shown()).toEqual([form]);
  await page!.fill('input', 'Mira Falkner');
  await taskOfNewRuntime(sent);
  expect(shown()).toEqual([form, sent]);
});

test('a task that is asked for again in the same words goes on where its page stands', async () => {
  const { service, task } = await openSteps();
  service.reply('browserMCPDecision', { result: { status: 'blocked', effect: 'blocked', message: 'No' } });
  const url = tabs.serve('<input><script>history.pushState(null, "", "?results")</script>');
  const turn = { message: `Buy a ticket on ${url}` };
  await task(url, turn);
  const [page] = tabs.browserRuntime.context.pages();
  await page!.fill('input', 'Mira Falkner');
  const beside = { activePageContext: true, activeBrowserPage: page };
  await task(url, { ...turn, ...beside, pendingTask: { action: 'sandboxed_browser_steps' } });
  expect(await page!.inputValue('input')).toBe('Mira Falkner');
  // Nothing waits any more, so this is a new ticket.
  await task(url, { ...turn, ...beside });
  expect(await page!.inputValue('input')).toBe('');
});

test('a task goes on in a tab that it has filled in itself, and leaves one alone that the person has', async () => {
  const { service, task } = await openSteps();
  service.reply('browserMCPDecision', ({ facts }) => {
    const { kind, context } = membersOf(facts);
    const snapshot = String(membersOf(context).snapshot);
    if (kind !== 'step') return { result: { allowed: true, effect: 'prepare', reason: '' } };
    if (snapshot.includes('Ben')) return { result: { status: 'blocked', effect: 'blocked', message: 'Ben' } };
    const target = referenceOf(snapshot, 'Name');
    return { result: act('prepare', 'browser_type', { target, text: 'Ben' }) };
  });
  await using tab = await tabs.open('<input aria-label="Name">');
  const url = tab.page.url();
  const names = () =>
    Promise.all(
      tabs.browserRuntime.context
        .pages()
        .filter((page) => page.url() === url)
        .map((page) => page.inputValue('input')),
    );
  await task(url);
  await task(url);
  expect(await names()).toEqual(['Ben']);
  await tab.page.fill('input', '');
  await tab.page.locator('input').pressSequentially('Maria');
  await task(url);
  expect(await names()).toEqual(['Maria', 'Ben']);
});

test('an address that does not open, and a model that fails, are told in their own words', async () => {
  const { service, task } = await openSteps();
  const broken = tabs.serve((request) => request.socket.destroy());
  expect(await task(broken)).toMatchObject({ reason: 'browser_navigation_failed', retryable: true });
  service.reply('browserMCPDecision', {
    status: 502,
    error: { code: 'AI_MODEL_FAILED', message: 'The model is off.' },
  });
  expect(await task(tabs.serve('<p>Fine</p>'))).toMatchObject({ ok: false, message: 'The model is off.' });
});

function serveForm(more: Partial<SandboxBrowserPlan> = {}, last: BrowserPlanStep = { op: 'extract_text' }) {
  const sent: string[] = [];
  const action = tabs.serve(async (request, response) => {
    sent.push(await text(request));
    response.setHeader('content-type', 'text/html').end(`<p>Got ${sent.at(-1)}</p>`);
  });
  const url = tabs.serve(
    `<form method="post" action="${action}"><label>Words <input name="q"></label><button>Send</button></form>`,
  );
  const steps = [
    { op: 'goto', url },
    { op: 'fill_label', label: 'Words', value: 'hello' },
    { op: 'click_text', text: 'Send' },
    last,
  ];
  const plan: SandboxBrowserPlan = {
    goal: 'Send hello',
    page_url: url,
    risk: 'state_change',
    steps,
    ...more,
  };
  return { plan, sent };
}

test('a plan prepares its page, and submits it after approval unless it has changed', async () => {
  const { provide, approve } = await openSteps();
  const { plan, sent } = serveForm();
  expect(await provide(plan)).toMatchObject({
    reason: 'permission_required',
    subject: { what: 'Press “Send”' },
    approvalPreview: { fields: [{ label: 'Words', value: 'hello' }] },
  });
  await tabs.browserRuntime.context.pages()[0]?.evaluate('document.forms[0].q.value = "other"');
  expect((await approve(plan)).reason).toBe('browser_approval_stale');
  await provide(plan);
  expect(sent).toEqual([]);
  expect(await approve(plan)).toMatchObject({ ok: true, evidenceCache: { visibleText: 'Got q=hello' } });
  expect(sent).toEqual(['q=hello']);
});

test('an approved step is not done on the page to which its tab goes just then', async () => {
  const { provide, approve } = await openSteps();
  const [{ plan, sent }, other] = [serveForm(), serveForm()];
  await provide(plan);
  const page = tabs.browserRuntime.context.pages()[0]!;
  const read = page.ariaSnapshot.bind(page);
  vi.spyOn(page, 'ariaSnapshot').mockImplementationOnce(async () => {
    const seen = await read();
    await page.goto(other.plan.page_url);
    return seen;
  });
  expect(await approve(plan)).toMatchObject({ reason: 'browser_approval_stale', outcomeUnknown: false });
  expect([sent, other.sent]).toEqual([[], []]);
});

test.each<[Partial<SandboxBrowserPlan>, BrowserPlanStep, object]>([
  [
    { final_submit_blocked: true },
    { op: 'wait' },
    { ok: true, message: expect.stringContaining('Nothing has been submitted') },
  ],
  [{ risk: 'read_only' }, { op: 'press', effect: 'submit' }, { reason: 'browser_action_scope' }],
  [{ risk: 'form_fill' }, { op: 'fly' }, { reason: 'browser_step_unavailable' }],
])('a plan with %j and %j submits nothing', async (more, last, expected) => {
  const { plan, sent } = serveForm(more, last);
  expect(await (await openSteps()).provide(plan)).toMatchObject(expected);
  expect(sent).toEqual([]);
});

test('a research puts each question to the page, and answers from all that it showed', async () => {
  const { service, provide } = await openSteps();
  service.reply('answerFromEvidenceCache', {
    result: { ok: true, data: { answer: 'Both.' }, acceptance: { accepted: true } },
  });
  expect(await provide(serveForm({ research_queries: ['one', 'two'] }).plan)).toMatchObject({
    message: 'Both.',
    researchResults: [{ observedText: 'Got q=one' }, { observedText: 'Got q=two' }],
  });
});

const ACCEPTED = { result: { ok: true, data: {}, acceptance: { accepted: true } } };

test('what is drawn is read by sight', async () => {
  const { service, task } = await openSteps();
  service.reply('computerTurn', { result: { answer: 'It rises.' } });
  service.reply('verifyTaskEvidenceWithAI', ACCEPTED);
  const url = tabs.serve('<canvas></canvas>');
  const result = await task(url, {}, { visual: true, enforcedRisk: 'read_only' });
  expect(result).toMatchObject({ ok: true, message: 'It rises.', sources: [{ url }] });
});

test.each([
  [
    'needs a control which it may not touch',
    { calls: [{ id: 'tab', actions: [{ type: 'click', x: 50, y: 50 }] }] },
  ],
  ['has an answer that no text bears out', { answer: 'It rises.' }],
])('a reading by sight that %s is left to the loop', async (_, turn) => {
  const { service, task } = await openSteps();
  service.reply('computerTurn', { result: { turnId: 'first', ...turn } });
  service.reply('verifyTaskEvidenceWithAI', {
    result: { ok: true, data: {}, acceptance: { accepted: false } },
  });
  service.reply('browserMCPDecision', {
    result: { status: 'blocked', effect: 'blocked', message: 'No chart.' },
  });
  const url = tabs.serve('<button style="width:200px;height:200px">Chart</button>');
  const result = await task(url, {}, { visual: true, enforcedRisk: 'read_only' });
  expect(result).toMatchObject({ reason: 'browser_task_blocked', message: 'No chart.' });
});

test('the sending step that a plan withheld is found by sight, and sent once after approval', async () => {
  const { service, provide, approve } = await openSteps();
  const { plan, sent } = serveForm({ final_submit_blocked: true });
  const calls = [{ id: 'send', actions: [{ type: 'keypress', keys: ['ENTER'] }] }];
  service.reply('computerTurn', { result: { turnId: 'first', calls } });
  service.reply('reviewComputerAction', {
    result: { allowed: true, effect: 'commit', reason: 'Sends hello.' },
  });
  service.reply('verifyTaskEvidenceWithAI', ACCEPTED);

  const asked = await provide(plan);
  expect(asked).toMatchObject({ reason: 'permission_required', message: 'Ready for review. Sends hello.' });
  expect(sent).toEqual([]);
  expect(await approve(asked.sandboxPlan!.data!)).toMatchObject({ ok: true });
  expect(await approve(asked.sandboxPlan!.data!)).toMatchObject({ ok: false });
  expect(sent).toEqual(['q=hello']);
});
