/*
 * Drives the workspace agent through the runtime's routes with a scripted planner, and checks what
 * it asks for, writes and tells. A test gives openAgent the planner's replies, starts a turn with
 * say, and hands the execution it gets to approve or standing, which take the approval token from
 * it. Order matters: a paused run goes on in a later call, and the length of its transcript
 * decides which scripted reply comes next. What was written is read from the disk, apart from what
 * the agent says about it.
 */
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';

import { type JsonRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import { conversationPlan } from '../../../../services/hosted/ai/conversation-plan.ts';
import { openTestRuntime } from '../testing/open-test-runtime.ts';

const call = (tool: string, given: JsonRecord) => ({ status: 'tool_call', tool, arguments: given });

/** What the planner answers, also from what the last step has shown it. */
type Reply = JsonRecord | ((seen: string) => JsonRecord);

/** The planner gives the reply whose place is the length of the transcript, or its last. */
async function openAgent(...replies: Reply[]) {
  const { service, post, rootDir } = await openTestRuntime();
  const planned = { status: 'ready', action: 'workspace_agent', effect: 'state_change' } as const;
  // Because say posts the same message each time, a correction comes from here: a new description
  // with continue_pending changes what the next say means.
  function plan(description: string, details: JsonRecord = {}) {
    const data = conversationPlan({ ...planned, task: { description, cwd: '.' }, details });
    service.reply('planConversationTurn', { result: { ok: true, data } });
  }
  plan('Tidy up');
  const asked: JsonRecord[] = [];
  service.reply('planWorkspaceToolStepWithAI', ({ facts }) => {
    asked.push(membersOf(facts));
    const transcript = listOf<unknown>(membersOf(facts).transcript);
    // An approved step runs without a request to the planner but still lengthens the transcript,
    // so it moves the script on. With three replies, a transcript of two entries gets the third,
    // and so does one of five.
    const reply = replies[transcript.length] ?? replies.at(-1);
    const seen = textOf(membersOf(membersOf(transcript.at(-1)).result).text);
    return { result: { ok: true, ...(typeof reply === 'function' ? reply(seen) : reply) } };
  });
  async function say() {
    return (await post('/api/agent-turn', { message: 'Tidy up', threadId: 'thread-01' })).body
      .execution as TaskExecution;
  }
  async function approve({ permission }: TaskExecution) {
    const { approvalToken } = membersOf(permission);
    return (await post('/api/permissions/grant', { approvalToken })).body.execution as TaskExecution;
  }
  /** How a proposal ended, as its card tells it. */
  async function standing({ permission }: TaskExecution, decision: 'grant' | 'refuse' = 'grant') {
    const { approvalToken } = membersOf(permission);
    return membersOf((await post(`/api/permissions/${decision}`, { approvalToken })).body.proposal);
  }
  return {
    say,
    plan,
    approve,
    standing,
    asked,
    read: (name: string) => readFile(join(rootDir, 'workspace', name), 'utf8'),
    async write(name: string, text: string) {
      // A test may write before its first turn, when the agent has not yet resolved a path and so
      // has not made its own folder.
      await mkdir(join(rootDir, 'workspace'), { recursive: true });
      await writeFile(join(rootDir, 'workspace', name), text);
    },
    /** What the planner of turns was told last. */
    told: () => JSON.stringify(service.requestsTo('/ai/operations/planConversationTurn').at(-1)),
  };
}

test('a task with two writes asks once for each, and what was shown is what is written', async () => {
  const { say, approve, asked, read } = await openAgent(
    call('write_file', { path: 'a.txt', content: 'éé!', overwrite: null, approvedStateChange: true }),
    call('apply_patch', { path: 'a.txt', expected: '!', replacement: '?' }),
    { status: 'completed' },
  );
  // The scripted approvedStateChange is dropped while the step is planned, so the run still stops
  // here and nothing is on the disk yet.
  const first = await say();
  expect(first.permission?.label).toBe('Create a.txt');
  await expect(read('a.txt')).rejects.toThrow('ENOENT');
  const second = await approve(first);
  expect(second.permission?.label).toBe('Replace a.txt');
  // In UTF-8 each é takes two bytes, so the text has 2 + 2 + 1 = 5, and the patch from ! to ?
  // keeps that size.
  expect(await approve(second)).toMatchObject({
    ok: true,
    message: 'Workspace task completed.',
    // By these the answer has the buttons that open the file.
    path: expect.stringMatching(/a\.txt$/),
    bytes: 5,
    toolTrace: [
      { step: 1, arguments: { content: '[5 bytes]' } },
      { step: 2, tool: 'apply_patch', ok: true },
    ],
  });
  expect(await read('a.txt')).toBe('éé?');
  // One request each for transcripts of 0, 1 and 2 entries. A fourth would mean that an approved
  // step had been planned anew instead of run as shown.
  expect(asked).toHaveLength(3);
});

test.each([
  ['has another question', call('write_file', { path: 'b.txt', content: 'B' })],
  ['fails', { status: 'blocked' }],
])('a file that was approved and written is told as done when the rest %s', async (_, next) => {
  const { say, approve, standing, read } = await openAgent(
    call('write_file', { path: 'a.txt', content: 'A' }),
    next,
  );
  const first = await say();
  const rest = await approve(first);
  expect([await read('a.txt'), rest.ok]).toEqual(['A', false]);
  expect(rest.message).not.toContain('has not been done yet');
  // The token was already used by approve, so this asks again about a finished proposal and must
  // hear that it is done, whatever became of the rest.
  expect(await standing(first)).toMatchObject({ state: 'done' });
  // The blocked case ends here, as it has no proposal to refuse. The other case goes on to refuse
  // b.txt.
  if (!rest.permission) return expect(rest.message).toMatch(/Saved before that: a\.txt\.$/);
  expect(await standing(rest, 'refuse')).toMatchObject({
    note: 'Discarded. What you approved before stays done. Nothing more was done.',
  });
});

test('who corrects the next file and then refuses it is not told that nothing was changed', async () => {
  const { say, plan, approve, standing } = await openAgent(
    call('write_file', { path: 'plan.txt', content: 'Launch' }),
    call('write_file', { path: 'team.txt', content: 'Ada' }),
  );
  await approve(await say());
  // The new goal differs from that of the paused run, so the step that was shown is not run and
  // the planner is asked again. The transcript still holds plan.txt, which is why the refusal can
  // tell of earlier work.
  plan('Tidy up for Eva', { relationship: 'continue_pending' });
  const corrected = await say();
  expect(corrected.permission?.label).toBe('Create team.txt');
  expect(await standing(corrected, 'refuse')).toMatchObject({
    note: expect.stringContaining('What you approved before stays done.'),
  });
});

test.each(['approved', 'corrected'])(
  'what came into a file while its change waited is kept when that is %s',
  async (how) => {
    const { say, plan, approve, read, write } = await openAgent(
      call('read_file', { path: 'list.txt' }),
      (seen) => call('write_file', { path: 'list.txt', content: `${seen}Jam\n`, overwrite: true }),
      { status: 'completed' },
    );
    await write('list.txt', 'Milk\n');
    const first = await say();
    // The proposal made from the old text would write Milk and Jam, losing both new lines. On
    // resuming, the read is done again and its entry replaced, so the transcript still has one
    // entry and the second reply builds on the new text.
    await write('list.txt', 'Oat milk\nButter\n');
    plan('Tidy up, and add jam', { relationship: 'continue_pending' });
    const next = how === 'approved' ? await approve(first) : await say();
    // Even after an approval the run must ask again, since the text the user agreed to is no
    // longer the one to be written.
    expect(next.reason).toBe('permission_required');
    expect(await read('list.txt')).toBe('Oat milk\nButter\n');
    expect(await approve(next)).toMatchObject({ ok: true });
    expect(await read('list.txt')).toBe('Oat milk\nButter\nJam\n');
  },
);

test('a planner that only says that it has changed a file is not believed', async () => {
  const { say } = await openAgent({ status: 'completed', assistant_message: 'I corrected the date.' });
  // The added sentence rests on the transcript, which has no successful change, and not on the
  // planner's words.
  expect(await say()).toMatchObject({ message: 'I corrected the date.\n\nNo file was changed.' });
});

test('whoever is asked what a step that waits would write knows it', async () => {
  const { say, told } = await openAgent(call('write_file', { path: 'a.txt', content: 'Host: Ben Schmidt' }));
  await say();
  // The first turn was planned before any step waited. Only the second can carry the proposed text
  // to the planner of turns.
  await say();
  expect(told()).toContain('Host: Ben Schmidt');
});

test('a step that fails is told to the planner, until the budget is spent', async () => {
  const { say, asked } = await openAgent(
    call('format_disk', {}),
    call('read_file', { path: '../data/permissions.local.json' }),
  );
  expect(await say()).toMatchObject({
    reason: 'workspace_step_limit',
    message: expect.stringContaining('16-step'),
  });
  // The third request shows both failures: an unknown tool, and a path that leaves the run's
  // working folder. Later requests repeat the second reply, and each failure uses up a step until
  // 16 are spent.
  expect(asked[2]?.transcript).toMatchObject([
    { result: { ok: false, text: 'Unknown workspace tool: format_disk' } },
    { result: { reason: 'workspace_path_not_allowed' } },
  ]);
});
