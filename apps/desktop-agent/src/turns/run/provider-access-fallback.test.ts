import { expect, test, vi } from 'vitest';
import type { PendingTask, TaskExecution } from '#shared/turns/execution.ts';
import type { AgentTurnResult } from '#shared/turns/result.ts';
import { conversationPlan } from '../../../../../services/hosted/ai/conversation-plan.ts';
import { serveMcp } from '../../providers/testing/mcp-server.ts';
import { serveOAuth } from '../../providers/testing/oauth-server.ts';
import { openTestProviders } from '../../providers/testing/open-test-providers.ts';
import { withProviderAccessFallback } from './provider-access-fallback.ts';

const task = { action: 'connected_provider_action' as const, service: 'Notes' };

function failed(execution: Partial<TaskExecution> = {}, pendingTask: PendingTask = task): AgentTurnResult {
  const reason = 'provider_login_required';
  return {
    ok: true,
    status: 'needs_input',
    assistantMessage: 'Sign in.',
    pendingTask,
    execution: { ok: false, reason, ...execution },
  };
}

test.for([
  ['a sign-in', failed(), true, 2],
  [
    'tools that cannot be listed',
    failed({ reason: 'provider_access_unavailable', accessFailure: { stage: 'catalog', reason: 'network' } }),
    true,
    2,
  ],
  ['a sign-in without a known website', failed(), false, 1],
  ['an approval', failed({ reason: 'permission_required' }), true, 1],
  ['an unknown outcome', failed({ outcomeUnknown: true }), true, 1],
  ['a sequence under way', failed({}, { ...task, providerSequence: {} }), true, 1],
  ['an account to connect in the answer', failed({ nativeSetup: { integration: 'wordpress' } }), true, 1],
  ['the account that the user chose', failed({}, { ...task, connectionMode: 'provider' }), true, 1],
] as const)('after %s', async ([, result, hasWebsite, runs]) => {
  const runTurn = vi.fn(async () => result);
  const { assistantMessage } = await withProviderAccessFallback(runTurn, async () => hasWebsite);
  expect(runTurn).toHaveBeenCalledTimes(runs);
  expect(assistantMessage?.includes('\n\nAPI/MCP access was unavailable')).toBe(runs > 1);
});

test('each step of a longer task falls back once', async () => {
  const at = (id: string) => failed({}, { action: 'task_plan', pendingStep: { id, task } });
  const results = [at('one'), at('two'), at('two')];
  const runTurn = vi.fn(async (_recovered?: PendingTask) => results.shift()!);
  const { execution } = await withProviderAccessFallback(runTurn, async () => true);
  expect(execution?.providerFallback?.recoveries).toHaveLength(2);
  expect(runTurn.mock.lastCall?.[0]?.pendingStep).toMatchObject({
    id: 'two',
    task: { connectionRequired: true },
  });
});

test('an app that has signed the person out is asked for again beside another website, and worked on at its own', async () => {
  const { internet, providers, comeBack, service, post } = await openTestProviders();
  const oauth = serveOAuth(internet);
  const { endpoint } = serveMcp(internet, { oauth });
  const { label, authorizationUrl } = await providers.sites.connectDirect(endpoint);
  await comeBack(await oauth.signIn(authorizationUrl));
  await oauth.revoke();
  const action = 'sandboxed_browser_steps';
  const data = conversationPlan({ status: 'ready', action, service: label, effect: 'read' });
  service.reply('planConversationTurn', { result: { ok: true, data } });
  const asked = { threadId: 'thread-01', message: 'Any new notes?', activePageContext: true };
  const ask = async (activeBrowserUrl: string) =>
    (await post('/api/agent-turn', { ...asked, activeBrowserUrl })).body.execution;
  expect(await ask('https://shop.example/')).toMatchObject({ reason: 'provider_authentication_required' });
  expect(await ask('https://www.example.com/')).toMatchObject({
    action,
    providerFallback: { route: 'browser' },
  });
});
