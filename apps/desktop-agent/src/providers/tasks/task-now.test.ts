import { expect, test } from 'vitest';

import { connectionTo } from '../testing/client-in-memory.ts';
import { serveMcp } from '../testing/mcp-server.ts';
import { openTestTasks } from '../testing/open-test-tasks.ts';
import { call, done } from '../testing/planner-steps.ts';

const TOOLS = {
  list_notes: { annotations: { readOnlyHint: true }, run: () => 'Notes 1009 and 1010' },
  add_note: { run: () => 'Added' },
};

test('what the person says between approvals counts for all that is still to be done', async () => {
  const tasks = await openTestTasks({ tools: TOOLS });
  const add = (text: string) => call('add_note', { text });
  tasks.plan(add('Car'), add('Stamps, tomorrow'));
  const first = { description: 'Car, stamps and water, each for tomorrow' };
  const second = await tasks.approve(await tasks.execute('state_change', first));

  const say = (userRequest: string, task: object = {}) => ({ task, userRequest });
  let asked = second;
  for (const { task, userRequest } of [
    say('Saturday for this and the rest', { description: 'Stamps and water for Saturday' }),
    say('20 stamps'),
  ]) {
    tasks.plan(add(userRequest));
    const turn = await tasks.run('read', { ...asked.pendingTask, ...task }, { userRequest });
    expect(turn?.executableCommand).toBe(userRequest);
    asked = { ...turn!.execution!, pendingTask: turn!.pendingTask };
  }
  tasks.plan(add('Water'));
  expect((await tasks.approve(asked)).reason).toBe('permission_required');
  expect(tasks.told.at(-1)).toMatchObject({
    request: 'Do it',
    goal: { effect: 'state_change', outcome: `${first.description}\n\nStamps and water for Saturday` },
    context: { userRequest: 'Saturday for this and the rest\n\n20 stamps' },
    transcript: [{ arguments: { text: 'Car' } }, { arguments: { text: '20 stamps' } }],
  });
});

test('the answer to a question may ask for a change, and for another app, which knows what was done', async () => {
  const tasks = await openTestTasks({ tools: TOOLS });
  const { directory } = tasks.tools;
  const endpoint = 'https://mcp.lists.example/mcp';
  const lists = serveMcp(tasks.internet, { endpoint, tools: TOOLS });
  const connection = connectionTo(endpoint, { id: 'lists', label: 'Lists' });
  const discoverProviderConnection: typeof directory.discoverProviderConnection = async (service, context) =>
    service === 'Lists' ? connection : directory.discoverProviderConnection(service, context);
  Object.assign(tasks.tools, { directory: { ...directory, discoverProviderConnection } });

  const question = {
    status: 'needs_input',
    message: 'Which of 1009 and 1010?',
    inputRequirement: 'ambiguous_user_choice',
    missingField: 'id',
    choiceValues: ['1009', '1010'],
  };
  tasks.plan(call('list_notes'), question);
  const asked = await tasks.run('read');

  tasks.plan(call('add_note', { text: 'Two weeks' }), question);
  const answered = { ...asked?.pendingTask, description: 'Answer 1009' };
  const held = await tasks.execute('state_change', answered, { userRequest: '1009, and answer him' });
  expect(held.reason).toBe('permission_required');
  const { pendingTask } = await tasks.approve(held);

  tasks.plan(call('list_notes'), call('add_note', { text: 'Two weeks' }), done());
  const moved = await tasks.execute('state_change', { ...pendingTask, service: 'Lists' });
  expect(moved).toMatchObject({ reason: 'permission_required', subject: { where: 'Lists' } });
  expect([tasks.server.calls.length, lists.calls.length]).toEqual([2, 1]);
  expect(tasks.told.at(-1)?.transcript).toMatchObject([
    { tool: 'Notes: list_notes' },
    { tool: 'Notes: add_note', approval: { status: 'approved' } },
    { tool: 'list_notes' },
  ]);
});

test('a step that comes back after others knows the call that it has shown, and each word once', async () => {
  const tasks = await openTestTasks({ tools: TOOLS });
  const shown = { service: 'Notes', tool: 'add_note', arguments: { text: 'Car' } };
  const saidSince = ['And a stamp', 'One more'];
  const task = { originalCommand: 'Note the car', saidSince, proposedCall: shown };
  tasks.plan(call('add_note', { text: 'Car' }), done());
  const held = await tasks.execute('state_change', task, { userRequest: saidSince.join('\n\n') });
  expect(tasks.told[0]).toMatchObject({ request: 'Note the car', context: { proposedCall: shown } });
  await tasks.approve(held);
  expect(tasks.told[1]?.context).toMatchObject({ userRequest: 'And a stamp\n\nOne more' });
});
