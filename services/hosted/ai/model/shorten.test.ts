/*
 * Checks what is given up, and in which order, when the material for a model has to get smaller.
 * The tests build facts, find the guide of an operation, gather the material and mostly pass it to
 * shorten, which returns after the first of its ways that makes the facts smaller. One call is
 * therefore one step, and tests about the order of steps feed the result back in. Where no guide
 * is found, the result is undefined and the expectations fail. Two tests stop before shortening
 * and look at what gathering and the prompt do by themselves.
 */
import { expect, test } from 'vitest';

import type { AIOperation } from '#shared/ai/operations.ts';
import { withShown } from '#shared/ai/told-words.ts';
import { type JsonRecord, listOf, membersOf } from '#shared/checks.ts';
import { guideFor } from '../guides/guides.ts';
import { BROKE_OFF } from '../guides/remarks.ts';
import { EARLIER_LEFT_OUT, gatherMaterial, promptMessages } from './prompt.ts';
import { shorten } from './shorten.ts';

test('a page that is too long keeps its controls before its texts, and says that it is shortened', () => {
  // Paragraphs get even refs and links odd ones, so the link of chapter 29 is e59. Each paragraph
  // has 360 characters of text, of which withoutDetails keeps 80, and that makes room for the
  // links down to the end of the page.
  const lines = Array.from({ length: 30 }, (_, number) => [
    `  - paragraph [ref=e${2 * number}]: ${'The kettle boils. '.repeat(20)}`,
    `  - link "Chapter ${number}" [ref=e${2 * number + 1}]:`,
    '    - /url: /chapters',
  ]);
  const context = { goal: 'Read on', snapshot: ['- main [ref=e99]:', ...lines.flat()].join('\n') };
  const facts = { kind: 'step', context };
  const guide = guideFor({ operation: 'browserMCPDecision', facts, signal: AbortSignal.abort() });
  const shorter = guide && shorten(gatherMaterial(guide, facts, undefined), 0.4);
  // The last link would be lost if the tree were simply cut at its end. The flag is set because
  // the snapshot came out changed.
  expect(shorter?.facts).toMatchObject({
    goal: 'Read on',
    snapshot: expect.stringContaining('link "Chapter 29" [ref=e59]'),
    snapshotTruncated: true,
  });
  expect(String(shorter?.facts.snapshot).length).toBeLessThan(context.snapshot.length * 0.4);
});

test.each([
  ['Which year did the line close?', 'The line closed in 1994.'],
  ['Who opened the bridges?', 'Ottilie Brandt was there to open the bridge.'],
])('of a long page stays what answers "%s", however the word is bent', (message, answer) => {
  // The answer stands behind 100 lines, about 3800 characters, while some 3000 are kept, so it can
  // survive only as a quoted passage. The question says "close" and "opened" where the text says
  // "closed" and "open". The filling has the word "line" too, which alone must not decide what is
  // quoted.
  const lines = Array.from({ length: 100 }, (_, number) => `In good years the line had ${number} trains.`);
  const facts = { message, pageEvidence: { visibleText: [...lines, answer, ...lines].join('\n') } };
  const guide = guideFor({ operation: 'answerAskPageWithAI', facts, signal: AbortSignal.abort() });
  const shorter = guide && shorten(gatherMaterial(guide, facts, undefined), 0.4);
  expect(JSON.stringify(shorter?.facts)).toContain(answer);
});

test('under a heading of a long page stays its text, which the question is about', () => {
  // The town is named in the heading and the price in the line below, which does not repeat the
  // name. Finding the heading is not enough: the line after it has to be quoted with it.
  const lines = Array.from(
    { length: 60 },
    (_, number) => `Harbour of Town${number}\nA visit costs ${number} euros.`,
  );
  const facts = { message: 'What does Town57 cost?', pageEvidence: { visibleText: lines.join('\n') } };
  const guide = guideFor({ operation: 'answerAskPageWithAI', facts, signal: AbortSignal.abort() });
  const shorter = guide && shorten(gatherMaterial(guide, facts, undefined), 0.4);
  expect(JSON.stringify(shorter?.facts)).toContain('A visit costs 57 euros.');
});

test('what was just looked up on a long page stays whole, and its earlier views go first', () => {
  const text = (word: string) => `${word} `.repeat(600);
  const url = 'https://museum.example/';
  const context = {
    goal: 'Find the price',
    url,
    snapshot: `- paragraph [ref=e1]: ${text('page')}`,
    lastToolResult: text('found'),
    observationHistory: [url, 'https://other.example/'].map((url) => ({ url, snapshot: text('earlier') })),
  };
  const facts = { kind: 'step', context };
  const guide = guideFor({ operation: 'browserMCPDecision', facts, signal: AbortSignal.abort() });
  const whole = guide && gatherMaterial(guide, facts, undefined);
  const first = whole && shorten(whole);
  // The first step drops the earlier view with the address of the open page and touches nothing
  // else. An array has to match in length too, so exactly one view may be left.
  expect(first?.facts.observationHistory).toMatchObject([{ url: 'https://other.example/' }]);
  expect(first?.facts.snapshot).toBe(whole?.facts.snapshot);
  // The second step starts from the result of the first. Now the snapshot loses its end, while
  // lastToolResult is among the members that this step leaves alone.
  const second = first && shorten(first);
  expect(String(second?.facts.snapshot).length).toBeLessThan(text('page').length);
  expect(second?.facts.lastToolResult).toBe(context.lastToolResult);
});

test('of a conversation stays the last request, with the text that it led to', () => {
  const said = [
    ['user', 'Translate these minutes into German'],
    ['assistant', 'Das Protokoll. '.repeat(400)],
    ['assistant', 'Created protokoll.txt.'],
    ['user', 'Now the rest of it'],
  ];
  const conversationMessages = said.map(([role, text]) => ({ role, text }));
  const facts = { message: 'Now the rest of it', conversationMessages };
  const guide = guideFor({ operation: 'answerWithOpenAI', facts, signal: AbortSignal.abort() });
  // Four messages are not more than LAST_MESSAGES, so none is dropped and the long text is cut in
  // its place. Its 6000 characters come down to about 2400, which leaves room below 3500 for the
  // other messages and the marks.
  const shorter = guide && shorten(gatherMaterial(guide, facts, undefined), 0.4);
  const told = JSON.stringify(shorter?.facts.conversationMessages);
  expect(told).toMatch(/Translate these minutes.*Das Protokoll.*Created protokoll/s);
  expect(told.length).toBeLessThan(3500);
});

test('of a longer conversation each text keeps its place, and can be quoted by its beginning', () => {
  const stories = ['The Night Train', 'The Bell', 'The Pier', 'The Attic', 'The Well'];
  const conversationMessages = stories.flatMap((title) => [
    { role: 'user', text: 'One more story' },
    { role: 'assistant', text: `${title}. ${'It was late. '.repeat(300)}` },
  ]);
  const facts = { message: 'Save the second story', conversationMessages };
  const guide = guideFor({ operation: 'answerWithOpenAI', facts, signal: AbortSignal.abort() });
  const shorter = guide && shorten(gatherMaterial(guide, facts, undefined), 0.4);
  const told = JSON.stringify(shorter?.facts.conversationMessages);
  // The titles have to come in their old order. If an older story were dropped instead of cut to
  // its beginning, "the second story" would mean another one.
  expect(told).toMatch(new RegExp(stories.join('.*')));
  expect(told.length).toBeLessThan(JSON.stringify(conversationMessages).length / 2);
});

test('the rest of an answer that broke off can be written: its end stays, and the later part of the text', () => {
  const lines = (words: string, count: number) =>
    Array.from({ length: count }, (_, number) => `${number}. ${words} `.padEnd(80, '.'));
  const said = [
    { role: 'user', text: ['Correct this text:', ...lines('The train leave', 160)].join('\n') },
    { role: 'assistant', text: [...lines('The train leaves', 90), '', BROKE_OFF].join('\n') },
  ];
  const facts = { message: 'the rest please', conversationMessages: said };
  const guide = guideFor({ operation: 'answerWithOpenAI', facts, signal: AbortSignal.abort() });
  const texts = [];
  // Collects the texts before each cut: the whole ones, then those after one step and after two.
  // It ends early when shorten returns null, and the check for three texts then leaves the later
  // ones undefined.
  for (let material = guide && gatherMaterial(guide, facts, undefined); material && texts.length < 3; ) {
    texts.push(listOf(material.facts.conversationMessages).map((message) => String(membersOf(message).text)));
    material = shorten(material, 0.7) ?? undefined;
  }
  const [whole, first, second] = texts;
  // The beginning of the text, which the answer has dealt with, and only then the answer's own.
  expect(first?.[0]).toMatch(/^Correct this text:.*\n90\. The train leave .*\n159\. /s);
  expect(first?.[0]?.length).toBeLessThan(whole?.[0]?.length ?? 0);
  expect(first?.[1]).toBe(whole?.[1]);
  expect(second?.[0]).toBe(first?.[0]);
  expect(second?.[1]).toMatch(/^\[The beginning is left out.*\n89\. The train leaves/s);
});

test('both parts of a question are looked up in what is cut away', () => {
  // Every filling line speaks of the club, a word of the question. Both answers stand behind the
  // first 200 lines, and so behind the beginning that is kept, and each has to win a place among
  // the quoted passages.
  const filling = Array.from({ length: 200 }, (_, number) => `Item ${number}: the club met on time.`);
  const text = [...filling, 'It voted to buy a new boat.', ...filling, 'Signed: Olga Brandt'].join('\n');
  const message = 'What did the club vote to buy, and who signed the minutes?';
  const facts = { message, pageEvidence: { visibleText: text } };
  const guide = guideFor({ operation: 'answerAskPageWithAI', facts, signal: AbortSignal.abort() });
  const shorter = guide && shorten(gatherMaterial(guide, facts, undefined), 0.4);
  expect(JSON.stringify(shorter?.facts)).toMatch(/new boat.*Olga Brandt/s);
});

test('of the tools of an app goes what is said of them before any of them does', () => {
  const description = `Works with these records. ${'It returns all their fields and links. '.repeat(8)}`;
  const inputSchema = { properties: { id: { type: 'string' } }, required: ['id'] };
  const names = Array.from({ length: 40 }, (_, number) => `tool_${number}`);
  const facts = { request: 'Remind Kim', tools: names.map((name) => ({ name, description, inputSchema })) };
  const guide = guideFor({ operation: 'selectProviderToolStepWithAI', facts, signal: AbortSignal.abort() });
  const shorter = guide && shorten(gatherMaterial(guide, facts, undefined));
  const told = String(shorter?.facts.tools);
  // Lists the tools whose line is gone or lost its arguments, so a failure names them.
  expect(names.filter((name) => !told.includes(`- ${name} {id}: Works with`))).toEqual([]);
  // A line comes down from about 350 characters to 98: 16 for the name and arguments, 80 of the
  // description, the ellipsis and the line break.
  expect(told.length).toBeLessThan(40 * 160);
});

test('when only a little is too much, results lose some of their text, and an app none of its tools', () => {
  const tools = [...Array(60).keys()].map((number) => ({ name: `tool_${number}`, description: 'Works.' }));
  const transcript = ['One', 'Two', 'Three'].map((title) => ({
    tool: 'read_note',
    result: `${title}: ${'It was late. '.repeat(200)}`,
  }));
  const facts = { request: 'What do they say?', tools, transcript };
  const guide = guideFor({ operation: 'selectProviderToolStepWithAI', facts, signal: AbortSignal.abort() });
  const whole = guide && gatherMaterial(guide, facts, undefined);
  // The descriptions are too short to be cut. With a share of 0.9 the transcript may keep ceil(3 *
  // 0.9) = 3 entries, so none is dropped, and each result of about 2600 characters is cut to some
  // 2340 instead.
  const shorter = whole && shorten(whole, 0.9);
  expect(shorter?.facts.tools).toBe(whole?.facts.tools);
  const told = JSON.stringify(shorter?.facts.transcript);
  expect(told).toMatch(/One: .*Two: .*Three: /);
  expect(told.length).toBeLessThan(JSON.stringify(transcript).length);
});

test('a letter that waits for approval is told once, when it is to be changed and when it is written anew', () => {
  const letter = `Dear Mr Hansen, ${'the heating is still broken. '.repeat(40)}Kind regards, Ada`;
  const output = { message: letter, answer: letter };
  const task = { path: 'letter.txt', content: letter };
  const pendingTask = { action: 'task_plan', outputs: { step1: output }, pendingStep: { id: 'step2', task } };
  const shown = { role: 'assistant', text: withShown('Review letter.txt.', [task]) };
  const message = 'Sign it with Ada and Tom';
  const told = (operation: AIOperation, facts: JsonRecord) => {
    // Nothing is shortened here: the repeats have to be gone as soon as the material is gathered.
    const guide = guideFor({ operation, facts, signal: AbortSignal.abort() });
    return guide && JSON.stringify(gatherMaterial(guide, facts, undefined).facts);
  };
  // The lookahead stops a match from running on into a second letter, which would count two copies
  // as one.
  const whole = /Dear Mr Hansen, the heating(?:(?!Dear).)*Kind regards, Ada/g;
  expect(told('planConversationTurn', { message, pendingTask })?.match(whole)).toHaveLength(1);
  const evidence = { message, conversationMessages: [shown], taskEvidence: { priorEvidence: { output } } };
  const forText = told('answerWithOpenAI', evidence);
  expect(forText?.match(whole)).toHaveLength(1);
  expect(forText).toContain('letter.txt');
});

test.each([';', '\t', ','])(
  'of a long table parted by %j stay all rows that are asked for, once and in their order',
  (parting) => {
    const payees = ['Bakery', 'City Works', 'Bakery', 'Petrol', 'City Museum', 'Petrol', 'Grocer'];
    // The payees repeat every seven rows, so 60 of the 420 are asked for, spread from the second
    // row almost to the end. "City Museum" shares a word with them.
    const rows = Array.from({ length: 420 }, (_, number) =>
      [number, payees[number % 7], 'Paid'].join(parting),
    );
    const facts = {
      message: 'List all that I paid to City Works',
      pageEvidence: { visibleText: rows.join('\n') },
    };
    const guide = guideFor({ operation: 'answerAskPageWithAI', facts, signal: AbortSignal.abort() });
    let material = guide && gatherMaterial(guide, facts, undefined);
    // Cuts twice, as rows quoted by the first cut stand below a mark and have to be carried over
    // by the second.
    for (const share of [0.7, 0.8]) material = (material && shorten(material, share)) ?? undefined;
    const told = String(membersOf(material?.facts.pageEvidence).visibleText).replaceAll('\t', ' ');
    const asked = rows.filter((row) => row.includes('City Works')).map((row) => row.replaceAll('\t', ' '));
    // Comparing whole lists finds a missing row, one that is both in the beginning and quoted, and
    // one out of order.
    expect(told.split('\n').filter((row) => row.includes('City Works'))).toEqual(asked);
  },
);

test('of a page’s long list to choose from stay what is chosen and what somebody speaks of, before the page is cut', () => {
  const options = Array.from({ length: 300 }, (_, number) => ({
    label: `Town ${number}`,
    value: `t${number}`,
  }));
  const lists = ['e1', 'e2'].map((target) => ({ target, control: 'select', options, selected: ['Town 7'] }));
  const lines = options.map(
    ({ label }) => `    - option "${label}"${label === 'Town 7' ? ' [selected]' : ''}`,
  );
  const page = ['- combobox "From" [ref=e1]:', ...lines, '- button "Save" [ref=e3]'].join('\n');
  const context = { goal: 'Set it to Town 288', snapshot: page, fieldState: lists };
  const facts = { kind: 'step', context };
  const guide = guideFor({ operation: 'browserMCPDecision', facts, signal: AbortSignal.abort() });
  const shorter = guide && shorten(gatherMaterial(guide, facts, undefined), 0.4);
  // Town 7 is selected and Town 288 is named in the goal. The other 298 go, also Town 2 and Town
  // 28, with which the name in the goal begins.
  const kept = { options: [options[7], options[288]], othersLeftOut: expect.stringMatching(/^298 /) };
  expect(shorter?.facts.fieldState).toMatchObject([kept, kept]);
  // The button behind the list shows that the options were taken out and the tree was not cut at
  // its end.
  expect(String(shorter?.facts.snapshot).split('\n')).toEqual([
    '- combobox "From" [ref=e1]:',
    '    - option "Town 7" [selected]',
    '    - option "Town 288"',
    '- button "Save" [ref=e3]',
  ]);
});

test.each([
  [20, true],
  [6, false],
])('of %d messages the model hears whether earlier ones may be missing: %j', (count, isTold) => {
  const conversationMessages = Array.from({ length: count }, (_, at) => ({
    role: at % 2 ? 'assistant' : 'user',
    text: `Said ${at}`,
  }));
  const facts = { message: 'Save the recipe', conversationMessages };
  const guide = guideFor({ operation: 'answerWithOpenAI', facts, signal: AbortSignal.abort() });
  // Both cases differ only in their number of messages, and nothing is shortened, so the remark
  // depends on the count that was handed in.
  const told = guide && JSON.stringify(promptMessages(gatherMaterial(guide, facts, undefined)));
  expect(told?.includes(EARLIER_LEFT_OUT)).toBe(isTold);
});
