import { expect, test } from 'vitest';

import { compactTextHistory } from '#shared/policy/context/compact-history.ts';
import { parsePlannedTurn } from '#shared/turns/plan.ts';
import { DISCARDED, type ProposalStanding, TOLD_AS_DONE, TOLD_AS_WAITING } from '#shared/turns/proposal.ts';
import { openTestPolicy } from '../../hosted/policy/open-test-policy.ts';
import { createActionPrompts } from '../../planner/action-prompts.ts';
import { conversationSourceAt, orderedAssistantSources } from './assistant-sources.ts';
import { getCurrentTime } from './current-time.ts';
import { questionNumber, withDecidedProposals } from './decided-proposals.ts';
import { withDecidedRuns } from './decided-runs.ts';
import {
  mergePlannedPendingTask,
  normalizePendingTaskRelationship,
  normalizePlannedTurn,
} from './pending-task.ts';
import { sanitizeConversationMessages } from './sanitize-conversation.ts';
import { contentInShort } from './shown-proposals.ts';
import { toldPendingTask, withWaitingSteps } from './waiting-tasks.ts';

const budget = () => ({ messages: 3, textChars: 26, sources: 2, actions: 1 });

test('the planner is told the latest words, their good sources and nothing secret', () => {
  const sources = [
    { url: 'http://plain.test' },
    { title: '', url: 'https://www.shop.test' },
    { title: 'Third', url: 'https://third.test' },
  ];
  const messages = [
    { role: 'user', text: 'dropped by the limit' },
    { role: 'system', text: 'no' },
    { role: 'user', text: ' secret talk and some more of it ', sources },
    { role: 'assistant', text: 'Look', sources, actions: [{ command: 'Buy secret' }, { command: 'More' }] },
  ];
  const redact = (value: unknown) => String(value ?? '').replace('secret', '***');
  expect(sanitizeConversationMessages(messages, budget, redact)).toEqual([
    { role: 'user', text: '*** talk and some more of it' },
    {
      role: 'assistant',
      text: 'Look',
      sources: [{ title: 'www.shop.test', url: 'https://www.shop.test/' }],
      actions: [{ label: 'Buy ***', command: 'Buy ***' }],
    },
  ]);
});

test('the planner is told whole what was decided, or not at all, and the newest however long it is', () => {
  const letter = (body: string) => {
    const approvalPreview = {
      kind: 'email_messages',
      messages: [{ recipient: 'bob', body, messageId: '1' }],
    };
    return { role: 'assistant', text: 'Review', decision: { text: 'Approved', shown: { approvalPreview } } };
  };
  const roomy = () => ({ ...budget(), messages: 9, textChars: 600 });
  const said = [
    letter('Older'),
    letter('Long '.repeat(1300)),
    letter('Newest '.repeat(900)),
    { role: 'user', text: 'Again' },
  ];
  expect(sanitizeConversationMessages(said, roomy).map(({ text }) => text)).toEqual([
    'Review\nShown for approval: [{"recipient":"bob","body":"Older"}]',
    'Review',
    `Review\nShown for approval: [{"recipient":"bob","body":"${'Newest '.repeat(900)}"}]`,
    'Again',
  ]);
});

const EDIT = { edit_type: 'append_text', find_text: null, replacement_text: 'Bring a salad.' };
const TEXT = { label: 'Text', value: 'Bring a salad.' };
const SEND = { method: 'POST', path: '/messages/send', body: { raw: 'QnJpbmcgYSBzYWxhZC4' } };
test.each([
  [
    'into a document',
    [EDIT],
    { kind: 'google_doc_edit', edits: [{ ...EDIT, replacement_html: '<p>Bring…' }] },
  ],
  [
    'into a file, with what it took out',
    { text: 'Milk', changes: '@@ 1 @@\n Milk\n-Tea' },
    { kind: 'text_file', name: 'a.txt', text: 'Milk', changes: '@@ 1 @@\n Milk\n-Tea' },
  ],
  ['to somebody, in words', [TEXT], { fields: [TEXT], requests: [SEND] }],
  [
    'in place of something else',
    [TEXT, { label: 'Before this', value: '{"text":"Bring a cake."}' }],
    { fields: [TEXT], before: ['{"text":"Bring a cake."}'] },
  ],
])(
  'the planner is told what was to be written %s, also once it was discarded',
  (_where, told, approvalPreview) => {
    const message = { role: 'assistant', text: 'Review', decision: { shown: { approvalPreview } } };
    const text = `Review\nShown for approval: ${JSON.stringify(told)}`;
    expect(sanitizeConversationMessages([message], budget)).toEqual([{ role: 'assistant', text }]);
  },
);

test('after many exchanges the AI is still told the text that the new request is about', () => {
  const dishes = ['Curry', ...Array.from({ length: 14 }, (_, at) => `Soup ${at}`)];
  const said = dishes.flatMap((dish) => [
    { role: 'user', text: `And ${dish}?` },
    { role: 'assistant', text: `${dish}: stir it.` },
  ]);
  const roomy = () => ({ ...budget(), messages: 20 });
  const told = sanitizeConversationMessages(said, roomy, undefined, 'Save the curry as a file');
  expect([told.length, told[1]?.text]).toEqual([20, 'Curry: stir it.']);
});

test('without a conversation no budget is needed', () => {
  const unavailable = () => {
    throw new Error('unavailable');
  };
  expect(sanitizeConversationMessages(undefined, unavailable)).toEqual([]);
});

test('"the second one" is the source that the last answer showed under that number', () => {
  const text = [
    'I found:',
    '1. **First shop** — https://first.test/a.',
    '2) No address here',
    ' 3. [Third](https://third.test/x)',
    '4.',
    'https://fourth.test - cheap',
  ].join('\n');
  const older = { role: 'assistant', text: '', sources: [{ title: 'Old', url: 'https://old.test' }] };
  const conversation = [older, { role: 'assistant', text }, { role: 'user', text: '1. https://mine.test' }];
  expect(orderedAssistantSources(conversation)).toEqual([
    { index: 1, title: 'First shop', url: 'https://first.test/a' },
    { index: 3, title: 'Third', url: 'https://third.test/x' },
    { index: 4, title: 'fourth.test', url: 'https://fourth.test/' },
  ]);
  expect(conversationSourceAt(conversation, '3')?.title).toBe('Third');
  expect([0, 1.5, 2, 'two', null].map((number) => conversationSourceAt(conversation, number))).toEqual(
    Array(5).fill(null),
  );

  const attached = [{ url: 'https://jo:pw@bad.test' }, { label: 'Good', url: 'https://good.test' }];
  expect(orderedAssistantSources([{ role: 'assistant', text, sources: attached }])).toEqual([
    { index: 2, title: 'Good', url: 'https://good.test/' },
  ]);
});

const email = { action: 'send_email' as const, recipient: 'jo@shop.test', subject: 'Hi', body: 'Hello' };
const continued = (task: object) => parsePlannedTurn({ relationship: 'continue_pending', task });

test('a plan goes on only with a task that waits', () => {
  const planned = { ...continued({}), use_evidence_cache: true };
  expect(normalizePendingTaskRelationship(planned, null)).toMatchObject({
    relationship: 'new_task',
    use_evidence_cache: false,
  });
  expect(normalizePendingTaskRelationship(planned, email)).toBe(planned);
});

test('a follow-up goes into the task that waits for it', () => {
  const planned = continued({ action: 'send_email', subject: 'New', body: '', recipient: null });
  expect(mergePlannedPendingTask(email, planned)).toEqual({
    field: 'subject',
    changedFields: ['subject'],
    task: { ...email, subject: 'New' },
  });
  expect(mergePlannedPendingTask(email, { ...planned, relationship: 'new_task' })).toBeNull();
  expect(mergePlannedPendingTask(email, continued({ action: 'open_url' }))).toBeNull();
  expect(mergePlannedPendingTask(null, continued({}))).toBeNull();
});

test('a text that is only given another name stays the same text', () => {
  const action = 'publish_wordpress_document';
  const source = { title: 'Kite', body: 'It flies.', answer: 'It flies.', document: { id: 'a' } };
  const merge = (planned: object) =>
    mergePlannedPendingTask({ action, source }, continued({ action, source: planned }))?.task.source;
  expect(merge({ title: 'Owl' })).toEqual({ title: 'Owl', body: 'It flies.' });
  expect(merge({ ...source, title: 'Owl' })).toEqual({ title: 'Owl', body: 'It flies.' });
  expect(merge({ body: 'It sleeps.' })).toEqual({ title: 'Kite', body: 'It sleeps.' });
  expect(merge({ title: 'Kite', body: 'It flies.' })).toBe(source);
});

test('a bare reply answers the one question that was asked', () => {
  const pending = { ...email, subject: ' ' };
  const planned = continued({ action: 'send_email' });
  expect(mergePlannedPendingTask(pending, planned, ' Hello ')).toMatchObject({
    field: 'subject',
    task: { subject: 'Hello' },
  });
  for (const nothingNew of [' ', 'Yes please'])
    expect(mergePlannedPendingTask(pending, planned, nothingNew)).toMatchObject({ changedFields: [] });
  const emptier = { ...pending, body: '' };
  expect(mergePlannedPendingTask(emptier, planned, 'Hello')?.changedFields).toEqual([]);
});

test('a plan that lacks something becomes a question', () => {
  const prompts = createActionPrompts(openTestPolicy());
  const question = prompts.promptForActionFields('send_email', ['subject']);
  const incomplete = {
    status: 'ready' as const,
    action: 'send_email' as const,
    task: { ...email, action: '' as const, subject: '' },
  };
  expect(normalizePlannedTurn(incomplete, prompts)).toMatchObject({
    status: 'needs_input',
    task: { action: 'send_email' },
    missing_fields: ['subject'],
    assistant_message: question,
  });
  const asking = { ...incomplete, status: 'needs_input' as const, assistant_message: 'What about?' };
  expect(normalizePlannedTurn(asking, prompts).assistant_message).toBe('What about?');
  const related = { ...incomplete, relationship: 'related_request' as const };
  expect(normalizePlannedTurn(related, prompts)).toBe(related);
});

test('an invitation is asked for in one go and ready as soon as it is whole', () => {
  const prompts = { promptForActionFields: (_: unknown, fields: readonly string[]) => fields.join('+') };
  const invitation = {
    status: 'needs_input' as const,
    action: 'send_calendar_invite' as const,
    assistant_message: 'When?',
  };
  const asked = normalizePlannedTurn({ ...invitation, task: {} }, prompts);
  expect(asked.assistant_message).toContain('+');
  const missing = asked.missing_fields ?? [];
  const task = Object.fromEntries(missing.map((field) => [field, 'given']));
  expect(normalizePlannedTurn({ ...invitation, task }, prompts)).toMatchObject({
    status: 'ready',
    missing_fields: [],
  });
});

test('the time is told in a zone that exists', () => {
  const noon = new Date('2026-06-01T12:00:00Z');
  expect(getCurrentTime({ timeZone: ' Asia/Tokyo ' }, noon)).toEqual({
    ok: true,
    action: 'get_current_time',
    message: expect.stringMatching(/^The current time is Monday, June 1, 2026 at 9:00:00.PM GMT\+9\.$/),
    timeZone: 'Asia/Tokyo',
    timestamp: '2026-06-01T12:00:00.000Z',
  });
  expect(getCurrentTime({ timeZone: 'Asia/Nowhere' }).timeZone).toBe(getCurrentTime().timeZone);
});

test('what became of a step is told with the question that led to it', () => {
  const subject = { what: 'Press “Order”', where: 'shop', toWhom: [] };
  const told = (texts: string[], question: number | undefined, newest: number, ...others: object[]) =>
    withDecidedProposals(
      texts.map((text, at) => ({ role: at % 2 ? 'assistant' : 'user', text })),
      [{ state: 'done', question, subject }, ...others] as unknown as ProposalStanding[],
      newest,
      () => 20,
    ).map(({ text }) => text);
  const done = 'The person approved this, and it was done: Press “Order”, shop.';
  const texts = ['Order it', 'Ordered', 'Delete it', 'Review the deletion', 'Now?'];
  expect(told(texts, 1, 3)).toEqual(['Order it', 'Ordered', done, ...texts.slice(2)]);
  // The beginning is no longer told.
  expect(told(texts, 1, 9)).toEqual([done, ...texts]);
  // Nobody knows what led to it.
  expect(told(texts, undefined, 3)).toEqual([...texts.slice(0, 4), done, 'Now?']);
  // A page may leave out the newest question.
  expect(told(texts.slice(0, 4), 1, 3)).toEqual(['Order it', 'Ordered', done, ...texts.slice(2, 4)]);
  // What was done stays done when the same is proposed again, and a no to the same holds no longer.
  expect(told(texts, 1, 3, { state: 'refused', question: 2, subject })).toContain(done);
  const refusal = { state: 'refused', question: 2, subject: { ...subject, toWhom: ['Kim', 'Bo'] } };
  const refused = 'The person refused this, and it was not done: Press “Order”, shop, to Kim, Bo.';
  expect(told(texts, 1, 3, refusal)).toContain(refused);
  expect(told(texts, 1, 3, refusal, { ...refusal, state: 'waits' })).not.toContain(refused);
  const replaced = { ...refusal, state: 'replaced' };
  expect(told(texts, 1, 3, replaced).join()).toContain('left it out: Press “Order”, shop, to Kim, Bo.');
  expect(told(texts, 1, 4, replaced, { ...refusal, question: 3 }).join()).not.toContain('left it out');
  // A later message may have asked for another one that only looks the same.
  expect(told(texts, 1, 4, refusal, { ...refusal, question: 4, state: 'done' })).toContain(refused);
  const numbers = (isNew?: boolean) =>
    [texts, texts.slice(0, 4)].map((said) =>
      questionNumber(
        said.map((text, at) => ({ role: at % 2 ? 'assistant' : 'user', text })),
        isNew,
      ),
    );
  expect(numbers()).toEqual([3, 3]);
  // A retry belongs to the question that it tries again.
  expect(numbers(false)).toEqual([3, 2]);
});

test('what was done stays known in a conversation of any length, which stays within its limit', () => {
  const newest = 40;
  const most = 20;
  const said = Array.from({ length: most }, (_, at) => ({
    role: at % 2 ? ('user' as const) : ('assistant' as const),
    text: `Message ${at}`,
  }));
  const step = (state: string, question: number) => ({
    state,
    question,
    subject: { what: `Step ${question}`, where: 'Mail', toWhom: [] },
  });
  const refusals = [33, 34, 36, 38].map((question) => step('refused', question));
  const before = [step('done', 1), step('refused', 2), step('done', 3), step('unknown', 4), step('done', 32)];
  const decided = [...before, ...refusals];
  const told = withDecidedProposals(said, decided as unknown as ProposalStanding[], newest, () => most);
  expect(told).toHaveLength(most);
  const doneFirst = [1, 3, 32].map((question) => `${TOLD_AS_DONE}: Step ${question}, Mail.`);
  expect(told[0]?.text.split('\n')).toEqual(expect.arrayContaining(doneFirst.slice(0, 2)));
  expect(told.map(({ text }) => text).join('\n')).toContain(doneFirst[2]);
  // Asked for once more, it might be done twice.
  expect(told[0]?.text).toMatch(/nobody knows whether it was done.*: Step 4, Mail\./);
  expect(told.at(-1)).toEqual(said.at(-1));
});

test('however many reviews a request has led to, the AI is told it with what is asked next', () => {
  const reviews = Array.from({ length: 30 }, (_, at) => ({ role: 'assistant', text: `Delete note ${at}?` }));
  const asked = ['Delete my notes about cakes', 'Do the rest, too', 'Go on'];
  const said = asked.flatMap((text) => [{ role: 'user', text }, ...reviews]).slice(0, -reviews.length);
  const decided = reviews.map((_, at) => ({
    state: 'done',
    question: 1 + (at % 2),
    subject: { what: `Delete note ${at}`, where: 'Notes', toWhom: [] },
  }));
  const roomy = () => ({ ...budget(), messages: 20 });
  const told = withDecidedProposals(
    sanitizeConversationMessages(said, roomy),
    decided as unknown as ProposalStanding[],
    asked.length,
    () => 20,
  );
  const requestsIn = (messages: readonly { role: string; text: string }[]) =>
    messages.filter(({ role }) => role === 'user').map(({ text }) => text);
  expect([told.length, requestsIn(told)]).toEqual([20, asked]);
  // Whoever carries a step out is told less.
  expect(requestsIn(compactTextHistory(told, { messages: 6, textChars: 99 }))).toEqual(asked.slice(1));
});

test('of two like steps the AI knows which was refused, however much was decided since', () => {
  const note = (state: string, question: number, title: string) => ({
    state,
    question,
    subject: { what: 'Add note', where: 'Example', toWhom: [] },
    about: contentInShort({ fields: [{ label: 'Title', value: title }] }),
  });
  const later = [2, 3, 4, 5, 6].map((question) => note('done', question, `Later ${question}`));
  const decided = [note('refused', 1, 'Music'), note('done', 1, 'Cake'), ...later];
  const told = withDecidedProposals([], decided as unknown as ProposalStanding[], 9, () => 20)[0]?.text;
  expect(told?.split('\n').slice(0, 2)).toEqual([
    'The person refused this, and it was not done: Add note, Example (Title: Music).',
    `${TOLD_AS_DONE}: Add note, Example (Title: Cake).`,
  ]);
});

test('an account number is hidden in what is told of a step in short, also where that ends within it', () => {
  const letter = `${'We look forward to it. '.repeat(4)}Please pay to DE89 3704 0044 0532 0130 00. See you then, Rosa`;
  const told = contentInShort({ fields: [{ label: 'Content', value: letter }] });
  expect(told).toMatch(/^Content: We look.*Please pay to \[redacted/);
  expect(told).not.toContain('DE89');
});

test('what became of an automation’s steps is told like any other step', () => {
  const decision = (isApproved: boolean, what = 'Send a meeting invitation', text: string = DISCARDED) => ({
    role: 'assistant',
    text: 'Review it.',
    decision: { isApproved, text, what },
  });
  const planSteps = [
    { title: 'Invite Bo', status: 'done' },
    { title: 'Invite Kim', status: 'blocked' },
    { title: 'Invite Lee', status: 'blocked', isUnconfirmed: true },
  ];
  const ended = { role: 'assistant', text: 'Kim was not invited.', planSteps };
  const run = [{ role: 'user', text: '@Invite' }, decision(true), ended];
  const later = { role: 'user', text: 'Thanks' };
  const proposal = {
    state: 'refused',
    question: 2,
    subject: { what: 'Send', where: 'Mail', toWhom: [] },
  } as const;
  const told = withDecidedRuns([...run, later, decision(true, 'Send'), ended], [proposal]);
  expect(told).toEqual([
    { state: 'done', question: 1, subject: { what: 'Invite Bo', where: '', toWhom: [] } },
    { state: 'unknown', question: 1, subject: { what: 'Invite Lee', where: '', toWhom: [] } },
    proposal,
  ]);
  const lapsed = decision(false, 'Send an email', 'Expired');
  expect(withDecidedRuns([later, lapsed, decision(false), ended], [])).toEqual([
    { state: 'refused', question: 1, subject: { what: 'Send a meeting invitation', where: '', toWhom: [] } },
  ]);
});

test('only what the person can still approve is told as put before them', () => {
  const file = (content: string) => ({ action: 'create_workspace_file', path: 'a.txt', content }) as const;
  const waiting = [
    { waitingId: '1', task: file('Dear Rosa'), isProposed: true },
    { waitingId: '2', task: file('Expired'), isProposed: false },
  ];
  const told = withWaitingSteps({ waiting }).map(({ text }) => text);
  expect(told.filter((text) => text?.startsWith(TOLD_AS_WAITING))).toEqual([
    expect.stringMatching(/Dear Rosa(?!.*Expired)/s),
  ]);
  expect(toldPendingTask(file('Expired'), waiting)).toMatchObject({ isShown: false });
  expect(toldPendingTask(file('Dear Rosa'), waiting.slice(0, 1))).toEqual(file('Dear Rosa'));
});
