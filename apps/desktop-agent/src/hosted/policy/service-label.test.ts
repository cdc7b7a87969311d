/*
 * Checks the names of services from both sides: built-in names and names made from the id when
 * there is no policy, and the policy's own label when there is one.
 */
import { expect, test } from 'vitest';

import { openTestPolicy } from './open-test-policy.ts';
import { createServiceLabels } from './service-label.ts';

// Only first letters are raised, so `API` keeps its capitals, and the double space leaves no empty
// word.
test.each([
  ['google_drive', 'Google Drive'],
  ['my-shop  API', 'My Shop API'],
  ['music', 'Music'],
  ['orvan_broker', 'Orvanta AI'],
  [undefined, 'Integration'],
])('without a policy %s is called %s', (service, label) => {
  expect(createServiceLabels({ getDesktopProductPolicy: () => null })(service)).toBe(label);
});

test('the policy names its own services', () => {
  const provider = {
    id: 'tracker',
    label: 'The Tracker',
    aliases: ['Tracker'],
    endpoint: 'https://mcp.tracker.example/',
    websiteUrl: 'https://tracker.example/',
    readOnlyTools: ['search'],
    financial: false,
  };
  const policy = openTestPolicy({
    providers: { connectedProviders: [provider], providerCapabilityOverrides: [] },
  });
  // Made from the id, the name would be `Tracker`, so the article proves that the policy's label
  // was used.
  expect(createServiceLabels(policy)('tracker')).toBe('The Tracker');
});
