import { expect, test } from 'vitest';

import { startTestRuntime } from '../testing/start-test-runtime.ts';

const QUESTION = {
  dialogText: 'We use cookies.',
  controls: [
    { id: 'p1c1', role: 'button', text: 'Accept all' },
    { id: 'p1c2', role: 'button', text: 'Reject all' },
  ],
};

test('the service judges a banner by its labels without a model, and a failure is no answer', async () => {
  const { service, call } = await startTestRuntime();
  const judge = (question: object) => call('POST', '/api/cookies/consent-control', question);
  expect(await judge(QUESTION)).toMatchObject({
    status: 200,
    body: {
      result: {
        isConsentPrompt: true,
        controls: [
          { id: 'p1c1', effect: 'accepts' },
          { id: 'p1c2', effect: 'declines' },
        ],
      },
    },
  });
  const unsure = { ...QUESTION, dialogText: 'Accept the invitation to the party?' };
  expect(await judge(unsure)).toMatchObject({ status: 200, body: { ok: true, result: null } });
  service.reply('interpretCookieInstruction', { status: 500, error: { message: 'Broken' } });
  const long = { message: 'x'.repeat(40_000), names: ['x'.repeat(40_000)] };
  expect(await call('POST', '/api/cookies/instruction', long)).toMatchObject({ body: { result: null } });
  expect(await call('POST', '/api/cookies/cookie-roles', long)).toMatchObject({ status: 413 });
});

test('an instruction that the person stops is not waited for', async () => {
  const { service, call } = await startTestRuntime();
  const { promise: asked, resolve: begin } = Promise.withResolvers<void>();
  service.reply('interpretCookieInstruction', () => {
    begin();
    return new Promise(() => {});
  });
  const current = {
    enabled: true,
    answer: 'off',
    blockCookies: true,
    policy: '',
    siteRules: {},
    allowedSites: [],
  };
  const answer = call('POST', '/api/cookies/instruction', { message: 'Reject them', current });
  await asked;
  answer.abandon();
  expect(await answer).toMatchObject({ body: { result: null } });
});
