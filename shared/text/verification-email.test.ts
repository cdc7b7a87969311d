import { expect, test } from 'vitest';

import { containsPrivateAccountInfrastructureDetail } from './verification-email.ts';

test('errors of the machinery behind the account are kept from the user', () => {
  const messages = ['Command failed: GCLOUD auth', 'POST oauth2.googleapis.com/token', 'Wrong address', null];
  expect(messages.map(containsPrivateAccountInfrastructureDetail)).toEqual([true, true, false, false]);
});
