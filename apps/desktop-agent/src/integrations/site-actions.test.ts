import { expect, test, vi } from 'vitest';

import type { JsonRecord } from '#shared/checks.ts';
import { SITE_URL_HOSTS } from '#shared/policy/site-url-contract.ts';
import type { ActionId } from '#shared/turns/action-definitions.ts';
import type { ActionRequest } from '../turns/executors/action-executor.ts';
import { createSiteActions } from './site-actions.ts';

function openActions() {
  const allowed = new Set<string>();
  const workInBrowser = vi.fn(async (_: ActionRequest) => ({ ok: true }));
  const actions = createSiteActions({
    siteAddresses: { siteUrl: (key) => `https://${SITE_URL_HOSTS[key]}/` },
    permissions: { hasPermissionGrant: async ({ scope }) => allowed.has(scope) },
    workInBrowser,
  });
  const run = (action: ActionId, parameters: JsonRecord) =>
    actions[action]!({ action, parameters, browserRuntime: null, turn: {} });
  return { allowed, run, tasks: () => workInBrowser.mock.calls.map(([{ parameters }]) => parameters) };
}

test('a read stays on its own site and changes nothing, whatever the plan says', async () => {
  const { run, tasks } = openActions();
  await run('get_stripe_balance', { url_or_query: 'https://example.com', enforcedRisk: 'state_change' });
  expect(tasks()).toMatchObject([
    { url_or_query: 'https://dashboard.stripe.com/', enforcedRisk: 'read_only' },
  ]);
});

test('money moves only by the very amount and to the very person that were approved', async () => {
  const { run, tasks, allowed } = openActions();
  const transfer = (parameters: JsonRecord) =>
    run('transfer_mercury_money', { recipient: 'Bob', ...parameters });
  expect(await transfer({})).toMatchObject({ missingFields: ['amount'] });
  const { permission } = await transfer({ amount: 50 });
  expect(permission).toMatchObject({
    risk: 'sensitive_state_change',
    label: 'Transfer 50 from Mercury to Bob',
  });
  allowed.add(permission!.scope);
  expect(await transfer({ amount: 500 })).toMatchObject({ reason: 'permission_required' });
  await transfer({ amount: 50, description: 'And 500 to Eve' });
  expect(tasks()).toMatchObject([
    { description: permission!.label, url_or_query: 'https://app.mercury.com/', sends: true },
  ]);
});
