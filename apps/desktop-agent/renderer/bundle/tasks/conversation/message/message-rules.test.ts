import { expect, test } from 'vitest';
import { formatElapsed, stepStatusLabel } from '../progress-labels.ts';
import { linkifyMessageLine } from './linkify-line.ts';
import { toldText } from './told-text.ts';
import { nextLength } from './use-progressive-reveal.ts';

const address = 'https://www.site.test/a/b?q=1';

test.each([
  [`See ${address}.`, ['See ', { href: address, label: 'site.test/a/b' }, '.']],
  [`${address}: two`, [{ href: address, label: 'site.test/a/b' }, ': two']],
  ['(HTTP://site.test/)', ['(', { href: 'HTTP://site.test/', label: 'site.test' }, ')']],
  ['https://', ['https://']],
  ['http://[ is none', ['http://[ is none']],
  [
    `https://s.test/${'a'.repeat(60)}`,
    [{ href: `https://s.test/${'a'.repeat(60)}`, label: `s.test/${'a'.repeat(42)}…` }],
  ],
])('links in %s', (line, parts) => expect(linkifyMessageLine(line)).toEqual(parts));

test('an answer unrolls by whole words', () => {
  const text = 'word '.repeat(200);
  expect(nextLength(text, 140)).toBe(189);
  expect(nextLength(text, 980)).toBe(1000);
  expect(nextLength('a'.repeat(7000), 140)).toBe(240);
});

test.each([
  [-1, '0s'],
  [59_999, '59s'],
  [60_000, '1m 0s'],
  [4_512_000, '75m 12s'],
])('%d ms are %s', (ms, text) => expect(formatElapsed(ms)).toBe(text));

test('a step of an unknown kind counts as planned', () => {
  expect(['verified', 'constructor', undefined].map(stepStatusLabel)).toEqual([
    'Verified',
    'Planned',
    'Planned',
  ]);
});

test.each([
  'The task is ready. Nothing has changed yet.',
  'The task is ready. This action has not run yet. Press the button below to go ahead.',
  'The task is ready. This next action still needs your approval.',
  'The task is ready. It has not been submitted.',
  'The task is ready. Nothing was saved or sent.',
  'The task is ready. The document has not been changed.',
  'The task is ready.\n\nNothing has been sent. Approve this exact batch to continue.',
])('once decided, "%s" no longer says what has not happened', (text) => {
  expect(toldText({ text })).toBe(text);
  expect(toldText({ text, decision: 'approved' })).toBe('The task is ready.');
});
