import { expect, test } from 'vitest';
import { actionFrom } from '#shared/turns/action-names.ts';

import { parsePlannedTurn } from '#shared/turns/plan.ts';
import { openTestPolicy } from '../hosted/policy/open-test-policy.ts';
import { createExecutionRouting } from './execution-routing.ts';

const GENERIC = ['connected_provider', 'backend_workflow', 'browser'];
const google = {
  id: 'google_workspace',
  label: 'Google Workspace',
  aliases: ['Gmail', 'Google Workspace'],
  endpoint: 'https://tools.google.example/mcp',
  websiteUrl: 'https://google.example/',
  readOnlyTools: [],
  oauth: { adapter: 'google_workspace', scopes: ['mail'], externalAuthorization: true },
  financial: false,
};

function open(genericRouteOrder = GENERIC) {
  const policy = openTestPolicy({
    routing: { genericRouteOrder, skillRouteOrder: ['browser'] },
    providers: { connectedProviders: [google], providerCapabilityOverrides: [] },
  });
  return { ...policy, ...createExecutionRouting(policy) };
}

test.each([
  [{ status: 'chat', action: 'send_email' }, ['chat'], 'chat'],
  [{ status: 'unsupported', action: 'direct_answer' }, ['direct_answer'], 'unsupported'],
  [{ action: ' send_email ' }, ['typed_action'], 'browser'],
  [{ task: { action: 'extract_stripe_balance' } }, ['typed_action'], 'browser'],
  [{ action: 'create_jira_issue' }, ['typed_action'], 'integration'],
  [{ action: 'send_email_batch', task: { service: 'Slack' } }, ['typed_action'], 'api'],
  [{ action: 'task_plan', task_plan: { steps: [{}] } }, ['unsupported'], 'unsupported'],
])('%j needs no policy: it runs by %j', (plan, routes, route) => {
  const routing = open();
  routing.applyDesktopProductPolicy(null);
  const routed = routing.applyExecutionPolicy(parsePlannedTurn(plan));
  expect(routed).toMatchObject({ ...plan, execution_route: route });
  expect(routed.execution_policy).toMatchObject({ ordered_routes: routes, enforced_route: routes[0] });
});

test('an action that nobody knows is not run', () => {
  const plan = {
    status: 'ready',
    action: actionFrom('launch_rocket'),
    task: { description: 'Up' },
    execution_route: 'api',
  } as const;
  expect(open().applyExecutionPolicy(plan)).toMatchObject({
    status: 'unsupported',
    action: 'unsupported',
    task: { action: 'unsupported', originalAction: 'launch_rocket', description: 'Up' },
    execution_route: 'unsupported',
  });
});

test('generic work follows the order of the policy, by a provider only when one is named', () => {
  const { executionRoutesForPlan, applyDesktopProductPolicy } = open();
  const plan = { action: 'sandboxed_browser_steps' as const };
  expect(executionRoutesForPlan(plan)).toEqual(['backend_workflow', 'browser']);
  expect(executionRoutesForPlan({ ...plan, task: { service: 'Trello' } })).toEqual(GENERIC);
  applyDesktopProductPolicy(null);
  expect(() => executionRoutesForPlan(plan)).toThrow(
    expect.objectContaining({
      code: 'PRODUCT_POLICY_UNAVAILABLE',
      message: 'Refresh product policy before selecting an execution route.',
    }),
  );
});

test.each([
  [
    ['backend_workflow', 'connected_api', 'browser', 'connected_provider'],
    ['typed_action', 'connected_provider'],
  ],
  [GENERIC, ['connected_provider', 'typed_action']],
  [['browser'], ['typed_action']],
])('with the order %j a Google Workspace API action runs by %j', (order, routes) => {
  const plan = { action: 'send_email_batch' as const, goal: { service: 'gmail' } };
  expect(open(order).executionRoutesForPlan(plan)).toEqual(routes);
});

test.each([
  ['the first route', { route: 'backend_workflow', reason: 'Fast' }, 'backend_workflow', true],
  ['a later route', { route: 'browser', reason: '' }, 'browser', false],
  ['a route that is not open', { route: 'connected_provider', reason: '' }, null, false],
  ['a route by an older policy', { route: 'browser', reason: '', policy_version: 0 }, null, false],
])('the planner may recommend %s', (_, recommendation, route, accepted) => {
  const routed = open().applyExecutionPolicy({
    action: 'sandboxed_browser_steps',
    route_recommendation: { policy_version: 1, ...recommendation },
  });
  expect(routed.execution_policy).toEqual({
    version: 1,
    recommended_route: route,
    recommendation_reason: recommendation.reason || null,
    recommendation_accepted: accepted,
    enforced_route: 'backend_workflow',
    ordered_routes: ['backend_workflow', 'browser'],
  });
  expect(routed.route_recommendation).toEqual(route ? { route, reason: recommendation.reason } : undefined);
});
