import { expect, test } from 'vitest';

import type { JsonRecord } from '#shared/checks.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { PendingApproval, WorkflowDefinition, WorkflowRun } from '#shared/workflows/contract.ts';
import { conversationPlan } from '../../../../../services/hosted/ai/conversation-plan.ts';
import { createRun } from '../runs/run-record.ts';
import type { BackendPlan, BackendPlanTurn } from '../saved-workflows.ts';
import { openTestWorkflows } from '../testing/open-test-workflows.ts';
import { approval } from '../testing/test-skills.ts';
import { executeBackendWorkflowPlan } from './backend-plan.ts';
import { findWaitingRuns } from './waiting-run.ts';

test('a message in the words of a saved workflow runs it, and its secrets stay out of the result', async () => {
  const { save, post, execute } = await openTestWorkflows();
  await save({ name: 'Open an account', steps: [{ skillId: 'read', name: 'Open' }] });
  execute.mockResolvedValue({
    ok: true,
    message: 'Opened.',
    output: { pin: 's3cret' },
    sensitiveOutputFields: ['pin'],
  });
  const { body } = await post('/api/agent-turn', {
    message: 'open an account!',
    threadId: crypto.randomUUID(),
  });
  expect(body).toMatchObject({
    status: 'completed',
    assistantMessage: 'Opened.',
    planSteps: [{ title: 'Open', detail: 'Run read.', status: 'done' }],
    details: { source: 'exact_workflow' },
  });
  expect(JSON.stringify(body)).not.toContain('s3cret');
});

test.each<[string, JsonRecord, string, string?]>([
  ['one more beside it leaves it waiting', { relationship: 'new_task' }, 'needs_approval'],
  ['a correction takes its place', { relationship: 'continue_pending' }, 'failed', 'no longer waits'],
  ['a no gives it up', { refuses_pending: true }, 'failed'],
  ['a correction comes too late', { relationship: 'continue_pending' }, 'completed'],
  ['a no comes too late', { refuses_pending: true }, 'completed', 'decided elsewhere'],
])('what an automation asks is known to the next message: %s', async (_what, details, status, told) => {
  const { save, run, resume, get, post, service } = await openTestWorkflows();
  const { id } = await save({ name: 'Write it', steps: [{ skillId: 'create', inputs: { text: 'Hi' } }] });
  const waiting = await run(id);
  const { id: waitingRunId } = waiting;
  service.reply('planConversationTurn', async ({ facts }) => {
    // In another window, while this is planned.
    if (status === 'completed') await resume(waiting, approval(waiting));
    expect(facts).toMatchObject({ pendingTask: { action: 'create', text: 'Hi' } });
    const action = 'create_workspace_file';
    const task = { path: 'note.txt', content: 'Hello' };
    return {
      result: {
        ok: true,
        data: conversationPlan({ status: 'ready', effect: 'state_change', action, task, details }),
      },
    };
  });
  const messages = [{ role: 'assistant', text: 'Approve it.', waitingRunId }];
  const { body } = await post('/api/agent-turn', {
    message: 'Say Hello',
    threadId: crypto.randomUUID(),
    messages,
  });
  expect((await get(`/api/workflow-runs/${waitingRunId}`)).body.run).toMatchObject({ status });
  expect(/no longer waits|decided elsewhere/.exec(String(body.assistantMessage))?.[0]).toBe(told);
});

test('a message corrects the step that waits and answers its question, and the automation goes on with the rest', async () => {
  const { save, run, resume, get, post, service, execute } = await openTestWorkflows();
  const steps = [
    { skillId: 'invite', inputs: { text: 'Tea', to: '$inputs.guest' } },
    { skillId: 'create', inputs: { text: '$inputs.guest' } },
    { skillId: 'invite', inputs: { text: 'Cake', to: 'zoe@x.io' } },
  ];
  const { id } = await save({ name: 'Invite and note', steps });
  const started = await run(id, { guest: 'ada@x.io' });
  async function say(to: string, text = 'Tea') {
    service.reply('planConversationTurn', () => {
      const task = {
        title: 'Tea',
        attendees: to,
        startsAt: '2030-01-01T09:00',
        durationMinutes: 30,
        to,
        text,
      };
      const details = { relationship: 'continue_pending' };
      const plan = { status: 'ready', effect: 'state_change', action: 'send_calendar_invite' } as const;
      return {
        result: { ok: true, data: conversationPlan({ ...plan, task, details, outcome: 'Invite Bob' }) },
      };
    });
    const messages = [{ role: 'assistant', text: 'Well?', waitingRunId: started.id }];
    const { body } = await post('/api/agent-turn', { message: to, threadId: crypto.randomUUID(), messages });
    return { body, now: (await get(`/api/workflow-runs/${started.id}`)).body.run as WorkflowRun };
  }

  const corrected = await say('bob@x.io');
  expect(corrected.body.execution).toMatchObject({ workflowRunId: started.id, reason: 'approval' });
  expect(corrected.now.inputs).toEqual({ guest: 'bob@x.io' });
  expect(corrected.body.assistantMessage).not.toContain('changed nothing');
  // The same card would pass for the corrected one.
  expect((await say('bob@x.io')).body.assistantMessage).toContain('changed nothing');
  const { now } = await say('ian@x.io', 'Cake');

  execute.mockResolvedValueOnce({ ok: false, needsUserInput: true, message: 'Who else?' });
  expect(await resume(started, approval(now))).toMatchObject({ status: 'needs_input' });
  const answered = await say('eva@x.io');
  expect(answered.now).toMatchObject({ status: 'needs_approval', inputs: { guest: 'eva@x.io' } });

  expect(await resume(started, approval(answered.now))).toMatchObject({ status: 'completed' });
  expect(execute.mock.calls.map(([{ inputs }]) => inputs)).toEqual([
    { text: 'Tea', to: 'bob@x.io' },
    { text: 'Tea', to: 'eva@x.io' },
    { text: 'eva@x.io' },
    { text: 'Cake', to: 'ian@x.io' },
  ]);
});

test.each([
  ['another text', { text: 'Ian starts on Monday' }],
  ['several guests', { to: ['ian@x.io', 'eva@x.io'] }],
])(
  'a correction of one step by %s leaves the others as they were, which use the same input',
  async (_, change: object) => {
    const { save, run, get, post, service } = await openTestWorkflows();
    const steps = [1, 2].map(() => ({
      skillId: 'invite',
      inputs: { text: '$inputs.text', to: '$inputs.guest' },
    }));
    const inputs = { text: 'Welcome to us', guest: 'ada@x.io' };
    const started = await run((await save({ name: 'Invite twice', steps })).id, inputs);
    const details = { relationship: 'continue_pending', replaces: ['2'] };
    const plan = { status: 'ready', effect: 'state_change', action: 'send_calendar_invite' } as const;
    const invitation = {
      title: 'Tea',
      attendees: 'ada@x.io',
      startsAt: '2030-01-01T09:00',
      durationMinutes: 30,
    };
    const task = { ...invitation, text: 'Welcome to us', to: 'ada@x.io', ...change };
    const data = conversationPlan({ ...plan, task, details, outcome: 'Invite' });
    service.reply('planConversationTurn', { result: { ok: true, data } });
    const messages = [{ role: 'assistant', text: 'Well?', waitingRunId: started.id }];
    await post('/api/agent-turn', { message: 'Only the second', threadId: crypto.randomUUID(), messages });
    const { run: now } = (await get(`/api/workflow-runs/${started.id}`)).body as { run: WorkflowRun };
    expect(now.inputs).toEqual(inputs);
    expect(now.workflow.steps.map((one) => one.inputs)).toMatchObject([steps[0]?.inputs, change]);
  },
);

test('a no to one of several steps leaves that out, with what needs it, and asks anew for the others', async () => {
  const { save, run, resume, get, post, service, execute } = await openTestWorkflows();
  const create = (id: string, text: string) => ({ id, skillId: 'create', inputs: { text } });
  const steps = [create('a', 'Tea'), create('b', 'Cake'), create('c', '$steps.b.text')];
  const started = await run((await save({ name: 'Write them', steps })).id);
  service.reply('planConversationTurn', ({ facts }) => {
    const pendingTask = { text: 'Tea', waitingId: '1', alsoWaiting: [{ text: 'Cake', waitingId: '2' }] };
    expect(facts).toMatchObject({ pendingTask });
    const details = { inline_answer: 'All right.', refuses_pending: true, refuses: ['2'] };
    const data = conversationPlan({ status: 'ready', action: 'direct_answer', details });
    return { result: { ok: true, data } };
  });
  const messages = [{ role: 'assistant', text: 'Approve them.', waitingRunId: started.id }];
  await post('/api/agent-turn', { message: 'No cake', threadId: crypto.randomUUID(), messages });

  const { run: left } = (await get(`/api/workflow-runs/${started.id}`)).body as { run: WorkflowRun };
  expect(left).toMatchObject({ status: 'needs_approval', pending: { steps: [{ id: 'a' }] } });
  await expect(resume(started, approval(started))).rejects.toThrow('invalid or expired');
  expect(await resume(started, approval(left))).toMatchObject({ status: 'completed' });
  expect(execute.mock.calls.map(([{ inputs }]) => inputs)).toEqual([{ text: 'Tea' }]);
});

test.each([
  ['leaves it out', ['2'], 'needs_input', ['Tea', 'Tea']],
  ['ends with the one that waits', ['1', '2'], 'failed', ['Tea']],
])('a no to what was approved, and has not begun while another step waits: %s', async (...given) => {
  const [, refuses, status, written] = given;
  const { save, run, resume, get, post, service, execute } = await openTestWorkflows();
  const steps = ['Tea', 'Cake'].map((text) => ({ skillId: 'create', inputs: { text } }));
  const started = await run((await save({ name: 'Write them', steps })).id);
  execute.mockResolvedValueOnce({ ok: false, needsUserInput: true, message: 'Sign in first.' });
  await resume(started, approval(started));
  service.reply('planConversationTurn', ({ facts }) => {
    expect(facts).toMatchObject({ pendingTask: { text: 'Tea', alsoWaiting: [{ text: 'Cake' }] } });
    const details = { inline_answer: 'All right.', refuses_pending: true, refuses };
    const data = conversationPlan({ status: 'ready', action: 'direct_answer', details });
    return { result: { ok: true, data } };
  });
  const messages = [{ role: 'assistant', text: 'Sign in first.', waitingRunId: started.id }];
  await post('/api/agent-turn', { message: 'No cake', threadId: crypto.randomUUID(), messages });
  expect((await get(`/api/workflow-runs/${started.id}`)).body.run).toMatchObject({ status });
  await resume(started, {});
  expect(execute.mock.calls.map(([{ inputs }]) => inputs.text)).toEqual(written);
});

test('a message corrects several steps that wait, and none of them goes out as it was', async () => {
  const { save, run, resume, get, post, service, execute } = await openTestWorkflows();
  const invite = (text: string) => ({
    name: `${text} for Ada`,
    skillId: 'invite',
    inputs: { text, to: 'ada@x.io' },
  });
  const started = await run((await save({ name: 'Invite', steps: [invite('Tea'), invite('Cake')] })).id);
  service.reply('planConversationTurn', () => {
    const steps = ['Tea', 'Cake'].map((text, place) => ({
      id: `step${place + 1}`,
      capability: 'send_calendar_invite',
      dependsOn: [],
      verification: text,
      input: { text, to: 'bob@x.io' },
      approvalRequired: true,
    }));
    const task_plan = { schemaVersion: 1, goal: 'Invite', steps };
    const details = { relationship: 'continue_pending', replaces: ['1', '2'], task_plan };
    const plan = { status: 'ready', effect: 'state_change', action: 'task_plan', details } as const;
    return { result: { ok: true, data: conversationPlan(plan) } };
  });
  const messages = [{ role: 'assistant', text: 'Approve them.', waitingRunId: started.id }];
  await post('/api/agent-turn', { message: 'Both to Bob', threadId: crypto.randomUUID(), messages });
  const { run: corrected } = (await get(`/api/workflow-runs/${started.id}`)).body as { run: WorkflowRun };
  expect(JSON.stringify(started.pending)).toContain('Tea for Ada');
  expect(JSON.stringify(corrected.pending)).not.toContain('for Ada');
  const done = await resume(started, approval(corrected));
  expect(done).toMatchObject({ status: 'completed' });
  expect(done.stepRuns.map(({ name }) => name)).toEqual(['invite', 'invite']);
  expect(execute.mock.calls.map(([{ inputs }]) => inputs)).toEqual([
    { text: 'Tea', to: 'bob@x.io' },
    { text: 'Cake', to: 'bob@x.io' },
  ]);
});

test('a message that refuses one step and corrects another does both', async () => {
  const { save, run, resume, get, post, service, services, execute } = await openTestWorkflows();
  const description = 'For guests';
  const invite = (text: string) => ({ skillId: 'invite', inputs: { text, to: 'ada@x.io', description } });
  const started = await run((await save({ name: 'Invite', steps: ['Tea', 'Cake', 'Jam'].map(invite) })).id);
  service.reply('planConversationTurn', () => {
    const named = { refuses_pending: true, refuses: ['3'], replaces: ['2'] };
    const details = { relationship: 'continue_pending', ...named };
    const plan = { status: 'ready', effect: 'state_change', action: 'send_calendar_invite' } as const;
    const invitation = { title: 'Cake', attendees: 'bob@x.io', startsAt: '2030-01-01T09:00' };
    const task = { ...invitation, durationMinutes: 30, text: 'Cake', to: 'bob@x.io' };
    return { result: { ok: true, data: conversationPlan({ ...plan, task, details }) } };
  });
  const messages = [{ role: 'assistant', text: 'Approve them.', waitingRunId: started.id }];
  await post('/api/agent-turn', {
    message: 'No jam, Bob gets cake',
    threadId: crypto.randomUUID(),
    messages,
  });
  const { run: changed } = (await get(`/api/workflow-runs/${started.id}`)).body as { run: WorkflowRun };
  const refused = [{ runId: started.id, name: 'invite', about: expect.stringContaining('Jam') }];
  expect(await services.savedWorkflows.findRefusedSteps([started.id])).toEqual(refused);
  expect(await resume(started, approval(changed))).toMatchObject({ status: 'completed' });
  expect(execute.mock.calls.map(([{ inputs }]) => inputs)).toEqual([
    { text: 'Tea', to: 'ada@x.io', description },
    { text: 'Cake', to: 'bob@x.io', description },
  ]);
});

test('who refuses one step and wants the other as it is does not hear that nothing has changed', async () => {
  const { save, run, post, service } = await openTestWorkflows();
  const guests = { to: 'ada@x.io', attendees: 'ada@x.io' };
  const invite = (text: string) => ({ skillId: 'invite', inputs: { text, ...guests } });
  const started = await run((await save({ name: 'Invite', steps: ['Tea', 'Jam'].map(invite) })).id);
  const say = async (refuses: string[], attendees: string | string[] = 'ada@x.io') => {
    service.reply('planConversationTurn', () => {
      const details = {
        relationship: 'continue_pending',
        replaces: ['1'],
        refuses,
        refuses_pending: refuses.length > 0,
      };
      const invitation = {
        title: 'Tea',
        attendees,
        startsAt: '2030-01-01T09:00',
        durationMinutes: 30,
      };
      const task = { ...invitation, text: 'Tea', to: 'ada@x.io' };
      const plan = {
        status: 'ready',
        effect: 'state_change',
        action: 'send_calendar_invite',
        task,
        details,
      } as const;
      return { result: { ok: true, data: conversationPlan(plan) } };
    });
    const messages = [{ role: 'assistant', text: 'Approve them.', waitingRunId: started.id }];
    const { body } = await post('/api/agent-turn', {
      message: 'Only the tea',
      threadId: crypto.randomUUID(),
      messages,
    });
    return body.assistantMessage;
  };
  expect(await say([])).toMatch(/has changed nothing.* Press the button below to go ahead\.$/s);
  // Written otherwise, it is the same.
  expect(await say([], ['ada@x.io'])).toContain('has changed nothing');
  expect(await say(['2'])).not.toContain('has changed nothing');
});

test('what takes the place of one step is not told as the end of the automation', async () => {
  const { save, run, get, post, service } = await openTestWorkflows();
  const invite = (text: string) => ({ name: `${text} for Ada`, skillId: 'invite', inputs: { text } });
  const started = await run((await save({ name: 'Parties', steps: ['Tea', 'Cake'].map(invite) })).id);
  const say = async (replaces: string[]) => {
    service.reply('planConversationTurn', () => {
      const details = { relationship: 'continue_pending', replaces };
      const plan = { status: 'ready', action: 'get_current_time', task: {}, details } as const;
      return { result: { ok: true, data: conversationPlan(plan) } };
    });
    const messages = [{ role: 'assistant', text: 'Approve them.', waitingRunId: started.id }];
    const { body } = await post('/api/agent-turn', {
      message: 'Rather tell me the time',
      threadId: crypto.randomUUID(),
      messages,
    });
    const { run: now } = (await get(`/api/workflow-runs/${started.id}`)).body as { run: WorkflowRun };
    return [body.assistantMessage, now.status];
  };
  expect(await say(['2'])).toEqual([
    expect.stringMatching(/takes the place of “Cake for Ada”/),
    'needs_approval',
  ]);
  expect(await say(['1'])).toEqual([expect.stringMatching(/“Parties” no longer waits/), 'failed']);
});

test('an invitation that waits is known with what its guests read, which no correction fills in', async () => {
  const { services } = await openTestWorkflows();
  const steps = [{ id: 'a', skillId: 'invite', inputs: { text: 'Tea' } }];
  const run = createRun({ id: 'x', steps } as WorkflowDefinition, {}, null);
  const pending = { type: 'approval', token: 't', steps: [{ id: 'a' }] } as unknown as PendingApproval;
  const engine = { getWorkflowRun: async () => ({ ...run, status: 'needs_approval', pending }) } as never;
  const [waiting] = await findWaitingRuns(engine, services, [run.id]);
  const task = { action: 'send_calendar_invite', text: 'Tea', content: '' };
  expect(waiting?.steps).toEqual([{ id: 'a', name: 'invite', task }]);
});

test('the AI composes only of known skills, and cannot talk a write out of its approval', async () => {
  const { services, service, execute } = await openTestWorkflows();
  await services.hostedServices.requestAccess();
  function compose(step: object) {
    const data = {
      workflow: { id: 'x', steps: [{ id: 'a', ...step }] },
      inputs: { request: 'forged' },
      assistant_message: 'All done.',
    };
    service.reply('composeWorkflowWithAI', { result: { ok: true, data } });
    return services.savedWorkflows.executeComposedWorkflowTurn({
      message: 'Do it',
      planned: { workflow_required: true },
      startedAt: '',

      browserRuntime: null,
      activeTab: null,
      activeBrowserPage: null,
      captureStableBrowserPage: (_page, read) => read(),
    });
  }
  expect(await compose({ skillId: 'gone' })).toBeNull();
  expect(await compose({ skillId: 'create', risk: 'read_only' })).toMatchObject({
    status: 'needs_input',
    assistantMessage: 'Approve 1 external action before this workflow continues.',
    execution: { reason: 'approval' },
  });
  expect(execute).not.toHaveBeenCalled();
  expect(await compose({ skillId: 'read', inputs: { text: '$inputs.request' } })).toMatchObject({
    assistantMessage: 'All done.',
    execution: { evidenceCache: { extractedData: { a: { text: 'Do it' } } } },
  });
});

const failed = {
  ok: false,
  message: 'No button.',
  url: 'https://shop.example/',
  trace: [{ op: 'click_text', ok: false }],
};
const researchResults = [{ question: 'Why?', observedText: 'So.' }];

test.each<[string, Partial<BackendPlan>, TaskExecution, object | null]>([
  [
    'asks first',
    { startDecision: 'ask', clarificationQuestion: 'Which?' },
    failed,
    { assistantMessage: 'Which?' },
  ],
  ['has no steps', { plan: null }, failed, null],
  [
    'starts despite open choices',
    { startDecision: 'inspect', missingFields: ['size'], source: 'verified_workflow' },
    { ok: true },
    {
      status: 'completed',
      pendingTask: null,
      planSteps: [{ title: 'Run verified workflow', status: 'done' }],
    },
  ],
  [
    'fails at a step',
    {},
    failed,
    {
      assistantMessage: 'No button.\n\nShow me.',
      pendingTask: { action: 'user_steps', recordWorkflow: true },
    },
  ],
  ['fails without a failed step', {}, { ...failed, trace: [] }, { status: 'blocked' }],
  [
    'may have sent something',
    {},
    { ...failed, outcomeUnknown: true },
    { status: 'blocked', pendingTask: null },
  ],
  [
    'leaves its research unfinished',
    {},
    { ...failed, reason: 'iterative_research_incomplete', researchResults },
    { pendingTask: { iterativeResearchRetry: true } },
  ],
  [
    'does only the research',
    {},
    { ok: true, researchResults },
    { execution: { ok: false, reason: 'composite_task_partial' } },
  ],
])('a plan of the hosted planner that %s', async (_what, changes, run, expected) => {
  const workflowRecovery = {
    enabled: true,
    requireFailedTrace: true,
    excludedReasons: [],
    guidance: 'Show me.',
  };
  const plan = {
    goal: 'Buy',
    page_url: 'https://shop.example/',
    risk: 'navigation',
    steps: [{ op: 'wait' }],
  };
  const turn = {
    browserRuntime: {},
    message: 'Buy',
    requiresConnectedProviderCompletion: true,
    backendPlan: { plan, ...changes },
  };
  const result = await executeBackendWorkflowPlan(
    {
      browserAutomation: { runProvidedSandboxPlan: async () => run },
      productPolicy: { getDesktopProductPolicy: () => ({ workflowRecovery }) as never },
    },
    turn as unknown as BackendPlanTurn,
  );
  expect({ result }).toMatchObject({ result: expected });
});
