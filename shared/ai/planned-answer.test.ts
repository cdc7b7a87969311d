/*
 * Checks when an answer that came with its plan may be shown as it is. A valid answer of each
 * version is built first, and each case then changes one thing about it or about the conversation,
 * so that a refusal points to a single rule.
 */
import { expect, test } from 'vitest';

import { plannedAnswerContextHash, plannedAnswerRequestHash, validPlannedAnswer } from './planned-answer.ts';

const message = 'What is 2 + 2?';
const asked = [{ role: 'user', text: message }];
/**
 * Ends with the current message, as `asked` does, but has an earlier one, which a first-version
 * answer cannot vouch for.
 */
const answered = [{ role: 'assistant', text: 'Hello' }, ...asked];

const data = {
  answer: 'Four.',
  needs_browser: false,
  needs_input: false,
  needs_research: false,
  requires_current_data: false,
  result_format: 'text',
  followUpSuggestions: [],
  sources: [],
};
const result = { ok: true, source: 'planner_inline', model: null, data };
const { model, ...withoutModel } = result;
const first = { schemaVersion: 1, requestHash: plannedAnswerRequestHash(message), result };
/**
 * The hash covers the whole conversation as JSON, so even repeating the same message afterwards
 * breaks the tie.
 */
const second = { ...first, schemaVersion: 2, contextHash: plannedAnswerContextHash(answered) };

const source = { title: 'Sums', url: 'https://example.com/sums', supports: ['Four'] };
/**
 * The answer has to contain the URL of each source, and `requires_current_data` has to be true for
 * a researched answer and false for an inline one.
 */
const cited = { ...data, answer: `Four: ${source.url}`, requires_current_data: true, sources: [source] };
const researched = { ...result, source: 'planner_researched', data: cited };

test('hashes are those of the plain text', () => {
  expect(plannedAnswerRequestHash('')).toMatch(/^e3b0c44298fc1c14/);
  // No messages count as an empty list, which is written as '[]' before hashing.
  expect(plannedAnswerContextHash(null)).toBe(plannedAnswerRequestHash('[]'));
});

test.each([
  ['the only message', first, asked, true],
  ['no conversation at all', first, [], true],
  ['more than this message, without saying so', first, answered, false],
  ['a conversation that its version cannot name', { ...first, contextHash: 'a' }, asked, false],
  ['the conversation it was given', second, answered, true],
  ['a conversation that went on since', second, [...answered, ...asked], false],
  ['another message', { ...first, requestHash: plannedAnswerRequestHash('Hi') }, asked, false],
  ['a name for its model', { ...first, result: withoutModel }, asked, false],
  ['nothing but spaces', { ...first, result: { ...result, data: { ...data, answer: '  ' } } }, asked, false],
  [
    'too much',
    { ...first, result: { ...result, data: { ...data, answer: 'x'.repeat(2001) } } },
    asked,
    false,
  ],
  ['current data', { ...first, result: { ...result, data: cited } }, asked, false],
  ['sources it shows', { ...first, result: researched }, asked, true],
  [
    'a source it does not show',
    { ...first, result: { ...researched, data: { ...cited, answer: 'Four.' } } },
    asked,
    false,
  ],
  [
    'six sources',
    { ...first, result: { ...researched, data: { ...cited, sources: Array(6).fill(source) } } },
    asked,
    false,
  ],
])('planned answer: %s', (_, answer, conversation, expected) => {
  expect(validPlannedAnswer(answer, message, conversation)).toBe(expected);
});
