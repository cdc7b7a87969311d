/*
 * Sends messages through a test runtime whose language model gives scripted replies, then checks
 * what the person reads, what waits for approval and what lands on disk. Replies are laid out
 * beforehand and used up in order: a plan comes first, then the text that a step writes or the
 * plan for the next message. A step that writes a file stops with an approval token, and posting
 * that token to the grant route carries it out. The last two tests ask no model: they compare
 * tables of actions and filter a catalog.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';

import { membersOf } from '#shared/checks.ts';
import { ACTION_DEFINITIONS, PLANNABLE_ACTION_IDS } from '#shared/turns/action-definitions.ts';
import { createAnswers } from '../../../../../services/hosted/ai/answers.ts';
import { ACTION_GUIDES } from '../../../../../services/hosted/ai/guides/actions.ts';
import {
  type ModelReply,
  refuses,
  startTestModel,
} from '../../../../../services/hosted/ai/model/test-model.ts';
import { openTestGoogle } from '../../integrations/testing/open-test-google.ts';
import { serveMcp } from '../../providers/testing/mcp-server.ts';
import { ACCEPTED } from '../../providers/testing/planner-steps.ts';
import { openTestRuntime } from '../../testing/open-test-runtime.ts';
import { runnableCatalog } from '../executors/action-executor.ts';

/** The runtime and its hosted service, with a language model that says these things. */
async function startConversation(...replies: ModelReply[]) {
  const { service, rootDir, post } = await openTestRuntime();
  const { asked, settings } = await startTestModel(...replies);
  const answer = createAnswers(settings);
  // Planning and writing share one `answer`, so both draw on the same list of replies, and `asked`
  // shows the calls of both in their order.
  service.reply('planConversationTurn', answer);
  service.reply('answerWithOpenAI', answer);
  // The thread stays the same, so a second `say` can go on with what the first left waiting.
  const say = async (message: string) =>
    (await post('/api/agent-turn', { threadId: 'thread-01', message })).body;
  return { asked, rootDir, post, say };
}

/**
 * `String.raw` keeps the backslashes: in a plain template `\f` would become a form feed and `\t` a
 * tab. The added paragraphs, numbered 0 to 299, make the text long.
 */
const ESSAY = String.raw`A third of a half is $\frac{1}{2} \times \frac{1}{3}$.`.concat(
  ...Array.from({ length: 300 }, (_, count) => `\n\nAnd so on, ${count} times.`),
);
/**
 * A plan that names the step but holds no text, so the text has to come from a further call.
 */
const WRITE = { steps: [{ action: 'direct_answer' }] };

// Each row also fixes the number of calls by the number of its replies: 1, 2, 1 and 3. In the last
// row two replies that are no JSON are passed over, and the person reads the third.
test.each<[string, ModelReply[], string]>([
  ['a plain question costs one call', [{ answer: 'Lima.' }], 'Lima.'],
  ['a long answer is written once, after the plan', [WRITE, ESSAY], ESSAY],
  ['and also when the model puts it into the plan', [{ answer: ESSAY }], ESSAY],
  ['a model that cannot write JSON still answers', ['Lima.', 'Lima!', 'It is Lima.'], 'It is Lima.'],
])('%s', async (_, replies, assistantMessage) => {
  const { say, asked } = await startConversation(...replies);
  expect(await say('Tell me')).toMatchObject({ status: 'completed', assistantMessage });
  // Catches a needless extra call as well as a reply that nobody asked for.
  expect(asked).toHaveLength(replies.length);
});

test('the person reads why the model’s server gave no answer', async () => {
  const log = vi.spyOn(console, 'error').mockReturnValue();
  // Registered before anything can fail, so that the console comes back even when an expectation
  // below throws.
  onTestFinished(() => log.mockRestore());
  // The plan succeeds and the refusal meets the second call, the one that writes the answer.
  const { say } = await startConversation(WRITE, refuses(429, { error: 'Your quota is used up.' }));
  expect(await say('Tell me')).toMatchObject({
    ok: false,
    assistantMessage: expect.stringContaining('Your quota is used up.'),
  });
});

test('a text that one step writes is saved by the next, whatever the model calls them', async () => {
  // The ids are a bare digit and a name with a space. Nothing but the reference in `content` ties
  // the second step to the first.
  const steps = [
    { id: '1', action: 'direct_answer', input: { description: 'Write about thirds.' } },
    {
      id: 'save it',
      action: 'create_workspace_file',
      input: { path: 'a.md', content: '$steps.1.output.message' },
    },
  ];
  const { say, post, rootDir } = await startConversation({ steps }, ESSAY);
  const { execution } = await say('Write about thirds into a.md');
  const { approvalToken } = membersOf(membersOf(execution).permission);
  const granted = await post('/api/permissions/grant', { approvalToken });
  expect(granted.body).toMatchObject({ execution: { ok: true } });
  // Compared as a whole, so a lost backslash or a shortened text on the way from the reply to the
  // file would show.
  expect(await readFile(join(rootDir, 'workspace', 'a.md'), 'utf8')).toBe(ESSAY);
});

test.each(['Yes', 'Yes, that will do.'])(
  'offered another folder for a file, "%s" has the same text put there',
  async (agreement) => {
    const file = (path: string, content: string) => ({
      action: 'create_workspace_file',
      input: { path, content },
    });
    const steps = [
      { id: 'text', action: 'direct_answer', input: { description: 'Write about Lyon.' } },
      file('~/Documents/lyon.txt', '$steps.text.output.message'),
    ];
    // The plan for the agreement has no step `text` to refer to, so it carries the words
    // themselves, and a path without the folder.
    const again = { relationship: 'continue_pending', steps: [file('lyon.txt', 'Two rivers.')] };
    const { say, rootDir } = await startConversation({ steps }, 'Two rivers.', again);
    expect(await say('Write about Lyon into lyon.txt in my Documents folder')).toMatchObject({
      assistantMessage: expect.stringContaining('say so if that will do instead'),
    });
    // The agreement leads only to a preview of the file at its new place. No permission is granted
    // here, so the test ends before the file step is approved.
    expect(await say(agreement)).toMatchObject({
      assistantMessage: expect.stringContaining(join(rootDir, 'workspace', 'lyon.txt')),
      execution: { approvalPreview: { text: 'Two rivers.' } },
    });
  },
);

test('what an app has told is saved without what the model says to the person', async () => {
  const { providers, internet, service, turn } = await openTestGoogle();
  // Differs on purpose from the model's message below, with a bar where that has a comma, so the
  // preview tells which of the two was taken.
  const run = () => 'INV-101 | 1200';
  const tools = { list_invoices: { annotations: { readOnlyHint: true }, run } };
  await providers.sites.connectDirect(serveMcp(internet, { tools }).endpoint);
  const message =
    'Here are the open invoices:\n\n```csv\nINV-101,1200\n```\n\nLet me know if you need anything else!';
  // The first reply calls the tool and the second ends the step. The check of the evidence has a
  // fixed answer and uses up neither.
  const { settings } = await startTestModel(
    { status: 'tool_call', tool: 'list_invoices', arguments: {} },
    { status: 'completed', message },
  );
  service.reply('selectProviderToolStepWithAI', createAnswers(settings));
  service.reply('verifyTaskEvidenceWithAI', ACCEPTED);
  const app = { service: 'mcp.example.com', url_or_query: 'https://mcp.example.com/' };
  const read = {
    capability: 'sandboxed_browser_steps',
    input: { ...app, description: 'List open invoices' },
  };
  const save = {
    capability: 'create_workspace_file',
    input: { path: 'open.csv', content: '$steps.read.output.message' },
  };
  const steps = [
    { ...read, id: 'read', dependsOn: [], verification: 'Read', approvalRequired: false },
    { ...save, id: 'save', dependsOn: ['read'], verification: 'Saved', approvalRequired: true },
  ];
  const task_plan = { schemaVersion: 1, goal: 'Save the open invoices', steps };
  // The plan is passed in ready-made. Reading needs no approval and runs at once, while saving
  // stops at its preview: just the inside of the fenced block, without the sentences around it.
  expect(await turn({ action: 'task_plan', details: { task_plan } })).toMatchObject({
    approvalPreview: { text: 'INV-101,1200\n' },
  });
});

test('a step after an approved one knows what was said before it', async () => {
  // `tell` uses no output of `save` and only has to come after it, which `needs` says.
  const steps = [
    { id: 'save', action: 'create_workspace_file', input: { path: 'boat.txt', content: 'Albatross' } },
    { id: 'tell', action: 'direct_answer', input: { description: 'The second name.' }, needs: ['save'] },
  ];
  const { asked, post } = await startConversation({ steps }, 'It is Latin for a star.');
  const { body } = await post('/api/agent-turn', {
    threadId: 'thread-01',
    message: 'Save the first as boat.txt, then tell me where the second comes from',
    messages: [
      { role: 'user', text: 'Two names for a boat?' },
      { role: 'assistant', text: 'Albatross and Stella.' },
    ],
  });
  const { approvalToken } = membersOf(membersOf(membersOf(body).execution).permission);
  // The grant sends nothing but the token, yet it also runs `tell`. What was said earlier must
  // therefore come from what was kept of the first request.
  await post('/api/permissions/grant', { approvalToken });
  expect(asked).toHaveLength(2);
  // `asked[0]` is the call for the plan and `asked[1]` the one for the answer. Without the earlier
  // messages the model could not know that the second name is Stella.
  expect(JSON.stringify(asked[1])).toContain('Albatross and Stella.');
});

test('what waits can still be approved while the person is asked about one of several steps', async () => {
  const save = (path: string, content?: string) => ({
    action: 'create_workspace_file',
    input: { path, content },
  });
  // The second plan changes the time for ada.txt, but has no content for bob.txt and so comes with
  // a question.
  const { say, post, rootDir } = await startConversation(
    { steps: [save('ada.txt', 'Tea at four')] },
    {
      steps: [save('ada.txt', 'Tea at five'), save('bob.txt')],
      relationship: 'continue_pending',
      question: 'What should bob.txt say?',
    },
  );
  const { execution } = await say('Save "Tea at four" as ada.txt');
  const { approvalToken } = membersOf(membersOf(execution).permission);
  // The dot matches no line break but `\s+` does, so the notice about what waits stands first and
  // the question ends the message.
  expect(await say('At five, and make bob.txt, too')).toMatchObject({
    status: 'needs_input',
    assistantMessage: expect.stringMatching(/still as it was shown.*\s+What should bob.txt say\?$/),
  });
  // This token is from before the second message. It still stands for the text that was shown with
  // it, so the file says four and not five.
  const granted = await post('/api/permissions/grant', { approvalToken });
  expect(granted.body).toMatchObject({ execution: { ok: true } });
  expect(await readFile(join(rootDir, 'workspace', 'ada.txt'), 'utf8')).toBe('Tea at four');
});

test('the service knows every action that may be planned, and which of them write', () => {
  for (const action of PLANNABLE_ACTION_IDS.filter((id) => id !== 'unsupported')) {
    // The definitions may have something in front of `state_change`, the guides have the bare
    // word. An action without an effect counts as one that does not write.
    const writes = ACTION_DEFINITIONS.get(action)?.effect?.endsWith('state_change') === true;
    expect(ACTION_GUIDES.has(action), action).toBe(true);
    expect(ACTION_GUIDES.get(action)?.effect === 'state_change', action).toBe(writes);
  }
});

test('only actions that have an executor are offered', () => {
  const actions = ['direct_answer', 'get_current_time', 'send_email', 'list_jira_projects'] as const;
  const catalog = {
    plannerActionCatalog: () => actions.map((action) => ({ contractVersion: 1, action })),
  };
  const execute = async () => ({ ok: true });
  // One executor is listed by the action's id, the other by the executor's name, under which
  // `list_jira_projects` is found. `send_email` has neither and drops out; `direct_answer` stays
  // without one.
  const offered = runnableCatalog(catalog, () => ({
    get_current_time: execute,
    jira: execute,
  })).plannerActionCatalog();
  expect(offered.map(({ action }) => action)).toEqual([
    'direct_answer',
    'get_current_time',
    'list_jira_projects',
  ]);
});
