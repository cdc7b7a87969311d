import { expect, test } from 'vitest';

import { providerConnectionState, transitionProviderConnection } from './connection.ts';

test.each([
  [{ state: ' needs_login ' }, 'expired'],
  [{ lifecycleState: 'connected', connected: false }, 'connected'],
  [{ state: 'toString', lifecycleState: 'connected' }, 'disconnected'],
  [{ unauthorized: true }, 'expired'],
  [null, 'disconnected'],
])('%j is %s', (record, state) => {
  expect(providerConnectionState(record)).toBe(state);
});

test('a site has tools only while connected, an error only while in error, and cannot expire once disconnected', () => {
  const site = { source: 'user_connected_site', state: 'connected', tools: ['search'], error: 'Down' };
  expect(transitionProviderConnection(site, {})).toMatchObject({ tools: ['search'], error: null });
  expect(transitionProviderConnection(site, { state: 'error' })).toMatchObject({ tools: [], error: 'Down' });
  expect(() =>
    transitionProviderConnection({ ...site, state: 'available' }, { state: 'needs_login' }),
  ).toThrow('disconnected -> expired.');
});
