import { expect, test } from 'vitest';
import { askedText, typedText } from './asked-text.ts';

test('what was typed is found again in a question that names its files', () => {
  const asked = askedText('How old?\n\nAttached: by hand', [{ filename: 'a, b.csv' }, { filename: 'c.txt' }]);
  expect(typedText(asked)).toEqual({ text: 'How old?\n\nAttached: by hand', names: ['a, b.csv', 'c.txt'] });
  expect(typedText(askedText('How old?'))).toEqual({ text: 'How old?', names: [] });
});
