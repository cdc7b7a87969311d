import { expect, test } from 'vitest';

import { isSecretMember } from './secret-members.ts';

test('members that hold secrets are known by their names', () => {
  const secret =
    'password loginPassword passcode passphrase passwd pwd apiKey api_key accessToken refresh_token idToken authToken api_token clientSecret client_secret cvc cvv pin otp iban authorization cookie passwords api_keys recoveryCodes';
  const names = [...secret.split(' '), 'name', 'tokens', 'keyboard'];
  expect(names.filter((name) => isSecretMember({ [name]: 'x7' }, name))).toEqual(secret.split(' '));
});
