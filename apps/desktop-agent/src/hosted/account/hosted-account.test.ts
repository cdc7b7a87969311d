import { expect, test } from 'vitest';

import { openTestClient, type TestClient } from '../open-test-client.ts';

test('an account without an address shows none, and what the user could verify at once', async () => {
  const { hostedAccount, hostedSession, host, service } = await openTestClient();
  await hostedSession.restoreBrokerAccess();
  const idToken = `h.${Buffer.from(JSON.stringify({ exp: Date.now() / 1000 + 90 })).toString('base64url')}.s`;
  host.secrets.set('google_workspace', { email: ' Ada@Example.com', idToken, savedAt: 'then' });
  expect(await hostedAccount.brokerAccountStatus()).toMatchObject({ connected: true, primaryEmail: null });
  const benefits = { verificationSummary: 'x'.repeat(500), verificationBenefit: 'x'.repeat(501), other: 'x' };
  const account = { primaryEmail: 'ada@example.com', verified: true, verificationMethod: 'email', benefits };
  service.interfere('/auth/v1/account', { reply: { status: 200, body: { ok: true, account } } });
  const candidate = {
    candidateEmail: 'ada@example.com',
    candidateAvailable: true,
    candidateUpdatedAt: 'then',
  };
  expect(await hostedAccount.brokerAccountStatus()).toEqual({
    ...account,
    ...candidate,
    connected: true,
    recoveryRequired: false,
    benefits: { verificationSummary: benefits.verificationSummary },
  });

  service.interfere('/auth/v1/account', { reply: { status: 500 } });
  expect(await hostedAccount.brokerAccountStatus()).toEqual({
    ...candidate,
    connected: false,
    recoveryRequired: false,
    primaryEmail: null,
    verified: false,
    verificationMethod: null,
    benefits: null,
  });
});

test('a mail verifies the address, in whatever form the user typed it', async () => {
  const { hostedAccount, service } = await openTestClient();
  const context = { analyticsConsent: false, platform: 'mac' };
  await hostedAccount.requestBrokerEmailVerification(' Ada@Example.COM ', context);
  expect(service.requestsTo('/auth/v1/email/request')).toMatchObject([
    {
      body: { email: 'ada@example.com', platform: 'mac' },
      headers: { 'x-orvanta-device-id': expect.any(String) },
    },
  ]);
  expect(service.mails).toMatchObject([{ to: 'ada@example.com' }]);
});

const DELIVERY = {
  message: expect.stringMatching(/^We couldn't send the verification email right now\./),
  status: 503,
  code: 'EMAIL_VERIFICATION_DELIVERY_UNAVAILABLE',
};

test.each([
  ['a service in trouble', { reply: { status: 502, body: { error: 'Try later.' } } }, DELIVERY],
  ['words about its inside', { reply: { status: 400, body: { error: 'gcloud failed' } } }, DELIVERY],
  ['no reply', { lost: true }, DELIVERY],
  [
    'a refusal',
    { reply: { status: 422, body: { error: { message: ' Taken. ', code: 'EMAIL_TAKEN' } } } },
    { message: 'Taken.', status: 422, code: 'EMAIL_TAKEN' },
  ],
])('%s is told in words for the user', async (_, trouble, failure) => {
  const { hostedAccount, service } = await openTestClient();
  service.interfere('/auth/v1/email/request', trouble);
  await expect(hostedAccount.requestBrokerEmailVerification('ada@example.com')).rejects.toMatchObject(
    failure,
  );
});

test('an address that is none is not sent', async () => {
  const { hostedAccount, service } = await openTestClient();
  for (const address of ['ada', 'ada@example', `ada@${'x'.repeat(250)}.com`, null]) {
    await expect(hostedAccount.requestBrokerEmailVerification(address)).rejects.toThrow(
      'Enter a valid email address.',
    );
  }
  expect(service.requests).toEqual([]);
});

test('a revoked device gets its account back by the code in the mail', async () => {
  const client = await openTestClient();
  const { hostedAccount, hostedSession, service, env } = client;
  await verifyEmail(client, 'ada@example.com');
  expect(await hostedAccount.requestDeviceRecovery('ada@example.com')).toEqual({ connected: true });

  service.revokeDevices();
  await expect(hostedSession.restoreBrokerAccess({ forceRefresh: true })).rejects.toThrow();
  await expect(hostedAccount.requestBrokerEmailVerification('eve@example.com')).rejects.toMatchObject({
    code: 'AUTH_SESSION_REVOKED',
  });
  const { challengeId } = (await hostedAccount.requestDeviceRecovery('ada@example.com')) as {
    challengeId: string;
  };
  await expect(hostedAccount.completeDeviceRecovery({ challengeId, code: 'none' })).rejects.toMatchObject({
    code: 'AUTH_RECOVERY_INVALID',
  });
  expect([hostedSession.isRecoveryRequired(), env.ORVAN_AI_BROKER_TOKEN]).toEqual([true, undefined]);
  const code = /\d{6}/.exec(service.mails.at(-1)!.text)![0];
  expect(await hostedAccount.completeDeviceRecovery({ challengeId, code })).toMatchObject({
    connected: true,
    email: 'ada@example.com',
  });
  expect(await hostedAccount.brokerAccountStatus()).toMatchObject({
    connected: true,
    recoveryRequired: false,
  });
});

test('a device without an account has nothing to recover', async () => {
  const { hostedAccount } = await openTestClient();
  await expect(hostedAccount.requestDeviceRecovery('ada@example.com')).rejects.toMatchObject({
    code: 'AUTH_REQUEST_INVALID',
  });
  await expect(hostedAccount.completeDeviceRecovery({})).rejects.toThrow('This device has no saved account.');
});

test('the credential goes only with the account', async () => {
  const { hostedAccount, hostedSession, service, host, startProcess } = await openTestClient();
  await hostedSession.restoreBrokerAccess();
  // A process that has no access yet must get it first.
  const restarted = startProcess();
  service.interfere('/auth/v1/token', { reply: { status: 503 } });
  await expect(restarted.hostedAccount.deleteBrokerAccount()).rejects.toMatchObject({ status: 503 });
  service.interfere('/auth/v1/account', { reply: { status: 409, body: { error: 'Pay first.' } } });
  await expect(restarted.hostedAccount.deleteBrokerAccount()).rejects.toThrow('Pay first.');
  expect(host.secrets.has('orvan_broker')).toBe(true);

  expect(await restarted.hostedAccount.deleteBrokerAccount()).toMatchObject({ deleted: true });
  expect(host.secrets.has('orvan_broker')).toBe(false);
  expect(await restarted.hostedAccount.deleteBrokerAccount()).toEqual({
    deleted: false,
    reason: 'not_connected',
  });
  expect(await hostedAccount.hostedAccountStatus().catch(({ status }) => status)).toBe(401);
  expect(service.requestsTo('/auth/v1/enroll')).toHaveLength(1);
});

test('the account pages open without another sign-in', async () => {
  const { hostedAccount, hostedSession, service } = await openTestClient();
  await expect(hostedAccount.requestBrokerWebSession()).rejects.toThrow('Account details are not available.');
  await hostedSession.restoreBrokerAccess();
  expect(await hostedAccount.requestBrokerWebSession()).toEqual({
    token: expect.any(String),
    expiresIn: expect.any(Number),
  });
  const handoff = { challenge: 'c', expiresIn: 60 };
  service.interfere('/auth/v1/web/desktop/handoff', { reply: { status: 200, body: { ok: true, handoff } } });
  await expect(hostedAccount.requestBrokerWebHandoff()).rejects.toThrow('Could not open account details.');
  expect(Object.keys(await hostedAccount.requestBrokerWebHandoff())).toEqual([
    'challenge',
    'secret',
    'expiresIn',
  ]);
});

test('without access nothing is reported, and an invitation cannot be taken', async () => {
  const { hostedAccount, hostedSession, service } = await openTestClient();
  const completion = { completedAt: 'then', taskType: '', durationSeconds: Number.NaN };
  const notConnected = { available: false, reason: 'not_connected' };
  expect(await hostedAccount.recordBrokerTaskCompletion(completion)).toEqual(notConnected);
  expect(await hostedAccount.createBrokerReferral()).toEqual(notConnected);
  await expect(hostedAccount.redeemBrokerReferral('code')).rejects.toThrow(/^Connect your .* account and/);
  expect(service.requests).toEqual([]);

  await hostedSession.restoreBrokerAccess();
  expect(await hostedAccount.recordBrokerTaskCompletion(completion)).toMatchObject({
    available: true,
    ok: true,
  });
  const [report] = service.requestsTo('/auth/v1/analytics/task-completed');
  expect(report).toMatchObject({ body: { completedAt: 'then' } });
  expect(report!.headers).not.toHaveProperty('x-orvanta-device-id');
  service.interfere('/usage/v1/referrals/redeem', {
    reply: { status: 409, body: { error: { detail: 'Used.' } } },
  });
  await expect(hostedAccount.redeemBrokerReferral(' code ')).rejects.toMatchObject({
    message: 'Used.',
    status: 409,
  });
  expect(service.requestsTo('/usage/v1/referrals/redeem')).toMatchObject([{ body: { code: 'code' } }]);
});

async function verifyEmail({ hostedAccount, service }: TestClient, email: string): Promise<void> {
  await hostedAccount.requestBrokerEmailVerification(email);
  await fetch(service.mails.at(-1)!.text.replace('Open ', ''));
}
