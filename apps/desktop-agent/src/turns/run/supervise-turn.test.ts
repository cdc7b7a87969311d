import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { BRAND_NAME } from '#shared/brand-config.ts';
import { membersOf } from '#shared/checks.ts';
import { codedError } from '#shared/coded-error.ts';
import { actionFrom } from '#shared/turns/action-names.ts';
import type { AgentTurnResult } from '#shared/turns/result.ts';
import { stallError, unknownExecutionOutcome } from '../../execution/failure.ts';
import { currentExecution } from '../../execution/scope.ts';
import { showAnswerSnapshot } from '../../hosted/ai/scope/answer-snapshots.ts';
import { done, openTestTurn, streamTurnId, threadId } from '../../testing/open-test-turn.ts';

const STALLED =
  'This request stopped making progress, so I stopped waiting. Please try again. If the page is unresponsive, reload it before retrying.';
const FAILED = `${BRAND_NAME} stopped responding before this task finished. Try it again.`;

test.each([
  ['a lost tab', codedError('BROWSER_TARGET_CHANGED', 'Moved on.'), 200, 'needs_input', 'Moved on.'],
  ['a failure', new Error('secret detail'), 500, 'blocked', FAILED],
  ['a missing policy', codedError('PRODUCT_POLICY_UNAVAILABLE', 'Refresh.'), 503, 'blocked', FAILED],
])('%s ends a turn the same for everybody', async (_name, error, status, settled, text) => {
  const { ask, find } = await openTestTurn(async () => {
    throw error;
  });
  const reply = await ask();
  expect(reply.status).toBe(status);
  expect(JSON.stringify(reply.body)).not.toContain('secret detail');
  expect(await find()).toMatchObject({
    execution: { state: 'terminal', status: settled, historyPersisted: true },
    stream: { done: true, status: settled, text },
    task: { lastTurnId: streamTurnId, result: { assistantMessage: text } },
  });
});

test('a turn that fails leaves the task the name of the agent that was asked', async () => {
  const { ask, find } = await openTestTurn();
  const personalAgentId = 'user-agent-1';
  const execution = { personalAgentId, agentName: 'Baker', agentBrief: { agentName: 'Baker' } };
  // The agent was deleted meanwhile.
  await ask({ personalAgentId, taskHistory: { result: { status: 'working', execution } } });
  expect(await find()).toMatchObject({ task: { result: { status: 'blocked', execution } } });
});

test('a turn that stalls is answered, and what it still does changes nothing', async () => {
  const { promise: late, resolve: finish } = Promise.withResolvers<AgentTurnResult>();
  const { ask, core, find, services } = await openTestTurn(() => late);
  const reply = ask();
  await vi.waitFor(() => expect(core).toHaveBeenCalled());
  services.agentTurnExecutions.cancel(threadId, streamTurnId, stallError('ai_response'));
  expect(await reply).toMatchObject({
    status: 200,
    body: { ok: false, assistantMessage: STALLED, execution: { reason: 'execution_stalled' } },
  });
  finish({ ...done, status: 'needs_input', pendingTask: { action: 'send_email' } });
  await new Promise(setImmediate);
  expect(await find()).toMatchObject({ stream: { text: STALLED }, execution: { status: 'blocked' } });
  expect(await services.threadStates.get(threadId)).toMatchObject({ pendingTask: null });
});

test('what is written of an answer is saved while it grows, and at once when the application quits', async () => {
  const { promise: more, resolve: writeMore } = Promise.withResolvers<void>();
  const { promise: end, resolve: finish } = Promise.withResolvers<void>();
  const { ask, find, post, restart, services } = await openTestTurn(async () => {
    showAnswerSnapshot('Volcanoes are');
    await more;
    showAnswerSnapshot('Volcanoes are hot');
    await end;
    return done;
  });
  const messages = [{ role: 'user', text: 'Do it' }];
  const task = { id: threadId, messages, lastTurnId: streamTurnId, result: { status: 'working' } };
  await post('/api/task-history', { task });
  const reply = ask();
  const draft = { turnId: streamTurnId, text: 'Volcanoes are' };
  await vi.waitFor(async () => expect((await find()).task).toMatchObject({ draft }));
  writeMore();
  await new Promise(setImmediate);
  restart();
  await services.backgroundJobs.drain({ timeoutMs: 45_000 });
  expect((await find()).task).toMatchObject({ draft: { ...draft, text: 'Volcanoes are hot' } });
  finish();
  await reply;
  expect((await find()).task).not.toHaveProperty('draft');
});

test('what a turn had begun to change when it broke off is known to the next one, also after a crash', async () => {
  const subject = { what: 'Press “Add to cart”', where: 'a.example', toWhom: [] };
  const told: string[] = [];
  const { ask, find, post, services } = await openTestTurn(async ({ message, conversationMessages }) => {
    told.push(JSON.stringify(conversationMessages));
    if (message === 'Go on') return done;
    await currentExecution()?.beginDeed(subject);
    await currentExecution()?.beginDeed(subject);
    if (message === 'Add two') return done;
    expect((await find()).task).toMatchObject({
      deeds: [{ turnId: 'turn-0002', subject, about: '2 times' }],
    });
    services.agentTurnExecutions.cancel(threadId, 'turn-0002');
    return new Promise<never>(() => {});
  });
  const messages: object[] = [];
  async function say(message: string, streamTurnId: string) {
    messages.push({ role: 'user', text: message });
    const task = { id: threadId, messages, lastTurnId: streamTurnId, result: { status: 'working' } };
    await post('/api/task-history', { task });
    await ask({ message, streamTurnId, messages });
    messages.push({ role: 'assistant', text: 'Ended.' });
  }
  await say('Add two', 'turn-0001');
  await say('Add two more', 'turn-0002');
  await say('Go on', 'turn-0003');
  services.threadStates.clear();
  await say('Go on', 'turn-0004');
  const isTold = told.map((conversation) => conversation.includes('Add to cart”, a.example (2 times)'));
  expect(isTold).toEqual([false, false, true, true]);
});

test('a spoken question is kept before it is answered, and what was written stays when the answer breaks off', async () => {
  const { promise: end, resolve: finish } = Promise.withResolvers<void>();
  const broken = 'The model broke off.';
  const { ask, find } = await openTestTurn(async ({ message }) => {
    if (message !== 'And then?') return done;
    showAnswerSnapshot('Volcanoes are');
    await end;
    const execution = { ok: false, retryable: true, message: broken };
    return { ...done, ok: false, status: 'blocked', assistantMessage: broken, execution };
  });
  await ask({ messages: [] });
  const said = [
    { role: 'user', text: 'Do it' },
    { role: 'assistant', text: 'Done.' },
  ];
  const turn = { title: 'Do it', lastTurnId: 'turn-0002' };
  const reply = ask({ message: 'And then?', streamTurnId: turn.lastTurnId, messages: said });
  const asked = [...said, { role: 'user', text: 'And then?' }];
  await vi.waitFor(
    async () =>
      expect((await find()).task).toMatchObject({
        ...turn,
        messages: asked,
        result: { status: 'working' },
        draft: { text: 'Volcanoes are' },
      }),
    10_000,
  );
  finish();
  // Whoever speaks the answer says why it ends, not all of it again.
  expect((await reply).body).toMatchObject({ assistantMessage: broken });
  const text = `Volcanoes are\n\n---\n\n**Incomplete draft — not verified.** ${broken}`;
  expect((await find()).task).toMatchObject({ ...turn, messages: [...asked, { text }] });
});

test('a turn that was stopped begins nothing more', async () => {
  const { promise: started, reject: fail } = Promise.withResolvers<never>();
  const getRuntime = vi.fn(() => started);
  const replayRecordedWorkflow = vi.fn();
  const { promise: matched, resolve: match } = Promise.withResolvers<void>();
  const { ask, services } = await openTestTurn(undefined, ({ browser, savedWorkflows }) => ({
    browser: { ...browser, getRuntime },
    savedWorkflows: {
      ...savedWorkflows,
      replayRecordedWorkflow,
      async findRecordedWorkflow() {
        match();
        return { id: 'rent' };
      },
    },
  }));
  const reply = ask();
  await vi.waitFor(() => expect(getRuntime).toHaveBeenCalled());
  services.agentTurnExecutions.cancel(threadId, streamTurnId);
  expect((await reply).status).toBe(499);
  fail(new Error('No browser'));
  await matched;
  await new Promise(setImmediate);
  expect(replayRecordedWorkflow).not.toHaveBeenCalled();
});

test.each([
  ['spoken at Home', {}, { entrySurface: 'voice_mode' }],
  ['spoken to the bar', {}, { responseMode: 'voice' }],
  ['typed beside a spoken one', { entrySurface: 'voice_mode' }, {}],
])('a message knows what the one before it has come to: %s', async (_name, first, second) => {
  const { promise: end, resolve: finish } = Promise.withResolvers<void>();
  const { ask, core, get, services } = await openTestTurn(async ({ message }) => {
    if (message !== 'Write to Ana') return done;
    await end;
    return { ...done, status: 'needs_input', pendingTask: { action: 'send_email' } };
  });
  const isAsked = (turnId: string) =>
    expect
      .poll(async () => (await get(`/api/agent-executions/${threadId}?turnId=${turnId}`)).body.execution)
      .toMatchObject({ state: 'running' });
  const before = ask({ ...first, message: 'Write to Ana' });
  await vi.waitFor(() => expect(core).toHaveBeenCalled());
  const stopped = ask({ ...second, message: 'And Ben', streamTurnId: 'turn-0002' });
  await isAsked('turn-0002');
  services.agentTurnExecutions.cancel(threadId, 'turn-0002');
  expect((await stopped).status).toBe(499);
  const after = ask({ ...second, message: 'Make it two', streamTurnId: 'turn-0003' });
  await isAsked('turn-0003');
  finish();
  await Promise.all([before, after]);
  expect(core.mock.calls.map(([, turn]) => [turn.message, turn.pendingTask])).toEqual([
    ['Write to Ana', null],
    ['Make it two', expect.objectContaining({ action: 'send_email' })],
  ]);
});

test('nothing resumes a step that has perhaps happened', async () => {
  const { ask, core, services } = await openTestTurn(async () => ({
    ...done,
    status: 'needs_input',
    pendingTask: { action: 'send_email' },
  }));
  expect((await ask()).body.serverState).toMatchObject({ hasPendingTask: true });
  core.mockRejectedValue(unknownExecutionOutcome());
  const { status, body } = await ask({ streamTurnId: 'turn-0002' });
  expect([status, body.reason ?? membersOf(body.execution).reason]).toEqual([
    200,
    'execution_outcome_unknown',
  ]);
  expect(await services.threadStates.get(threadId)).toMatchObject({ pendingTask: null });
});

test('without access the turn says why, and how to ask again', async () => {
  const { ask, core, service, find } = await openTestTurn();
  service.interfere('/auth/v1/enroll', { reply: { status: 400, body: {} }, times: 9 });
  const attachments = [{ filename: 'a.txt' }];
  const { status, body } = await ask({ attachments });
  expect(status).toBe(200);
  expect(body).toMatchObject({
    status: 'needs_input',
    reason: 'hosted_access_unavailable',
    executableCommand: 'Do it',
    execution: { attachmentsRequired: true, code: 'AUTH_REQUEST_INVALID' },
    details: { retryRequest: { threadId, streamTurnId, message: 'Do it' } },
  });
  expect(body).not.toHaveProperty('details.retryRequest.attachments');
  expect(core).not.toHaveBeenCalled();
  expect(await find()).toMatchObject({ stream: { text: body.assistantMessage, done: true } });
});

test('a request that names no turn begins none', async () => {
  const { ask, core, find } = await openTestTurn();
  const silence = await ask({ message: ' \n' });
  const error = 'I didn’t hear a request. Speak for a moment, then try again.';
  expect(silence).toEqual({ status: 400, body: { ok: false, error } });
  expect((await ask({ streamTurnId: 'no id' })).status).toBe(400);
  expect(core).not.toHaveBeenCalled();
  expect(await find()).toEqual({
    execution: null,
    stream: { ok: true, text: '', done: false },
    task: undefined,
  });

  const named = await ask({ streamTurnId: undefined });
  expect(membersOf(named.body.serverState).turnId).toMatch(/^[0-9a-f]{32}$/);
});

test('a private turn leaves nothing of what was said', async () => {
  const { ask, core, rootDir, services } = await openTestTurn(async () => ({
    ...done,
    assistantMessage: 'Whispered answer',
    execution: { ok: true, evidenceCache: { title: 'Whispered page' } },
  }));
  const { body } = await ask({ message: 'Whispered question', privateSession: true });
  expect(body.serverState).toMatchObject({ historyPersisted: false, hasEvidenceCache: true });
  expect(core.mock.lastCall?.[1]).toMatchObject({
    resolveGenericBrowserTurn: null,
    inlineExecutionContext: null,
  });
  await services.backgroundJobs.drain({ timeoutMs: 45_000 });
  const kept = await readEverything(rootDir);
  expect(kept).toContain('desktop_ai_exchange');
  expect(kept.toLowerCase()).not.toContain('whispered');
});

test('a secret typed into a message lies nowhere once the turn has ended', async () => {
  const secret = 'k3y-4f9a8b7c6d5e';
  const message = `Read https://shop.test with api key ${secret}`;
  const { ask, rootDir, services } = await openTestTurn(async ({ message: command }) => ({
    ...done,
    execution: { ok: true, evidenceCache: { title: 'Shop', originalCommand: command } },
  }));
  await ask({ message, taskHistory: { command: message, messages: [{ role: 'user', text: message }] } });
  await services.backgroundJobs.drain({ timeoutMs: 45_000 });
  const kept = await readEverything(rootDir);
  for (const trace of ['desktop_ai_exchange', 'durationMs', 'cachedAt', 'lastTurnId'])
    expect(kept).toContain(trace);
  expect(kept).not.toContain(secret);
});

test('what an answer gives away reaches no log, nor does a sign-in under way', async () => {
  const token = `ghp_${'4f9a8b7c'.repeat(4)}`;
  const url = 'https://accounts.google.com/o/oauth2/auth?state=one-time-state';
  const message = `Your token is ${token}.`;
  const { ask, rootDir, services } = await openTestTurn(async () => ({
    ...done,
    assistantMessage: message,
    execution: { ok: false, action: actionFrom('read_token'), message, needsLogin: true, url },
  }));
  await ask({ activeBrowserUrl: url });
  await services.backgroundJobs.drain({ timeoutMs: 45_000 });
  const told = JSON.stringify(vi.mocked(console.info).mock.calls) + (await readEverything(rootDir));
  for (const log of ['[agent-turn:response]', 'desktop_ai_exchange', 'durationMs'])
    expect(told).toContain(log);
  expect(told).not.toContain(token);
  expect(told).not.toContain('one-time-state');
});

async function readEverything(folder: string): Promise<string> {
  const files = await readdir(folder, { recursive: true, withFileTypes: true });
  const texts = await Promise.all(
    files.filter((file) => file.isFile()).map((file) => readFile(join(file.parentPath, file.name), 'utf8')),
  );
  return texts.join();
}
