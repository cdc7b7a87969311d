import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';

import { type JsonRecord, listOf, membersOf } from '#shared/checks.ts';
import type { WorkflowDefinition, WorkflowRun, WorkflowStep } from '#shared/workflows/contract.ts';
import { withRequestCancellation } from '../../execution/request-cancellation.ts';
import { withExecutionWatchdog } from '../../execution/watchdog.ts';
import { approval, testSkills } from '../testing/test-skills.ts';
import { applySchemaDefaults, missingSchemaFields, resolveBindings } from './bindings.ts';
import { workflowApprovalInputsHash } from './calendar-approval.ts';
import type { SkillCalls } from './continue-run.ts';
import { createRunEngine, type ResumeOptions } from './run-engine.ts';

async function openEngine() {
  const rootDir = await mkdtemp(join(tmpdir(), 'runs-'));
  onTestFinished(() => rm(rootDir, { recursive: true, maxRetries: 3 }));
  const open = () =>
    createRunEngine({ rootDir, billing: { billTask: (_name, work) => work() }, skills: () => testSkills });
  let engine = open();
  const executeSkill = vi.fn<SkillCalls['executeSkill']>(async ({ inputs }) => ({
    ok: true,
    output: inputs,
  }));
  const preflightSkill = vi.fn<SkillCalls['preflightSkill']>(async () => ({ ok: true }));
  const senderOf = vi.fn<SkillCalls['senderOf']>(async () => null);
  const calls = { executeSkill, preflightSkill, senderOf };
  return {
    ...calls,
    start: (steps: WorkflowStep[], inputs: JsonRecord = {}, more: Partial<WorkflowDefinition> = {}) =>
      engine.startWorkflowRun({ id: 'flow', steps, ...more }, inputs, calls),
    resume: ({ id }: WorkflowRun, how: Partial<ResumeOptions> = {}) =>
      engine.resumeWorkflowRun(id, { ...calls, ...how }),
    stop: ({ id }: WorkflowRun) => engine.stopWorkflowRun(id),
    keepDraft: ({ id }: WorkflowRun, token: string, draft: JsonRecord) => engine.keepDraft(id, token, draft),
    stored: ({ id }: WorkflowRun) => engine.getWorkflowRun(id),
    restart: () => (engine = open()),
    called: () => executeSkill.mock.calls.map(([{ step }]) => step.id),
    file: () => readFile(join(rootDir, 'data/workflow-runs.local.json'), 'utf8'),
  };
}

const step = (id: string, skillId: string, inputs: JsonRecord = {}, more: Partial<WorkflowStep> = {}) => ({
  id,
  skillId,
  inputs,
  ...more,
});
const stepByStep = { confirmation: { timing: 'before_step' } } as const;

test('three steps run at once, serial ones in order, and a write alone', async () => {
  const { start, resume, executeSkill, called } = await openEngine();
  const ends = new Map<string, () => void>();
  executeSkill.mockImplementation(
    ({ step }) => new Promise((done) => ends.set(step.id, () => done({ ok: true }))),
  );
  const steps = [
    step('a', 'read'),
    step('b', 'read'),
    ...['c', 'd', 'e'].map((id) => step(id, 'think')),
    step('w', 'create'),
    step('z', 'think'),
  ];
  const waiting = await start(steps);
  expect(waiting.message).toBe('Approve 1 external action before this workflow continues.');
  const done = resume(waiting, approval(waiting));

  for (const [ended, begun] of [
    ['', 'acd'],
    ['c', 'acde'],
    ['a', 'acdeb'],
    ['deb', 'acdebw'],
    ['w', 'acdebwz'],
  ] as const) {
    for (const id of ended) ends.get(id)?.();
    await expect.poll(() => called().join('')).toBe(begun);
  }
  ends.get('z')?.();
  expect((await done).status).toBe('completed');
});

test('an approval holds for its token and its inputs, and only once', async () => {
  const { start, resume, called } = await openEngine();
  const first = await start([step('mail', 'send', { to: '$inputs.to' })], { to: 'ada@example.com' });
  const second = await resume(first);
  await expect(resume(first, approval(first))).rejects.toThrow('Workflow approval is invalid or expired.');
  await expect(resume(first, { ...approval(second), inputs: { to: 'eve@example.com' } })).rejects.toThrow(
    'Workflow inputs changed.',
  );
  const both = await Promise.all([resume(first, approval(second)), resume(first, approval(second))]);
  expect(both.map(({ status }) => status)).toEqual(['completed', 'completed']);
  expect(called()).toEqual(['mail']);
});

test('what is being changed in a step outlives a restart, and not its review', async () => {
  const { start, resume, restart, keepDraft, stored } = await openEngine();
  const waiting = await start([step('w', 'create')]);
  const { approvalToken } = approval(waiting);
  await keepDraft(waiting, approvalToken, { title: 'Coffee' });
  restart();
  expect(await stored(waiting)).toMatchObject({ pending: { draft: { title: 'Coffee' } } });
  const reviewed = await resume(waiting, { inputs: { title: 'Coffee' } });
  await keepDraft(waiting, approvalToken, { title: 'Cof' });
  expect((await stored(waiting))?.pending).toEqual(reviewed.pending);
  expect(reviewed.pending).not.toHaveProperty('draft');
});

test('who cancels the questions for the inputs ends the run', async () => {
  const { start, resume, called } = await openEngine();
  const inputs = { type: 'object', properties: { to: { type: 'string' } }, required: ['to'] } as const;
  const run = await start([step('mail', 'send', { to: '$inputs.to' })], {}, { inputs });
  const { status, pending } = await resume(run, { refused: true });
  expect([status, pending, (await resume(run)).status, called()]).toEqual(['failed', null, 'failed', []]);
});

test('a no ends the run for good, and only a retry asks again', async () => {
  const { start, resume, called } = await openEngine();
  const run = await start([step('find', 'read'), step('mail', 'send', { to: 'ada@example.com' })]);
  const { approvalToken } = approval(run);
  const refused = await resume(run, { refused: true, approvalToken });
  expect(refused).toMatchObject({
    status: 'failed',
    message: expect.stringContaining('You called off “send”'),
  });
  expect(await resume(run, approval(run))).toMatchObject({ status: 'failed', pending: null });
  const again = await resume(run, { retry: true });
  expect([again.status, called()]).toEqual(['needs_approval', []]);
  const { status } = await resume(run, approval(again));
  expect([status, called()]).toEqual(['completed', ['find', 'mail']]);
  expect((await resume(run, { retry: true })).completedAt).toBe((await resume(run)).completedAt);
});

test('a no to the rest is told with what the run has changed before', async () => {
  const { start, resume, executeSkill } = await openEngine();
  executeSkill
    .mockResolvedValueOnce({ ok: true, message: 'Invited Ann.' })
    .mockResolvedValueOnce({ ok: true, message: 'Invited Bob.' })
    .mockResolvedValueOnce({ ok: false, needsUserInput: true, message: 'Kim is busy then.' });
  const steps = [
    step('one', 'create', {}, { name: 'Invite' }),
    step('many', 'create', { to: '$item' }, { name: 'Invite', forEach: '$inputs.guests' }),
  ];
  const run = await start(steps, { guests: ['Bob', 'Kim'] });
  await resume(run, approval(run));
  expect((await resume(run, { refused: true })).message).toBe(
    'Invited Ann.\n\nInvited Bob.\n\nYou called off “Invite”, so nothing more was done.',
  );

  const unbegun = await start(steps, { guests: ['Bob'] });
  const { approvalToken } = approval(unbegun);
  expect((await resume(unbegun, { refused: true, approvalToken })).message).toBe(
    'You called off “Invite”, so nothing of that was done.',
  );
});

test.each([
  ['failed', async () => ({ ok: false, message: 'The board is locked.' }), false],
  ['was broken off by a restart', () => new Promise<never>(() => {}), true],
])('a run that %s asks again for what is left, however it goes on', async (_how, fail, isRestarted) => {
  const { start, resume, restart, executeSkill, called } = await openEngine();
  const run = await start([
    step('mail', 'send', { to: 'ada@example.com' }),
    step('find', 'read'),
    step('order', 'create'),
  ]);
  executeSkill.mockResolvedValueOnce({ ok: true }).mockImplementationOnce(fail);
  const ended = resume(run, approval(run));
  await expect.poll(called).toEqual(['mail', 'find']);
  if (isRestarted) restart();
  else await ended;

  const again = await resume(run, { retry: true });
  expect(again.pending).toMatchObject({ steps: [{ id: 'order' }] });
  expect(called()).toEqual(['mail', 'find']);
  expect((await resume(run, approval(again))).status).toBe('completed');
  expect(called()).toEqual(['mail', 'find', 'find', 'order']);
});

test('an approval says what is sent, and one that uses an earlier result waits for it', async () => {
  const { start, resume, executeSkill, called } = await openEngine();
  const mail = { to: 'eve@example.com', cc: ['bob@example.com', 'zoe@example.com'], body: '', urgent: false };
  const run = await start([
    step('tell', 'send', mail),
    step('find', 'read', { address: 'zoe@example.com' }),
    step('answer', 'send', { to: '$steps.find.address' }),
  ]);
  const shown = ({ pending }: WorkflowRun) =>
    listOf(membersOf(pending).review)
      .map(membersOf)
      .map(({ label, value }) => `${label}: ${value}`);
  expect(shown(run)).toEqual([
    'Action: send',
    'To: eve@example.com',
    'Cc: bob@example.com, zoe@example.com',
    'Body: (empty)',
    'Urgent: No',
  ]);
  const next = await resume(run, approval(run));
  expect([called(), shown(next)]).toEqual([
    ['tell', 'find'],
    ['Action: send', 'To: zoe@example.com'],
  ]);
  expect((await resume(next, approval(next))).status).toBe('completed');
  expect(executeSkill.mock.lastCall?.[0].inputs).toEqual({ to: 'zoe@example.com' });
});

test.each([
  ['up front', {}],
  ['at its turn', stepByStep],
])('mail approved %s goes out only from the account that its review names', async (_, how) => {
  const { start, resume, senderOf, called } = await openEngine();
  const from = (email: string) => ({ review: expect.arrayContaining([{ label: 'From', value: email }]) });
  senderOf.mockResolvedValue('ada@example.com');
  const run = await start([step('mail', 'send', { to: 'eve@example.com' })], {}, how);
  expect(run.pending).toMatchObject(from('ada@example.com'));
  senderOf.mockResolvedValue('bob@example.com');
  const again = await resume(run, approval(run));
  expect(again.pending).toMatchObject({
    ...from('bob@example.com'),
    confirmation: { message: expect.stringContaining('account has changed') },
  });
  expect(called()).toEqual([]);
  expect((await resume(run, approval(again))).status).toBe('completed');
});

test('inputs that change after the approval need a new one', async () => {
  const { start, resume, executeSkill, called } = await openEngine();
  executeSkill.mockResolvedValueOnce({ ok: false, needsUserInput: true });
  const steps = [step('find', 'read'), step('mail', 'send', { to: '$inputs.to' })];
  const run = await start(steps, { to: 'ada@example.com' });
  await resume(run, approval(run));
  const changed = await resume(run, { inputs: { to: 'eve@example.com' } });
  expect([changed.status, called()]).toEqual(['needs_approval', ['find']]);
});

test('steps that are not chosen are skipped, and need no approval', async () => {
  const { start, called } = await openEngine();
  const when = (includes: string) => ({ when: { source: '$inputs.apps', includes } });
  const run = await start([step('a', 'create', {}, when('crm')), step('b', 'read', {}, when('1'))], {
    apps: [1],
  });
  expect(run.stepRuns.map(({ status }) => status)).toEqual(['skipped', 'completed']);
  expect([run.message, called()]).toEqual(['read completed.', ['b']]);
});

test('a missing detail is asked for without offering to connect the app', async () => {
  const { start, preflightSkill, called } = await openEngine();
  const question = { ok: false, needsUserInput: true, message: 'On which day?', integration: null };
  preflightSkill.mockResolvedValueOnce(question);
  const run = await start([step('a', 'invite')]);
  expect(run).toMatchObject({ message: 'On which day?', pending: { integration: null } });
  expect(called()).toEqual([]);
});

test('a step that Google refuses tells which permission it lacks', async () => {
  const { start, executeSkill } = await openEngine();
  const lacking = { requiredPermissions: ['gmail'], loginService: 'Gmail' };
  executeSkill.mockResolvedValueOnce({ ok: false, needsUserInput: true, ...lacking });
  const googleAccess = { service: 'Gmail', permissions: ['gmail'] };
  expect((await start([step('a', 'read')])).pending).toMatchObject({ googleAccess });
});

test('setup is asked for before anything runs, and a failed read runs again only when that is asked for', async () => {
  const { start, resume, preflightSkill, executeSkill, called } = await openEngine();
  preflightSkill
    .mockResolvedValueOnce({ ok: true })
    .mockResolvedValueOnce({ ok: false, needsUserInput: true, integration: 'crm' });
  const run = await start([step('a', 'read'), step('b', 'read')]);
  expect(run.pending).toEqual({
    type: 'integration_setup_required',
    stepId: 'b',
    fields: [],
    integration: 'crm',
  });
  expect(called()).toEqual([]);

  executeSkill
    .mockResolvedValueOnce({ ok: true })
    .mockResolvedValueOnce({ ok: false, error: 'Busy.', status: 429, reason: 'rate_limited' });
  expect(await resume(run)).toMatchObject({
    message: 'Busy.',
    failure: { reason: 'rate_limited', status: 429 },
  });
  expect((await resume(run)).status).toBe('failed');
  expect(await resume(run, { retry: true })).toMatchObject({ status: 'completed', failure: null });
  expect(called()).toEqual(['a', 'b', 'b']);
});

test.each([
  [step('a', 'gone'), 'Skill gone is not installed.'],
  [step('a', 'read', { text: '$steps.nowhere.text' }), 'Workflow step dependencies could not be resolved.'],
  [step('a', 'read', {}, { forEach: '$inputs.word' }), 'Step a expected an array for forEach.'],
  [step('a', 'read', {}, { forEach: '$inputs.many' }), 'Step a exceeds the 50-item forEach limit.'],
])('nothing runs of a step that cannot: %#', async (faulty, message) => {
  const { start, called } = await openEngine();
  expect(await start([faulty], { word: 'x', many: Array(51).fill(1) })).toMatchObject({
    status: 'failed',
    message,
  });
  expect(called()).toEqual([]);
});

test('of two steps that stop together, the failure counts', async () => {
  const { start, executeSkill } = await openEngine();
  executeSkill.mockImplementation(async ({ step }) => ({ ok: false, needsUserInput: step.id === 'a' }));
  expect(await start([step('a', 'think'), step('b', 'think')])).toMatchObject({
    status: 'failed',
    message: 'think failed.',
  });
});

test('a run that the end of the runtime interrupted in a write is read as one that may have written', async () => {
  const { start, resume, restart, stored, executeSkill, preflightSkill } = await openEngine();
  executeSkill.mockReturnValue(new Promise(() => {}));
  const calendarApiPlan = { draft: { title: 'Lunch' } };
  const inputsHash = workflowApprovalInputsHash({});
  const approvalPreparation = { inputsHash, calendarApiPlan, message: '', review: [] };
  preflightSkill.mockResolvedValue({ ok: true, approvalPreparation });
  const run = await start([step('mail', 'create')]);
  void resume(run, approval(run));
  await vi.waitUntil(() => executeSkill.mock.calls.length > 0);
  expect(await stored(run)).toMatchObject({ status: 'running' });
  restart();
  expect(await stored(run)).toMatchObject({
    status: 'failed',
    message: expect.stringContaining('“Lunch” in Google Calendar'),
    failure: { outcomeUnknown: true },
  });
});

test('a failure that speaks only for its own step is told with what was done before it', async () => {
  const { start, resume, executeSkill } = await openEngine();
  executeSkill.mockImplementation(async ({ step }) =>
    step.id === 'mail' ? { ok: true } : { ok: false, message: 'Nothing was sent.' },
  );
  const steps = [
    step('mail', 'create', {}, { name: 'Tell Bob' }),
    step('invite', 'create', {}, { name: 'Invite Kim' }),
  ];
  const run = await start(steps);
  expect((await resume(run, approval(run))).message).toBe(
    '“Invite Kim” could not be done: Nothing was sent. Done before: “Tell Bob”.',
  );

  executeSkill.mockResolvedValue({ ok: false, outcomeUnknown: true, message: 'Look whether it arrived.' });
  const lost = await start(steps.map((one) => ({ ...one, name: 'Invite' })));
  expect((await resume(lost, approval(lost))).message).toContain(
    'Uncertain: “Invite” (step 1). Look whether it arrived. Not done: “Invite” (step 2).',
  );
});

test('what is written while an approved run goes on is heard before its next write', async () => {
  const { start, resume, called } = await openEngine();
  const run = await start([step('mail', 'create'), step('look', 'read'), step('invite', 'create')]);
  const areWordsWaiting = () => called().length > 0;
  const asked = await resume(run, { ...approval(run), areWordsWaiting });
  expect(called()).toEqual(['mail', 'look']);
  expect(asked).toMatchObject({ status: 'needs_approval', pending: { steps: [{ id: 'invite' }] } });
  expect(await resume(asked, { ...approval(asked), areWordsWaiting: () => false })).toMatchObject({
    status: 'completed',
  });
  expect(called()).toEqual(['mail', 'look', 'invite']);
});

test('whoever stops an approved run ends it for the one who let it go on, and hears what is not done', async () => {
  const { start, resume, stop, executeSkill, called } = await openEngine();
  const run = await start([
    step('mail', 'create', {}, { name: 'Tell Bob' }),
    step('invite', 'create', {}, { name: 'Invite Kim' }),
  ]);
  expect(stop(run)).toBe(false);
  executeSkill.mockImplementationOnce(async () => ({ ok: stop(run) }));
  expect((await resume(run, approval(run))).message).toContain('Not done: “Invite Kim”');
  expect(called()).toEqual(['mail']);
});

test.each([
  ['throws', () => Promise.reject(new Error('Socket closed.'))],
  [
    'asks to look whether it arrived',
    async () => ({ ok: false, needsUserInput: true, outcomeUnknown: true }),
  ],
  [
    'is stopped inside another execution',
    async (stop: AbortController) => {
      stop.abort();
      return { ok: true };
    },
  ],
])('a write that %s is never retried', async (_what, write) => {
  const { start, resume, executeSkill, called } = await openEngine();
  const stop = new AbortController();
  executeSkill.mockImplementationOnce(() => write(stop));
  const run = await start([step('w', 'create')]);
  await withExecutionWatchdog({ rootDir: tmpdir() }, () =>
    withRequestCancellation(stop.signal, () => resume(run, approval(run))),
  );
  expect((await resume(run, { retry: true })).failure).toMatchObject({ outcomeUnknown: true });
  expect(called()).toEqual(['w']);
});

test('a run that is stopped after its last step has come to its end', async () => {
  const { start, resume, stop, executeSkill, called } = await openEngine();
  const run = await start([step('mail', 'create')]);
  executeSkill.mockResolvedValueOnce({
    ok: true,
    // It is read when the step is noted as done.
    get message() {
      stop(run);
      return 'Sent.';
    },
  });
  await resume(run, approval(run));
  expect(await resume(run)).toMatchObject({ status: 'completed', message: 'Sent.' });
  expect(called()).toEqual(['mail']);
});

test('the approval of a post shows what it says, and not the ids by which it is handed over', async () => {
  const { start, resume, executeSkill } = await openEngine();
  const ids = { documentId: 'd1', revision: 'r1', connectionRevision: 'c1' };
  const output = { ...ids, destination: 'Notes', title: 'First note', body: 'We open in May.' };
  executeSkill.mockImplementation(async () => ({ ok: true, output, message: 'Ready.' }));
  const bound = Object.fromEntries(Object.keys(ids).map((name) => [name, `$steps.a.${name}`]));
  const run = await start([step('a', 'read'), step('b', 'create', { ...bound, status: 'publish' })]);
  const review = [
    { label: 'Action', value: 'create' },
    { label: 'Blog', value: 'Notes' },
    { label: 'Status', value: 'Public' },
    { label: 'Title', value: 'First note' },
    { label: 'Text', value: 'We open in May.' },
  ];
  expect(run.pending).toMatchObject({ review });
  expect((await resume(run, approval(run))).message).toBe('Ready.\n\nReady.');
});

test('an approval tells a time in words, also one that is meant wherever the step happens', async () => {
  const { start } = await openEngine();
  const run = await start([step('a', 'create', { startsAt: '2027-01-01T10:00:00' })]);
  const value = expect.stringMatching(/^Jan 1, 2027, 10:00\sAM$/);
  expect(run.pending).toMatchObject({ review: [{ value: 'create' }, { value }] });
});

test('a list goes on at its first unfinished item, unless it has changed', async () => {
  const { start, resume, executeSkill } = await openEngine();
  const steps = [step('mail', 'send', { to: '$item' }, { forEach: '$inputs.people' })];
  const first = await start(steps, { people: ['a@x.io', 'nobody'] }, stepByStep);
  expect(first.pending).toMatchObject({
    review: [
      { value: 'send (1 of 2)' },
      { value: 'a@x.io' },
      { value: 'send (2 of 2)' },
      { value: 'nobody' },
    ],
  });
  expect(await resume(first, approval(first))).toMatchObject({
    pending: { type: 'skill_input', itemIndex: 1, fields: ['to'] },
    output: { mail: [{ to: 'a@x.io' }, null] },
  });

  const changed = await resume(first, { inputs: { people: ['new@x.io', 'b@x.io'] } });
  expect((await resume(first, approval(changed))).message).toContain('its list has changed');
  const mended = await resume(first, { retry: true, inputs: { people: ['a@x.io', 'b@x.io'] } });
  expect(mended.pending).toMatchObject({ review: [{ value: 'send (2 of 2)' }, { value: 'b@x.io' }] });
  expect((await resume(first, approval(mended))).message).toBe('send completed for 2 items.');
  expect(executeSkill.mock.calls.map(([{ inputs }]) => inputs.to)).toEqual(['a@x.io', 'b@x.io']);
});

async function runWithSecret() {
  const engine = await openEngine();
  engine.executeSkill.mockResolvedValueOnce({
    ok: true,
    message: 'The password is s3cret-1.',
    output: { user: 'ada', password: 's3cret-1' },
    sensitiveOutputFields: ['password'],
  });
  const steps = [
    step('account', 'read', {}, { forEach: '$inputs.people' }),
    step('mail', 'send', { to: 'ada@example.com', text: '$steps.account.0.password' }),
  ];
  return { ...engine, run: await engine.start(steps, { people: ['ada'] }, stepByStep) };
}

test('a sensitive output reaches later steps and never the disk', async () => {
  const { run, resume, executeSkill, file } = await runWithSecret();
  expect(run.pending).toMatchObject({ preview: { text: 's3cret-1' } });
  expect(await file()).not.toContain('s3cret');
  expect((await resume(run, approval(run))).status).toBe('completed');
  expect(executeSkill.mock.lastCall?.[0].inputs.text).toBe('s3cret-1');
  expect(await file()).not.toContain('s3cret');
  expect(await file()).toContain('"user": "ada"');
});

test('after a restart the mark of a sensitive output is not sent in its place', async () => {
  const { run, resume, restart, called } = await runWithSecret();
  restart();
  expect((await resume(run, approval(run))).failure).toMatchObject({
    reason: 'sensitive_output_unavailable',
  });
  expect(called()).toEqual(['account']);
});

test.each([
  ['$inputs.list.0.name', 'Ada'],
  ['$steps.a', { n: 1 }],
  ['Hello $inputs.list', 'Hello $inputs.list'],
  [{ gone: '$item', inherited: '$inputs.constructor', kept: ['$steps.a.n'] }, { kept: [1] }],
])('the binding %j gives %j', (value, expected) => {
  expect(
    resolveBindings(value, { inputs: { list: [{ name: 'Ada' }] }, output: { a: { n: 1 } } }),
  ).toStrictEqual(expected);
});

test('defaults fill only what is empty, and a value of the wrong form is missing', () => {
  const properties = {
    a: { default: 1 },
    b: { default: 1 },
    list: { minItems: 1 },
    site: { format: 'uri' },
    mail: { format: 'email' },
  };
  const schema = { properties, required: [...Object.keys(properties), 'blank'] };
  const input = applySchemaDefaults(schema, {
    a: '',
    b: 0,
    list: [],
    site: 'https://intranet',
    mail: 'a@b',
    blank: ' ',
  });
  expect(input).toMatchObject({ a: 1, b: 0 });
  expect(missingSchemaFields(schema, input)).toEqual(['list', 'site', 'mail', 'blank']);
});
