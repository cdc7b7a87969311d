import { expect, test } from 'vitest';
import type { AskTask } from '../../../contracts/ask/session.ts';
import { providerInputChoices, settledMessages } from './transcript.ts';

const taskOf = (execution: object, more?: Partial<AskTask>) =>
  ({
    id: 'chat',
    lastTurnId: 'turn',
    command: 'Do it',
    status: 'blocked',
    result: { execution },
    ...more,
  }) as AskTask;

function latest(task: AskTask, message = {}) {
  const messages = [{ role: 'assistant', text: 'Said.', ...message }] as const;
  const thread = { threadId: 'chat', startedAt: '', messages, task, draft: '', queue: [], chatKey: '' };
  const [answer] = settledMessages({
    thread,
    viewId: 'page',
    agentName: '',
    pageTitle: '',
    creditActions: [],
  });
  return [answer?.text, ...(answer?.actions ?? []).map(({ label }) => label)];
}

test('a file that was made can be opened', () => {
  const made = taskOf({ ok: true, path: '/a/list', bytes: 4 }, { status: 'completed' });
  expect(latest(made, { writtenFile: '/a/list' })).toEqual(['Said.', 'Open', 'Show in folder']);
});

const signIn = { ok: false, needsLogin: true, loginService: 'Notes', url: 'https://notes.example/oauth' };
const phase = (phase: 'waiting' | 'connected' | 'failed') => ({ authorization: { phase } });

test.each([
  [taskOf({ ok: false, retryable: true }), ['Said.', 'Retry']],
  [taskOf({ ok: false, retryable: true, outcomeUnknown: true }), ['Said.']],
  [
    taskOf({
      ok: false,
      needsUserInput: true,
      nextActions: [{ label: 'Replace it', command: 'Replace it' }],
    }),
    ['Said.', 'Replace it'],
  ],
  [
    taskOf({ ok: false, reason: 'provider_connection_required', providerLabel: 'Notes' }),
    ['I need access to Notes to continue.', 'Connect Notes'],
  ],
  [
    taskOf({ ok: false, reason: 'jira_credential_required' }),
    [expect.stringContaining('“Connect Jira” below'), 'Connect Jira'],
  ],
  [
    taskOf({ ...signIn, externalLogin: true }),
    [
      expect.stringMatching(/^Said\.\n\nChoose “Authorize Notes” below to open auth/),
      'Authorize Notes',
      'I’ve authorized',
    ],
  ],
  // Google's address would serve once: the button asks for one when it is pressed.
  [taskOf({ ...signIn, requiredPermissions: ['gmail'] }), ['Said.', 'Authorize Notes', 'I’ve authorized']],
  [
    taskOf(signIn),
    [
      expect.stringMatching(/^Choose “Authorize Notes”.*“Continue request”\.$/),
      'Authorize Notes',
      'Continue request',
    ],
  ],
  [
    taskOf({ ...signIn, reason: 'browser_login_required', message: 'Sign in yourself.' }),
    ['Sign in yourself.', 'Sign in to Notes', 'I’ve signed in'],
  ],
  [
    taskOf(signIn, phase('waiting')),
    [expect.stringMatching(/^Waiting for Notes/), 'Check and continue', 'Open authorization again'],
  ],
  [taskOf(signIn, phase('connected')), [expect.stringMatching(/^Notes connected/), 'Continue request']],
  [
    taskOf(signIn, phase('failed')),
    [expect.stringMatching(/wasn’t completed/), 'Try authorization again', 'Continue request'],
  ],
  [taskOf(signIn, { status: 'working' }), ['Said.']],
])('the latest answer says and offers what its result asks for (%#)', (task, shown) =>
  expect(latest(task)).toEqual(shown),
);

const waiting = { ok: false, reason: 'permission_required', permission: { approvalToken: 't' } };

test.each([
  ['as it was left', taskOf({ ok: true }, { status: 'completed' })],
  ['saved with what waits in it', taskOf(waiting, { status: 'needs_input' })],
])(
  'a question that something else was asked after is asked once, where it stood, in a task %s',
  (_, task) => {
    const asking = {
      role: 'assistant',
      text: 'Save it?',
      askedStep: { command: 'Save it', execution: waiting },
    } as const;
    const said = { role: 'assistant', text: 'Noon.' } as const;
    const messages = [asking, { role: 'user', text: 'What time is it?' } as const, said];
    const thread = { threadId: 'chat', startedAt: '', messages, task, draft: '', queue: [], chatKey: '' };
    const [asked, , latest] = settledMessages({
      thread,
      viewId: 'page',
      agentName: '',
      pageTitle: '',
      creditActions: [],
    });
    const owner = { id: 'chat', command: 'Save it', result: { execution: waiting } };
    expect(asked?.approvalOwner?.task).toMatchObject(owner);
    expect(latest?.approvalOwner).toBeNull();
  },
);

const choice = (value: string) => ({ value, label: value, description: '' });

test.each([
  [[choice('a'), choice('b')], true],
  [[choice('a')], false],
  [[choice('a'), choice('a')], false],
  [[choice('a'), choice('b'), { value: 'c', label: 'c' }], false],
])('the choices %j of a connected app are offered: %s', (choices, isOffered) => {
  const task = taskOf({
    source: 'connected_provider',
    needsUserInput: true,
    inputChoices: { field: 'blog', choices },
  });
  expect(providerInputChoices(task) !== null).toBe(isOffered);
});
