import { expect, test } from 'vitest';

import type { ConnectedProvider } from '#shared/policy/execution/connected-providers.ts';
import { rankReviewedProviders } from './reviewed-providers.ts';

const provider = (id: string, ...aliases: string[]) => ({ id, aliases }) as unknown as ConnectedProvider;

const providers = [
  provider('other', '—', 'Mail'),
  provider('cloud', 'Google Cloud'),
  provider('billing', 'google-cloud billing'),
  provider('git', 'GitHub'),
];

test.each([
  ['Google Cloud', ['cloud']],
  ['google cloud billing report', ['billing', 'cloud']],
  ['GitHub mail', ['git', 'other']],
  ['cloud', []],
  [' ', []],
])('the name %j means %j', (service, ids) => {
  expect(rankReviewedProviders(providers, service).map(({ id }) => id)).toEqual(ids);
});
