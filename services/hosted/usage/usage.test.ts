import { expect, onTestFinished, test } from 'vitest';

import { startHostedService } from '../start-hosted-service.ts';
import { call } from '../test-client.ts';

async function startWithDevice() {
  const service = await startHostedService();
  onTestFinished(() => service.close());
  const { accessToken: token, userId } = service.enroll();
  const post = (path: string, body: unknown) => call(service, `POST ${path}`, { token, body });
  return { service, userId, post };
}

test('bills a task once, however often it is settled', async () => {
  const { service, post } = await startWithDevice();
  const settle = (body: object) => post('/usage/v1/billing/settle', body);
  await post('/usage/v1/billing/reserve', { requestId: 'a', capability: 'connected_app' });
  await settle({ requestId: 'a', status: 'completed' });
  await settle({ requestId: 'a', status: 'failed' });
  await settle({ requestId: 'b', capability: 'basic_ask', status: 'failed' });

  expect(service.billedTasks).toMatchObject([
    { requestId: 'a', capability: 'connected_app', status: 'completed' },
    { requestId: 'b', capability: 'basic_ask', status: 'failed' },
  ]);
  expect(await settle({ requestId: 'a', status: 'done' })).toMatchObject({
    status: 400,
    body: { ok: false, code: 'BILLING_REQUEST_INVALID' },
  });
});

test('raises the allowance of the account whose default browser this is', async () => {
  const { userId, post } = await startWithDevice();
  const report = (body: object) => post('/usage/v1/billing/default-browser', body);

  expect((await report({})).body).toMatchObject({ accountId: userId, allowance: { currentCredits: 100 } });
  expect((await report({ observation: 'eligible', expectedAccountId: userId })).body).toMatchObject({
    allowance: { currentCredits: 150, deviceEligible: true },
    confirmation: { monthlyCredits: 150 },
  });
  expect((await report({ observation: 'unknown' })).body).toMatchObject({ allowance: { eligible: true } });
  expect((await report({ observation: 'eligible', expectedAccountId: 'x' })).status).toBe(409);
});

test('gives the id of its first arrival to a report that comes again', async () => {
  const { post } = await startWithDevice();
  const send = () => post('/support/v1/feedback', { submissionId: 's', description: 'It broke.' });
  const first = await send();
  expect(first.body).toMatchObject({ ok: true, submissionId: 's' });
  expect((await send()).body).toEqual(first.body);
});
