import { expect, test } from 'vitest';

import {
  agentShareUrl,
  isHomeDeepLink,
  parseAgentDeepLink,
  parseReferralDeepLink,
  parseWorkflowDeepLink,
} from './app-links.ts';

const ADMIN_ID = 'admin.0f8fad5b-d9cb-469f-a165-70867728950e';

const read = (link: unknown) =>
  isHomeDeepLink(link) ||
  parseAgentDeepLink(link) ||
  parseWorkflowDeepLink(link) ||
  parseReferralDeepLink(link);

test.each([
  [' ORVANTA://home/ ', true],
  [
    'orvanta://agents/Orvanta.Trip%2Dplanner/',
    { id: 'orvanta.trip-planner', url: 'orvanta://agents/orvanta.trip-planner' },
  ],
  [`orvanta://agents/${ADMIN_ID}`, { id: ADMIN_ID, url: `orvanta://agents/${ADMIN_ID}` }],
  ['orvanta://workflows/Weekly-Report', { slug: 'weekly-report', url: 'orvanta://workflows/weekly-report' }],
  ['orvanta://referral/aB_9-x', { code: 'aB_9-x' }],
])('accepts %s', (link, request) => {
  expect(read(link)).toEqual(request);
});

test.each([
  'orvanta://HOME',
  'orvanta://home/tasks',
  'orvanta://home?x=1',
  'https://home',
  'orvanta://agents/orvanta.a/more',
  'orvanta://agents/builder/../orvanta.a',
  'orvanta://agents/builder/%2E%2e/orvanta.a',
  'orvanta://me@agents/orvanta.a',
  'orvanta://agents:1/orvanta.a',
  'orvanta://agents/orvanta.%zz',
  'orvanta://agents/someone.a',
  `orvanta://agents/${ADMIN_ID.toUpperCase()}`,
  'orvanta://workflows/a--b',
  'orvanta://workflows/a#b',
  `orvanta://workflows/${'a'.repeat(121)}`,
  'orvanta://referral/a%41',
  `orvanta://referral/${'a'.repeat(513)}`,
  undefined,
])('refuses %s', (link) => {
  expect(read(link)).toBeUndefined();
});

test('only a public agent is shared, and only at a plain domain', () => {
  expect(agentShareUrl('Community.X', ' Example.com')).toBe(
    'https://example.com/agents/shared/?id=community.x',
  );
  expect(agentShareUrl(ADMIN_ID, 'example.com')).toBe('');
  expect(agentShareUrl('community.x', 'example.com/evil')).toBe('');
});
