import { expect, test } from 'vitest';

import { userMessageRequestHeaders, withUserMessageContext } from './user-message.ts';

test.each([
  [
    'a random id, in lower case',
    '5B0D1C9E-3F6A-4C1D-9E55-0A1B2C3D4E5F',
    '5b0d1c9e-3f6a-4c1d-9e55-0a1b2c3d4e5f',
  ],
  ['no id that tells time and machine', '5b0d1c9e-3f6a-1c1d-9e55-0a1b2c3d4e5f', undefined],
  ['nothing that is no id', 7, undefined],
])('requests for a message carry %s', async (_, id, sent) => {
  await withUserMessageContext(id, async () => {
    await null;
    expect(userMessageRequestHeaders()['x-orvan-user-message-id']).toBe(sent);
  });
  expect(userMessageRequestHeaders()).toEqual({});
});
