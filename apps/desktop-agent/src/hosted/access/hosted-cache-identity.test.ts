import { expect, test } from 'vitest';

import { resolveHostedCacheIdentity } from './hosted-cache-identity.ts';

test('what the local service said is kept over its restart, and never used for another service', async () => {
  const identity = { getLocalIdentityHeaders: async () => ({}) };
  const binding = async (endpoint: string) =>
    (await resolveHostedCacheIdentity(identity, endpoint, 'token')).binding;
  const first = await binding('http://127.0.0.1:4001/run-aaaa');
  expect(await binding('http://127.0.0.1:4002/run-bbbb')).toBe(first);
  expect(await binding('https://service.example/run-aaaa')).not.toBe(first);
});
