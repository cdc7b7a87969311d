/*
 * Checks that the policy's provider entries are cut down to the limits of the built-in adapters,
 * and that action commands fall back to the caller's text. The functions take the policy as an
 * argument, so plain objects serve here without signing.
 */
import { expect, test } from 'vitest';
import { actionFrom } from '#shared/turns/action-names.ts';

import { activeIntegrationDefinitions, commandForAction, providerForDomain } from './provider-config.ts';

test('a policy can narrow an adapter, but neither add one nor widen it', () => {
  // There is no `jira` adapter, `notgithub.com` is not within `github.com`, and `github.com` lies
  // outside the Atlassian limits. One domain of one entry is left.
  const policy = {
    integrationDefinitions: [
      { provider: 'jira', label: 'Jira', domains: ['atlassian.net'] },
      { provider: 'github', label: 'GitHub', domains: ['notgithub.com'] },
      { provider: 'atlassian', label: ' Acme ', domains: ['www.acme.atlassian.net', 'github.com'] },
    ],
  };
  expect(activeIntegrationDefinitions(policy)).toEqual([
    { provider: 'atlassian', label: 'Acme', domains: ['acme.atlassian.net'], browserFallbackAvailable: true },
  ]);
  expect(
    ['WWW.acme.atlassian.net', 'other.atlassian.net'].map((host) => providerForDomain(policy, host)),
  ).toEqual(['atlassian', null]);
});

test('an action without a command of its own has the fallback', () => {
  const policy = { actionCommands: { play_music: 'Play music' } };
  // Plain objects inherit `toString`, so this shows that only the policy's own keys count as
  // commands.
  expect(
    ['play_music', 'toString'].map((action) => commandForAction(policy, actionFrom(action), 'none')),
  ).toEqual(['Play music', 'none']);
});
