import { expect, test } from 'vitest';

import { isLocalProfileId, localProfileId, localProfileRoot } from './local-profile.ts';

test('derives one identifier from every way of writing an identity', () => {
  const id = localProfileId('ada');
  expect(isLocalProfileId(id)).toBe(true);
  expect(localProfileId('  ａｄａ\n')).toBe(id);
  expect(localProfileId('eda')).not.toBe(id);
  expect(() => localProfileId(' \t')).toThrow('A stable account identity is required');
});

test.each(['../../etc', 'user_0123', `user_${'A'.repeat(24)}`, `user_${'a'.repeat(24)}\n`, undefined])(
  'makes no folder for %j',
  (value) => {
    expect(isLocalProfileId(value)).toBe(false);
    expect(() => localProfileRoot('data', value as string)).toThrow('Invalid local profile identifier.');
  },
);
