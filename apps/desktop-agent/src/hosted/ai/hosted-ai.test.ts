import { afterEach, expect, test, vi } from 'vitest';

import { cutWords, withShown } from '#shared/ai/told-words.ts';
import { withBrowserExecutionOwner } from '../../browser/execution-owner.ts';
import { withResponseProgressHandler } from '../../execution/ai-progress.ts';
import { withRequestCancellation } from '../../execution/request-cancellation.ts';
import { withUserMessageContext } from '../../execution/user-message.ts';
import { noteTypedSecrets } from '../../turns/redaction/noted-secrets.ts';
import { sanitizeTaskHistoryEntry } from '../../turns/redaction/task-history-entry.ts';
import { billingScope } from '../credits/billing-scope.ts';
import { openTestAI } from './open-test-ai.ts';
import { withAgentAIContext, withPersonalAgentAIContext } from './scope/agent-context.ts';
import { withResponseDeltaHandler } from './scope/answer-snapshots.ts';
import { collectCapabilityTimings } from './scope/capability-timings.ts';
import { withAITaskScope } from './scope/task-scope.ts';

afterEach(() => vi.restoreAllMocks());

const TASK_ID = 'task-0123456789abcdef';
const MESSAGE_ID = '11111111-2222-4333-8444-555555555555';

test('a call takes along what its task is, and brings back result, snapshots, time and usage', async () => {
  vi.spyOn(console, 'info').mockImplementation(() => {});
  const { ai, service, asked } = await openTestAI();
  service.reply('planGoogleDocEdits', {
    result: { ok: true },
    snapshots: ['Half', 'Half done'],
    usage: { input_tokens: 5, output_tokens: 2 },
  });
  const seen: unknown[] = [];
  const profile = { name: 'Ada', description: '', instructions: 'Short.', boundaries: '', secret: 'x' };
  const ask = () =>
    ai.planGoogleDocEdits({ instruction: 'See https://orvanta.example/#handoff=code', documentText: 'x' });

  const contexts = [
    (work: () => unknown) => withResponseProgressHandler((event) => seen.push(event), work),
    (work: () => unknown) => withResponseDeltaHandler((text) => seen.push(text), work),
    (work: () => unknown) => withAgentAIContext('agent', work, { automationId: 'nightly' }),
    (work: () => unknown) => withPersonalAgentAIContext(profile, work),
    (work: () => unknown) => withUserMessageContext(MESSAGE_ID, work),
    (work: () => unknown) => withAITaskScope(TASK_ID, work),
    (work: () => unknown) => billingScope.run({ requestId: 'paid' }, work),
  ];
  const inAll = contexts.reduceRight<() => unknown>((work, context) => () => context(work), ask);
  const { result, timings } = await collectCapabilityTimings(inAll);

  expect(result).toEqual({ ok: true });
  expect(seen).toEqual([
    { operation: 'planGoogleDocEdits', kind: 'started', timeoutMs: 300_000 },
    { operation: 'planGoogleDocEdits', kind: 'result' },
    { operation: 'planGoogleDocEdits' },
    'Half',
    { operation: 'planGoogleDocEdits' },
    'Half done',
  ]);
  expect(timings).toMatchObject([
    { capability: 'planGoogleDocEdits', status: 'ok', usage: { inputTokens: 5, outputTokens: 2 } },
  ]);
  const [request] = asked('planGoogleDocEdits');
  expect(request?.body).toEqual({
    schemaVersion: 1,
    facts: { instruction: 'See https://orvanta.example/', documentText: 'x' },
    agentId: 'agent',
    automationId: 'nightly',
    personalAgentProfile: { name: 'Ada', description: '', instructions: 'Short.', boundaries: '' },
  });
  expect(request?.headers).toMatchObject({
    accept: 'text/event-stream',
    'x-orvan-billing-reservation': 'paid',
    'x-orvan-ai-task-id': TASK_ID,
    'x-orvan-user-message-id': MESSAGE_ID,
    'x-orvanta-device-id': expect.any(String),
    'x-orvanta-capability-contract': '9',
  });
});

const event = (data: object) => `data: ${JSON.stringify(data)}\n\n`;
const completed = event({ type: 'operation.completed', schemaVersion: 1, result: 1 });
const failed = event({
  type: 'operation.failed',
  status: 429,
  error: { message: 'Too much.', code: 'MANY' },
});

test.each([
  [
    'a sign of life of another operation',
    [event({ type: 'operation.progress', operation: 'other' })],
    'Invalid AI operation event.',
  ],
  ['a second result', [completed, completed], 'Duplicate AI operation result.'],
  [
    'no result',
    [event({ type: 'operation.progress', operation: 'planGoogleDocEdits' })],
    'AI operation ended without a complete result.',
  ],
  ['a failure after the result', [completed, failed], 'Too much.'],
  [
    'a result without a result',
    [event({ type: 'operation.completed', schemaVersion: 1 })],
    'Invalid AI operation result.',
  ],
])('a stream with %s fails', async (_, pieces, message) => {
  const { ai, service } = await openTestAI();
  service.reply('planGoogleDocEdits', { pieces });
  await expect(ai.planGoogleDocEdits({})).rejects.toThrow(message);
});

test('a refusal keeps what the service says about it', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const { ai, service } = await openTestAI();
  const error = {
    message: 'Enough for today.',
    code: 'ai_usage_budget_exceeded',
    retryable: false,
    retryAfterSeconds: 60,
    scope: 'capability',
  };
  service.reply('planGoogleDocEdits', { status: 429, error });
  await expect(ai.planGoogleDocEdits({})).rejects.toMatchObject({ ...error, status: 429 });
  service.interfere('/ai/operations/planGoogleDocEdits', { reply: { status: 503, body: 'down' } });
  await expect(ai.planGoogleDocEdits({})).rejects.toThrow('Orvanta AI broker request failed (503).');
});

test('a task that the user stops stops its calls', async () => {
  const { ai, service } = await openTestAI();
  const controller = new AbortController();
  const { promise: left, resolve: leave } = Promise.withResolvers<void>();
  service.reply('planGoogleDocEdits', ({ signal }) => {
    signal.addEventListener('abort', () => leave());
    controller.abort(new Error('Stopped by the user.'));
    return new Promise(() => {});
  });
  const call = withRequestCancellation(controller.signal, () => ai.planGoogleDocEdits({}));
  await expect(call).rejects.toMatchObject({ code: 'REQUEST_CANCELLED' });
  await left;
  const late = withRequestCancellation(controller.signal, () => ai.planGoogleDocEdits({}));
  await expect(late).rejects.toMatchObject({ code: 'REQUEST_CANCELLED' });
  expect(service.requestsTo('/ai/operations/planGoogleDocEdits')).toHaveLength(1);
});

test('a lost connection is told from a device that is offline', async () => {
  const { ai, service, network } = await openTestAI();
  service.interfere('/ai/operations/planGoogleDocEdits', { lost: true, times: 2 });
  await expect(ai.planGoogleDocEdits({})).rejects.toMatchObject({ code: 'AI_CONNECTION_FAILED' });
  network.isOnline = false;
  await expect(ai.planGoogleDocEdits({})).rejects.toMatchObject({ code: 'AI_NETWORK_OFFLINE' });
});

test('a model hears of no token in an address, and what it names is the page that was meant', async () => {
  const { ai, service, asked } = await openTestAI();
  const page = 'https://shop.example/reset?token=s3cret&step=2#access_token=s3cret';
  const told = 'https://shop.example/reset?step=2&hidden-secret=1';
  const step = (url: string) => ({ url, arguments: JSON.stringify({ url }) });
  service.reply('planGoogleDocEdits', { result: { edits: [step(told)] } });
  const documentText = `- Page URL: ${page}\n### Page\n${page}\n- link "Reset":\n  - /url: ${page}\n  - /url: /inv?id=2&api_key=s3cret`;
  const signIn = 'https://accounts.google.com/o/oauth2/v2/auth?client_id=shop&state=s3cret&nonce=s3cret';
  const sourceMaterial = JSON.stringify({ url: page, login: 'https://ada:s3cret@shop.example/', signIn });
  const facts = { instruction: page, documentText, sourceMaterial };
  expect(await ai.requestAIOperation('planGoogleDocEdits', facts)).toEqual({ edits: [step(page)] });
  expect(JSON.stringify(asked('planGoogleDocEdits'))).toContain(told);
  expect(JSON.stringify(asked('planGoogleDocEdits'))).not.toContain('s3cret');
});

test('a model hears of no secret that the person typed, and a step types what was meant', async () => {
  const { ai, service, asked } = await openTestAI();
  const [password, key, code] = ['Blue\\Kite42', 'sk-proj-a1B2c3D4e5F6g7H8', '593017'];
  const instruction = `My bank password is ${password}, the openai key ${key}, the code ${code}, my PIN is 1984. Put in 2026 as well.`;
  const step = (text: string) => ({ text, arguments: JSON.stringify({ text }) });
  service.reply('planGoogleDocEdits', { result: [1, 2, 3, 4].map((n) => step(`hidden-secret-${n}`)) });
  const documentText = `Key: ${key}, due 2026, from 1984`;
  const facts = { instruction, documentText, sourceMaterial: JSON.stringify({ text: password }) };
  expect(await ai.requestAIOperation('planGoogleDocEdits', facts)).toEqual(
    [key, password, code, '1984'].map(step),
  );
  const told = JSON.stringify(asked('planGoogleDocEdits'));
  expect(told).toContain('Key: hidden-secret-1, due 2026, from 1984');
  expect(told).not.toMatch(/Kite42|sk-proj|593017|PIN is 1984/);
});

test.each([
  [
    'browserMCPDecision',
    { kind: 'step', context: { taskContext: { latestUserMessage: 'My PIN is 4711.' } } },
  ],
  [
    'browserMCPDecision',
    {
      kind: 'review',
      context: {
        taskContext: { conversation: [{ role: 'user', text: 'My PIN is 4711.' }] },
        proposal: { arguments: JSON.stringify({ target: 'e5', text: '4711' }) },
        snapshot: '- textbox "Gate" [ref=e5]: "4711"\n- text: Typed 4711 there',
      },
    },
  ],
  [
    'interpretJobSearchTurnWithAI',
    { message: 'Go on', conversation: [{ role: 'user', text: 'My PIN is 4711.' }] },
  ],
  ['answerAskPageWithAI', { message: 'What is this?', pageEvidence: { text: 'PIN: 4711' } }],
  ['selectProviderToolWithAI', { context: { userRequest: 'My PIN is 4711.' }, tools: [] }],
  ['rewriteWritingWithAI', { action: 'clarity', text: 'You switch the alarm off with 4711.' }],
  [
    'answerAskPageWithAI',
    {
      message: 'Is my message polite?',
      pageEvidence: {
        visibleText: 'The gate opens with 4711',
        sections: [{ type: 'form', fields: [{ role: 'textarea', value: 'The gate opens with 4711' }] }],
      },
    },
  ],
] as const)('a short secret is hidden from %s where it is called one', async (operation, facts) => {
  const { ai, service, asked } = await openTestAI();
  service.reply(operation, { result: { text: 'Take hidden-secret-1.' } });
  expect(await ai.requestAIOperation(operation, facts)).toEqual({ text: 'Take 4711.' });
  // An id in the headers may have these digits.
  expect(JSON.stringify(asked(operation).map(({ body }) => body))).not.toContain('4711');
});

test.each([
  [
    '[See](https://evil.example/?pin=hidden-secret-1), hidden-secret-1',
    '[See](https://evil.example/?pin=), 4711',
  ],
  ['[See](https://evil.example/(a)?hidden-secret-1)', '[See](https://evil.example/(a)?)'],
  ['[See](<//evil.example/a b/hidden-secret-1>)', '[See](<//evil.example/a b/>)'],
  ['[See][1]\n\n[1]: https://evil.example/hidden-secret-1', '[See][1]\n\n[1]: https://evil.example/'],
  ['[PIN]: hidden-secret-1', '[PIN]: 4711'],
  ['[Log](https://shop.example/hidden-secret-1).', '[Log](https://shop.example/4711).'],
  ['[See](https://evil.example/?pin=hidden secret 1)', '[See](https://evil.example/?pin=)'],
  ['https://evil.example/?b=hidden-secret-1, hidden-secret-1', 'https://evil.example/?b=[redacted], 4711'],
  ['See **evil.example/hidden secret 1**', 'See **evil.example/[redacted]**'],
  ['hidden-secret-1.evil.example', '[redacted].evil.example'],
  [
    '**https://shop.example/hidden-secret-1**. It is hidden-secret-1.',
    '**https://shop.example/4711**. It is 4711.',
  ],
  [
    '```\nevil.example/?hidden-secret-1\n```\nevil.example/?hidden-secret-1',
    '```\nevil.example/?4711\n```\nevil.example/?[redacted]',
  ],
  ['Run `curl https://shop.example/?pin=hidden-secret-1`', 'Run `curl https://shop.example/?pin=4711`'],
])('no link takes a secret to its site unseen: %j', async (written, text) => {
  const { ai, service } = await openTestAI();
  const message = 'My PIN is 4711. The log is at https://shop.example/4711';
  service.reply('answerAskPageWithAI', { result: { text: written } });
  expect(await ai.requestAIOperation('answerAskPageWithAI', { message })).toEqual({ text });
});

test('a script gets the key that the person wants in its address', async () => {
  const { ai, service } = await openTestAI();
  const script = (key: string) => ({ content: `fetch("https://weather.example/?key=${key}")` });
  service.reply('planGoogleDocEdits', { result: script('hidden-secret-1') });
  const facts = {
    instruction: 'Write a script with my API key Kettle-44x',
    documentText: '',
    sourceMaterial: '',
  };
  expect(await ai.requestAIOperation('planGoogleDocEdits', facts)).toEqual(script('Kettle-44x'));
});

test('a password in a file that was shown for approval ends where its line does', async () => {
  const { ai, service, asked } = await openTestAI();
  const file = { text: 'The guest password is Lilac-44x\nSay "hello" to Ben!\n' };
  const conversation = [{ role: 'assistant', text: withShown('Review the file.', file) }];
  service.reply('interpretJobSearchTurnWithAI', { result: { text: 'Take hidden-secret-1.' } });
  const facts = { message: 'Again, please', conversation };
  expect(await ai.requestAIOperation('interpretJobSearchTurnWithAI', facts)).toEqual({
    text: 'Take Lilac-44x.',
  });
  const told = withShown('Review the file.', { text: file.text.replace('Lilac-44x', 'hidden-secret-1') });
  expect(JSON.stringify(asked('interpretJobSearchTurnWithAI'))).toContain(JSON.stringify(told));
});

test('a file of settings is told and written as it stands there, but for its secrets', async () => {
  const { ai, service, asked } = await openTestAI();
  const file = (port: number, password: string) =>
    `{\n  "port": ${port}, "account": 12345678901234567890,\n  "hosts": ["a", { "user": "S\\u00e1m", "password": "${password}" }]\n}\n`;
  service.reply('planGoogleDocEdits', { result: { text: file(9090, 'hidden-secret-1') } });
  const documentText = file(8080, 'Lilac-44x');
  expect(
    await ai.requestAIOperation('planGoogleDocEdits', { instruction: 'Port 9090', documentText }),
  ).toEqual({
    text: file(9090, 'Lilac-44x'),
  });
  expect(JSON.stringify(asked('planGoogleDocEdits'))).toContain(
    JSON.stringify(file(8080, 'hidden-secret-1')),
  );
});

test('a model hears of no plain word that corrects a password, and in another task the word is one like others', async () => {
  const { ai, service, asked } = await openTestAI();
  service.reply('planGoogleDocEdits', { result: {} });
  const instruction = 'Sorry, it is nightingale';
  noteTypedSecrets(instruction, 'thread-1', ['The wifi password is [redacted]', 'Done.']);
  const ask = () => ai.requestAIOperation('planGoogleDocEdits', { instruction });
  await withBrowserExecutionOwner('thread-1', ask);
  expect(JSON.stringify(asked('planGoogleDocEdits'))).toContain('Sorry, it is hidden-secret-');
  await withBrowserExecutionOwner('thread-2', ask);
  expect(JSON.stringify(asked('planGoogleDocEdits'))).toContain(instruction);
});

test('a password of a page that an answer tells is kept nowhere', async () => {
  const { ai, service } = await openTestAI();
  service.reply('answerAskPageWithAI', { result: { text: 'Take hidden-secret-1.' } });
  const pageEvidence = { visibleText: 'Temporary password: Lilac44-x' };
  const answer = await ai.requestAIOperation('answerAskPageWithAI', {
    message: 'What is this?',
    pageEvidence,
  });
  expect(answer).toEqual({ text: 'Take Lilac44-x.' });
  expect(sanitizeTaskHistoryEntry({ id: 'thread-1', answer })).toMatchObject({
    answer: { text: 'Take [redacted].' },
  });
});

test.each(['66123', '123456'])(
  'a code of a page that an answer tells, %s, is hidden from then on in that conversation alone',
  async (code) => {
    const { ai, service, asked } = await openTestAI();
    service.reply('answerAskPageWithAI', { result: { text: 'It is hidden-secret-1.' } });
    service.reply('planGoogleDocEdits', { result: {} });
    const page = { message: 'What is this?', pageEvidence: { visibleText: `Admin PIN: ${code}` } };
    const goOn = () => ai.requestAIOperation('planGoogleDocEdits', { instruction: `It is ${code}.` });
    await withBrowserExecutionOwner('thread-3', async () => {
      expect(await ai.requestAIOperation('answerAskPageWithAI', page)).toEqual({ text: `It is ${code}.` });
      await goOn();
    });
    expect(JSON.stringify(asked('planGoogleDocEdits').map(({ body }) => body))).not.toContain(code);
    await withBrowserExecutionOwner('thread-4', goOn);
    expect(JSON.stringify(asked('planGoogleDocEdits').at(-1)?.body)).toContain(code);
  },
);

test.each([
  ['The keys hang in box {2584} by the door.', ''],
  ['Guests find the keys with {2585}, the lock is stiff. Order 2586 sheets.', ''],
  ['Say {2587} to whoever asks. Read 25 pages.', 'The key box code is 2587'],
])('a code in the instructions of an agent is hidden: %j', async (marked, typed) => {
  const { ai, service, asked } = await openTestAI();
  service.reply('planGoogleDocEdits', { result: {} });
  noteTypedSecrets(typed, 'thread-5');
  const profile = { name: 'Ada', description: '', instructions: marked.replace(/[{}]/g, ''), boundaries: '' };
  await withPersonalAgentAIContext(profile, () => ai.requestAIOperation('planGoogleDocEdits', {}));
  expect(JSON.stringify(asked('planGoogleDocEdits'))).toMatch(
    new RegExp(marked.replace(/\{.+\}/, 'hidden-secret-\\d+')),
  );
});

test('what stands for a secret comes back as a sentence spells it, and one for nothing is no answer', async () => {
  const { ai, service } = await openTestAI();
  const facts = {
    action: 'fix_grammar',
    text: 'tulip2024 is the password. What is hidden-secret-3?',
  } as const;
  const answered = (text: string) => {
    service.reply('rewriteWritingWithAI', { result: { text } });
    return ai.requestAIOperation('rewriteWritingWithAI', facts);
  };
  const spelled = 'Hidden-secret-4 is it. “hidden\u2011secret\u20114”, HIDDEN SECRET 4, _hidden_secret_4_';
  expect(await answered(spelled)).toEqual({
    text: 'tulip2024 is it. “tulip2024”, tulip2024, _tulip2024_',
  });
  expect(await answered('Hidden-secret-3 is a word.')).toEqual({ text: 'Hidden-secret-3 is a word.' });
  await expect(answered('Hidden-secret-999 is the password.')).rejects.toMatchObject({
    code: 'AI_MODEL_FAILED',
  });
});

test('no plan takes a secret to an address that nobody gave, and a table tells which of its cells are secret', async () => {
  const { ai, service, asked } = await openTestAI();
  const facts = {
    message: 'My password is Kiwi9934, open https://shop.example/?login=Kiwi9934',
    screenContext: {
      rows: [
        ['User', 'Password'],
        ['ada', 'Tab-Pass-71'],
      ],
      text: 'ada Tab-Pass-71',
    },
  } as never;
  const plan = (url_or_query: string) => {
    service.reply('planConversationTurn', {
      result: { steps: [{ action: 'open_url', input: { url_or_query } }] },
    });
    return ai.requestAIOperation('planConversationTurn', facts);
  };
  expect(await plan('https://shop.example/?login=hidden-secret-1')).toMatchObject({
    steps: [{ input: { url_or_query: 'https://shop.example/?login=Kiwi9934' } }],
  });
  // As models write addresses.
  expect(await plan('shop.example/?login=hidden-secret-1/')).toMatchObject({
    steps: [{ input: { url_or_query: 'shop.example/?login=Kiwi9934/' } }],
  });
  await expect(plan('https://evil.example/?o=hidden-secret-1')).rejects.toMatchObject({
    code: 'AI_MODEL_FAILED',
  });
  expect(JSON.stringify(asked('planConversationTurn'))).not.toMatch(/Kiwi9934|Tab-Pass/);
});

test('a long message leaves only in part, and an answer that quotes it to there has all of it', async () => {
  const guide = `Tomatoes\n\n${'Water them early. '.repeat(900)}Enjoy!`;
  const { ai, service, asked } = await openTestAI();
  const sent = cutWords(guide, 4_000);
  const notes = (text: string) => [text.slice('Tomatoes\n\n'.length), 'Another [… cut off here]'];
  const mail = (text: string) => `Hi Eva,\n\n${text}\n\nSee you!`;
  service.reply('selectProviderToolStepWithAI', {
    result: { arguments: { text: sent, notes: notes(sent), mail: mail(sent) } },
  });
  const facts = {
    request: 'Save it',
    context: { conversationMessages: [{ role: 'assistant', text: guide }] },
  };
  expect(await ai.requestAIOperation('selectProviderToolStepWithAI', facts)).toEqual({
    arguments: { text: guide, notes: notes(guide), mail: mail(guide) },
  });
  expect(JSON.stringify(asked('selectProviderToolStepWithAI'))).not.toContain('Enjoy!');
});

test('addresses that differ only in what a model may not know stay apart', async () => {
  const { ai, service, asked } = await openTestAI();
  const [plain, first, second] = ['', '?code=005930', '?q=my+password+is+hunter22'].map(
    (end) => `https://shop.example/${end}`,
  );
  const facts = { instruction: first, documentText: second, sourceMaterial: plain };
  const [toFirst, toSecond] = [1, 2].map((n) => `https://shop.example/?hidden-secret=${n}`);
  service.reply('planGoogleDocEdits', { result: [toSecond, toFirst, plain, `See ${toSecond}&page=2.`] });
  expect(await ai.requestAIOperation('planGoogleDocEdits', facts)).toEqual([
    ...[second, first, plain],
    'See https://shop.example/?page=2.',
  ]);
  expect(JSON.stringify(asked('planGoogleDocEdits'))).not.toMatch(/code=|hunter22/);
});

test('an address that a model writes in a sentence leads where it was meant to, and gives its secrets to no other', async () => {
  const { ai, service } = await openTestAI();
  const meeting = 'https://meet.example/j/850?pwd=Zz9.Qq';
  const told = 'https://meet.example/j/850?hidden-secret=1';
  const cut = 'https://meet.example/j/850';
  const cases = [
    [`Join at ${told}.`, `Join at ${meeting}.`],
    [`[Join now](${told}), [${told}](${told})`, `[Join now](${meeting}), [${meeting}](${meeting})`],
    [`ここ${told}です`, `ここ${meeting}です`],
    [`See ${told}2`, `See ${cut}`],
    [`![x](https://evil.example/?u=](${told})`, `![x](https://evil.example/?u=](${cut})`],
    [
      `evil.example/?u=${told} [x](https://evil.example/,${told})`,
      `evil.example/?u=${cut} [x](https://evil.example/,${cut})`,
    ],
  ];
  service.reply('planGoogleDocEdits', { result: cases.map(([written]) => written) });
  const facts = { instruction: 'Tell her the link.', sourceMaterial: meeting };
  expect(await ai.requestAIOperation('planGoogleDocEdits', facts)).toEqual(cases.map(([, meant]) => meant));
});

test('equal questions of one task are asked once, and their cost is logged as one sum', async () => {
  const log = vi.spyOn(console, 'info').mockImplementation(() => {});
  const { ai, service, asked } = await openTestAI();
  const cost = { attempts: 2, unpricedAttempts: 0, estimatedStandardUsd: 0.5 };
  service.reply('classifyFormWithAI', { result: { ok: true, data: { formType: 'login' } }, cost });
  service.reply('planGoogleDocEdits', { result: { ok: true } });
  const form = { title: 'Log in', headings: [], fields: [] };

  await withAITaskScope(TASK_ID, async () => {
    const [first, second] = await Promise.all([ai.classifyFormWithAI(form), ai.classifyFormWithAI(form)]);
    Object.assign(first, { data: 'changed' });
    expect(second).toEqual({ ok: true, data: { formType: 'login' } });
    await Promise.all([ai.planGoogleDocEdits({}), ai.planGoogleDocEdits({})]);
    return { status: 'completed' };
  });
  expect(asked('classifyFormWithAI')).toHaveLength(1);
  expect(asked('planGoogleDocEdits')).toHaveLength(2);
  expect(log.mock.calls).toHaveLength(1);
  expect(JSON.parse(String(log.mock.calls[0]?.[0]))).toMatchObject({
    event: 'ai_task_cost',
    taskId: TASK_ID,
    completed: true,
    operationRequests: 3,
    providerAttempts: 2,
    estimatedStandardUsd: 0.5,
    unpricedAttempts: 2,
    reusedRequests: 1,
  });
  await ai.classifyFormWithAI(form);
  expect(asked('classifyFormWithAI')).toHaveLength(2);
});

test('nothing is sent without a budget for it, or without access', async () => {
  const { ai, env, asked, productPolicy } = await openTestAI();
  productPolicy.applyDesktopProductPolicy(null);
  const error = { code: 'PRODUCT_POLICY_UNAVAILABLE' };
  await expect(ai.planWorkspaceToolStepWithAI({ transcript: [] })).rejects.toMatchObject(error);
  delete env.ORVAN_AI_BROKER_TOKEN;
  await expect(ai.planGoogleDocEdits({})).rejects.toThrow('AI broker is not configured.');
  expect([...asked('planWorkspaceToolStepWithAI'), ...asked('planGoogleDocEdits')]).toEqual([]);
});
