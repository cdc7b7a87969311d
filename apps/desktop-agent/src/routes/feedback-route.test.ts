/*
 * Sends feedback through the route to a scripted support service, and checks the accepted case, a
 * refusal by support and a body that is too large. The posts share one session and one service, so
 * the order of the steps matters.
 */
import { expect, test } from 'vitest';

import { createFakeHostedServices } from '../hosted/access/fake-hosted-services.ts';
import { openTestClient } from '../hosted/open-test-client.ts';
import { createSupportFeedback } from '../hosted/support-feedback.ts';
import { dispatchDesktopRequest } from '../runtime/dispatch.ts';
import { createFeedbackRoute } from './feedback-route.ts';

test('feedback goes to support, and a failure says how to go on', async () => {
  const { hostedSession, service, env } = await openTestClient();
  // Comes before the first post, because the feedback is submitted through this same session.
  await hostedSession.restoreBrokerAccess();
  const answerCall = createFeedbackRoute({
    hostedServices: createFakeHostedServices({ connected: true, source: 'environment' }),
    submitSupportFeedback: createSupportFeedback(env, hostedSession),
  });
  const post = (body: object) =>
    dispatchDesktopRequest(async (request, reply) => void (await answerCall(request, reply)), {
      method: 'POST',
      url: '/api/feedback',
      headers: {},
      body,
    });

  const payload = { submissionId: 'one', description: 'It broke.' };
  expect(await post(payload)).toMatchObject({ status: 202, body: { ok: true, submissionId: 'one' } });
  // From here support replies with 429. The route must pass on that status and message, and add
  // that a retry makes sense and no sign-in is needed.
  service.interfere('/support/v1/feedback', { reply: { status: 429, body: { error: 'Wait' } } });
  expect(await post(payload)).toMatchObject({
    status: 429,
    body: { ok: false, error: 'Wait', code: 'FEEDBACK_UNAVAILABLE', retryable: true, authRequired: false },
  });
  // 18 * 1024 * 1024 is 18,874,368 characters, more than the route accepts. The dispatch itself
  // rejects here, so there is no reply to compare.
  await expect(post({ description: 'x'.repeat(18 * 1024 * 1024) })).rejects.toMatchObject({
    code: 'REQUEST_TOO_LARGE',
  });
});
