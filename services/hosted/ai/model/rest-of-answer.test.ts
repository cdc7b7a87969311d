/*
 * Plays whole conversations with a test model to check that somebody who keeps asking for the rest
 * gets all of a text. The model under test translates numbered lines and goes by what the prompt
 * still shows it, so a source line that was cut too early leads to a gap, and a lost end of the
 * last answer to a repetition. Each round adds the request and the reply to one conversation, from
 * which the tests read the numbers back. The last test checks what the planner is told instead.
 */
import { expect, test } from 'vitest';

import { type JsonRecord, membersOf, textOf } from '#shared/checks.ts';
import { compactOperationContext } from '#shared/policy/context/compact-operation.ts';
import { validateFeatureContext } from '#shared/policy/context/feature-context.ts';
import { examplePolicy } from '#shared/policy/example/example-policy.ts';
import { BROKE_OFF } from '../guides/remarks.ts';
import { answerWithModel } from './model-answers.ts';
import { type Behaviour, says, startTestModel } from './test-model.ts';

const ONCE = 60;
/**
 * Lines of 80 characters, numbered from the given start: letter(200, 60) runs from 60 to 259.
 */
const letter = (lines: number, from = 0) =>
  Array.from({ length: lines }, (_, at) => `${from + at}. The train leaves `.padEnd(80, '.')).join('\n');
/**
 * Keeps duplicates and the order of the messages, so comparing with a plain range finds gaps and
 * repetitions alike.
 */
const translated = (said: readonly Said[]) =>
  said.flatMap(({ text }) => [...text.matchAll(/(\d+)\. Der Zug/g)].map(([, number]) => Number(number)));

interface Said {
  readonly role: string;
  readonly text: string;
}

/** Translates the lines that it sees behind the last one in German, as many as it has room for. */
const translates =
  (most: number): Behaviour =>
  (response, request) => {
    const seen = request.messages.map(({ content }) => content).join('\n');
    const numbersOf = (line: RegExp) => [...seen.matchAll(line)].map(([, number]) => Number(number));
    const next = (numbersOf(/(?<!\d)(\d+)\. Der Zug/g).at(-1) ?? -1) + 1;
    const shown = new Set(numbersOf(/(?<!\d)(\d+)\. The train/g));
    let end = next;
    // Stops at the first number that the prompt does not show, even when later ones are there.
    while (shown.has(end) && end < next + most) end++;
    const lines = Array.from({ length: end - next }, (_, at) =>
      `${next + at}. Der Zug fährt `.padEnd(80, '.'),
    );
    return says(lines.join('\n') || 'Which text?', shown.has(end) ? 'length' : 'stop')(response, request);
  };

/** Has a letter translated and asks for the rest for as long as it is offered. The facts pass what limits them on the device. */
async function translate(
  request: string,
  facts: JsonRecord = {},
  before: readonly Said[] = [],
  isLarge = false,
) {
  const { settings } = await startTestModel(translates(isLarge ? 4 * ONCE : ONCE));
  const answer = answerWithModel({ ...settings, contextTokens: isLarge ? 100_000 : 8192 });
  const { aiContext } = examplePolicy();
  const conversationMessages = [...before];
  // Ends when a reply does not offer the rest, or after ten replies, so that an offer without end
  // cannot hang the test.
  for (let message = request, tries = 0; ; message = 'The rest, please', tries++) {
    conversationMessages.push({ role: 'user', text: message });
    const told = compactOperationContext({ ...facts, message, conversationMessages }, (kind) =>
      validateFeatureContext(kind, aiContext[kind]),
    );
    const { signal } = new AbortController();
    const reply = membersOf(await answer({ operation: 'answerWithOpenAI', facts: told, signal }));
    const text = textOf(membersOf(membersOf(reply.result).data).answer);
    conversationMessages.push({ role: 'assistant', text });
    if (!text.includes('Ask for the rest') || tries === 9) return conversationMessages;
  }
}

test.each([
  ['a pasted text', `Translate this:\n${letter(190)}`, {}, 190],
  [
    'an attached file',
    'Translate the file',
    { attachments: [{ name: 'letter.txt', text: letter(150) }] },
    150,
  ],
])(
  '"the rest" leads through all of %s, without a gap and without a repetition',
  async (_, request, facts, lines) => {
    const said = await translate(request, facts);
    expect(translated(said)).toEqual([...Array(lines).keys()]);
    // The test model writes no asterisk of its own, so one here would be a remark added to a
    // finished answer.
    expect(said.at(-1)?.text).not.toContain('*');
  },
);

const TOO_LONG = letter(400);
test.each([
  [
    'message',
    { message: `Translate this:\n${TOO_LONG}` },
    'To go on, send me the next part of the text itself',
  ],
  ['file', { attachments: [{ text: TOO_LONG }] }, 'To go on, send me the next part of the text itself'],
  // The answer may have nothing to do with it.
  [
    'page',
    { pageEvidence: { visibleText: TOO_LONG } },
    'Ask for the rest. If it needs more of the page, send me',
  ],
])('of a %s that is too long to be read to its end, nobody is promised the rest', async (_, given, way) => {
  const { message = 'Translate it', ...facts }: JsonRecord = given;
  // Skips the request and takes the first reply, as the page's offer lets the conversation go on.
  const [, first] = await translate(textOf(message), facts);
  expect(first?.text).toMatch(/\n59\. Der Zug/);
  expect(first?.text).toContain(`breaks off here, because it grew too long. ${way}`);
});

test('a larger model writes the rest of a longer text, whose parts are long themselves', async () => {
  // At 240 lines an answer, 700 lines take three: up to 239, 479 and 699.
  const said = await translate(`Translate this:\n${letter(700)}`, {}, [], true);
  expect(translated(said)).toEqual([...Array(700).keys()]);
  expect(said.at(-1)?.text).not.toContain('*');
});

test('whoever sends the next part of a text that is too long gets that, and the rest of it', async () => {
  const first = await translate(`Translate this:\n${letter(260)}`);
  const said = await translate(`The next part:\n${letter(200, ONCE)}`, {}, first);
  expect(translated(said)).toEqual([...Array(260).keys()]);
});

test('for the rest of what was made from a file, the planner hears that the file has to be read again', async () => {
  const { settings, asked } = await startTestModel({ steps: [{ action: 'direct_answer' }] });
  const conversationMessages = [
    { role: 'user', text: 'Translate letter.txt' },
    { role: 'assistant', text: `${letter(ONCE)}\n\n${BROKE_OFF}` },
  ];
  const facts = { message: 'The rest, please', conversationMessages };
  const { signal } = new AbortController();
  await answerWithModel(settings)({ operation: 'planConversationTurn', facts, signal });
  // The dot matches no line break, so both halves have to stand in the same line of the first
  // message.
  expect(asked[0]?.messages[0]?.content).toMatch(/breaks off.*plan the reading again/);
});
