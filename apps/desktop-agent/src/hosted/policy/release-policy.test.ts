/*
 * Checks which actions are offered in development and in restricted releases, with and without a
 * policy. `open` joins a real policy holder to a given environment and a given list of remotely
 * disabled actions, so each test varies only those inputs and the facts about the action.
 */
import { expect, test } from 'vitest';

import { openTestPolicy } from './open-test-policy.ts';
import { createReleasePolicy } from './release-policy.ts';

/**
 * `send_email` stands in both lists on purpose, to show which of them wins.
 */
const availability = { disabledActions: ['send_email'], reviewedActions: ['send_email', 'jira_user_invite'] };

function open(env: NodeJS.ProcessEnv, { hasPolicy = true, disabled = [] as string[] } = {}) {
  const policy = openTestPolicy({ releaseAvailability: availability });
  if (!hasPolicy) policy.applyDesktopProductPolicy(null);
  return createReleasePolicy(env, policy, () => disabled);
}

test('a build in development offers everything that works there', () => {
  // An empty environment counts as the development channel, where the policy's lists are not
  // consulted. That is why `send_email` is on here although the policy disables it, while the
  // batch action is off for want of a Google client.
  const release = open({});
  expect(release.isRestrictedRelease()).toBe(false);
  expect(release.isActionEnabledForRelease('send_email', { risk: 'financial' })).toBe(true);
  expect(release.isActionEnabledForRelease('send_email_batch')).toBe(false);
});

test('separate e-mails are offered to whoever has set up a Google client', () => {
  // The host passes "disabled" where no mode is set.
  const google = { ORVAN_GOOGLE_OAUTH_MODE: 'disabled', ORVAN_GOOGLE_WORKSPACE_OAUTH_CLIENT_ID: 'client' };
  const isOffered = (env: NodeJS.ProcessEnv) => open(env).isActionEnabledForRelease('send_email_batch');
  expect(isOffered(google)).toBe(true);
  // The explicit fallback mode outweighs the client id, and its capitals and spaces make no
  // difference.
  expect(isOffered({ ...google, ORVAN_GOOGLE_OAUTH_MODE: ' Browser_Fallback ' })).toBe(false);
});

test('what the service has switched off is off everywhere', () => {
  const release = open({}, { disabled: ['open_url'] });
  expect(release.isActionEnabledForRelease('open_url')).toBe(false);
  expect(release.isSkillEnabledForRelease({ action: 'open_url' })).toBe(false);
  expect(release.isSkillEnabledForRelease({ action: 'send_email' })).toBe(true);
});

// Each row gives the action, its known facts and the expected answer. Being disabled beats being
// reviewed, and being reviewed beats even a financial risk. An action in neither list is judged by
// its risk or effect, and `other`, with no facts, passes because a policy is there.
test.each([
  ['disabled although reviewed', 'send_email', { effect: 'read' }, false],
  ['reviewed', 'jira_user_invite', { risk: 'financial' }, true],
  ['harmless', 'open_url', { risk: 'form_fill' }, true],
  ['reversible', 'play_music', { effect: 'reversible_write' }, true],
  ['known only to run', 'other', {}, true],
  ['a write', 'edit_google_doc', { risk: 'state_change' }, false],
  ['a sensitive write', 'slack_user_invite', { effect: 'sensitive_state_change' }, false],
])('a restricted release and an action that is %s', (_, action, facts, enabled) => {
  const release = open({ ORVAN_RELEASE_CHANNEL: ' Public_Beta ' });
  expect(release.isRestrictedRelease()).toBe(true);
  expect(release.isActionEnabledForRelease(action, facts)).toBe(enabled);
});

test('without a policy a restricted release offers only what is known to change nothing', () => {
  const release = open({ ORVAN_RELEASE_CHANNEL: 'app_store' }, { hasPolicy: false });
  // The policy that lists `jira_user_invite` as reviewed has been cleared, so the risk alone
  // decides.
  expect(release.isWorkflowEnabledForRelease({ action: 'jira_user_invite', risk: 'read_only' })).toBe(true);
  expect(release.isWorkflowEnabledForRelease({ action: 'jira_user_invite', risk: 'state_change' })).toBe(
    false,
  );
  // With neither policy nor facts there is nothing to judge by, and the answer is no.
  expect(release.isWorkflowEnabledForRelease({ action: 'jira_user_invite' })).toBe(false);
});
