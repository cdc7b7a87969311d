import { mkdir, mkdtemp, readdir, readFile, rm, rmdir } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import type { SandboxBrowserPlan } from '#shared/browser/plan.ts';
import type { JsonRecord } from '#shared/checks.ts';
import type { ProviderPlan } from '#shared/providers/plan.ts';
import type { PendingTask } from '#shared/turns/execution.ts';
import type { TaskHistoryEntry } from '#shared/turns/history.ts';
import { parsePlannedTask } from '#shared/turns/plan.ts';
import { NOT_UNDERSTOOD, type ProposalChange, type ProposalStanding } from '#shared/turns/proposal.ts';
import { INCOMPLETE_TASK } from './proposal-file.ts';
import { createProposals, type Proposals } from './proposals.ts';
import { withSettledProposal } from './settled-result.ts';
import { testStep } from './testing/test-step.ts';
import { onRefusedApproval } from './void-approvals.ts';

let rootDir: string;
let now: number;
let changes: ProposalChange[];
let settled: ProposalStanding[];
/** What stands in a conversation that had gone on with a question since the proposal. */
let answered: TaskHistoryEntry['messages'] | undefined;

beforeEach(async () => {
  rootDir = await mkdtemp(join(tmpdir(), 'proposals-'));
  now = Date.parse('2026-01-01');
  changes = [];
  settled = [];
  onTestFinished(() => rm(rootDir, { recursive: true, force: true, maxRetries: 5 }));
});

/** The store as a process finds it. */
const start = (): Proposals =>
  createProposals({
    rootDir,
    now: () => now,
    announce: (change) => changes.push(change),
    settled: async (standing, wasUnderWay) => {
      settled.push(standing);
      const result = { execution: { ok: true } };
      const entry = { messages: [], result } as unknown as TaskHistoryEntry;
      answered = withSettledProposal(entry, standing, wasUnderWay)?.messages;
    },
  });

const stateOf = async (proposals: Proposals, token: string) => (await proposals.standing(token))?.state;

test('of all who approve a step, also after a restart, one gets it', async () => {
  const first = start();
  const step = testStep('Mail Bob');
  const { approvalToken } = (await first.propose(step)).standing;
  expect(approvalToken).toMatch(/^[\w-]{32}$/);

  const proposals = start();
  const taken = await Promise.all([proposals.take(approvalToken), proposals.take(approvalToken)]);
  expect(taken).toEqual([step, null]);
  expect(await proposals.withdraw(approvalToken, 'refused')).toBeNull();
  await proposals.finish(approvalToken, 'done');
  expect(await start().take(approvalToken)).toBeNull();
  expect(changes.map(({ state }) => state)).toEqual(['waits', 'runs', 'done']);
});

test('a step under way when the process ended has perhaps happened, and is never done again', async () => {
  const before = start();
  const steps = [
    { id: 'mail' },
    { id: 'file', capability: 'create_workspace_file', input: { path: 'a.txt' } },
  ];
  const taskPlanContinuation = parsePlannedTask({
    taskPlan: { steps },
    outputs: {},
    pendingStep: { id: 'mail' },
  });
  const step = testStep('Mail Bob', { plans: { taskPlanContinuation } });
  const { approvalToken } = (await before.propose(step)).standing;
  await before.keepPendingTask('thread-1', step.pendingTask);
  await before.take(approvalToken);

  const proposals = start();
  await proposals.opened();
  expect(settled).toMatchObject([
    {
      ...{ approvalToken, state: 'unknown' },
      note: expect.stringMatching(
        /may have completed.+\(mail\.test\).+not done: Create local file “a\.txt”/s,
      ),
    },
  ]);
  expect(answered).toMatchObject([{ role: 'assistant', text: settled[0]?.note }]);
  expect(await proposals.readPendingTask('thread-1')).toBeNull();
  expect(await proposals.take(approvalToken)).toBeNull();
});

test('a step that was confirmed before the process ended is told as done, and is never done again', async () => {
  const before = start();
  const { approvalToken } = (await before.propose(testStep('Add tea'))).standing;
  await before.take(approvalToken);
  await before.confirm(approvalToken, { message: 'Done: Add tea.' });

  const proposals = start();
  expect(await proposals.take(approvalToken)).toBeNull();
  expect(settled).toMatchObject([{ approvalToken, state: 'done', note: 'Done: Add tea.' }]);
  const result = { execution: { permission: { approvalToken } } };
  const entry = { messages: [], result } as unknown as TaskHistoryEntry;
  expect(settled[0] && withSettledProposal(entry, settled[0])?.result).toMatchObject({
    ...{ ok: true, status: 'completed', assistantMessage: 'Done: Add tea.' },
  });
});

test('a step that ended as it should says nothing about the steps that its task still goes on with', async () => {
  const proposals = start();
  const steps = [
    { id: 'mail' },
    { id: 'file', capability: 'create_workspace_file', input: { path: 'a.txt' } },
  ];
  const pendingStep = { id: 'mail' };
  const taskPlanContinuation = parsePlannedTask({ taskPlan: { steps }, outputs: {}, pendingStep });
  const step = testStep('Mail Bob', { plans: { taskPlanContinuation } });
  const { approvalToken } = (await proposals.propose(step)).standing;
  await proposals.take(approvalToken);
  await proposals.confirm(approvalToken, { message: 'Done: Mail Bob.', rest: 'The rest was not done.' });
  // Whoever has approved it learns at once that it is too late to change it.
  expect(changes.at(-1)).toMatchObject({ state: 'runs', isDone: true });
  await proposals.finish(approvalToken, 'done');
  expect(await proposals.standing(approvalToken)).toMatchObject({ state: 'done', note: 'Approved.' });
});

test('the next step of a task that nobody was shown before the process ended is told as not done, and waits no more', async () => {
  const before = start();
  const steps = [
    { id: 'file', capability: 'create_workspace_file', input: { path: 'a.txt' } },
    { id: 'mail', capability: 'send_email', input: { subject: 'Star' } },
  ];
  const taskAt = (id: string, outputs: JsonRecord) =>
    parsePlannedTask({ taskPlan: { steps }, outputs, pendingStep: { id } });
  const file = testStep('Create a.txt', { plans: { taskPlanContinuation: taskAt('file', {}) } });
  const taskPlanContinuation = taskAt('mail', { file: { message: 'Created a.txt.' } });
  const mail = testStep('Mail Bob', { plans: { taskPlanContinuation }, hasEarlierSteps: true });
  const { approvalToken } = (await before.propose(file)).standing;
  await before.take(approvalToken);
  const rest = 'The rest may not have been done.';
  await before.confirm(approvalToken, { message: 'Done: Create a.txt.', rest });
  await before.propose(mail);

  const proposals = start();
  expect((await proposals.standings('thread-1')).map(({ state }) => state)).toEqual(['done', 'expired']);
  expect(settled.at(-1)?.note).toMatch(/^Done: Create a\.txt\.\n\n.*was not done: Send email “Star”\./s);
  expect(settled.at(-1)?.note).not.toContain('may not');
  expect(await proposals.readPendingTask('thread-1')).toBeNull();
});

test('a step that cannot be written down as under way still waits, and says why', async () => {
  const proposals = start();
  const step = testStep('Mail Bob');
  const { approvalToken } = (await proposals.propose(step)).standing;
  const file = join(rootDir, 'data', 'proposals', 'thread-1.json');
  await rm(file);
  await mkdir(file);

  expect(await proposals.take(approvalToken)).toBeNull();
  const note = expect.stringMatching(/^Not approved yet\. .+ can’t use the folder/);
  expect(await proposals.standing(approvalToken)).toMatchObject({ state: 'waits', note });
  await rmdir(file);
  expect(await proposals.take(approvalToken)).toEqual(step);
});

test('a no is final, also after a restart', async () => {
  const before = start();
  const { approvalToken } = (await before.propose(testStep('Mail Bob'))).standing;
  expect(await before.withdraw(approvalToken, 'refused')).toMatchObject({
    note: 'Proposal discarded. No changes were made.',
  });
  const proposals = start();
  expect(await proposals.take(approvalToken)).toBeNull();
  expect(await stateOf(proposals, approvalToken)).toBe('refused');
});

test('a no to one of several says which', async () => {
  const proposals = start();
  const notes = ['Cake', 'Music'].map((title) =>
    testStep('Add note', {
      about: `Title: ${title}; Text: None`,
      permission: { ...testStep(title).permission },
    }),
  );
  const tokens: string[] = [];
  for (const step of notes) tokens.push((await proposals.propose(step)).standing.approvalToken);
  const said: unknown[] = [];
  for (const token of tokens) said.push((await proposals.withdraw(token, 'refused'))?.note);
  expect(said).toEqual(
    ['Cake', 'Music'].map((title) => `Proposal discarded: Add note (Title: ${title}). No changes were made.`),
  );
});

test('a plain no holds also when the process ends before it is understood, and only for what was asked last', async () => {
  const before = start();
  const steps = [testStep('Mail Bob'), testStep('Mail Kim')];
  const tokens: string[] = [];
  for (const step of steps) tokens.push((await before.propose(step)).standing.approvalToken);
  await before.keepPendingTask('thread-1', steps[1]!.pendingTask);
  const states = (proposals: Proposals) => Promise.all(tokens.map((token) => stateOf(proposals, token)));

  // Understood, it is the turn that refuses.
  before.hear('thread-1', 'No').end(true);
  before.hear('thread-1', 'No, at 6 and with Ann');
  await before.keepPendingTask('thread-1', steps[1]!.pendingTask);
  expect(await states(start())).toEqual(['waits', 'waits']);

  before.hear('thread-1', 'No, thanks');
  await before.keepPendingTask('thread-1', steps[1]!.pendingTask);
  const proposals = start();
  expect(await states(proposals)).toEqual(['waits', 'refused']);
  expect(await proposals.readPendingTask('thread-1')).toEqual(steps[0]!.pendingTask);
  expect(await start().readPendingTask('thread-1')).toEqual(steps[0]!.pendingTask);
});

test('a step says that a message failed which may change it, until one is understood', async () => {
  const proposals = start();
  const steps = [testStep('Mail Bob'), testStep('Mail Kim')];
  for (const step of steps) await proposals.propose(step);
  const notes = async () => (await proposals.standings('thread-1')).map(({ note }) => note);

  const failed = proposals.hear('thread-1', 'To Ann instead');
  failed.noteTasks([structuredClone(steps[1]!.pendingTask) as PendingTask]);
  failed.end(false);
  expect(await notes()).toEqual([null, NOT_UNDERSTOOD]);
  const again = proposals.hear('thread-1', 'Is it late?');
  again.end(true);
  // Whoever runs a turn ends it in any case.
  again.end(false);
  expect(await notes()).toEqual([null, null]);
  const vague = proposals.hear('thread-1', 'At noon', { turnId: 'turn-0002' });
  await proposals.propose(testStep('Mail Ann', { turnId: 'turn-0002' }));
  vague.end(false);
  // What came of the message itself is as it says.
  expect(await notes()).toEqual([NOT_UNDERSTOOD, NOT_UNDERSTOOD, null]);
});

test.each([
  ['has failed', (reply: { end(isDone: boolean): void }) => reply.end(false), NOT_UNDERSTOOD],
  ['is still being read', () => {}, NOT_UNDERSTOOD],
  ['was understood', (reply: { end(isDone: boolean): void }) => reply.end(true), null],
])('after a restart a step tells of a message that %s, as that may change it', async (_, end, note) => {
  const before = start();
  const { standing } = await before.propose(testStep('Mail Bob'));
  end(before.hear('thread-1', 'Only to Kim'));
  // Whatever is written next comes after that.
  await before.keepPendingTask('thread-1', null);
  expect(await start().standing(standing.approvalToken)).toMatchObject({ state: 'waits', note });
});

test('nothing is approved that a message may change which a window still keeps back', async () => {
  const proposals = start();
  const { approvalToken } = (await proposals.propose(testStep('Mail Bob'))).standing;
  const noteOf = async () => (await proposals.standing(approvalToken))?.note;

  // Said after the press, behind a turn that is about something else.
  const poem = proposals.hear('thread-1', 'Write a poem');
  const pressed = proposals.take(approvalToken);
  await expect.poll(noteOf).toContain('This waits');
  proposals.expectWords('thread-1', 'window-1', 2);
  poem.noteTasks([]);
  expect([await pressed, await noteOf()]).toEqual([null, expect.stringContaining('Not approved yet')]);

  poem.end(true);
  proposals.hear('thread-1', 'Make it longer').end(true);
  expect(await proposals.take(approvalToken)).toBeNull();
  proposals.hear('thread-1', 'In verse').end(true);
  expect(await noteOf()).toBeNull();
  proposals.expectWords('thread-1', 'window-1', 1);
  expect(await proposals.take(approvalToken)).toBeNull();
  // A window that is gone no longer says so.
  now += 10_001;
  expect(await proposals.take(approvalToken)).not.toBeNull();
});

test('what waits beside the proposals is approved once it is understood what was said before, in any window', async () => {
  const proposals = start();
  let heard: boolean | undefined;
  const press = () => {
    heard = undefined;
    return proposals.isAllHeard('thread-1', 'window-2').then((isHeard) => (heard = isHeard));
  };
  // What the window itself keeps back waits for this decision.
  proposals.expectWords('thread-1', 'window-2', 1);
  expect(await press()).toBe(true);

  proposals.expectWords('thread-1', 'window-1', 1);
  const pressed = press();
  await setTimeout(150);
  proposals.expectWords('thread-1', 'window-2', 0);
  const words = proposals.hear('thread-1', 'Leave out the paper');
  await setTimeout(150);
  expect(heard).toBeUndefined();
  words.noteTasks([]);
  expect(await pressed).toBe(true);
  words.end(true);

  const failed = proposals.hear('thread-1', 'And the plants');
  const again = press();
  failed.end(false);
  expect(await again).toBe(false);
});

test('a page that the next message works on ends what was approved there, and does not have it planned anew', async () => {
  const proposals = start();
  const sandboxPlan = { mcpApproval: 'page' } as unknown as SandboxBrowserPlan;
  const step = testStep('Join with 6 eggs', { plans: { ...testStep('').plans, sandboxPlan } });
  const { approvalToken } = (await proposals.propose(step)).standing;
  const reply = proposals.hear('thread-1', 'Make it 6');
  const taken = proposals.take(approvalToken);
  await expect.poll(() => changes.at(-1)?.note).toContain('This waits');
  reply.noteTasks([step.pendingTask].flatMap((task) => task ?? []));
  await proposals.withdrawPage('page');
  reply.end(true);
  expect([await taken, await stateOf(proposals, approvalToken)]).toEqual([null, 'replaced']);
});

test('a page that works on a correction of its step has not let it expire', async () => {
  const proposals = start();
  const plans = (mcpApproval: string) =>
    ({ ...testStep('').plans, sandboxPlan: { mcpApproval } }) as unknown as ReturnType<
      typeof testStep
    >['plans'];
  const step = testStep('Order 6 eggs', { plans: plans('eggs') });
  const corrected = (await proposals.propose(step)).standing;
  const other = (await proposals.propose(testStep('Order milk', { plans: plans('milk') }))).standing;
  proposals.hear('thread-1', 'Make it 6').noteTasks([structuredClone(step.pendingTask) as PendingTask]);
  await proposals.withdrawPage('eggs');
  await proposals.withdrawPage('milk');
  expect(await stateOf(proposals, corrected.approvalToken)).toBe('replaced');
  expect(await stateOf(proposals, other.approvalToken)).toBe('expired');
});

test('a page is let go once its step is replaced by one elsewhere, and not when the same step is shown again', async () => {
  const letGo: string[] = [];
  onTestFinished(
    onRefusedApproval(async (mcpApproval) => {
      letGo.push(mcpApproval);
      return 'unchanged';
    }),
  );
  const proposals = start();
  const onPage = (scope: string, mcpApproval: string) => {
    const sandboxPlan = { mcpApproval } as unknown as SandboxBrowserPlan;
    return testStep(scope, { plans: { ...testStep('').plans, sandboxPlan } });
  };
  const first = onPage('Order eggs here', 'here');
  await proposals.propose(first);
  await proposals.propose(first);
  expect(letGo).toEqual([]);
  await proposals.propose(onPage('Order eggs there', 'there'), [first.pendingTask as PendingTask]);
  expect(letGo).toEqual(['here']);
});

test('a step takes the place of its like and of what its task had proposed before, and of nothing else', async () => {
  const proposals = start();
  const propose = async (...given: Parameters<Proposals['propose']>) =>
    (await proposals.propose(...given)).standing.approvalToken;
  const draft = testStep('Mail Bob: 10 minutes late');
  const other = await propose(testStep('Save rain.txt'));
  const first = await propose(draft);
  const amended = testStep('Mail Bob: 15 minutes late');
  const second = await propose(amended, [structuredClone(draft.pendingTask) as PendingTask]);
  const again = await proposals.propose(amended);
  expect(again.isRepeated).toBe(true);
  const tokens = [other, first, second, again.standing.approvalToken];
  expect(await Promise.all(tokens.map((token) => stateOf(proposals, token)))).toEqual([
    ...['waits', 'replaced', 'replaced', 'waits'],
  ]);
  // The newest that waits is what the next message may mean.
  expect((await proposals.proposedTasks('thread-1')).at(-1)).toEqual(amended.pendingTask);
  await proposals.withdraw(again.standing.approvalToken, 'refused');
  expect(await proposals.proposedTasks('thread-1')).toMatchObject([{ description: 'Save rain.txt' }]);
});

test('a reading that two requests want waits for both, and a change only once', async () => {
  const proposals = start();
  const propose = async (command: string, what: string, seemsToRead: boolean) => {
    const providerPlan = { seemsToRead } as ProviderPlan;
    const step = testStep(what, { command, plans: { providerPlan } });
    return (await proposals.propose(step)).standing.approvalToken;
  };
  const tokens = [
    await propose('Tell Mum what the club decided', 'Read', true),
    await propose('Which book was it?', 'Read', true),
    await propose('Which book was it?', 'Read', true),
    await propose('Post it', 'Post', false),
    await propose('Yes, post it', 'Post', false),
  ];
  expect(await Promise.all(tokens.map((token) => stateOf(proposals, token)))).toEqual([
    ...['waits', 'replaced', 'waits', 'replaced', 'waits'],
  ]);
});

test('a file that is proposed with another text takes the place of the first, also as a task of its own', async () => {
  const proposals = start();
  const propose = async (scope: string, what: string) => {
    const permission = { action: 'create_workspace_file', risk: 'state_change', domain: 'local' } as const;
    const subject = { what, where: 'Notes', toWhom: [] };
    const step = testStep(scope, { permission: { ...permission, scope, label: what }, subject });
    return (await proposals.propose(step)).standing.approvalToken;
  };
  const tokens = [
    await propose('eggs', 'Create list.txt'),
    await propose('rain', 'Create poem.txt'),
    await propose('eggs and butter', 'Create list.txt'),
  ];
  expect(await Promise.all(tokens.map((token) => stateOf(proposals, token)))).toEqual([
    ...['replaced', 'waits', 'waits'],
  ]);
});

test('who agrees in words to a step on a page, which ends it, is told of the button', async () => {
  const proposals = start();
  const press = (scope: string) => {
    const step = testStep('Press “Send”', {
      plans: { sandboxPlan: { mcpApproval: scope } as unknown as SandboxBrowserPlan },
    });
    return { ...step, permission: { ...step.permission, action: 'sandboxed_browser_steps' as const, scope } };
  };
  expect((await proposals.propose(press('one'))).isRepeated).toBe(false);
  await proposals.withdrawPage('one');
  const again = await proposals.propose(press('two'));
  expect(again.isRepeated).toBe(true);
  const refused = await proposals.withdraw(again.standing.approvalToken, 'refused');
  expect(refused?.note).toContain('What was filled in or put into a basket is still there.');
  const third = await proposals.propose(press('three'));
  expect(third.isRepeated).toBe(false);
  // Who has pressed it on the page themselves, and wants it once more, has agreed to nothing yet.
  await proposals.withdrawPage('three', 'pressed');
  const fourth = await proposals.propose(press('four'));
  expect(fourth.isRepeated).toBe(false);

  // A no in words undoes and tells the same.
  onTestFinished(onRefusedApproval(async (scope) => (scope === 'four' ? 'has_noted' : null)));
  const { threadId } = fourth.standing;
  const [note] = await proposals.withdrawTask(threadId, press('four').pendingTask!, 'refused');
  expect(note).toContain('The page may still send this');
});

test('secrets and steps bound to a page stay in memory, and end with it', async () => {
  const secret = 'ghp_0123456789abcdefghij';
  const before = start();
  const steps = [
    testStep('typed', { credentials: { inlineJiraCredential: null } }),
    testStep('held', {
      plans: { gmailApiPlan: { messages: [{ recipient: 'a@a.test', subject: 'Hello', body: secret }] } },
    }),
    testStep('page', {
      plans: { sandboxPlan: { goal: 'Buy', page_url: 'https://a.test/', risk: 'state_change', steps: [] } },
    }),
    testStep('private', { threadId: 'thread-2', privateSession: true }),
  ];
  const tokens: string[] = [];
  for (const step of steps) tokens.push((await before.propose(step)).standing.approvalToken);
  expect(await Promise.all(tokens.map(async (token) => Boolean(await before.peek(token))))).not.toContain(
    false,
  );
  const folder = join(rootDir, 'data/proposals');
  expect(await readdir(folder)).toEqual(['thread-1.json']);
  expect(await readFile(join(folder, 'thread-1.json'), 'utf8')).not.toContain(secret);

  const proposals = start();
  expect(await Promise.all(tokens.map((token) => stateOf(proposals, token)))).toEqual([
    ...['expired', 'expired', 'expired', undefined],
  ]);
});

test('a prepared page is approved in time or not at all', async () => {
  const proposals = start();
  const propose = async (name: string, expiresAt: unknown) => {
    const sandboxPlan = {
      engine: 'playwright_mcp',
      goal: 'Buy',
      page_url: 'https://a.test/',
      steps: [],
      expiresAt,
    };
    return (await proposals.propose(testStep(name, { plans: { sandboxPlan } as object }))).standing
      .approvalToken;
  };
  const [inTime, late] = [await propose('one', now + 10_000), await propose('two', now + 10_000)];
  now += 10_000;
  expect(await proposals.take(inTime)).not.toBeNull();
  now += 1;
  expect(await proposals.take(late)).toBeNull();
  expect(await proposals.take(await propose('three', 'soon'))).toBeNull();
});

test('a task with a secret in it is not kept with a hole, and the next turn is to say so', async () => {
  const proposals = start();
  const order = { action: 'task_plan' as const, originalCommand: 'Kettles to Bangalore, PIN code 560001' };
  await proposals.keepPendingTask('thread-1', order);
  expect(await start().readPendingTask('thread-1')).toEqual(order);
  for (const description of ['the password for the shop is k3ttle', `push with ghp_${'a1'.repeat(18)}`]) {
    await proposals.keepPendingTask('thread-1', { ...order, description });
    expect(await start().readPendingTask('thread-1')).toEqual({ action: INCOMPLETE_TASK });
  }
});

test('a conversation that begins anew, or is cleared, waits for nothing', async () => {
  const proposals = start();
  const { approvalToken } = (await proposals.propose(testStep('Mail Bob'))).standing;
  const other = (await proposals.propose(testStep('Mail Jo', { threadId: 'thread-2' }))).standing;
  await proposals.keepPendingTask('thread-1', { action: 'send_email' });
  expect(await start().readPendingTask('thread-1')).toEqual({ action: 'send_email' });
  await proposals.resetThread('thread-1');
  expect(await start().readPendingTask('thread-1')).toBeNull();
  expect(await proposals.take(approvalToken)).toBeNull();
  expect(await proposals.peek(other.approvalToken)).not.toBeNull();
  await proposals.clear();
  expect(await start().standings('thread-2')).toEqual([]);
});
