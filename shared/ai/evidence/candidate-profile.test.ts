import { expect, test } from 'vitest';

import { candidateProfileFromEvidence, numberedResumePassages } from './candidate-profile.ts';

const passages = [
  'Ａda   Lovelace',
  'ada@example.com or ada@example.org',
  'http://a.example https://a.example/me',
];

function profileOf(...found: [field: string, value: string, ...passages: number[]][]) {
  const entries = found.map(([field, value, ...evidencePassages]) => ({ field, value, evidencePassages }));
  const profile = Object.entries(candidateProfileFromEvidence(entries, passages));
  return Object.fromEntries(profile.filter(([, value]) => value !== ''));
}

test('takes what the résumé says', () => {
  expect(
    profileOf(
      ['name', 'Ada Lovelace', 1],
      ['email', 'ada@example.com', 2],
      ['email', ' ada@example.com ', 2, 2],
      ['portfolio', 'https://a.example/me', 3],
    ),
  ).toEqual({ name: 'Ada Lovelace', email: 'ada@example.com', portfolio: 'https://a.example/me' });
});

test.each([
  ['other letters', 'name', 'ada lovelace', 1],
  ['another passage', 'name', 'Ada Lovelace', 2],
  ['passage 0', 'name', 'Ada Lovelace', 0],
  ['a passage that is none', 'name', 'Ada Lovelace', 1, 4],
  ['eleven passages', 'name', 'Ada Lovelace', ...Array(11).fill(1)],
  ['an unsafe link', 'linkedin', 'http://a.example', 3],
  ['an unknown field', 'salary', 'Ada', 1],
] as [string, string, string, ...number[]][])('leaves out a value from %s', (_, ...entry) => {
  expect(profileOf(entry)).toEqual({});
});

test('of different values none is taken, however often one is repeated', () => {
  const [first, second]: [string, string, number][] = [
    ['email', 'ada@example.com', 2],
    ['email', 'ada@example.org', 2],
  ];
  expect(profileOf(first!, second!, first!)).toEqual({});
});

test('numbered text gives its passages only when every number is right', () => {
  expect(numberedResumePassages('[1] Ada\n[2] ')).toEqual(['Ada', '']);
  expect(['[1] Ada\n[3] Lovelace', 'Ada', ''].map(numberedResumePassages)).toEqual([[], [], []]);
});
