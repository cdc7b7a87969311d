/*
 * Checks that a model can put a long text into an app by quoting its first and last words after
 * $quote, and that the text arrives there exactly as its source has it. A test model gives
 * scripted replies to answerWithModel, mostly through writtenNote, which returns the text in the
 * finished call and the messages that the model was asked with. LETTER and TABLE are the long
 * sources, placed in turn in the request, the conversation, the goal or the transcript. Other
 * cases cover quotes that are refused, sources known only in part, and text that looks like a
 * quote but is none.
 */
import { expect, test } from 'vitest';

import { asBeginning, cutWords, withShown } from '#shared/ai/told-words.ts';
import { type JsonRecord, membersOf } from '#shared/checks.ts';
import { answerWithModel } from '../model/model-answers.ts';
import { startTestModel } from '../model/test-model.ts';

/**
 * The 300 sentences differ only in their number, so a passage is found by that number alone. They
 * come to 6,789 characters, and the whole LETTER to 6,844.
 */
const DAYS = Array.from({ length: 300 }, (_, day) => `The hedge grew ${day} mm.`).join(' ');
/**
 * The heading sign, the curved quotation marks and the list dashes are there to be left out or
 * changed in the quotes below, while the result must still have them.
 */
const LETTER = `# Dear Eva,\n\nit’s about the “garden”.\n${DAYS}\n\n- Yours,\n- Tom!`;
const ORDER = `Save this as a note:\n\n${LETTER}`;
const tools = [
  { name: 'add_note', inputSchema: { type: 'object', properties: { text: { type: 'string' } } } },
];

/**
 * Each text is one reply of the model, in this order, and a second one is needed only when the
 * first is refused. told[0] is therefore the first question, and told[1] the one that carries the
 * refusal.
 */
async function writtenNote(facts: JsonRecord, ...texts: readonly string[]) {
  const calls = texts.map((text) => ({ tool: 'add_note', arguments: { text }, summary: 'A note' }));
  const model = await startTestModel(...calls);
  const answer = answerWithModel(model.settings);
  const question = { operation: 'selectProviderToolWithAI', signal: new AbortController().signal } as const;
  const { result } = membersOf(await answer({ ...question, facts: { tools, ...facts } }));
  const told = model.asked.map(({ messages }) => JSON.stringify(messages));
  return { text: membersOf(membersOf(result).arguments).text, told };
}

test.each([
  ['its first and last words', '$quote Dear Eva, … Yours, - Tom'],
  ['other quotation marks and blanks', '$quote Dear Eva, it\'s about the "garden" ... - Yours,\n- Tom!'],
  ['no last words', '$quote Dear Eva, …'],
])('a long text goes into an app word for word where a model quotes it by %s', async (_, quote) => {
  // The letter is in the request and in userRequest, but the model is to be shown it once: one
  // occurrence splits the messages into two parts.
  const { text, told } = await writtenNote({ request: ORDER, context: { userRequest: ORDER } }, quote);
  expect(text).toBe(LETTER);
  expect(told[0]).toContain('$quote First five words');
  expect(told[0]?.split('Save this as a note')).toHaveLength(2);
});

// Without last words a quote runs to the end of its source. In the third case the line below it
// also occurs in the letter, and still counts as the model's own, so it stands there a second
// time.
test.each([
  ['Hi Ada,\n\n$quote Dear Eva, … Tom!\n\nPS: $5', `Hi Ada,\n\n${LETTER}\n\nPS: $5`],
  ['$quote Dear Eva,\n\nit’s about …\n\nPS: Call me', `${LETTER}\n\nPS: Call me`],
  ['$quote Dear Eva, …\nThe hedge grew 5 mm.', `${LETTER}\nThe hedge grew 5 mm.`],
  ['See: $quote The hedge grew 0 … Tom!', `See: ${LETTER.slice(LETTER.indexOf('The hedge'))}`],
])('words of the model stand around a text that it quotes: %s', async (quote, expected) => {
  expect((await writtenNote({ request: ORDER }, quote)).text).toBe(expected);
});

// The second request also holds the long letter, so there is something to quote, and the code even
// has an ellipsis after $quote. It must stay untouched all the same.
test.each([
  ['Note: $quote = $cart->getQuote(); $quote->save(); and mail it', '$quote = $cart->getQuote();'],
  [`${ORDER}\n$quote = "Wait …";`, '$quote = "Wait …";\n$quote->save();'],
])('code with a variable of that name stays as it is: %#', async (request, code) => {
  expect((await writtenNote({ request }, code)).text).toBe(code);
});

test('what was proposed before is quoted from the conversation, as it was shown', async () => {
  // The letter stands only in what was shown with the assistant's message, not in what the person
  // wrote.
  const shown = [{ method: 'ACTION', path: 'Add a note', body: { text: LETTER } }];
  const conversationMessages = [
    { role: 'user', text: 'Write to Eva about the garden' },
    { role: 'assistant', text: withShown('A note is ready for your review.', shown) },
  ];
  const facts = { request: 'Save it after all', context: { conversationMessages } };
  expect((await writtenNote(facts, '$quote Dear Eva, … Tom!')).text).toBe(LETTER);
});

test.each([
  '$quote Dear Eva,',
  '$quote Dear Eva, … 42 mm. The',
  '$quote Dear Eva, … 42 mm. The [… cut off here]',
])('a text that is known only in part is quoted to where it is cut, and says so: %s', async (quote) => {
  // The expected text is the cut one with its mark, not LETTER. It comes out the same whether the
  // quote names no end, the last words before the cut, or the mark itself.
  const text = cutWords(LETTER, 1_000);
  const facts = { request: 'Save it', context: { conversationMessages: [{ role: 'user', text }] } };
  expect((await writtenNote(facts, quote)).text).toBe(text);
});

test('what a tool gave goes elsewhere word for word', async () => {
  const quote = '$quote Dear Eva, … Tom!';
  // In this string the line breaks of the letter are escaped, yet the note must get real ones.
  const result = JSON.stringify({ id: 7, text: LETTER });
  expect((await writtenNote({ transcript: [{ tool: 'get_letter', result }] }, quote)).text).toBe(LETTER);
  const goal = { outcome: `Save the letter\n\nEarlier steps gave this:\n\n${LETTER}` };
  expect((await writtenNote({ goal }, quote)).text).toBe(LETTER);
});

/** As the application tells it: with a stand-in for what is secret, which is longer or shorter. */
function readInPieces(count: number) {
  // The offsets count characters of the stored letter, but the first value is longer than its
  // 3,000: "grew 7 mm" has 9 characters and what replaces it 20. Pieces can therefore not be
  // joined by their lengths. The last starts at 6,000, has 844 characters and ends with nextOffset
  // null.
  const pieces = [0, 3_000, 6_000].slice(0, count).map((offset) => {
    const value = LETTER.slice(offset, offset + 3_000).replace('grew 7 mm', 'grew hidden-secret-1');
    const nextOffset = offset < 6_000 ? offset + 3_000 : null;
    return { tool: 'read', result: { reference: 'result-0', path: '', offset, value, nextOffset } };
  });
  return [{ tool: 'get_letter', result: { omitted: true } }, ...pieces];
}
const TOLD = LETTER.replace('grew 7 mm', 'grew hidden-secret-1');

// With one piece only the first 3,000 characters are known, 11 more as told, and asBeginning marks
// them as a beginning.
test.each([
  ['$quote Dear Eva, …\nPS: Call me', 3, `${TOLD}\nPS: Call me`],
  ['$quote Dear Eva, … Tom!', 3, TOLD],
  // The application has the rest, and puts it there.
  ['$quote Dear Eva, …\nPS: Call me', 1, `${asBeginning(TOLD.slice(0, 3_000 + 11))}\nPS: Call me`],
])(
  'a text that was read piece by piece goes on to its own end: %s, %i pieces',
  async (quote, count, text) => {
    expect((await writtenNote({ transcript: readInPieces(count) }, quote)).text).toBe(text);
  },
);

const ROWS = Array.from({ length: 30 }, (_, row) => `| Room ${row} | Ana and Ben | not started |`);
const TABLE = `# House\n\n${ROWS.join('\n')}`;
const read = (id: number, result: string) => ({ tool: 'read', arguments: { id }, result });

// In the first case every row ends in "Ben | not started |", so the end of the first quote is
// open. Naming Room 4 settles it: rows 0 to 4, then "New", then Room 6 to the end, which is TABLE
// with row 5 replaced.
test.each([
  [
    'rows end alike',
    [read(1, TABLE)],
    '$quote # House … Ben | not started |\nNew\n$quote | Room 6 …',
    '$quote # House … | Room 4 | Ana and Ben | not started |\nNew\n$quote | Room 6 …',
    TABLE.replace(ROWS[5]!, 'New'),
  ],
  [
    'two pages begin alike',
    [read(1, TABLE), read(2, `${TABLE}\nThe shed`)],
    '$quote # House …',
    '$quote # House … The shed',
    `${TABLE}\nThe shed`,
  ],
  [
    'the page was changed since',
    [read(1, TABLE), { tool: 'write', arguments: { text: `${TABLE}\nShed` }, approval: {}, result: 'Saved' }],
    '$quote # House …',
    '$quote # House … Shed',
    `${TABLE}\nShed`,
  ],
])('a quote that may mean several passages is refused: %s', async (_, transcript, vague, clear, expected) => {
  const { text, told } = await writtenNote({ transcript }, vague, clear);
  expect(told[1]).toContain('These words stand in more than one place');
  expect(text).toBe(expected);
});

test('an answer is quoted without the remark below it', async () => {
  // The quote names no end and would run on to the last line, so the remark has to be known as no
  // part of the answer.
  const answer = `${LETTER}\n\n*The answer breaks off here, because it grew too long. Ask for the rest.*`;
  const conversationMessages = [{ role: 'assistant', text: answer }];
  const facts = { request: 'Save it', context: { conversationMessages } };
  expect((await writtenNote(facts, '$quote Dear Eva, …')).text).toBe(LETTER);
});

test('of a page that was read again, and is in the conversation too, its present text is quoted', async () => {
  // replace changes only the first match, so the two readings differ in the row of Room 0 alone.
  // Both have the id 1, and the later one counts, where two pages with different ids would be
  // refused as unclear.
  const now = TABLE.replace('not started', 'done');
  const conversationMessages = [
    { role: 'assistant', text: withShown('Review it.', { text: `${TABLE}\nOld` }) },
  ];
  const facts = { transcript: [read(1, TABLE), read(1, now)], context: { conversationMessages } };
  expect((await writtenNote(facts, '$quote # House …')).text).toBe(now);
});

test('a plan saves a pasted text in a file without writing it again', async () => {
  // Here the quote is in the input of a planned step and its source in message, so quoting is not
  // bound to the tools of an app.
  const input = { path: 'eva.txt', content: '$quote Dear Eva, … Tom!' };
  const model = await startTestModel({ steps: [{ action: 'create_workspace_file', input }] });
  const { result } = membersOf(
    await answerWithModel(model.settings)({
      operation: 'planConversationTurn',
      facts: { message: ORDER, actionCatalog: [{ action: 'create_workspace_file' }] },
      signal: new AbortController().signal,
    }),
  );
  expect(result).toMatchObject({ data: { task: { path: 'eva.txt', content: LETTER } } });
});

test('a model that misquotes is told so, and nothing is made up', async () => {
  // "Ada" is in no source. The closest text must not be taken instead: the model gets its own
  // words back and has to quote again.
  const { text, told } = await writtenNote(
    { request: ORDER },
    '$quote Dear Ada, … Tom',
    '$quote Dear Eva, …',
  );
  expect(text).toBe(LETTER);
  expect(told[1]).toContain('No text has these words: Dear Ada, … Tom');
});

test('where nothing is long, a model is told of no quotes', async () => {
  const { text, told } = await writtenNote({ request: 'Note: buy milk' }, 'Buy milk');
  expect(text).toBe('Buy milk');
  expect(told[0]).not.toContain('$quote');
});
