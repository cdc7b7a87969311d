/*
 * Holds whole conversations with a test runtime through its HTTP routes, and checks what the
 * person is told, what is written to disk and what goes on waiting. The planner is scripted by the
 * plans given at the start; some tests replace it with a handler that records the facts it gets,
 * fails, or stays silent. Approval tokens are read out of one answer and posted back to grant or
 * refuse, which makes the order of the calls in each test matter.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';

import { type JsonRecord, listOf, membersOf } from '#shared/checks.ts';
import {
  type ConversationPlan,
  conversationPlan,
} from '../../../../../services/hosted/ai/conversation-plan.ts';
import { openTestRuntime } from '../../testing/open-test-runtime.ts';

/** A person who talks to the agent, and a planner that answers each message with the next plan. */
async function startConversation(...plans: ConversationPlan[]) {
  const { service, rootDir, post, get, restart } = await openTestRuntime();
  const replies = plans.map((plan) => ({ result: { ok: true, data: conversationPlan(plan) } }));
  // Without plans no reply is set, and the test can set one of its own.
  if (replies.length > 0) service.reply('planConversationTurn', ...replies);

  // The thread is the same for each message, so later ones can refer to what an earlier one left
  // waiting. `fields` come last and can add to the request.
  async function say(message: string, fields: object = {}) {
    const { body } = await post('/api/agent-turn', { threadId: 'thread-01', message, ...fields });
    return body;
  }

  return { service, rootDir, post, get, restart, say };
}

test('the agent asks for what it must know, and goes on with the reply', async () => {
  const { say } = await startConversation(
    { status: 'ready', action: 'create_workspace_file', task: { path: 'list.txt' } },
    {
      status: 'ready',
      action: 'create_workspace_file',
      task: { content: 'Milk' },
      details: { relationship: 'continue_pending' },
    },
  );
  // The first plan has a path but no content, so only the content is asked for.
  expect(await say('Make a shopping list')).toMatchObject({
    status: 'needs_input',
    assistantMessage: 'What should the file contain?',
    missingFields: ['content'],
    serverState: { hasPendingTask: true },
  });
  // The second plan brings only the content. That `list.txt` is named here shows that the path was
  // kept from the first message.
  expect(await say('Milk')).toMatchObject({
    assistantMessage: expect.stringMatching(/^Review and approve creating .*list\.txt\.$/),
  });
});

test('the agent says what it cannot do, and offers no second try', async () => {
  const details = { assistant_message: 'I have no hands.' };
  const { say } = await startConversation({ status: 'unsupported', action: 'unsupported', details });
  // Not retryable, unlike the block after a failing planner further down: asking again would not
  // change what the agent can do.
  expect(await say('Fold the laundry')).toMatchObject({
    ok: false,
    status: 'blocked',
    assistantMessage: 'I have no hands.',
    execution: { reason: 'unsupported', retryable: false },
  });
});

test('no site is said to be opened while there is no browser', async () => {
  const { say } = await startConversation();
  // The whole sentence is compared, so an answer that claims the page was opened would fail.
  expect(await say('open example.com')).toMatchObject({
    status: 'blocked',
    assistantMessage: 'I can’t do this yet. It needs “Open page”, which this version doesn’t have.',
  });
});

test('what changes something is shown first, and done once it was allowed', async () => {
  const task = { path: 'list.txt', content: 'Milk' };
  const { say, post, rootDir } = await startConversation({
    status: 'ready',
    action: 'create_workspace_file',
    task,
  });
  const file = join(rootDir, 'workspace', 'list.txt');
  const asked = await say('Save a shopping list');
  // Path and content are both known, so nothing is missing: `needs_input` here means a permission,
  // and the preview shows the very text that would be written.
  expect(asked).toMatchObject({
    status: 'needs_input',
    assistantMessage: `Review and approve creating ${file}.`,
    execution: {
      reason: 'permission_required',
      permission: { label: 'Create list.txt' },
      approvalPreview: { name: 'list.txt', text: 'Milk' },
    },
  });
  // Asking alone must not write anything; the missing file proves it before the grant is posted.
  await expect(readFile(file)).rejects.toThrow('ENOENT');

  const { approvalToken } = (asked as { execution: { permission: { approvalToken: string } } }).execution
    .permission;
  const granted = await post('/api/permissions/grant', { approvalToken });
  // The answer to the button still carries the message that began the task, and nothing is left
  // pending.
  expect(granted.body).toMatchObject({
    command: 'Save a shopping list',
    execution: { ok: true, message: `Created ${file}.` },
    serverState: { hasPendingTask: false },
  });
  expect(await readFile(file, 'utf8')).toBe('Milk');
});

test('who agrees in words is told what to press, and the planner hears of a no', async () => {
  const plan = { status: 'ready', action: 'create_workspace_file' } as const;
  // The second plan only continues and names no task of its own, so the file in the later answer
  // comes from the first.
  const { say, post, service } = await startConversation(
    { ...plan, task: { path: 'list.txt', content: 'Milk' } },
    { ...plan, details: { relationship: 'continue_pending' } },
  );
  await say('Save a shopping list');
  // Agreement in words does not carry the step out: the answer still offers a permission and
  // points to the button.
  const agreed = await say('Yes, do it');
  expect(agreed.assistantMessage).toMatch(/list\.txt\. Press the button below to go ahead\.$/);

  const { approvalToken } = membersOf(membersOf(agreed.execution).permission);
  await post('/api/permissions/refuse', { approvalToken });
  let told: unknown;
  // Only the facts sent to the planner matter here, so the handler keeps them and then fails on
  // purpose.
  service.reply('planConversationTurn', ({ facts }) => {
    told = facts;
    return { status: 500, error: { message: 'Enough' } };
  });
  const message = 'What now?';
  // Posted directly to give `messages` as well. They hold just the new question, so an assistant
  // line found before it must have been added by the runtime.
  await post('/api/agent-turn', {
    threadId: 'thread-01',
    message,
    messages: [{ role: 'user', text: message }],
  });
  const text = expect.stringContaining('The person refused this, and it was not done');
  const { pendingTask, conversationMessages } = membersOf(told);
  // The refused task is no longer pending, and the note about it stands directly before the new
  // question. The order of the last two messages is part of what is checked.
  expect([pendingTask, ...listOf(conversationMessages).slice(-2)]).toMatchObject([
    null,
    { role: 'assistant', text },
    { role: 'user', text: message },
  ]);
});

test.each(['by the button', 'in words'])('what was refused %s is listed as discarded', async (way) => {
  const { say, post, get } = await startConversation(
    { status: 'ready', action: 'create_workspace_file', task: { path: 'list.txt', content: 'Milk' } },
    {
      status: 'ready',
      action: 'direct_answer',
      details: { inline_answer: 'All right.', refuses_pending: true },
    },
  );
  // The token is needed for the button only; the second plan is used only when the refusal is in
  // words.
  const { approvalToken } = membersOf(membersOf((await say('Save a list')).execution).permission);
  if (way === 'in words') await say('No, leave it');
  else await post('/api/permissions/refuse', { approvalToken });
  // It is written down once the answer is out.
  await expect
    .poll(async () => (await get('/api/task-history')).body.tasks)
    .toMatchObject([{ discarded: true }]);
});

test('a question goes on waiting beside a proposal while the person speaks of something else', async () => {
  const action = 'create_workspace_file';
  // The plans leave two things waiting: a complete proposal for `rain.txt` and a question about
  // the content of `list.txt`. The third has an empty `replaces`, so asking for the time pushes
  // neither aside.
  const { say } = await startConversation(
    { status: 'ready', action, task: { path: 'rain.txt', content: 'Rain' } },
    { status: 'ready', action, task: { path: 'list.txt' }, details: { relationship: 'new_task' } },
    { status: 'ready', action: 'get_current_time', details: { replaces: [] } },
    { status: 'ready', action, task: { content: 'Milk' }, details: { relationship: 'continue_pending' } },
  );
  for (const message of ['Save a poem', 'Make a list', 'What time is it?']) await say(message);
  // The fourth plan has content but no path. "Milk" has to reach the open question about
  // `list.txt`, not the proposal for `rain.txt`, which already has its content.
  expect(await say('Milk')).toMatchObject({ assistantMessage: expect.stringContaining('list.txt') });
});

test('a no in words holds, even when the answer to it is stopped', async () => {
  const { say, post, get, service } = await startConversation(
    { status: 'ready', action: 'create_workspace_file', task: { path: 'list.txt', content: 'Milk' } },
    { status: 'ready', action: 'direct_answer', details: { refuses_pending: true } },
  );
  await say('Save a list');
  // The turn gets this id through `streamTurnId`, so that the cancel request below can name it
  // while it is still running.
  const [turnId, threadId] = ['turn-0002', 'thread-01'];
  // The cancel is sent from inside the answer: the plan with the refusal has been taken by then,
  // but the answer is not yet out. This is the moment at which a refusal recorded too late would
  // be lost.
  service.reply('answerWithOpenAI', async () => {
    await post(`/api/agent-executions/${threadId}/cancel`, { turnId });
    return { result: { ok: true, answer: 'All right.' } };
  });
  await post('/api/agent-turn', { threadId, streamTurnId: turnId, message: 'No, leave it' });
  // The stopped turn must still have left the proposal refused, not waiting.
  expect((await get(`/api/proposals?threadId=${threadId}`)).body.proposals).toMatchObject([
    { state: 'refused' },
  ]);

  // A second look, from the planner's side: the next message must not be planned with the refused
  // task still pending.
  let told: unknown;
  service.reply('planConversationTurn', ({ facts }) => {
    told = facts;
    return { status: 500, error: { message: 'Enough' } };
  });
  await say('Thanks');
  expect(told).toMatchObject({ pendingTask: null });
});

test('who refuses one step of several is told what else was not done', async () => {
  // Only a direct answer needs no approval; each other capability does.
  const step = (id: string, capability: string, input: JsonRecord) => ({
    id,
    capability,
    input,
    dependsOn: [],
    verification: id,
    approvalRequired: capability !== 'direct_answer',
  });
  // The first four steps depend on nothing, while `kim` uses the output of `peru`. The refusal of
  // the first thus has to account for independent and dependent steps alike.
  const steps = [
    step('milk', 'create_workspace_file', { path: 'a.txt', content: 'Milk' }),
    step('bread', 'create_workspace_file', { path: 'b.txt', content: 'Bread' }),
    step('lunch', 'send_email', { recipient: 'dan@example.com', subject: 'Lunch', body: 'At one.' }),
    step('peru', 'direct_answer', { description: 'Name the capital of Peru.' }),
    {
      ...step('kim', 'sandboxed_browser_steps', {
        service: 'Post',
        description: 'Write to Kim ($steps.peru.output.message)',
      }),
      dependsOn: ['peru'],
    },
  ];
  const task_plan = { schemaVersion: 1, goal: 'Two files, a mail and an answer', steps };
  const { say, post } = await startConversation({
    status: 'ready',
    action: 'task_plan',
    effect: 'state_change',
    details: { task_plan },
  });
  // This is the permission for the first step, `a.txt`; the later steps have not been offered yet.
  const { approvalToken } = membersOf(membersOf((await say('Do it all')).execution).permission);
  const { body } = await post('/api/permissions/refuse', { approvalToken });
  // The note lists the other four of the five steps, each in its own wording. The reference to
  // Peru's output has no value, since that step never ran, and so it is shown as "…" and not as
  // raw `$steps` text.
  expect(membersOf(body.proposal).note).toBe(
    'Proposal discarded. No changes were made.\n\nThe rest of this task was not done: Create local file “b.txt”, Send email “Lunch” (dan@example.com), “Name the capital of Peru”, Post “Write to Kim (…)”. Ask again for what you still want.',
  );
});

test.each(['approved', 'refused by the button', 'refused in words'])(
  'the answer that was written beside a step is told with the proposal, and not again once that is %s',
  async (way) => {
    const peru = { id: 'peru', capability: 'direct_answer', input: { description: 'Name Peru’s capital' } };
    const milk = {
      id: 'milk',
      capability: 'create_workspace_file',
      input: { path: 'a.txt', content: 'Milk' },
    };
    // `step === milk` compares the objects themselves, so just the file waits for approval and the
    // answer can be written straight away.
    const steps = [peru, milk].map((step) => ({
      ...step,
      dependsOn: [],
      verification: step.id,
      approvalRequired: step === milk,
    }));
    const task_plan = { schemaVersion: 1, goal: 'An answer and a file', steps };
    // The second plan is used only when the refusal comes in words.
    const { say, post, service } = await startConversation(
      { status: 'ready', action: 'task_plan', effect: 'state_change', details: { task_plan } },
      { status: 'chat', action: 'direct_answer', details: { inline_answer: 'Fine.', refuses_pending: true } },
    );
    const data = { answer: 'Lima.' };
    service.reply('answerWithOpenAI', { result: { ok: true, acceptance: { accepted: true }, data } });
    const asked = await say('Do both');
    // The answer comes first, then an empty line, then at least one character of the proposal.
    expect(asked.assistantMessage).toMatch(/^Lima\.\n\n./);
    const { approvalToken } = membersOf(membersOf(asked.execution).permission);
    const press = async (button: string) =>
      (await post(`/api/permissions/${button}`, { approvalToken })).body;
    // Functions, not results: only the chosen way is run, and the token is used once.
    const told = {
      approved: async () => membersOf((await press('grant')).execution).message,
      'refused by the button': async () => membersOf((await press('refuse')).proposal).note,
      'refused in words': async () => (await say('No')).assistantMessage,
    }[way];
    // With the `s` flag the lookahead searches all lines for "Lima", and the final dot demands at
    // least one character. An empty or missing text fails as well.
    expect(await told?.()).toMatch(/^(?!.*Lima)./s);
  },
);

test('the next step of a task can be decided wherever its conversation is shown, whatever was asked since', async () => {
  // The id is the first letter of the path, so `a.txt` gives `a` and `b.txt` gives `b`; paths in
  // this test must differ in it.
  const step = (path: string) => ({
    id: path.slice(0, 1),
    capability: 'create_workspace_file',
    input: { path, content: 'Milk' },
    dependsOn: [],
    approvalRequired: true,
    verification: path,
  });
  const task_plan = { schemaVersion: 1, goal: 'Two files', steps: [step('a.txt'), step('b.txt')] };
  const { say, post, get } = await startConversation(
    { status: 'ready', action: 'task_plan', effect: 'state_change', details: { task_plan } },
    { status: 'chat', action: 'direct_answer', details: { inline_answer: 'Noon.' } },
  );
  // The token of the first step is kept while another question is asked and answered in between.
  const { approvalToken } = membersOf(membersOf((await say('Save two files')).execution).permission);
  await say('What time is it?');
  // The older token must still work, and its answer must offer the next step, `b.txt`, with a
  // permission of its own.
  const { body } = await post('/api/permissions/grant', { approvalToken });
  const { permission } = membersOf(body.execution);
  expect(permission).toMatchObject({ label: 'Create b.txt' });

  // The stored conversation has to end with the same permission, under the command that began the
  // task and not under the question asked since.
  const { task } = (await get('/api/task-history/thread-01')).body;
  expect(listOf(membersOf(task).messages).at(-1)).toMatchObject({
    askedStep: { command: 'Save two files', execution: { reason: 'permission_required', permission } },
  });

  // Who refuses the next step has nothing else that tells what came of this one.
  expect(membersOf(body.execution).message).toMatch(/^(> .*\n\n)?Created .*a\.txt\.\n\n./);
  const { approvalToken: next } = membersOf(permission);
  const last = await post('/api/permissions/grant', { approvalToken: next });
  // The result of `a.txt` was told with the previous step, so the last message may name only
  // `b.txt`.
  expect(membersOf(last.body.execution).message).toMatch(/^(?!.*a\.txt).*b\.txt/s);
});

// Each way of going on is tried with and without a restart, because the files must come back from
// what was stored as well as from memory.
test.each([
  { way: 'the button', isRestarted: false },
  { way: 'the button', isRestarted: true },
  { way: 'a reply', isRestarted: false },
  { way: 'a reply', isRestarted: true },
])('a task goes on by $way with its own files, restarted: $isRestarted', async (how) => {
  // Builds a file as a data URL. `text.length` equals the size in bytes only for plain ASCII text:
  // "Lions" gives 5.
  const attached = (filename: string, text: string) => {
    const dataUrl = `data:text/plain;base64,${Buffer.from(text).toString('base64')}`;
    return { attachments: [{ filename, mimeType: 'text/plain', size: text.length, dataUrl }] };
  };
  const file = { capability: 'create_workspace_file', input: { path: 'a.txt', content: 'Milk' } };
  const answer = {
    capability: 'direct_answer',
    input: { description: 'What does the attached file hold?' },
  };
  // `told` depends on `file`, so the question about the attachment is not put until the file has
  // been approved.
  const steps = [
    { ...file, id: 'file', dependsOn: [], approvalRequired: true, verification: 'a.txt' },
    { ...answer, id: 'told', dependsOn: ['file'], approvalRequired: false, verification: 'An answer' },
  ];
  const task_plan = { schemaVersion: 1, goal: 'A file and an answer', steps };
  // By the button, a plan of two steps waits for approval. By reply, a file without content leaves
  // a question, which the third plan then continues as a plain answer.
  const { say, post, service, restart } = await startConversation(
    how.way === 'the button'
      ? { status: 'ready', action: 'task_plan', effect: 'state_change', details: { task_plan } }
      : { status: 'ready', action: 'create_workspace_file', task: { path: 'a.txt' } },
    { status: 'chat', action: 'direct_answer', details: { inline_answer: 'A photo.' } },
    { status: 'ready', action: 'direct_answer', details: { relationship: 'continue_pending' } },
  );
  // Collects the attachments of each call to the answering service, so that an extra call shows up
  // as well as a wrong file.
  const asked: unknown[] = [];
  service.reply('answerWithOpenAI', async ({ facts }) => {
    asked.push(membersOf(facts).attachments);
    return { result: { ok: true, answer: 'Lions.' } };
  });
  const first = await say('Make a file and tell me what this holds', attached('zoo.txt', 'Lions'));
  // A later message brings a different file. Its answer is already in the plan, so it adds no
  // call, but its file must not take the place of the first one.
  await say('And what is that?', attached('later.txt', 'Bees'));
  if (how.isRestarted) restart();
  // In the reply cases the first answer is a question without a permission; the token is then left
  // unused.
  const { approvalToken } = membersOf(membersOf(first.execution).permission);
  if (how.way === 'the button') await post('/api/permissions/grant', { approvalToken });
  else await say('Just tell me');
  // Exactly one call, holding `zoo.txt` with its decoded text. "Bees" here would mean that the
  // task had picked up the newer message's file.
  expect(asked).toEqual([[{ filename: 'zoo.txt', mimeType: 'text/plain', text: 'Lions' }]]);
});

test('who stops after an approved step goes on behind it', async () => {
  const step = (id: string, capability: string, input: JsonRecord, dependsOn: string[] = []) => ({
    id,
    capability,
    input,
    dependsOn,
    approvalRequired: true,
    verification: id,
  });
  // The second step changes the file that the first creates, so it has to wait for it.
  const steps = [
    step('list', 'create_workspace_file', { path: 'list.txt', content: 'Milk' }),
    step('more', 'workspace_agent', { description: 'Add eggs', cwd: '.' }, ['list']),
  ];
  const task_plan = { schemaVersion: 1, goal: 'A list', steps };
  const plan = { status: 'ready', action: 'task_plan', effect: 'state_change' } as const;
  // The same task plan comes twice, the second time as a continuation. What was already done must
  // be known from the kept run, as the plan itself does not say.
  const { say, post, service, rootDir } = await startConversation(
    { ...plan, details: { task_plan } },
    { ...plan, details: { task_plan, relationship: 'continue_pending' } },
  );
  const [turnId, threadId] = ['turn-0001', 'thread-01'];
  // The patch expects the content the first step writes, so it fits only after that step.
  const patch = { path: 'list.txt', expected: 'Milk', replacement: 'Milk, eggs' };
  let hasStopped = false;
  service.reply('planWorkspaceToolStepWithAI', async ({ facts }) => {
    // An empty transcript means that no tool has been used yet, so the patch is proposed. Once
    // something is in it, the agent is asked how to go on after the patch.
    if (listOf(membersOf(facts).transcript).length === 0) {
      return { result: { ok: true, status: 'tool_call', tool: 'apply_patch', arguments: patch } };
    }
    // Cancels only the first time. The flag lets the same handler finish the work when the person
    // says "Go on".
    if (!hasStopped) await post(`/api/agent-executions/${threadId}/cancel`, { turnId });
    hasStopped = true;
    return { result: { ok: true, status: 'completed', assistant_message: 'Eggs are on it.' } };
  });
  // Takes the token out of one execution and returns the next, so that approvals can be nested.
  const approve = async (execution: unknown) => {
    const { approvalToken } = membersOf(membersOf(execution).permission);
    return (await post('/api/permissions/grant', { approvalToken })).body.execution;
  };
  const message = 'Make a list, then add eggs';
  const first = await post('/api/agent-turn', { threadId, streamTurnId: turnId, message });
  // The inner call approves creating the list, the outer one the patch. After the patch the
  // handler cancels the turn, so the second grant ends as cancelled.
  const stopped = await approve(await approve(first.body.execution));
  expect(stopped).toMatchObject({ reason: 'REQUEST_CANCELLED' });
  // Ends as `completed` and not `needs_input`: neither approved step is offered a second time.
  expect(await say('Go on')).toMatchObject({ status: 'completed' });
  // The eggs stand there exactly once, so the list was not written anew and the patch was not
  // repeated.
  expect(await readFile(join(rootDir, 'workspace/list.txt'), 'utf8')).toBe('Milk, eggs');
});

test('when the planner fails the user is told, and may try again', async () => {
  const { say, service } = await startConversation();
  service.reply('planConversationTurn', { status: 500, error: { message: 'Broken' } });
  // A failing planner may recover, so here a second try is offered.
  expect(await say('Hello')).toMatchObject({
    ok: false,
    status: 'blocked',
    assistantMessage: "Orvanta's AI planner is temporarily unavailable.",
    execution: { retryable: true },
  });
});

test('a no holds when the planner fails, and what may say more leaves the step waiting', async () => {
  const { say, get, service } = await startConversation({
    status: 'ready',
    action: 'create_workspace_file',
    task: { path: 'list.txt', content: 'Milk' },
  });
  await say('Save a list');
  // Set only after the proposal exists; from now on both messages meet a broken planner.
  service.reply('planConversationTurn', { status: 500, error: { message: 'Broken' } });
  const states: unknown[] = [];
  // The first message begins with a no but asks for something more, so it is no plain refusal. The
  // second is one, and has to hold without a plan.
  for (const message of ['No, put 2 eggs on it', 'No, thanks']) {
    await say(message);
    const { proposals } = (await get('/api/proposals?threadId=thread-01')).body;
    states.push(...listOf(proposals).map((proposal) => membersOf(proposal).state));
  }
  // One proposal, looked at after each message: it still waits after the eggs and is refused after
  // "No, thanks".
  expect(states).toEqual(['waits', 'refused']);
});

test('a planner that stays silent is not waited for', async () => {
  const { say, service } = await startConversation();
  // Resolves once the planner has really been asked, which tells the test when the clock may be
  // moved.
  const asked = Promise.withResolvers<void>();
  // Replies only when the request is aborted. Unless the agent gives up by itself, the turn would
  // never end.
  service.reply('planConversationTurn', ({ signal }) => {
    asked.resolve();
    return new Promise((resolve) => {
      signal.addEventListener('abort', () => resolve({ status: 499, error: { message: 'Nobody waits.' } }));
    });
  });
  // Faked before the message is sent, so that the time limit is set on the fake clock. Only these
  // two functions are replaced; the other timers stay real, and the requests can still run.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  // Registered at once, so that the real timers come back even if a check fails.
  onTestFinished(() => void vi.useRealTimers());
  // Not awaited here: the answer can come only after the clock has been moved below.
  const answered = say('Hello');
  await asked.promise;
  // Moves 20 seconds ahead in one go. Done before the planner was asked, it could miss a limit
  // that had not been set yet.
  vi.advanceTimersByTime(20_000);
  expect(await answered).toMatchObject({
    status: 'blocked',
    assistantMessage: "Orvanta's AI planner did not respond in time. Please try again.",
  });
});
