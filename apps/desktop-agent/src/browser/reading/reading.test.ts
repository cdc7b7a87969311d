/*
 * Checks how text from a page becomes an answer: an AI reply is accepted or refused, an accepted
 * one is laid out as Markdown, and a saved recipe extracts a value. Replies pass through the real
 * `parseReply`. Recipes are saved to a temporary folder and read back from it.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';

import { parseReply } from '#shared/ai/replies/replies.ts';
import { openTestPolicy } from '../../hosted/policy/open-test-policy.ts';
import { answerAskPage, askPageDisplayAnswer } from './ask-page.ts';
import { extractWithRecipe, getExtractionRecipe, saveExtractionRecipe } from './extraction-recipes.ts';

test('an answer about a page is checked before it is used', async () => {
  const ask = (data: unknown) =>
    answerAskPage({
      message: 'When?',
      answer: async () => parseReply('answerAskPageWithAI', { ok: data !== null, data }),
    });
  await expect(ask(null)).rejects.toMatchObject({ code: 'AI_RESPONSE_INVALID' });
  await expect(ask({ answer: ' ' })).rejects.toMatchObject({ code: 'SOURCE_VERIFICATION_FAILED' });
  expect(await ask({ needs_browser: true })).toBeNull();
});

test('an answer is shown with the secure links that it lacks, each once', () => {
  const link = (title: string, url: string) => ({ title, url });
  const { data } = parseReply('answerAskPageWithAI', {
    data: {
      answer: 'See https://a.example.',
      recommendations: [
        link('A', 'https://a.example'),
        { ...link('B', 'https://b.example'), reason: 'cheap' },
        link('C', 'http://c.example'),
      ],
      sources: [link('B', 'https://b.example'), link('D](x)', 'https://d.example')],
      verification_status: 'unverified',
      verification_warning: ' Not checked. ',
    },
  });
  // A is left out as the answer holds its address, C as it is plain http, and the second B as a
  // recommendation has it. Unescaped, the `]` in D would end the link text.
  expect(askPageDisplayAnswer(data).split('\n\n')).toEqual([
    'See https://a.example.',
    'Recommendations:\n1. [B](https://b.example) — cheap',
    'Sources:\n1. [D\\](x)](https://d.example)',
    'Not checked.',
  ]);
});

test('a saved recipe reads a page, and falls back on its last value only while that is recent', async () => {
  const rootDir = await mkdtemp(join(tmpdir(), 'orvan-recipes-'));
  onTestFinished(() => rm(rootDir, { recursive: true }));
  // The first doesn't compile, and the second backtracks exponentially on the 60 letters below.
  // Both must be passed over to reach the third.
  const regexes = [
    { pattern: '(' },
    { pattern: '(a+)+$' },
    { key: 'balance', pattern: 'Balance: (\\S*)', flags: 'gi' },
  ];
  await saveExtractionRecipe(rootDir, 'bank', { regexes, currency: 'EUR' });
  // Must leave the regexes and the currency of the first save in place.
  await saveExtractionRecipe(rootDir, 'bank', { values: [{ value: 7 }] });
  const recipe = (await getExtractionRecipe(rootDir, 'bank'))!;
  const policy = openTestPolicy();

  // In the visible text the third pattern captures an empty string, so the value comes from the
  // HTML, where `$12.50,` loses its sign and comma.
  const texts = { visibleText: `Balance: \n${'a'.repeat(60)}!`, html: 'balance: $12.50,' };
  expect(extractWithRecipe(texts, recipe, policy)).toMatchObject({
    source: 'recipe_regex',
    data: { value: '12.50', currency: 'EUR' },
  });
  expect(extractWithRecipe({}, recipe, policy)).toMatchObject({
    source: 'recipe_cached_value',
    data: { value: '7' },
  });
  // A date in the future counts as no more recent than one long past.
  for (const updatedAt of ['2001-01-01', '2999-01-01']) {
    expect(extractWithRecipe({}, { ...recipe, updatedAt }, policy)).toBeNull();
  }
});
