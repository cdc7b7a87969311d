/*
 * Checks what the config routes reply while a policy is there and after it is taken away. The
 * handler is driven through dispatchDesktopRequest, and the expected bodies are read from the same
 * policy object that the handler uses, so both sides move together.
 */
import { expect, test } from 'vitest';

import { createFakeHostedServices } from '../hosted/access/fake-hosted-services.ts';
import { openTestPolicy } from '../hosted/policy/open-test-policy.ts';
import { createSiteAddresses } from '../hosted/policy/site-urls.ts';
import { dispatchDesktopRequest } from '../runtime/dispatch.ts';
import { createConfigRouteHandler } from './config-routes.ts';

test('the UI reads its sections of the policy, and learns when there is none', async () => {
  const productPolicy = openTestPolicy();
  const answerCall = createConfigRouteHandler({
    hostedServices: createFakeHostedServices(),
    productPolicy,
    siteAddresses: createSiteAddresses(productPolicy),
  });
  const get = async (name: string) => {
    const call = { method: 'GET', url: `/api/config/${name}`, headers: {} };
    const { status, body } = await dispatchDesktopRequest(async (request, reply) => {
      // A falsy return means that no route matched. Replying 404 here turns that into something
      // the test can compare.
      if (!(await answerCall(request, reply))) reply.code(404).send('declined');
    }, call);
    return [status, body];
  };

  const { policy, expiresAt } = productPolicy.getDesktopProductPolicySnapshot();
  const { taskFeedback, actionCommands, siteUrls, chatAttachments } = policy!;
  expect(await get('product-policy/taskFeedback')).toEqual([
    200,
    { ok: true, policy: taskFeedback, expiresAt },
  ]);
  expect(await get('chat-attachments')).toEqual([200, { ok: true, policy: chatAttachments, expiresAt }]);
  expect(await get('actions')).toEqual([200, { ok: true, commands: actionCommands, expiresAt }]);
  expect(await get('site-urls')).toEqual([200, { ok: true, siteUrls, expiresAt }]);
  // A section of the policy without a route of its own is declined, so a new section stays hidden
  // until a route is added for it.
  expect(await get('product-policy/executionBudgets')).toEqual([404, 'declined']);

  // The handler is kept and only its policy goes, which shows that the routes read the policy at
  // each call and not once at creation.
  productPolicy.applyDesktopProductPolicy(null);
  expect(await get('browser-suggestions')).toEqual([503, { ok: false, policy: null, expiresAt: 0 }]);
  expect(await get('actions')).toEqual([503, { ok: false, commands: {}, expiresAt: 0 }]);
  expect(await get('site-urls')).toEqual([
    503,
    { ok: false, siteUrls: {}, expiresAt: 0, code: 'PRODUCT_POLICY_UNAVAILABLE' },
  ]);
});
