/*
 * Runs the suggestion code on the example policy with a few parts replaced. Both policies pass
 * through their real validators while the module loads, so a value they refuse stops the whole
 * file before a test runs. The browser tests share one policy, and the summary tests change copies
 * of one onboarding section.
 */
import { expect, test } from 'vitest';

import { examplePolicy } from '../example/example-policy.ts';
import { validateBrowserAssistantSuggestions } from './browser-assistant-suggestions.ts';
import { browserPageSuggestions } from './browser-page-suggestions.ts';
import { chromePatternSummary } from './chrome-pattern-summary.ts';
import { validateChromeSuggestionPolicy } from './chrome-suggestion-policy.ts';

const rule = (domain: string, prompt: string, more: object = {}) => ({
  domain,
  includeSubdomains: false,
  suggestions: [{ label: 'Ask', prompt }],
  ...more,
});

/**
 * The limit of 1 is below the two home suggestions, so that the cut shows. For shop.example the
 * cart rule stands before the one for the whole site; the other way round it would never be
 * reached.
 */
const policy = validateBrowserAssistantSuggestions({
  ...examplePolicy().browserAssistantSuggestions,
  limit: 1,
  home: [
    { label: 'Ask {{BRAND_NAME}}{{host}}', prompt: 'x' },
    { label: 'Second', prompt: 'x' },
  ],
  generic: [{ label: 'About {{host}}', prompt: 'Sum up{{titleContext}}{{unknown}}' }],
  titleContext: ' “{{title}}”',
  rules: [
    rule('shop.example', 'cart', { pathPrefix: '/cart' }),
    rule('shop.example', 'shop'),
    rule('wiki.example', 'article', { includeSubdomains: true }),
  ],
});

const prompts = (url: string, title?: string) =>
  browserPageSuggestions({ policy, url, title }).map(({ prompt }) => prompt);

test.each([
  ['https://www.shop.example/cart/1', ['cart']],
  ['https://shop.example/', ['shop']],
  ['https://help.shop.example/', ['Sum up']],
  ['http://en.wiki.example/', ['article']],
  ['file:///home/me/notes.txt', []],
  ['not an address', []],
])('finds the suggestions for %s', (url, expected) => {
  expect(prompts(url)).toEqual(expected);
});

test('fills in host and title, and never reads a title as a template', () => {
  // The spaces around the title are trimmed, and the placeholder in it stays as typed because
  // inserted text is not filled again.
  expect(prompts('https://a.example/', ' {{host}} ')).toEqual(['Sum up “{{host}}”']);
  expect(prompts('https://a.example/', 'x'.repeat(150))).toEqual([`Sum up “${'x'.repeat(100)}”`]);
});

test('cuts the suggestions of Home', () => {
  // The address matches in capitals too, and {{host}} comes out empty because Home supplies the
  // brand name alone.
  expect(browserPageSuggestions({ policy, url: 'Orvanta://home/', brandName: 'Me' })).toEqual([
    { label: 'Ask Me', prompt: 'x' },
  ]);
});

const { onboarding } = validateChromeSuggestionPolicy(examplePolicy().chromeImport)!;
const summary = (domains: string[], changes = {}) =>
  chromePatternSummary(
    domains.map((domain) => ({ domain })),
    {
      ...onboarding!,
      summaryTemplate: '{{categories}} with {{BRAND_NAME}}',
      emptySummary: 'None',
      ...changes,
    },
    'Me',
  );

// The last case lists email first although its domain comes last, since the order is that of the
// policy's rules.
test.each([
  [['nowhere.example'], 'None'],
  [['GitHub.com'], 'software with Me'],
  [['github.com', 'm.youtube.com'], 'software and videos with Me'],
  [['youtube.com', 'gist.github.com', 'mail.google.com'], 'email, software and videos with Me'],
])('sums up %j', (domains, headline) => {
  expect(summary(domains).headline).toBe(headline);
});

test('can name categories without telling them', () => {
  // A limit of zero takes the categories out of the sentence but not out of the result, so the
  // headline is the empty summary while software is still returned.
  expect(summary(['github.com', 'a.b'], { primaryCategoryLimit: 0, topDomainLimit: 1 })).toEqual({
    categories: ['software'],
    headline: 'None',
    topDomains: ['github.com'],
  });
  expect(chromePatternSummary([], null, 'Me')).toEqual({ categories: [], headline: '', topDomains: [] });
});
