import { expect, test } from 'vitest';

import { answeredPlan } from '../../../../../services/hosted/ai/conversation-plan.ts';
import type { ExecuteAction } from './actions/action-executor.ts';
import { askingFirst } from './actions/asking-first.ts';
import { openTestCore } from './open-test-core.ts';

const answer = (text: string, data: object = {}) => ({
  result: { ok: true, acceptance: { accepted: true }, data: { answer: text, ...data } },
});

test('what the planner can answer itself is answered at once', async () => {
  const { say, service, told } = await openTestCore();
  service.reply('planConversationTurn', ({ facts }) => answeredPlan(facts, 'Air scatters blue light.'));
  expect(await say('Why is the sky blue?')).toMatchObject({
    ok: true,
    mode: 'chat',
    status: 'completed',
    assistantMessage: 'Air scatters blue light.',
    execution: { ok: true, action: 'direct_answer', presentation: 'conversation' },
  });
  expect(told('answerWithOpenAI')).toEqual([]);
});

test('everything else is asked for', async () => {
  const { say, plan, service, told } = await openTestCore();
  plan({ status: 'ready', action: 'direct_answer', details: { requires_current_data: true } });
  const sources = [{ title: 'News', url: 'https://news.example/' }];
  service.reply(
    'answerWithOpenAI',
    answer('It rains.', { sources, followUpSuggestions: ['And tomorrow?', ''] }),
  );
  expect(await say('How is the weather?')).toMatchObject({
    status: 'completed',
    assistantMessage: 'It rains.',
    execution: { sources, followUpSuggestions: ['And tomorrow?'] },
  });
  expect(told('answerWithOpenAI')).toMatchObject([
    { message: 'How is the weather?', requiresCurrentData: true },
  ]);
});

test('a task that lacks something is asked about, and goes on with the reply', async () => {
  const sent: unknown[] = [];
  const send: ExecuteAction = async ({ action, parameters }) => {
    sent.push(parameters);
    return { ok: true, action, message: 'Sent.', verified: true };
  };
  const { say, plan } = await openTestCore({ executors: { send_email: send } });
  const task = { recipient: 'ada@example.com', body: 'See you at noon.' };
  plan(
    { status: 'ready', action: 'send_email', task },
    {
      status: 'ready',
      action: 'send_email',
      task: { subject: 'Lunch' },
      details: { relationship: 'continue_pending' },
    },
  );
  expect(await say('Write to Ada that I come at noon')).toMatchObject({
    ok: true,
    status: 'needs_input',
    missingFields: ['subject'],
    pendingTask: { action: 'send_email', ...task, originalCommand: 'Write to Ada that I come at noon' },
    assistantMessage: expect.stringMatching(/\?$/),
  });
  expect(await say('Lunch')).toMatchObject({
    status: 'completed',
    assistantMessage: 'Sent.',
    pendingTask: null,
  });
  expect(sent).toMatchObject([{ ...task, subject: 'Lunch' }]);
});

test('what the agent cannot do it declines, in the words of the planner', async () => {
  const { say, plan } = await openTestCore();
  const details = { assistant_message: 'I have no hands.' };
  plan(
    { status: 'unsupported', action: 'unsupported', details },
    { status: 'ready', action: 'fold_laundry' },
  );
  const refused = { ok: false, status: 'blocked', execution: { ok: false, reason: 'unsupported' } };
  expect(await say('Fold the laundry')).toMatchObject({ ...refused, assistantMessage: 'I have no hands.' });
  expect(await say('Fold the laundry')).toMatchObject(refused);
});

test('a named site is opened where the user saved it', async () => {
  const visited: unknown[] = [];
  const browse: ExecuteAction = async ({ action, parameters }) => {
    visited.push(parameters.url_or_query);
    return { ok: true, action, message: 'Found three notes.', verified: true };
  };
  const { say, plan } = await openTestCore({ executors: { browser: browse } });
  plan({ status: 'needs_input', action: 'sandboxed_browser_steps', service: 'My Notes', effect: 'read' });
  const notes = { id: 'n', title: 'My Notes', domain: 'notes.example', source: 'saved_app', aliases: [] };
  const savedApps = [{ ...notes, url: 'https://notes.example/all' }];
  expect(await say('What is in my notes?', { savedApps })).toMatchObject({
    status: 'completed',
    assistantMessage: 'Found three notes.',
    planSteps: [{ title: 'Open My Notes', status: 'done' }],
  });
  expect(visited).toEqual(['https://notes.example/all']);
});

test('a page is opened in the browser of the user, and what is no address is searched for', async () => {
  const { say, plan } = await openTestCore();
  plan(
    { status: 'ready', action: 'open_url', task: { url_or_query: 'example.com/news' } },
    { status: 'ready', action: 'open_url', task: { url_or_query: 'red shoes' } },
    { status: 'ready', action: 'open_url', task: { url_or_query: 'file:///etc/passwd' } },
  );
  const opened = async () => (await say('Open it')).execution;
  expect(await opened()).toMatchObject({
    url: 'https://example.com/news',
    browserHandoff: { autoOpen: true },
  });
  expect(await opened()).toMatchObject({ url: 'https://www.google.com/search?q=red+shoes' });
  expect((await opened())?.url).toMatch(/^https:\/\/www\.google\.com\/search/);
});

test('a step that changes something waits for leave, and then does exactly what was shown', async () => {
  const written: unknown[] = [];
  const executors = {
    create_workspace_file: askingFirst(
      { hasPermissionGrant: (permission) => permissions.hasPermissionGrant(permission) },
      async ({ action, parameters }) => {
        written.push(parameters.content);
        return { ok: true, action, message: 'Saved.', verified: true };
      },
    ),
  };
  const { say, plan, permissions } = await openTestCore({ executors });
  const file = (content: string) =>
    ({ status: 'ready', action: 'create_workspace_file', task: { path: 'a.txt', content } }) as const;
  plan(file('Hello'), file('Something else'));

  const asked = await say('Save a greeting');
  const permission = { action: 'create_workspace_file', risk: 'state_change', domain: 'local' } as const;
  expect(asked).toMatchObject({
    ok: true,
    status: 'needs_input',
    execution: { reason: 'permission_required', permission },
  });
  expect(written).toEqual([]);

  await permissions.grantPermission(asked.execution!.permission!, { consumeOnUse: true });
  expect(await say('Save a greeting')).toMatchObject({ status: 'completed', assistantMessage: 'Saved.' });
  expect(written).toEqual(['Hello']);
  expect(await say('Save a greeting')).toMatchObject({ status: 'needs_input' });
  expect(written).toEqual(['Hello']);
});
