/*
 * Checks two ways of turning an answer's text into something richer: metric summaries into a
 * revenue card, and film lists into a table. The clock and the label source are passed in, so
 * expiry is tested without waiting.
 */
import { expect, test } from 'vitest';
import { createMetricSummaries } from '../utilities/metric-summary.ts';
import { formatMovieRecommendationResponse } from './movie-table.ts';
import { createStructuredResults } from './structured-models.ts';

/**
 * One label contains parentheses, which have a meaning in regular expressions. The summary repeats
 * it literally, so it has to be matched as plain text.
 */
const labels = {
  mrr: 'MRR',
  paid_subscribers: 'Subs',
  new_business_mrr: 'New (net)',
  net_mrr_movement: 'Moved',
  new_business_customers: 'Joined',
};
const summary = 'mrr: $1,200.50\nSubs: 12 New (net): +$40 Moved: -$5 Joined: 2';

test('a summary becomes a revenue card only while its labels are valid', async () => {
  let now = 0;
  const answer = { ok: true, format: { version: 2, labels }, expiresAt: 10, refreshAfter: 5 };
  const summaries = createMetricSummaries(
    async () => answer,
    () => now,
  );
  const { renderStructuredResult } = createStructuredResults({
    parseChartmogulMetricSummary: summaries.parseMetricSummary,
  });
  // A label beyond the five known figures rules the text out, even before any format has been
  // loaded. Until then a fitting summary gives no card either.
  expect([summary, `${summary} More: 1`].map(summaries.mayBeMetricSummary)).toEqual([true, false]);
  expect(renderStructuredResult({}, summary)).toBeNull();
  await summaries.ensureSummaryFormat();
  expect(renderStructuredResult({}, summary)).toMatchObject({
    primary: [{ value: '$1,200.50' }, { value: '12' }],
  });
  // The format expires at 10, and reaching that moment is already too late.
  now = 10;
  expect(renderStructuredResult({}, summary)).toBeNull();
});

test('recommended films become a table; other answers keep their links', () => {
  // The pipe in "a|b" must come out escaped, or it would split the table cell in two. The site in
  // parentheses is dropped from the last column.
  const film = (title: string) => `${title} Mood: calm Why watch: a|b Ratings: 8 Watch on: Tv (imdb.com)`;
  expect(formatMovieRecommendationResponse(`Two films:\n${film('1. One')}\n${film('2. Two')}`)).toContain(
    '| **2. Two** | calm | a\\|b | 8 | Tv |',
  );
  const cited = 'On streaming, see [this](https://docs.test/search?q=1).';
  expect(formatMovieRecommendationResponse(cited)).toBe(cited);
});
