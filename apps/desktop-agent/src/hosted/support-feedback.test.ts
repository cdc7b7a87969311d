import { expect, test } from 'vitest';

import type { Reply } from '../../../../services/hosted/http/route.ts';
import { openTestClient } from './open-test-client.ts';
import { createSupportFeedback } from './support-feedback.ts';

const PATH = '/support/v1/feedback';
const payload = { submissionId: 'one', type: 'bug', description: 'It broke.', attachments: [] };

async function open() {
  const opened = await openTestClient();
  await opened.hostedSession.restoreBrokerAccess();
  return { ...opened, submit: createSupportFeedback(opened.env, opened.hostedSession) };
}

test('what the user wrote reaches support as it is, also when the access has run out', async () => {
  const { submit, service, env } = await open();
  env.ORVAN_AI_BROKER_URL += '/v1/';
  service.endAccess();
  expect(await submit(payload)).toEqual({
    ok: true,
    id: expect.any(String),
    submissionId: 'one',
    reachesSupport: false,
  });
  expect(service.requestsTo(PATH).map(({ body }) => body)).toEqual([payload, payload]);
  service.interfere(PATH, { reply: { status: 200, body: { ok: true, id: 'x'.repeat(200) } } });
  expect(await submit(payload)).toEqual({
    ok: true,
    id: 'x'.repeat(160),
    submissionId: '',
    reachesSupport: true,
  });
});

const UNAVAILABLE = { code: 'FEEDBACK_UNAVAILABLE', authRequired: false };
const AUTH_REQUIRED = { code: 'FEEDBACK_AUTH_REQUIRED', status: 401, retryable: true, authRequired: true };

test.each<[Reply, object]>([
  [{ status: 401 }, AUTH_REQUIRED],
  [
    { status: 503, body: { ok: false, error: { message: 'Closed' } } },
    { ...UNAVAILABLE, status: 503, retryable: true, message: 'Closed' },
  ],
  [{ status: 429 }, { ...UNAVAILABLE, status: 429, retryable: true }],
  [
    { status: 413, body: { ok: false, error: 'Too large' } },
    { ...UNAVAILABLE, status: 413, retryable: false, message: 'Too large' },
  ],
  [
    { status: 200, body: { ok: false } },
    {
      ...UNAVAILABLE,
      status: 502,
      retryable: true,
      message: expect.stringContaining('could not send this feedback right now. Your message is still here.'),
    },
  ],
])('the answer %j', async (reply, failure) => {
  const { submit, service } = await open();
  service.interfere(PATH, { reply, times: 2 });
  await expect(submit(payload)).rejects.toMatchObject({ name: 'SupportFeedbackError', ...failure });
});

test('a message that got lost on the way may be sent again', async () => {
  const { submit, service, hostedSession, env } = await open();
  service.interfere(PATH, { lost: true });
  const failure = { status: 503, retryable: true, authRequired: false };
  await expect(submit(payload)).rejects.toMatchObject({ ...failure, code: 'FEEDBACK_NETWORK_UNAVAILABLE' });

  const impatient = createSupportFeedback(env, {
    fetchBrokerRequest: () => Promise.reject(new DOMException('', 'TimeoutError')),
  });
  await expect(impatient(payload)).rejects.toMatchObject({
    ...failure,
    code: 'FEEDBACK_DELIVERY_UNCONFIRMED',
  });

  service.endAccess();
  service.revokeDevices();
  await expect(submit(payload)).rejects.toMatchObject({
    code: 'AUTH_SESSION_REVOKED',
    status: 401,
    retryable: false,
    authRequired: true,
  });
  await hostedSession.resetBrokerAccess();
  await expect(submit(payload)).rejects.toMatchObject(AUTH_REQUIRED);
});
