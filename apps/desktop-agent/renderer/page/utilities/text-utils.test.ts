import { expect, test } from 'vitest';
import {
  composerAutocompleteScore,
  formatHistoryTime,
  formattedComposerAutocompleteLabel,
  highlightComposerAutocompleteText,
  parseMaybeJson,
  uniqueCommands,
} from './text-utils.ts';

test.each([
  ['weekly report', 140],
  ['weekly', 120],
  ['report', 100],
  ['sales numbers', 72],
  ['sales invoice', 0],
])('%j scores %d', (query, score) => {
  const item = { label: 'Weekly report', searchText: 'weekly report sales numbers' };
  expect(composerAutocompleteScore(item, query)).toBe(score);
});

test('finds a JSON object in a list item, and nothing else', () => {
  expect(parseMaybeJson('- * {"a": 1} ')).toEqual({ a: 1 });
  expect(parseMaybeJson('[1]')).toBeNull();
  expect(parseMaybeJson('{broken}')).toBeNull();
});

test('keeps the first of equal commands', () => {
  const items = [
    { command: 'Open  Mail' },
    { command: ' open mail' },
    { command: '  ' },
    {},
    { command: 'b' },
  ];
  expect(uniqueCommands(items)).toEqual([{ command: 'Open  Mail' }, { command: 'b' }]);
});

test('capitalises a label nobody gave capitals', () => {
  expect(formattedComposerAutocompleteLabel(' send invoice ')).toBe('Send invoice');
  expect(formattedComposerAutocompleteLabel('iPhone prices')).toBe('iPhone prices');
  expect(formattedComposerAutocompleteLabel(undefined)).toBe('Untitled workflow');
});

test('marks the match in the text’s own case', () => {
  expect(highlightComposerAutocompleteText('Open Mail now', 'mail')).toEqual({
    before: 'Open ',
    match: 'Mail',
    after: ' now',
  });
  expect(highlightComposerAutocompleteText('Open', 'x')).toEqual({ before: 'Open', match: '', after: '' });
});

test('an invalid time reads as nothing', () => {
  expect(formatHistoryTime('yesterday-ish')).toBe('');
  expect(formatHistoryTime(Date.UTC(2026, 0, 5, 12))).toMatch(/Jan/);
});
