import { expect, test } from 'vitest';
import type {
  ConversationMessage,
  MessageAction,
  MessageBuilderSources,
  MessageOptions,
} from '../../contracts/tasks/conversation/conversation.ts';
import { isLongAnswer } from './is-long-answer.ts';
import { createMessageBuilder } from './message-builder.ts';

function answer(
  text: string,
  options: MessageOptions = {},
  actions: readonly MessageAction[] = [],
  sources: Partial<MessageBuilderSources> = {},
) {
  const build = createMessageBuilder({
    nextMessageId: () => 'msg-1',
    agentNameForExecution: () => 'Orvanta Agent',
    chartmogulResultExecution: () => null,
    isRestoringTaskHistory: () => false,
    hasStreamedTask: () => false,
    ...sources,
  });
  return build('assistant', text, actions, options);
}

const long = 'a'.repeat(560);

const invitingRun = {
  status: 'completed',
  stepRuns: [{ skillId: 'google.calendar.invite', output: { status: 'sent', title: 'Tea' } }],
};

test.each<[string, Partial<ConversationMessage>, ConversationMessage]>([
  ['a long one unrolls', { progressivelyReveal: true }, answer(long)],
  ['a shorter one does not', { progressivelyReveal: false }, answer(long.slice(1))],
  [
    'nor one that was streamed',
    { progressivelyReveal: false },
    answer(long, {}, [], { hasStreamedTask: () => true }),
  ],
  [
    'nor one from history',
    { progressivelyReveal: false },
    answer(long, {}, [], { isRestoringTaskHistory: () => true }),
  ],
  [
    'one that waits for input is neither copied nor printed',
    { suppressCopy: true, pdfExportable: false },
    answer('?', { status: 'needs_input', pdfExportable: true }),
  ],
  [
    'a completed one can be printed',
    { pdfExportable: true, downloadPdf: false, pdfSource: 'self' },
    answer('Done', { status: 'completed' }),
  ],
  [
    'one of an automation that only invites shows what was sent',
    { calendarEvent: { status: 'sent', title: 'Tea' } },
    answer('Sent', { execution: { run: invitingRun } }),
  ],
  [
    'one that hands over a PDF prints the one before it',
    { pdfExportable: false, downloadPdf: true, pdfSource: 'previous', isPdfAsked: true },
    answer('Here', { status: 'completed', execution: { action: 'export_conversation_pdf' } }),
  ],
  [
    'one that was wanted as a PDF, too, is printed itself',
    { pdfExportable: true, downloadPdf: true, pdfSource: 'self', isPdfAsked: true },
    answer('It rains.', { status: 'completed', execution: { action: 'task_plan', pdfSource: 'self' } }),
  ],
  [
    'one that needs a sign-in shows its code',
    { deviceAuthorization: { userCode: 'AB12-CD34' } },
    answer('Sign in', { execution: { needsLogin: true, userCode: 'AB12-CD34' } }),
  ],
  [
    'any other code is not shown',
    { deviceAuthorization: undefined },
    answer('Sign in', { execution: { needsLogin: true, userCode: 'ab12-cd34' } }),
  ],
  [
    'a website to be taught shows how',
    { content: { kind: 'teaching-guide', preserveCurrentPage: false } },
    answer('Show me', { execution: { reason: 'workflow_recording_required' } }),
  ],
])('answers: %s', (_what, expected, message) => expect(message).toMatchObject(expected));

test('an answer offers two suggestions of its result before its own actions, none of them twice', () => {
  const followUpSuggestions = [' Open it ', '', 'open mail', 'a third'];
  const mail: MessageAction = { label: 'Open Mail', action: 'open_site' };
  const { actions } = answer('Done', { execution: { followUpSuggestions } }, [mail, mail, { label: '' }]);
  expect(actions).toEqual([{ label: 'Open it', command: 'Open it', suggestion: true }, mail]);
});

test('a blocked answer keeps only what helps it on', () => {
  const recover: MessageAction = { label: 'Reconnect', action: 'connect_service' };
  const execution = { ok: false, followUpSuggestions: ['Again'] };
  const given = [recover, { label: 'Retry', command: 'retry' }];
  expect(answer('No', { execution }, given).actions).toEqual([recover]);
});

test.each([
  ['a thousand letters', 'a'.repeat(1000), true],
  ['fewer', 'a'.repeat(999), false],
  ['a long address', `[a](https://site.test/${'a'.repeat(1000)})`, false],
  ['160 words', 'a '.repeat(160), true],
  ['a report with a table', `# a\n## b\n|a|\n|b|\n${'a'.repeat(500)}`, true],
])('worth a document: %s', (_what, text, isLong) => expect(isLongAnswer(text)).toBe(isLong));
