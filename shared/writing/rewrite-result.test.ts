import { expect, test } from 'vitest';
import { checkWritingRewriteResult, composeWritingInsertion } from './rewrite-result.ts';

const hundred = 'word '.repeat(20).trim().padEnd(100, 's');

test.each([
  ['fix_grammar', undefined, 25, 300],
  ['format_table', undefined, 25, 600],
  ['translate', undefined, 10, 600],
  ['custom', 'long', 25, 600],
  ['custom', 'short', 1, 600],
  ['custom', undefined, 1, 600],
  ['improve', 'short', 1, 100],
  ['shorten', undefined, 1, 100],
  ['expand', undefined, 100, 600],
  // Only a styled action has a length.
  ['shorten', 'long', 1, 100],
] as const)('of 100 characters, %s (%s) makes %i to %i', (action, length, shortest, longest) => {
  const passes = (size: number) =>
    checkWritingRewriteResult(hundred, action, { text: 'x'.repeat(size) }, length && { length }).ok;
  expect([shortest - 1, shortest, longest, longest + 1].map((size) => size > 0 && passes(size))).toEqual([
    false,
    true,
    true,
    false,
  ]);
});

test('an e-mail may be as long as it has to be when it is written from a wish, and not when a draft becomes one', () => {
  const isTaken = (source: string) =>
    checkWritingRewriteResult(source, 'format_email', { text: 'x'.repeat(2500) }, { length: 'long' }).ok;
  expect([isTaken('Ask Anna to move our meeting to May'), isTaken('x'.repeat(300))]).toEqual([true, false]);
});

test.each([
  [{ text: ' \n' }, 'empty'],
  [{ text: 7 }, 'invalid_shape'],
  [{ text: 'Fine.', note: '' }, 'invalid_shape'],
  [{ text: 'Fine.', subject: 'Hello' }, 'invalid_shape'],
  [{ text: 'Fi\u0085ne.' }, 'forbidden_characters'],
  [{ text: 'x'.repeat(8001) }, 'too_long'],
  ['Fine.', 'invalid_shape'],
])('refuses the answer %j', (answer, reason) => {
  expect(checkWritingRewriteResult('It is fine', 'fix_grammar', answer)).toEqual({ ok: false, reason });
});

test.each([
  ['It were fun.', 'Sure! Here is the corrected text:\n\nIt was fun.', false],
  ['Dear Anna\n\nit were fun.', '**Corrected text:**\nDear Anna,\n\nIt was fun.', false],
  ['It were fun.', 'Hier der verbesserte Text:\nIt was fun.', false],
  // The person's own.
  ['I need thre things\nmilk', 'I need three things:\nmilk', true],
  ['We need thre things milk and tea', 'We need three things:\nmilk and tea', true],
])('a correction of %j as %j is taken: %s', (source, text, isTaken) => {
  const checked = checkWritingRewriteResult(source, 'fix_grammar', { text });
  expect(checked).toMatchObject(isTaken ? { ok: true, text } : { ok: false, reason: 'introduced' });
});

test.each([
  ['fix_grammar', 'Tulip2024 is the password.', false],
  ['fix_grammar', 'The password is tulip2024.', true],
  ['clarity', 'You know the password.', false],
  ['clarity', 'The password is tulip2024. So, tulip2024.', false],
  ['summarize', 'You know the password.', true],
  ['custom', 'You know the password.', true],
] as const)('%s of a text with a password as %j is taken: %s', (action, text, isTaken) => {
  const checked = checkWritingRewriteResult('tulip2024 is the password', action, { text });
  expect(checked).toMatchObject(isTaken ? { ok: true, text } : { ok: false, reason: 'secret_changed' });
  // The service sees only what stands for it.
  const hidden = text.replaceAll('tulip2024', 'Hidden-secret-1');
  const source = 'hidden-secret-1 is the password';
  expect(checkWritingRewriteResult(source, action, { text: hidden }).ok).toBe(isTaken);
});

test('keeps the spacing around the text, and notices that nothing changed', () => {
  const check = (text: string) =>
    checkWritingRewriteResult('  It is fine.\n', 'spelling', { text, subject: null });
  expect(check('It was fine.\n\n')).toMatchObject({ text: '  It was fine.\n', unchanged: false });
  expect(check('It is fine.')).toMatchObject({ text: '  It is fine.\n', unchanged: true });
});

test('an e-mail keeps its body when its subject cannot be used', () => {
  const draft = (subject: string) =>
    checkWritingRewriteResult('ask for a day off', 'format_email', {
      text: 'May I have Friday off?',
      subject,
    });
  expect(draft(' A day off ')).toMatchObject({ ok: true, subject: 'A day off' });
  for (const subject of ['Two\nlines', 'x'.repeat(201)]) expect(draft(subject)).not.toHaveProperty('subject');
});

test.each([
  ['continue', 'It rains', ' and pours.'],
  ['continue', 'It rains ', 'and pours.'],
  ['explain', 'It rains', '\n\nand pours.'],
  ['explain', 'It rains\n', '\nand pours.'],
  ['explain', 'It rains\n\n\n', 'and pours.'],
] as const)('%s after %j adds %j', (action, source, added) => {
  expect(composeWritingInsertion(action, source, 'and pours.')).toBe(added);
});
