import { expect, test, vi } from 'vitest';

import type { WorkflowCatalogEntry } from '#shared/catalog/workflow-catalog.ts';
import { type JsonRecord, membersOf, textOf } from '#shared/checks.ts';
import type { WorkflowRun } from '#shared/workflows/run.ts';
import type { CalendarInvites } from '../../integrations/contract.ts';
import { openTestWorkflows } from '../testing/open-test-workflows.ts';
import { approval } from '../testing/test-skills.ts';

test('a run is mirrored by a to-do, and can be looked up', async () => {
  const { save, run, resume, get, execute } = await openTestWorkflows();
  const { id } = await save({ name: 'Greet', steps: [{ skillId: 'send', inputs: { to: '$inputs.to' } }] });
  const todos = async () => (await get('/api/todos')).body.todos;

  const waiting = await run(id, { to: 'ada@example.com' });
  expect(await todos()).toMatchObject([{ title: 'Greet', status: 'needs_input', workflowRunId: waiting.id }]);
  execute.mockImplementationOnce(async () => ({ ok: false, message: 'No such address.' }));
  await resume(waiting, approval(waiting));
  expect(await todos()).toMatchObject([{ status: 'failed', error: 'No such address.' }]);
  await resume(waiting, approval(await resume(waiting, { retry: true })));
  expect(await todos()).toMatchObject([{ status: 'done', error: null }]);

  expect((await get(`/api/workflow-runs/${waiting.id}?x`)).body.run).toMatchObject({ status: 'completed' });
  expect((await get('/api/workflow-runs')).body.runs).toHaveLength(1);
  expect((await get('/api/workflow-runs/%')).status).toBe(404);

  // A no leaves nothing to do.
  const unwanted = await run(id, { to: 'eve@example.com' });
  await resume(unwanted, { ...approval(unwanted), approved: false, refused: true });
  expect(await todos()).toMatchObject([{ workflowRunId: waiting.id }]);
});

test('a run that is under way is found by its to-do, and a resume does not disturb it', async () => {
  const { save, run, resume, get, execute } = await openTestWorkflows();
  const { id } = await save({ name: 'Look', steps: [{ skillId: 'read' }] });
  const reading = Promise.withResolvers<{ ok: true }>();
  execute.mockReturnValueOnce(reading.promise);
  const started = run(id);
  await vi.waitUntil(() => execute.mock.calls.length > 0);
  const [live] = (await get('/api/workflow-runs')).body.runs as [WorkflowRun];
  expect((await get('/api/todos')).body.todos).toMatchObject([{ status: 'running', workflowRunId: live.id }]);
  const resumed = resume(live, {});
  expect((await get(`/api/workflow-runs/${live.id}`)).body.interrupted).toBe(false);
  reading.resolve({ ok: true });
  expect([await started, await resumed]).toMatchObject([{ status: 'completed' }, { status: 'completed' }]);
  expect(execute).toHaveBeenCalledOnce();
});

test('what cannot run adds no to-do', async () => {
  const workflow = { id: 'default.a', agentRevision: 'new', steps: [{}] };
  const { save, post, get } = await openTestWorkflows({
    resolveInstalledAgent: async () => ({ workflow }),
  } as object);
  const { id } = await save({ name: 'Only words' });
  const refusal = async (body: JsonRecord) => (await post('/api/workflows/run', body)).body.error;
  expect(await refusal({ id: 'gone' })).toBe('Workflow was not found.');
  expect(await refusal({ id })).toBe('This saved workflow does not contain composed skill steps.');
  expect(await refusal({ id: 'default.a', agentId: 'a', agentRevision: 'old' })).toContain(
    'Agent definition changed.',
  );
  expect((await get('/api/todos')).body.todos).toEqual([]);
});

test('an invitation is asked for in words, shown exactly, and sent as it was shown', async () => {
  const texts = { detail: '', label: '', placeholder: '', confirmLabel: '' };
  const entry: WorkflowCatalogEntry = {
    schemaVersion: 2,
    id: 'default.invite',
    name: 'Invite',
    command: 'Invite',
    risk: 'state_change',
    inputCollection: { mode: 'natural_language', prepare: 'calendar_invite', field: 'request', ...texts },
    confirmation: { message: 'Send it?' },
    steps: [{ id: 'a', skillId: 'invite', inputs: { title: '$inputs.title' } }],
  };
  const clarification = { message: 'When?', fields: ['startsAt'] };
  const busy = { startsAt: '2026-03-05T14:00:00Z', endsAt: '2026-03-05T15:00:00Z' };
  let plans = 0;
  const calendarInvites: CalendarInvites = {
    googleWorkspaceApisDisabled: () => false,
    calendarInviteDraftFields: (task) => task,
    extractCalendarInviteWorkflowInputs: async ({ request }) =>
      request
        ? { ok: true, inputs: { title: request } }
        : { ok: false, message: 'When?', needsUserInput: true, clarification },
    prepareGoogleCalendarInvite: async ({ title }) => ({
      available: true,
      valid: true,
      plan: { draft: { title }, eventId: ++plans },
    }),
    checkGoogleCalendarInviteAvailability: async () => ({
      ok: true,
      conflicts: [busy],
      warning: 'It overlaps.',
    }),
    googleCalendarInvitationReview: ({ draft }) => ({
      title: textOf(membersOf(draft).title),
      attendees: ['a@x.io'],
      accountEmail: 'me@x.io',
      durationMinutes: 30,
      startsAt: busy.startsAt,
      timeZone: 'Europe/Oslo',
      conflicts: [busy],
    }),
  };
  const runGoogleCalendarInvitePlan = vi.fn(async (_plan: JsonRecord) => ({ ok: true }));
  const { post, run, resume, execute } = await openTestWorkflows(
    { loadWorkflowCatalog: async () => [entry] },
    (real) => ({
      googleApps: { ...real.googleApps, calendarInvites, runGoogleCalendarInvitePlan },
    }),
  );

  expect(await post('/api/workflows/run', { id: entry.id })).toMatchObject({
    status: 422,
    body: { inputPreparation: { needsUserInput: true, clarification, retryable: false } },
  });
  const first = await run(entry.id, { request: 'Lunch' });
  const edited = await resume(first, { inputs: { title: 'Dinner' } });
  expect(edited.pending).toMatchObject({
    confirmation: { message: 'Send it?\n\nIt overlaps.' },
    review: expect.arrayContaining([
      { label: 'Meeting', value: 'Dinner' },
      { label: 'Start', value: expect.stringMatching(/^Mar 5, 2026, 3:00.PM \(Europe\/Oslo\)$/) },
      { label: 'Overlapping meeting', value: expect.stringContaining(' – Mar 5, 2026, 4:00') },
    ]),
  });
  expect((await resume(edited, approval(edited))).status).toBe('completed');
  expect(runGoogleCalendarInvitePlan.mock.calls.map(([plan]) => plan)).toEqual([
    { draft: { title: 'Dinner' }, eventId: 2, reviewedConflicts: [busy] },
  ]);
  expect(execute).not.toHaveBeenCalled();

  const third = await run(entry.id, { request: 'Tea' });
  const no = { ...approval(third), approved: false, reply: 'No, stop, do not send it' };
  expect((await resume(third, no)).status).toBe('failed');
  expect(runGoogleCalendarInvitePlan).toHaveBeenCalledOnce();
});

test.each([
  ['No, leave it', 'reject', true],
  ['No, Eva instead', 'other', false],
])('"%s" refuses a run, and is all that was said: %s, %s', async (reply, decision, isAnswer) => {
  const { save, run, post, service } = await openTestWorkflows();
  const { id } = await save({ name: 'Greet', steps: [{ skillId: 'send', inputs: { to: '$inputs.to' } }] });
  const waiting = await run(id, { to: 'ada@example.com' });
  service.reply('interpretVoiceApproval', ({ facts }) => {
    // Else nobody could tell that "to Eva" is something else.
    expect(JSON.stringify(facts)).toContain('ada@example.com');
    return { result: { decision, confidence: 0.98 } };
  });
  const said = { ...approval(waiting), approved: false, reply };
  const { body } = await post('/api/workflows/resume', { runId: waiting.id, ...said });
  expect(body).toMatchObject({ isAnswer, run: { failure: { reason: 'approval_refused' } } });
});

const compiled = (step: JsonRecord = {}, more: JsonRecord = {}) => ({
  result: {
    status: 'ready',
    message: 'It reads the word, and can’t post it.',
    compilationVersion: 1,
    inputs: { word: 'hello' },
    workflow: {
      name: 'Read it',
      inputs: { properties: { word: { type: 'string' } } },
      steps: [{ id: 'a', name: 'Read', skillId: 'read', inputs: { text: '$inputs.word' }, ...step }],
      ...more,
    },
  },
});

test('instructions become a draft that is tested, saved once, and edited in place', async () => {
  const { post, service, execute } = await openTestWorkflows();
  async function draft(workflowId?: string) {
    service.reply('authorWorkflowWithAI', compiled());
    return {
      draftId: (await post('/api/workflows/author', { instructions: ' Read the word ', workflowId })).body
        .draftId,
    };
  }
  const saveDraft = async (body: object) => (await post('/api/workflows/author/save', body)).body;

  const first = await draft();
  expect((await post('/api/workflows/author/run', first)).body.todo).toMatchObject({
    title: 'Test: Read it',
    status: 'done',
  });
  expect(execute.mock.lastCall?.[0].inputs).toEqual({ text: 'hello' });
  const [saved, again] = await Promise.all([saveDraft(first), saveDraft(first)]);
  expect(saved.workflow).toMatchObject({
    command: 'Read the word',
    authoring: { revision: 1, validation: 'completed', outcome: 'It reads the word, and can’t post it.' },
  });
  expect(again).toEqual(saved);

  const { id } = saved.workflow as { id: string };
  const [second, rival] = [await draft(id), await draft(id)];
  // Pinning it changes nothing of what it does.
  await post('/api/workflows/pin', { id, pinned: true });
  expect((await saveDraft(second)).workflow).toMatchObject({
    id,
    authoring: { revision: 2, validation: 'not_tested' },
  });
  expect((await saveDraft(rival)).error).toContain('This workflow changed while you were editing.');
  expect((await saveDraft({ draftId: 'old' })).error).toBe(
    'This draft expired. Review the instructions again.',
  );
});

test('what the AI compiled is held to the skills', async () => {
  const { post, service } = await openTestWorkflows();
  const faults: [ReturnType<typeof compiled>, string][] = [
    [compiled({ skillId: 'gone' }), 'The draft references an unavailable skill: gone.'],
    [compiled({ skillId: 'send' }), 'send needs to.'],
    [compiled({ inputs: { other: 1 } }), 'read does not support the input other.'],
    [compiled({ inputs: { to: 5 } }), 'Invalid to for read.'],
    [compiled({ inputs: { text: ['$steps.a.text'] } }), 'Unresolved workflow binding: $steps.a.text.'],
    [compiled({ inputs: { text: '$item' } }), 'Unresolved workflow binding: $item.'],
    [compiled({ inputs: { text: '$inputs.word.__proto__' } }), 'Invalid workflow binding.'],
    [compiled({ inputs: { text: Array(2000).fill(1) } }), 'Workflow input mappings are too complex.'],
    [compiled({ forEach: '$item.list' }), 'Invalid workflow iteration binding.'],
    [
      compiled({}, { inputs: { properties: { word: { type: 'number' } } } }),
      'Invalid workflow input default.',
    ],
    [
      compiled({}, { executionPreference: ['browser'] }),
      'The compiled workflow requires an unavailable execution route.',
    ],
  ];
  for (const [reply, error] of faults) {
    service.reply('authorWorkflowWithAI', reply);
    expect((await post('/api/workflows/author', { instructions: 'x' })).body.error).toContain(error);
  }
  service.reply('authorWorkflowWithAI', compiled({ skillId: 'create' }, { risk: 'read_only' }));
  expect((await post('/api/workflows/author', { instructions: 'x' })).body.workflow).toMatchObject({
    risk: 'state_change',
  });
  service.reply('authorWorkflowWithAI', compiled({ inputs: { to: '$inputs.word' } }));
  expect((await post('/api/workflows/author', { instructions: 'x' })).body.workflow).toMatchObject({
    inputs: { properties: { word: { type: 'string', format: 'email' } } },
  });
});
