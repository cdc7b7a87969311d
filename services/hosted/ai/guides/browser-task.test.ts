/*
 * Runs replies in the many shapes that models write through the browser guide, and checks the
 * proposal or verdict that comes out, or the fault that is thrown. The helper below builds the
 * facts, lets them choose the guide, and hands both back. From there a test goes one of two ways:
 * it answers as the model would and looks at the finished result, or it gathers the material and
 * looks at the prompt that the model would get. Tests share nothing but constant tool schemas, so
 * their order does not matter.
 */
import { expect, test } from 'vitest';

import { type JsonRecord, membersOf, textOf } from '#shared/checks.ts';
import { tokensIn } from '../model/chat-model.ts';
import { gatherMaterial, promptMessages, spell } from '../model/prompt.ts';
import { readReply } from '../model/read-reply.ts';
import { browserDecisionGuide } from './browser-task.ts';
import type { UnfitReply } from './guide.ts';

function decision(kind: string, context: JsonRecord) {
  const facts = { kind, context };
  // The choice of a guide reads only the facts: the kind, and for a review the status of its
  // proposal. A signal that is already aborted therefore changes nothing here.
  const guide = browserDecisionGuide({ operation: 'browserMCPDecision', facts, signal: AbortSignal.abort() });
  return {
    facts,
    guide,
    // The reply passes through the same reading as a model's text before it is finished, so a
    // fault of either stage comes out as a throw. The facts are needed a second time because
    // references, tools and numbers in the reply are checked against the context.
    answer: (reply: JsonRecord) => guide.finish(readReply(guide, spell(guide, reply)), facts).result,
  };
}

test('what a page says stands as data, and only the person’s words outside', () => {
  const context = {
    goal: 'MINE',
    snapshot: 'THEIRS',
    taskContext: { latestUserMessage: 'MINE TOO', source: 'THEIRS' },
  };
  // The status matters: a proposal's message is shown to its reviewer only for an action or a
  // blocked step, so without it this text would never reach the prompt and the test would prove
  // less.
  const { guide, facts } = decision('review', {
    ...context,
    proposal: { status: 'action', message: 'THEIRS' },
  });
  const lastTurn = String(promptMessages(gatherMaterial(guide, facts, undefined)).at(-1)?.content);
  // The backreference ends each block at the tag that opened it, and the s flag lets a block run
  // over several lines. What is left is the text outside of data.
  const orders = lastTurn.replace(/<(data-\w+) .*?<\/\1>/gs, '');
  // The order counts, too: the latest message is the last member that is shown, and it is shown
  // only because it differs from the goal.
  expect(orders).toMatch(/MINE.*MINE TOO/s);
  expect(orders).not.toContain('THEIRS');
});

test('the review of a press isn’t told what it is taken for, and has to judge for itself', () => {
  const snapshot = '- button "Order" [ref=e4]';
  const click = { reason: 'r', message: 'Order it.', status: 'action', tool: 'browser_click' };
  // The reply names no effect. The target is a button and not a link, and a click is not among the
  // harmless tools, so the effect falls back to prepare although this press would send an order.
  const proposal = decision('step', { snapshot }).answer({ ...click, arguments: { target: 'e4' } });
  expect(proposal).toMatchObject({ effect: 'prepare' });
  const { guide, facts } = decision('review', { snapshot, proposal });
  // A review is ready for a commit when either the proposal or the reviewer calls it one. A
  // reviewer who merely repeated the wrong prepare would defeat that, so only tool, arguments and
  // message are passed on.
  const shown = JSON.stringify(gatherMaterial(guide, facts, undefined).facts.proposal);
  expect(shown).toContain('Order it.');
  expect(shown).not.toContain('prepare');
});

test('an earlier page is told with its lists, but without what says nothing', () => {
  // Once the references are cut out, "- list:" has no text of its own and is dropped, as is the
  // line with the address. The listitem stays because words follow its colon.
  const snapshot =
    '- list [ref=e1]:\n  - listitem [ref=e2]: Rye loaf £4.20\n  - link "More" [ref=e3]:\n    - /url: /more';
  const context = { goal: 'What is rye?', snapshot: '', observationHistory: [{ url: 'a.test', snapshot }] };
  const { guide, facts } = decision('step', context);
  const prompt = JSON.stringify(promptMessages(gatherMaterial(guide, facts, undefined)));
  expect(prompt).toContain('- listitem: Rye loaf £4.20');
  expect(prompt).not.toMatch(/- list:|\/more/);
});

test.each<[JsonRecord, string]>([
  [{ status: 'complete' }, 'needs proof'],
  [{ status: 'complete', reason: '', message: '' }, 'needs message'],
  [{ tool: 'browser_click', effect: 'commit', reason: '', message: '' }, 'needs message'],
  [{ status: 'action', tool: 'browser_evaluate', effect: 'read' }, 'not among tools'],
])('the step %j is sent back to the model', (step, fault) => {
  // The list of tools must not be empty, as any tool name is accepted as it stands when none are
  // offered. The contract is what makes a missing proof a fault.
  const context = { tools: [{ name: 'browser_click' }], completionEvidenceContract: { required: true } };
  // The step is spread last so that its empty reason and message replace the defaults. Both must
  // be empty for "needs message", because a missing message is first replaced by the reason.
  expect(() => decision('step', context).answer({ reason: 'r', message: 'm', ...step })).toThrow(fault);
});

test('a click is read by its name as the status, and of several steps exactly one is asked for', () => {
  const { guide } = decision('step', {});
  const click = { status: 'browser_click', target: 'e8' };
  const call = { status: 'action', tool: 'browser_click', arguments: { target: 'e8' } };
  // Without facts the reading only brings the reply into form: the tool's name moves out of the
  // status, the loose target moves into the arguments, and the absent texts become empty ones.
  expect(readReply(guide, JSON.stringify(click))).toEqual({ reason: '', message: '', ...call });
  const steps = ['e8', 'e9'].map((target) => ({ status: 'action', tool: 'browser_click', target }));
  expect(() => readReply(guide, JSON.stringify(steps))).toThrow('several JSON objects');
});

test.each([
  ['Ben has been registered for 6–10 July.', 'Press “Register” on this page'],
  ['Ana Ruiz is now registered for 3 people.', 'Press “Register” on this page'],
  ['Booked a table for Ada.', 'Press “Register” on this page'],
  ['Register Ben for 6–10 July.', 'Register Ben for 6–10 July.'],
])('above a button that sends it, "%s" is told as "%s"', (message, told) => {
  // The name in the replacement comes from the snapshot by way of e4. Were the target not found
  // there, the message would speak of "the button" instead.
  const context = { tools: [{ name: 'browser_click' }], snapshot: '- button "Register" [ref=e4]' };
  const click = { status: 'action', tool: 'browser_click', arguments: { target: 'e4' }, effect: 'commit' };
  // The message of a commit is what the person approves, so one that reports the deed as done is
  // replaced before it is shown. Only commits are treated so, and a message that gives an order is
  // kept word for word.
  expect(decision('step', context).answer({ ...click, message })).toMatchObject({ message: told });
});

test.each([
  ['e3', 'prepare'],
  ['e4', 'commit'],
])('a click on %s, called a commit, is taken for a %s', (target, effect) => {
  // The radio is only taken for a prepare because a button stands on the same page to do the
  // sending. Alone in the snapshot it would keep the effect that the model gave it.
  const snapshot = '- radio "Refund" [ref=e3]\n- button "Send" [ref=e4]';
  const click = { status: 'action', tool: 'browser_click', arguments: { target }, effect: 'commit' };
  const reply = { reason: 'r', message: 'm', ...click };
  expect(decision('step', { snapshot }).answer(reply)).toMatchObject({ effect });
});

test('an effect may be called by the deed, and the text of a field its value', () => {
  const inputSchema = { type: 'object', properties: { text: { type: 'string' } }, required: ['text'] };
  // With readOnly a click without an effect would count as navigate, so the commit expected below
  // can only come from reading "submit" as one.
  const context = {
    readOnly: true,
    tools: [{ name: 'browser_click' }, { name: 'browser_type', inputSchema }],
  };
  const reply = { reason: 'r', message: 'm', status: 'action' };
  const click = { ...reply, tool: 'browser_click', arguments: { target: 'e4' }, effect: 'submit' };
  expect(decision('step', context).answer(click)).toMatchObject({ effect: 'commit' });
  // The schema requires text, so the reply passes only if value is taken as another name for it.
  const typed = { ...reply, tool: 'browser_type', arguments: { value: 'Ada' } };
  expect(decision('step', context).answer(typed)).toMatchObject({ arguments: '{"text":"Ada"}' });
  const verdict = { reason: 'r', effect: 'write', verdict: 'allow' };
  const reviewed = { proposal: { status: 'action', effect: 'prepare' } };
  expect(decision('review', reviewed).answer(verdict)).toMatchObject({ effect: 'prepare', allowed: true });
});

const string = { type: 'string' };
/**
 * Has both t and T, so that the case of T below shows that a key is not confused with one that
 * differs only in case.
 */
const key = { ...string, enum: ['ArrowDown', 't', 'T'] };
const choose = { target: string, values: { type: 'array', items: string } };
/**
 * Each schema lists the only arguments that its tool would hear. What a reply gives beyond them
 * must be another name for one of these, a mere description, or empty; else the reply is refused.
 */
const pageTools = [
  { name: 'browser_select_option', inputSchema: { properties: choose, required: ['target', 'values'] } },
  { name: 'browser_press_key', inputSchema: { properties: { key, times: { type: 'integer' } } } },
  { name: 'browser_set_fields', inputSchema: { properties: { fields: { type: 'array' } } } },
  { name: 'browser_click', inputSchema: { properties: { target: string, button: string } } },
];

// A text in the third column is the fault that is expected, and a record is the arguments as the
// tool gets them. A blank option is refused because it would empty the field. In the last case
// force is false and says nothing, so the fault names doubleClick alone, while element in the case
// before is dropped silently as a description.
test.each<[string, JsonRecord, JsonRecord | string]>([
  ['browser_select_option', { target: 'e12', value: 'Sailing' }, { target: 'e12', values: ['Sailing'] }],
  ['browser_select_option', { target: 'e12', option: 'Sailing' }, { target: 'e12', values: ['Sailing'] }],
  ['browser_select_option', { target: 'e12' }, 'name the option'],
  ['browser_select_option', { target: 'e12', values: [''] }, 'name the option'],
  ['browser_set_fields', { fields: [{ target: 'e12', kind: 'select', value: '' }] }, 'name the option'],
  ['browser_press_key', { key: 'ArrowDown', count: 3 }, { key: 'ArrowDown', times: 3 }],
  ['browser_press_key', { key: 'T' }, { key: 'T' }],
  ['browser_click', { target: 'e12', element: 'Row', button: 'left' }, { target: 'e12', button: 'left' }],
  ['browser_click', { target: 'e12', doubleClick: true, force: false }, 'has no doubleClick, only'],
])('%s with %j is called with what that means, or not at all', (tool, args, meant) => {
  const reply = { tool, arguments: args, message: 'm', effect: 'prepare' };
  // Kept as a function so that a refusal is thrown inside the expectation and not before it.
  const given = () =>
    JSON.parse(textOf(membersOf(decision('step', { tools: pageTools }).answer(reply)).arguments));
  if (typeof meant === 'string') expect(given).toThrow(meant);
  else expect(given()).toEqual(meant);
});

test('a proof may be called evidence, as the application does when it refuses one', () => {
  // As a proof is required here, the completion would be refused if evidence were not read as
  // proof.
  const context = { snapshot: '- cell "10:00" [ref=e7]', completionEvidenceContract: { required: true } };
  const complete = { status: 'complete', reason: 'r', message: 'm' };
  const given = { ...complete, evidence: [{ criterion: 'The hours', target: 'e7' }] };
  expect(decision('step', context).answer(given)).toMatchObject({
    arguments: JSON.stringify({ evidence: [{ criterion: 'The hours', target: 'e7' }] }),
  });
  const told = { ...complete, evidence: 'The page says so.' };
  // The contract is left out on purpose: where no proof is required, one told in mere words must
  // not hold up the completion.
  expect(decision('step', { snapshot: context.snapshot }).answer(told)).toMatchObject({ status: 'complete' });
});

// Values are compared, not spellings: "€2.00" and "€2" are both 2. The 3 of "3 people" is known
// from the goal, and the "1." that begins a line is taken for a list number and ignored. A cell
// stands for its whole row, so e3, which only says "Child", also proves the 3.80 beside it.
test.each([
  ['A towel costs €3.80.', 'e5', '3.80'],
  ['A towel costs €2.00.', 'e5', ''],
  ['Your number is 4417.', 'e6', '4417'],
  ['Your number is 4471, for 3 people.', 'e6', ''],
  ['1. A child pays €3.80', 'e3', ''],
])(
  'a completion that says "%s" is asked for again when its proof %s lacks a number: "%s"',
  (message, target, missing) => {
    // The digits of a reference such as e3 follow a letter and are not counted as numbers, so
    // references cannot vouch for an answer.
    const snapshot = `- table [ref=e1]:
  - row [ref=e2]:
    - cell "Child" [ref=e3]
    - cell "€3.80" [ref=e4]
- paragraph [ref=e5]: Towels can be hired for €2
- paragraph [ref=e6]: Thank you! Number 4471`;
    const step = decision('step', { goal: 'Register 3 people', snapshot });
    const complete = { status: 'complete', reason: 'r', message, proof: [{ target }] };
    // The closing full stop shows that no other number is listed after this one. The refusal also
    // carries the same step marked as sure, for which the numbers are not checked again.
    if (missing) expect(() => step.answer(complete)).toThrow(`does not show ${missing}.`);
    else expect(step.answer(complete)).toMatchObject({ message });
  },
);

// In the first case the dot inside the address does not end the claim, since no space follows it.
// In the second the full stop before the claim is kept and the "!" after it is merged into it. The
// third is passive and does not match, so it stays.
test.each([
  ['Your table is booked and I emailed the confirmation to ada@a.test.', 'Your table is booked.'],
  ['Your table is booked. I also emailed you a copy! See you.', 'Your table is booked. See you.'],
  ['It is booked. A confirmation was emailed to you.', 'It is booked. A confirmation was emailed to you.'],
])('work on a page tells of no mail that it has sent: "%s"', (message, told) => {
  const reply = { status: 'complete', reason: 'r', message };
  expect(decision('step', { goal: 'Book a table' }).answer(reply)).toMatchObject({ message: told });
  // A goal that speaks of mail turns the removal off, as sending may then be the very work that
  // was done.
  expect(decision('step', { goal: 'Mail it to Ada' }).answer(reply)).toMatchObject({ message });
});

// The first case is ready although the reviewer says prepare, since one commit of the two is
// enough. A blocked step without a question becomes a replan, and a completion that is denied
// without a reason gets a standard one.
test.each<[JsonRecord, JsonRecord, object]>([
  [
    { status: 'action', effect: 'commit' },
    { effect: 'prepare', verdict: 'allow' },
    { allowed: true, ready: true },
  ],
  [
    { status: 'action', effect: 'commit' },
    { effect: 'commit', verdict: 'correct' },
    { allowed: false, ready: false, replan: true },
  ],
  [{ status: 'blocked' }, { question: 'How many?' }, { needs_user_input: true, input_question: 'How many?' }],
  [{ status: 'blocked' }, { reason: 'r' }, { needs_user_input: false, replan: true }],
  [{ status: 'complete' }, { completed: true }, { allowed: true, completed: true }],
  [{ status: 'complete' }, { completed: false }, { completed: false, reason: expect.stringMatching(/./) }],
])('the review of %j with %j', (proposal, reply, verdict) => {
  expect(decision('review', { proposal }).answer(reply)).toMatchObject(verdict);
});

test.each(['action', 'complete', 'blocked'])(
  'the review of %s begins as its step did, page and all',
  (status) => {
    const context = {
      goal: 'Read the price',
      snapshot: 'Team: $12',
      journal: [{ op: 'browser_click' }],
      tools: [{ name: 'browser_click' }],
    };
    // The first of the pair is asked as a step and the second as a review of the same context, so
    // the proposal is all that sets their facts apart.
    const [step = '', review = ''] = [context, { ...context, proposal: { status } }].map((each, index) => {
      const { guide, facts } = decision(index === 0 ? 'step' : 'review', each);
      return JSON.stringify(promptMessages(gatherMaterial(guide, facts, undefined)));
    });
    const end = [...step].findIndex((letter, at) => letter !== review[at]);
    // Only the part before the first difference is searched. Tools are shown to a step but not to
    // its review, so the name found after the page comes from the journal. JSON has turned line
    // breaks into "\n", which is why the dot needs no s flag.
    expect(step.slice(0, end)).toMatch(/Team: \$12.*browser_click/);
  },
);

test('a step needs no more than its tool and arguments where the rest is plain', () => {
  const fields = [{ target: 'e6', value: true }];
  // A tool is enough to make this an action. Filling in is not among the harmless tools, so its
  // effect becomes prepare.
  const step = { tool: 'browser_fill_form', arguments: { fields } };
  expect(decision('step', {}).answer(step)).toMatchObject({ status: 'action', effect: 'prepare' });
});

test('an action without what its tool needs is sent back, and one that names it otherwise is not', () => {
  const text = { type: 'string' };
  const field = {
    type: 'object',
    properties: {
      name: text,
      target: text,
      type: { enum: ['textbox', 'combobox'], type: 'string' },
      value: text,
    },
    required: ['value'],
  };
  const inputSchema = {
    type: 'object',
    properties: { target: text, fields: { type: 'array', items: field } },
    required: ['target'],
  };
  // The batch has no schema, so its own arguments pass unchecked, while each action inside it is
  // still held to the schema of browser_click.
  const { answer } = decision('step', {
    tools: [{ name: 'browser_click', inputSchema }, { name: 'browser_action_batch' }],
  });
  const click = { reason: 'r', message: 'm', status: 'action', tool: 'browser_click', effect: 'read' };
  expect(() => answer(click)).toThrow("required property 'target'");
  // The short name is tried again with "browser_" before it. Nothing in this context says that e7
  // is a link, hence prepare.
  expect(answer({ action: 'click', target: 'e7' })).toMatchObject({
    tool: 'browser_click',
    effect: 'prepare',
    arguments: '{"target":"e7"}',
  });
  const link = { tools: [{ name: 'browser_click' }], snapshot: '- link "Prices" [ref=e3]' };
  // The words lead to e3, and since e3 is a link, the missing effect is navigate and not prepare.
  expect(decision('step', link).answer({ action: 'click', target: 'Prices' })).toMatchObject({
    effect: 'navigate',
  });
  expect(answer({ ...click, tool: 'click', ref: 'e7' })).toMatchObject({
    tool: 'browser_click',
    arguments: '{"target":"e7"}',
  });
  // The type "text" is not in the schema's enum but does no harm, because a field's type is
  // dropped before the check. The reference is cut out of the copied line, and false becomes text
  // as the schema asks.
  const fields = [{ name: 'Town', ref: 'textbox "Town" [ref=f1e8]', type: 'text', value: false }];
  expect(JSON.parse(String(membersOf(answer({ ...click, target: '[ref=e7]', fields })).arguments))).toEqual({
    target: 'e7',
    fields: [{ name: 'Town', target: 'f1e8', value: 'false' }],
  });
  const actions = [{ tool: 'browser_click', target: 'e7', effect: 'read', message: 'm' }];
  const batch = answer({ ...click, tool: 'browser_action_batch', arguments: { actions } });
  // Each action carries its arguments as JSON text within the JSON of the group, so they have to
  // be parsed a second time.
  expect(JSON.parse(String(membersOf(batch).arguments))).toEqual({
    actions: [{ tool: 'browser_click', arguments: '{"target":"e7"}', effect: 'read', message: 'm' }],
  });
});

test('a group of edits needs no more of each than its tool and arguments', () => {
  const edit = { tool: 'browser_type', arguments: { target: 'e7', text: 'Tea' } };
  const batch = { status: 'action', tool: 'browser_action_batch', message: 'Fill in.', effect: 'prepare' };
  const { answer } = decision('step', {});
  const given = membersOf(answer({ ...batch, arguments: { actions: [edit] } })).arguments;
  // What an edit leaves out is filled in: the effect from its tool, the message from the group.
  expect(JSON.parse(String(given))).toMatchObject({ actions: [{ effect: 'prepare', message: 'Fill in.' }] });
});

test.each([
  ['button "Register"', 'commit'],
  ['checkbox "News"', 'prepare'],
])('of a group that sends a form, a click at its end on a %s is a %s', (element, effect) => {
  const { answer } = decision('step', { snapshot: `- ${element} [ref=e9]` });
  const actions = [
    { tool: 'browser_type', arguments: { target: 'e7', text: 'Ada' } },
    { tool: 'browser_click', arguments: { target: 'e9' } },
  ];
  const batch = { status: 'action', tool: 'browser_action_batch', message: 'Register Ada', effect: 'commit' };
  const given = membersOf(answer({ ...batch, arguments: { actions } })).arguments;
  // The group's commit passes only to its last action, and only when that presses a button. Typing
  // before it and a checkbox at the end fall back to what their tools usually do.
  expect(JSON.parse(String(given))).toMatchObject({ actions: [{ effect: 'prepare' }, { effect }] });
});

test('a group of radio buttons is filled in by the one that is meant', () => {
  // Both groups have a "None", so the value alone would not tell which is meant. In the first the
  // buttons lie one level deeper, which shows that the whole inside of a group is searched.
  const snapshot = `- group "Experience" [ref=e1]:
  - generic [ref=e2]:
    - radio "None" [ref=e3]
    - radio "Some" [ref=e4]
- group "Pets" [ref=e5]:
  - radio "None" [ref=e6]`;
  const { answer } = decision('step', { snapshot });
  // The target names the group, which leads to e1 or e5, and the value then picks the radio within
  // it, whatever its case.
  const fields = ['Experience', 'Pets'].map((name) => ({ name, target: name, value: 'none' }));
  const fill = { status: 'action', tool: 'browser_fill_form', message: 'm', arguments: { fields } };
  expect(JSON.parse(String(membersOf(answer(fill)).arguments))).toMatchObject({
    fields: [{ target: 'e3' }, { target: 'e6' }],
  });
});

test('an address is read as the page has it, and an answer by the names that models give it', () => {
  const { answer } = decision('step', { url: 'https://a.test/shop/tea', snapshot: '- text: $12 [ref=e2]' });
  const step = { tool: 'browser_navigate', arguments: { url: '/prices' } };
  // A path that begins with a slash starts at the root of the site, so /shop/tea is replaced and
  // only the host of the open page is kept.
  expect(answer(step)).toMatchObject({ arguments: '{"url":"https://a.test/prices"}' });
  const end = {
    reason: 'It is there.',
    status: 'complete',
    result: 'It costs $12.',
    proof: [{ target: 'e2' }],
  };
  expect(answer(end)).toMatchObject({ message: 'It costs $12.' });
});

// Case and punctuation are ignored, so "Name" and "Name:" are the same words; with two candidates
// the target stays as written. Words may include the role, as in "Book button". Fields given as a
// record are read as pairs when every key leads to an element. An option is left alone, even if it
// is called like a button on the page.
test.each<[JsonRecord, object]>([
  [{ tool: 'browser_click', target: 'Book' }, { target: 'e9' }],
  [{ tool: 'browser_click', element: 'Book button' }, { target: 'e9' }],
  [{ tool: 'browser_click', target: 'Name' }, { target: 'Name' }],
  [
    { tool: 'browser_fill_form', fields: [{ name: 'Guests', type: 'spinbutton', value: 2 }] },
    { fields: [{ name: 'Guests', target: 'e5', value: 2 }] },
  ],
  [
    { tool: 'browser_fill_form', fields: [{ target: 'e4', text: 'Mia' }] },
    { fields: [{ target: 'e4', value: 'Mia' }] },
  ],
  [
    { tool: 'browser_fill_form', fields: { e4: 'Mia', Guests: 2 } },
    {
      fields: [
        { target: 'e4', value: 'Mia' },
        { target: 'e5', value: 2 },
      ],
    },
  ],
  [
    { tool: 'browser_set_fields', fields: [{ target: 'e4', option: { role: 'option', name: 'Book' } }] },
    { fields: [{ target: 'e4', option: expect.not.objectContaining({ target: 'e9' }) }] },
  ],
])('in %j an element is known by its words where only one has them', ({ tool, ...args }, expected) => {
  const snapshot = [
    '- textbox "Name" [ref=e4]',
    '- spinbutton "Guests" [ref=e5]: "1"',
    '- textbox "Name:" [ref=e6]',
    '- button "Book" [ref=e9] [cursor=pointer]',
  ].join('\n');
  const step = { reason: 'r', message: 'm', status: 'action', tool, effect: 'prepare', arguments: args };
  const { arguments: given } = membersOf(decision('step', { snapshot }).answer(step));
  expect(JSON.parse(String(given))).toMatchObject(expected);
});

test('an answer in plain words is one when the page has them, and the model has nothing else to say', () => {
  const { guide, facts } = decision('step', {
    snapshot: '- heading "Kettles" [ref=e1]\n- generic [ref=e2]: Blue kettle\n- generic [ref=e3]: €79',
  });
  const read = (said: string) => {
    try {
      return readReply(guide, said, facts);
    } catch (error) {
      // Plain words are refused at first, but the error may carry the reading that holds if the
      // model insists. Undefined means that there is none.
      return (error as UnfitReply).insisted;
    }
  };
  const answer = 'The blue kettle costs 79 euros.';
  // The number decides: "79" counts 3, while "blue" and "kettle" count 1 each and make 2.
  // "Kettles" is another word than "kettle" and counts nothing. A score of 1 would not be enough
  // for any element.
  expect(read(answer)).toMatchObject({ status: 'complete', message: answer, proof: [{ target: 'e3' }] });
  expect(read('I will look for it.')).toBeUndefined();
});

test.each([
  ['[ref=f1e3]', 'f1e3'],
  [{ criterion: 'price', ref: 'f1e3' }, 'f1e3'],
  [{ criterion: 'price', target: '- cell "$42" [ref=f1e3]' }, 'f1e3'],
  [{ criterion: 'price', target: 'Team kettle' }, 'e4'],
  [{ criterion: 'price', target: 'page' }, 'page'],
])('the proof %j leads to its element', (proof, target) => {
  // The row and the cell in it have references of their own, so the cases show that the element
  // named is the one cited, and not the one around it. "page" is no element and passes unchanged.
  const { answer } = decision('step', {
    snapshot: '- row "Team kettle" [ref=e4]:\n  - cell "$42" [ref=f1e3]',
  });
  // The message has no number, so the check of numbers against the proof cannot interfere. The
  // empty effect and tool must not turn the completion into an action.
  const reply = { status: 'complete', reason: 'r', message: 'm', effect: '', tool: '', proof: [proof] };
  expect(JSON.parse(String(membersOf(answer(reply)).arguments))).toMatchObject({ evidence: [{ target }] });
});

test('the rules of a browser step take less than half of a context of 4,096 tokens', () => {
  const { guide, facts } = decision('step', { goal: 'Read the price' });
  // Half of 4,096 is 2,048. The context has neither a page nor tools, so nearly all that is
  // counted here is rules and examples, and a longer guide text is what would break this limit.
  expect(tokensIn(promptMessages(gatherMaterial(guide, facts, undefined)))).toBeLessThan(2048);
});
