import { expect, test } from 'vitest';

import type { TaskExecution } from '#shared/turns/execution.ts';
import type { ProposalState } from '#shared/turns/proposal.ts';
import { CONTINUE_AFTER_CONNECTING } from '#shared/turns/request.ts';
import type { ConversationMessage } from '../../../../contracts/tasks/conversation/conversation.ts';
import type { TaskResult } from '../../../../contracts/tasks/task-turn.ts';
import { approvalPreviewUnavailable } from '../../../../page/results/approval-preview.ts';
import { VIEW_AUTOMATIONS } from '../../../../page/results/recovery-actions.ts';
import { writtenFileActions } from '../../answers/actions/written-file-actions.ts';
import { askedStepOfCard } from '../../answers/approvals/pending-approval.ts';
import { proposals, withDecisions } from '../../answers/approvals/proposals.ts';
import { savedConversation } from '../../conversation/messages/saved-conversation.ts';
import { normalizeRestoredConversationHistory } from './restored-conversation.ts';
import { buildRestoredConversationMessages } from './restored-messages.ts';

test('every answer goes on offering the file that it has written', () => {
  const execution = (path: string) => ({ ok: true, path, bytes: 3 });
  const answer = (path: string) => ({
    role: 'assistant',
    text: `Created ${path}.`,
    actions: writtenFileActions(execution(path)),
  });
  const answers = [answer('a.txt'), answer('b.txt')];
  const shown = [{ role: 'user', text: 'Two files' }, ...answers];
  const result = { status: 'completed', execution: execution('b.txt') };
  expect(restoredActions(shown, result).slice(1)).toEqual(answers.map((message) => message.actions));
});

test('every answer whose step still waits goes on asking, whatever was said after it', () => {
  const ask = (approvalToken: string, state: ProposalState) => {
    proposals.hear({ approvalToken, state, threadId: 'task', turnId: '', privateSession: false, note: '' });
    const permission = { approvalToken };
    const card = { action: 'grant_permission' as const, command: 'Save it', permission, approvalPreview: {} };
    return { role: 'assistant', text: `Review ${approvalToken}.`, actions: [card] };
  };
  const [first, second, refused] = [ask('first', 'waits'), ask('second', 'waits'), ask('third', 'refused')];
  const aside = { role: 'assistant', text: 'Santiago.' };
  const question = { role: 'user', text: 'And?' };
  const waiting = { status: 'needs_input', execution: askedStepOfCard(second.actions)?.execution };
  const shown = [question, first, question, refused, question, second];
  const cards = [[], first.actions, [], [], [], second.actions];
  expect(restoredActions(shown, waiting)).toEqual(cards);
  // Also where the last answer has nothing to do with the task's result.
  expect(restoredActions([...shown, aside], waiting)).toEqual([...cards, []]);
  expect(restoredActions([...shown, question], { status: 'working' })).toEqual([...cards, []]);
  // A saved result that has lost a part of the proposal doesn't offer to ask for it anew.
  const lost = { ...waiting, execution: { ...waiting.execution, approvalPreview: { unavailable: true } } };
  expect(restoredActions(shown, lost)).toEqual(cards);
});

test('a question goes on offering what can be answered', () => {
  const nextActions = [{ label: 'Yes, replace it', command: 'Yes, replace it', risk: 'draft' }];
  const execution = { ok: false, reason: 'workspace_file_exists', needsUserInput: true, nextActions };
  const shown = [
    { role: 'user', text: 'Save it' },
    { role: 'assistant', text: 'Replace it?' },
  ];
  expect(restoredActions(shown, { status: 'needs_input', execution })).toEqual([[], nextActions]);
  // The same of what a failure has left to do.
  const stopped = { ok: false, reason: 'gmail_rate_limited', nextActions };
  const [, offered] = restoredActions(shown, { status: 'blocked', execution: stopped });
  expect(offered).toEqual(expect.arrayContaining(nextActions));
  // Another window has answered it, and works on that.
  const answered = [...shown, { role: 'user', text: 'Yes' }];
  const signIn = { ok: false, needsLogin: true, needsUserInput: true, loginService: 'Google Calendar' };
  for (const asked of [execution, signIn])
    expect(restoredActions(answered, { status: 'working', execution: asked })).toEqual([[], [], []]);
});

test('steps that are still to be shown can be recorded, and are not asked for in words', () => {
  const execution = { ok: false, reason: 'workflow_recording_required', needsUserInput: true };
  const result = { status: 'needs_input', execution, pendingTask: { action: 'user_steps' } };
  const [offered] = restoredActions([{ role: 'assistant', text: 'Open the website.' }], result);
  expect(offered).toMatchObject([{ action: 'start_workflow_recording' }]);
});

test('an automation that was tested can still be saved by whoever comes back to its task', () => {
  const shown = [
    { role: 'user', text: 'Greeting' },
    { role: 'assistant', text: 'Written.' },
  ];
  const tested = (authoringDraftId: string | null) => {
    const run = { workflow: { authoringDraftId } };
    const execution = { ok: true, action: 'composed_workflow', run } as unknown as TaskExecution;
    return restoredActions(shown, { status: 'completed', execution })[1];
  };
  expect(tested('d1')).toMatchObject([{ action: 'save_task_as_workflow' }]);
  expect(tested(null)).toEqual([]);
});

test('each question that failed can be asked again, until it was', () => {
  const actions = (command: string) => [{ label: 'Retry', command, primary: true }];
  const failed = (text: string) => [
    { role: 'user', text },
    { role: 'assistant', text: 'It failed.', actions: actions(text) },
  ];
  const shown = [...failed('One'), ...failed('Two'), { role: 'user', text: 'One' }];
  const done = { role: 'assistant', text: 'Done.' };
  const result = { status: 'completed', execution: { ok: true, action: 'read_page' } };
  expect(restoredActions([...shown, done], result)).toEqual([[], [], [], actions('Two'), [], []]);
  // The last one, too, when it never came as far as the agent.
  const execution = { ok: false, reason: 'hosted_access_unavailable', retryable: true };
  expect(restoredActions(failed('One'), { status: 'needs_input', execution })).toEqual([[], actions('One')]);
});

test('what came of a recording does not take over what the answer before it offers', () => {
  const shown = [
    { role: 'user', text: 'Order tea' },
    { role: 'assistant', text: 'It failed.' },
    { role: 'assistant', text: 'Saved “Tea” to Automations.', actions: [VIEW_AUTOMATIONS] },
  ];
  const nextActions = [{ label: 'Order the rest', command: 'Order the rest', risk: 'draft' }];
  const execution = { ok: false, reason: 'gmail_rate_limited', nextActions };
  const result = { status: 'blocked', assistantMessage: 'It failed.', execution };
  const [, failed, saved] = restoredActions(shown, result);
  expect([failed, saved]).toEqual([expect.arrayContaining(nextActions), [VIEW_AUTOMATIONS]]);
});

test('a request goes on offering its connection, until it has gone on with it', () => {
  const card = { label: 'Connect WordPress', action: 'connect_service', command: 'Publish it' };
  const shown = [
    { role: 'user', text: 'Publish it' },
    { role: 'assistant', text: 'Connect the blog.', actions: [card] },
    { role: 'user', text: 'How long is a good title?' },
    { role: 'assistant', text: 'Short.' },
  ];
  const result = { status: 'completed', execution: { ok: true, action: 'read_page' } };
  expect(restoredActions(shown, result)).toEqual([[], [card], [], []]);
  const goneOn = [...shown, { role: 'user', text: CONTINUE_AFTER_CONNECTING }];
  expect(restoredActions(goneOn, result).flat()).toEqual([]);
});

test('a request that waits for a sign-in is offered until it has gone on, also when that ends after it was shown again', () => {
  const done = { label: 'I’ve authorized', continuation: 'login_complete', command: 'Mail Bob' };
  const asked = { role: 'assistant', text: 'Sign in.', actions: [done], turnId: 'one', signIns: ['one'] };
  const shown = [{ role: 'user', text: 'Mail Bob' }, asked, { role: 'user', text: 'The time?' }];
  const [, again] = restored(shown, { status: 'working' });
  expect(again).toMatchObject({
    actions: [{ label: 'Retry', continuation: 'login_complete', command: 'Mail Bob' }],
    options: { turnId: 'one', signIns: ['one'] },
  });
  const answered = [...shown, { role: 'assistant', text: 'Noon.' }];
  const after = (signIns: readonly string[]) =>
    restoredActions(answered, { status: 'completed', serverState: { signIns } })[1];
  expect(after(['one'])).toEqual(again?.actions);
  expect(after([])).toEqual([]);
  // A step that was approved late, after the last turn.
  const execution = { ok: false, nextActions: [done] };
  const late = { status: 'blocked', execution, serverState: { turnId: 'one', signIns: ['one'] } };
  expect(restored(answered, late).at(-1)?.options).toMatchObject({ turnId: 'one', signIns: ['one'] });
});

test('every invitation that was sent goes on showing when it is and where to join', () => {
  const calendarEvent = { title: 'Tea', meetingUrl: 'https://meet.google.com/abc-defg-hij' };
  const shown = [
    { role: 'assistant', text: 'Sent.', calendarEvent },
    { role: 'user', text: 'Thanks' },
    { role: 'assistant', text: 'You are welcome.' },
  ];
  const [sent, , last] = restored(shown, { status: 'completed' });
  expect([sent?.options, last?.options]).toMatchObject([{ calendarEvent }, {}]);
  expect(last?.options).not.toHaveProperty('calendarEvent');
});

/** What each message offers after it was saved and shown again. */
const restoredActions = (shown: readonly object[], result: object) =>
  restored(shown, result).map(({ actions }) => actions);

function restored(shown: readonly object[], result: object) {
  const saved = savedConversation(shown as ConversationMessage[]);
  const texts = {
    redactSensitiveTaskText: String,
    resultConversationMessage: ({ assistantMessage }: TaskResult) => assistantMessage ?? '',
  };
  const messages = normalizeRestoredConversationHistory(saved, '', result as TaskResult, null, texts);
  const page = {
    conversation: {
      ...texts,
      buildConversationMessage: (_: string, __: string, actions: unknown = [], options: unknown = {}) => ({
        actions,
        options,
      }),
    },
    resultFormat: {
      formatMovieResponseForDisplay: (_: unknown, text: string) => text,
      isTypedActionRetryResult: () => false,
      answerActionsForExecution: ({ executableCommand, permission, approvalPreview, run }: TaskExecution) => [
        ...(run ? [{ action: 'save_task_as_workflow' }] : []),
        approvalPreviewUnavailable(approvalPreview)
          ? { label: 'Request fresh review', command: executableCommand }
          : { action: 'grant_permission', command: executableCommand, permission, approvalPreview },
      ],
    },
  } as never;
  const built = buildRestoredConversationMessages(page, {
    messages: withDecisions(messages),
    result: result as TaskResult,
    savedCommand: '',
    command: '',
    lastRequest: 'Save it',
    title: '',
  });
  return built as unknown as { actions: unknown; options: object }[];
}
