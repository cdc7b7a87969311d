import { expect, test } from 'vitest';
import { mergeItems, mergeText } from './merge-changes.ts';

const before = 'Cook for two.\nKeep it cheap. Ask before you shop.';

test.each([
  ['who changed nothing gets the other', before, 'Cook for one.', 'Cook for one.'],
  ['spaces are no change', `${before} `, 'Cook for one.', 'Cook for one.'],
  [
    'what each added stays together',
    `${before} Be warm. Be brief`,
    `${before} Never use nuts.`,
    `${before} Be warm. Be brief; Never use nuts.`,
  ],
  [
    'in different places',
    'Cook for two.\nKeep it cheap. Ask before you shop. Be brief.',
    'Hello.\nCook for two.\n- No nuts.\nKeep it cheap.',
    'Hello. Cook for two.\n- No nuts.\nKeep it cheap. Be brief.',
  ],
  [
    'what follows an abbreviation or a number stays with it',
    `${before} Avoid e.g. nuts. Be brief.`,
    `${before}\n1. Ask for wishes, e.g. soup.\n2. Wait.`,
    `${before} Avoid e.g. nuts. Be brief.\n1. Ask for wishes, e.g. soup.\n2. Wait.`,
  ],
  [
    'one sentence is written anew by both',
    before.replace('two', 'three'),
    before.replace('two', 'four'),
    'Cook for three. Cook for four.\nKeep it cheap. Ask before you shop.',
  ],
  ['the first has written on', `${before} Be brief.`, `${before} Be br`, `${before} Be brief.`],
])('both changes of a text hold: %s', (_, first, other, both) => {
  expect(mergeText(before, first, other)).toBe(both);
});

test('texts without spaces and full stops are merged, too', () => {
  expect(mergeText('一。', '一。二。', '一。三。')).toBe('一。二。三。');
  expect(mergeText('', 'No travel', 'Remote')).toBe('No travel; Remote');
});

test('both changes of a list hold', () => {
  expect(mergeItems(['a', 'b', 'c'], ['a', 'c', 'd'], ['a', 'b', 'e'])).toEqual(['a', 'd', 'e']);
});
