/*
 * Runs the context limits on small made-up facts. The tests share the budgets of the example
 * policy and copy them with a few lowered limits, so that short inputs reach them. Where a member
 * must be missing and not merely `undefined`, the strict comparison is used.
 */
import { expect, test } from 'vitest';

import { listOf, membersOf, textOf } from '../../checks.ts';
import { examplePolicy } from '../example/example-policy.ts';
import { compactBrowserEvidence } from './compact-browser-evidence.ts';
import {
  compactConversationContext,
  compactTextHistory,
  compactWorkspaceHistory,
} from './compact-history.ts';
import { compactOperationContext, type FeatureContextLimits } from './compact-operation.ts';
import { compactAskPageEvidence, compactPageSnapshot } from './compact-page.ts';
import { type FeatureContextKind, validateFeatureContext } from './feature-context.ts';
import { currentPlayerFact, plannerContextFacts } from './planner-context.ts';

const { aiContext } = examplePolicy();

// The cast gets a kind past the compiler that the type does not know, to reach the check at run
// time.
test('knows only its own budgets', () => {
  expect(() => validateFeatureContext('screen' as FeatureContextKind, {})).toThrow(
    'Unsupported context budget.',
  );
});

test('tells the planner of the active tab first and of no more than it needs', () => {
  // Each lowered limit is exceeded by the facts below: three tabs for two places, two workflows
  // for one, and `Send it` for four characters.
  const limits = {
    ...aiContext.planner,
    openTabs: 2,
    savedWorkflows: 1,
    workflowCommandChars: 4,
    conversationMessages: 1,
  };
  const facts = plannerContextFacts(
    {
      openTabs: [{ id: 1 }, { id: 2 }, { id: 3, active: true }],
      savedApps: [{ id: 'a', title: 'A', cookies: 'x' }],
      savedWorkflows: [{ id: 'empty' }, { id: 'w', command: 'Send it', action: 'send_email' }],
      mcpConnections: [{ id: 'm', token: 'x', tools: [{ name: 't', inputSchema: {} }] }],
      conversationMessages: ['old', 'new'],
      currentPlayer: { service: 'spotify', playback: 'stopped' },
    },
    limits,
  );
  // The active tab moves to the front and pushes out tab 2. The workflow without a command does
  // not use up the only place. Cookies, token and input schema are gone, a stopped player leaves
  // no member at all, and the absent API connections become an empty list.
  expect(facts).toStrictEqual({
    openTabs: [{ id: 3, active: true }, { id: 1 }],
    savedApps: [{ id: 'a', title: 'A' }],
    savedWorkflows: [{ id: 'w', command: 'Send', action: 'send_email', domain: null }],
    apiConnections: [],
    mcpConnections: [{ id: 'm', tools: [{ name: 't' }] }],
    conversationMessages: ['new'],
  });
});

test('names every connected app, tells which wait for a sign-in, and the tools of those that are meant or at hand', () => {
  const app = (label: string, state: string) => ({
    label,
    state,
    tools: [{ name: 'a' }, { name: 'get_report' }],
  });
  const mcpConnections = [
    ...['Old', 'Older'].map((label) => app(label, 'needs_login')),
    ...['Notes', 'Mail'].map((label) => app(label, 'connected')),
    app('Ledger', 'needs_login'),
  ];
  // The limit of 2 bounds how many connections show their tools, not how many are named: all five
  // appear in the result.
  const limits = { ...aiContext.planner, mcpConnections: 2, toolsPerConnection: 1 };
  const facts = plannerContextFacts({ message: 'The reports from ledger', mcpConnections }, limits);
  // With room for one tool, `get_report` wins over the earlier `a`, because the message speaks of
  // reports.
  const tools = [{ name: 'get_report' }];
  // Ledger leads although it waits for a sign-in, since the message names it. Notes takes the
  // second place with tools, so Mail, also connected, has only its label.
  expect(facts.mcpConnections).toEqual([
    { label: 'Ledger', signedIn: false, tools },
    { label: 'Notes', tools },
    { label: 'Mail' },
    { label: 'Old', signedIn: false },
    { label: 'Older', signedIn: false },
  ]);
});

test('tells that music plays, not which', () => {
  const player = { service: 'spotify', playback: 'playing', title: 'A song' };
  expect(currentPlayerFact(player)).toStrictEqual({ service: 'spotify', playback: 'playing' });
});

test('cuts a conversation before it sorts out what nobody said', () => {
  const said = ['one', 'two words that are too many', 'three'].map((text) => ({ role: 'user', text }));
  // The last four of five messages are taken first, which drops `one`. The system message and the
  // blank answer fall out only then, so two remain and `one` does not come back.
  const conversation = [...said, { role: 'system', text: 'x' }, { role: 'assistant', text: '  ' }];
  // The longer text has 27 characters, one over the limit, and so is cut with a mark.
  expect(compactTextHistory(conversation, { messages: 4, textChars: 26 })).toEqual([
    { role: 'user', text: 'two [… cut off here]' },
    { role: 'user', text: 'three' },
  ]);
});

test('keeps a message under the name it came with, and the first of its sources', () => {
  const limits = { ...aiContext.conversation, sources: 1 };
  const messages = [
    { role: 'assistant', text: 'shown', content: 'sent', sources: [1, 2], extra: true },
    { role: 'user', text: 'hello' },
  ];
  // The words come from `text` when there are any, but the member is called `content` if the
  // message had one. That is why `shown` appears under `content` and `sent` is lost.
  expect(compactConversationContext(messages, limits)).toStrictEqual([
    { role: 'assistant', content: 'shown', sources: [1] },
    { role: 'user', text: 'hello' },
  ]);
});

test('cuts long results of workspace steps only', () => {
  const steps = [
    { tool: 'old' },
    { tool: 'read', result: { ok: true, text: 'long text' } },
    { tool: 'note' },
  ];
  // Two places drop the oldest step. In a result only `text` is cut, and a step without a result
  // passes as it is.
  expect(compactWorkspaceHistory(steps, { messages: 2, textChars: 4 })).toEqual([
    { tool: 'read', result: { ok: true, text: 'long' } },
    { tool: 'note' },
  ]);
});

test('lets nothing out that was typed into a protected field', () => {
  const secret = 'hunter2';
  // The secret stands in five members, as a page may copy what was typed into a label or the text
  // around it.
  const password = {
    index: 0,
    tag: 'input',
    type: 'password',
    selector: '#password',
    protectedField: true,
    text: secret,
    ariaLabel: secret,
    value: secret,
    placeholder: secret,
    context: secret,
  };
  const button = { index: 1, tag: 'button', text: 'Sign in', value: 'go' };
  const evidence = {
    url: 'https://a.b/',
    interactiveElements: [password, button],
    dialogs: [{ label: 'x' }],
  };
  const compact = compactBrowserEvidence(evidence, { ...aiContext.browserEvidence, elementChars: 4 });

  // Searches the whole output, because the looser match below would overlook a secret in a member
  // that it does not name.
  expect(JSON.stringify(compact)).not.toContain(secret);
  // The button keeps its `value`, since only protected fields lose members, while its text is cut
  // to four characters. A dialog without text gets an empty one.
  expect(compact).toMatchObject({
    url: 'https://a.b/',
    truncated: false,
    interactiveElements: [
      { index: 0, type: 'password', selector: '#password', text: null, ariaLabel: null },
      { index: 1, text: 'Sign', ariaLabel: null, value: 'go' },
    ],
    dialogs: [{ label: 'x', text: '' }],
  });
  // One place for two elements sets the mark, though the evidence itself has none.
  expect(compactBrowserEvidence(evidence, { ...aiContext.browserEvidence, elements: 1 }).truncated).toBe(
    true,
  );
});

test('stops at the first section of a page that is too much', () => {
  const sections = [
    { kind: 'table', headers: ['a', 'b'], rows: [['1', '2'], 'broken'] },
    { text: 'x'.repeat(500) },
    { text: 'short' },
  ];
  const limits = { ...aiContext.askPage, columns: 1, serializedSectionChars: 200 };
  // The 500 characters of the second section break the limit of 200, and the short third one is
  // never tried. The row that is not a list becomes an empty row.
  expect(compactAskPageEvidence({ visibleText: 'text', sections }, limits)).toStrictEqual({
    visibleText: 'text',
    sections: [{ kind: 'table', headers: ['a'], rows: [['1'], []] }],
    contextPartial: true,
  });

  const [table] = sections;
  // The added 1 is the comma that the count includes after the last section. One character less,
  // and the section no longer fits.
  const exact = JSON.stringify([{ ...table, headers: ['a'], rows: [['1'], []] }]).length + 1;
  const fits = (serializedSectionChars: number) =>
    compactAskPageEvidence({ sections: [table] }, { ...limits, serializedSectionChars }).sections.length;
  expect([fits(exact), fits(exact - 1)]).toEqual([1, 0]);
});

test('marks a page snapshot as partial when it was cut, and leaves an old mark', () => {
  const limits = { visibleTextChars: 3, pageContentChars: 3 };
  expect(compactPageSnapshot({ visibleText: 'long', pageContent: 7 }, limits)).toEqual({
    visibleText: 'lon',
    pageContent: 7,
    contextPartial: true,
    textPartial: true,
  });
  // Text within its limit must add no marks, and an old `contextPartial` must not bring a
  // `textPartial` with it.
  expect(compactPageSnapshot({ visibleText: 'ok' }, limits)).toStrictEqual({ visibleText: 'ok' });
  expect(compactPageSnapshot({ contextPartial: true }, limits)).toStrictEqual({ contextPartial: true });
});

test('asks for a budget only when the facts of an operation need it', () => {
  const asked: FeatureContextKind[] = [];
  const limitsFor: FeatureContextLimits = (kind) => {
    asked.push(kind);
    return validateFeatureContext(kind, aiContext[kind]);
  };
  const plain = { command: 'x', pageEvidence: { url: 'https://a.b/' } };
  expect(compactOperationContext(plain, limitsFor)).toEqual(plain);
  // Page evidence with only an address has nothing to cut, so an operation like this works under a
  // policy without these budgets.
  expect(asked).toEqual([]);

  const conversation = [{ role: 'user', text: 'x'.repeat(3_000) }];
  const compact = compactOperationContext(
    {
      pageEvidence: { visibleText: 'x'.repeat(90_000), sections: [] },
      context: { taskContext: { conversation }, other: 1 },
    },
    limitsFor,
  );
  expect(compact).toMatchObject({
    pageEvidence: { visibleText: 'x'.repeat(60_000), contextPartial: true },
    context: {
      other: 1,
      taskContext: { conversation: [{ text: expect.stringMatching(/^x+ \[… cut off here\]$/) }] },
    },
  });
  // The order follows the steps of the code. The empty list of sections is enough to ask for
  // `askPage`, and `conversation` is missing because there are no `conversationMessages`.
  expect(asked).toEqual(['pageSnapshot', 'askPage', 'browserTask']);
});

test('what the person has just written is told whole: it may hold the text that they want corrected', () => {
  const long = 'x'.repeat(20_000);
  const conversationMessages = ['user', 'assistant', 'user'].map((role) => ({ role, text: long }));
  const limitsFor: FeatureContextLimits = (kind) => validateFeatureContext(kind, aiContext[kind]);
  const { conversationMessages: told } = compactOperationContext({ conversationMessages }, limitsFor);
  // Compares lengths to tell cut from whole: the first message is also the person's, but only
  // their newest keeps all 20,000 characters.
  expect(listOf(told).map((one) => textOf(membersOf(one).text).length === long.length)).toEqual([
    false,
    false,
    true,
  ]);
});
