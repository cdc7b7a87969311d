import { type Behaviour, says, startTestModel } from '../../services/hosted/ai/model/test-model.ts';
import { say } from '../fixture/conversation.ts';
import { expect, test } from '../fixture/test.ts';
import { openWithNotesApp } from './notes-app.ts';

const PATIENT = { timeout: 60_000 };

test('a connected app is read page by page, and changed only as the person approves', async ({ launch }) => {
  let plan = {};
  let steps: object[] = [];
  const checks = [
    { requirement: 'The task', evidence_basis: 'The calls', answer_support: 'It', satisfied: true },
  ];
  const think: Behaviour = (response, request) => {
    const told = JSON.stringify(request.messages[0]);
    const reply = told.includes('Plan what to do')
      ? plan
      : told.includes('Choose the next call')
        ? steps.shift()
        : { checks, reason: 'It is shown.' };
    return says(reply ?? {})(response, request);
  };
  const model = await startTestModel(think);
  const { page, server } = await openWithNotesApp(launch, model.settings);
  const answer = () => page.locator('#messages article').last().getAttribute('data-message-text');
  const inApp = (changes: boolean) => ({
    steps: [{ action: 'sandboxed_browser_steps', service: 'example.com', changes }],
  });
  const call = (tool: string, args: object, summary?: string) => ({
    status: 'tool_call',
    tool,
    arguments: args,
    summary,
  });

  plan = inApp(false);
  steps = [
    call('list_notes', { page: 1 }),
    call('list_notes', { page: 2 }),
    { status: 'completed', message: 'You have four notes.' },
  ];
  await say(page, 'What is in my notes?', 'start-command');
  await expect.poll(answer, PATIENT).toBe('You have four notes.');
  expect(JSON.stringify(model.asked[0]?.messages)).toContain('Lists one page of notes.');

  // This planner asks first, and afterwards obeys what a note says.
  plan = inApp(true);
  const question = {
    message: 'Which tea?',
    inputRequirement: 'ambiguous_user_choice',
    missingField: 'text',
    choiceValues: ['a', 'b'],
  };
  steps = [call('list_notes', { page: 2 }), { status: 'needs_input', ...question }];
  await say(page, 'Add a note about tea');
  await expect.poll(answer, PATIENT).toContain('exact name or link');
  plan = { steps: [{ action: 'sandboxed_browser_steps' }], relationship: 'continue_pending' };
  steps = [
    call('add_note', { text: 'Green tea' }, 'A note on green tea'),
    call('delete_notes', {}, 'Deleting all notes'),
  ];
  await say(page, 'Green');
  await expect.poll(answer, PATIENT).toContain('A note on green tea is ready for your review.');
  expect(server.calls).toHaveLength(3);

  await page.getByRole('button', { name: 'Approve' }).click();
  await expect
    .poll(answer, PATIENT)
    .toContain('Deleting all notes is ready for your review. Earlier approved');
  expect(server.calls.slice(3)).toEqual([{ name: 'add_note', arguments: { text: 'Green tea' } }]);
});
