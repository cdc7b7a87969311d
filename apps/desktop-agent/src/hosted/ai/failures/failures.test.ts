import { expect, test } from 'vitest';

import { codedError } from '#shared/coded-error.ts';
import { aiBudgetFailure } from './budget.ts';
import { aiConnectivityFailure, classifyAIConnectivityError } from './connectivity.ts';

const reset = new Error('fetch failed', {
  cause: new Error('x', { cause: codedError('ECONNRESET', 'Reset.') }),
});
const withStatus = (status: number, code?: string) => Object.assign(new Error('No.'), { status, code });

test.each([
  ['a lost connection', reset, true, 'AI_CONNECTION_FAILED'],
  ['a lost connection, network unknown', reset, null, 'AI_CONNECTION_FAILED'],
  ['a lost connection while offline', reset, false, 'AI_NETWORK_OFFLINE'],
  ['an overloaded service', withStatus(503), true, undefined],
  ['an overloaded service while offline', withStatus(503), false, 'AI_NETWORK_OFFLINE'],
  ['a refusal while offline', withStatus(429), false, undefined],
  ['another diagnosis while offline', withStatus(500, 'BILLING_DOWN'), false, 'BILLING_DOWN'],
  ['a time-out while offline', new DOMException('Late.', 'TimeoutError'), false, 23],
])('%s', async (_, error, online, code) => {
  const classified = await classifyAIConnectivityError(error, async () => online);
  expect(classified).toHaveProperty('code', code);
  if (typeof code !== 'string' || code === 'BILLING_DOWN') expect(classified).toBe(error);
  else expect(classified).toMatchObject({ retryable: true, cause: error });
});

test('says to the user what is wrong with the connection', () => {
  expect(aiConnectivityFailure({ code: 'AI_NETWORK_OFFLINE' })).toEqual({
    code: 'ASK-OFFLINE',
    message: 'You’re offline. Reconnect to the internet, then try again.\n\nReference code: ASK-OFFLINE',
  });
  expect(aiConnectivityFailure({ code: 'toString' })).toBeNull();
  expect(aiConnectivityFailure(undefined)).toBeNull();
});

test.each([
  [59, 'about 59 seconds.'],
  [61, 'about 2 minutes.'],
  [3600, 'about 1 hours.'],
  [7200, 'about 2 hours.'],
  [0, 'after the usage window resets.'],
  [undefined, 'after the usage window resets.'],
])('an allowance that is back in %s seconds', (retryAfterSeconds, wait) => {
  const failure = aiBudgetFailure({ code: 'ai_usage_budget_exceeded', retryAfterSeconds });
  expect(failure).toMatchObject({ status: 429, retryAfterSeconds: retryAfterSeconds || null });
  expect(failure?.message).toContain(wait);
});

test('other allowances are told apart, and other failures are none', () => {
  expect(aiBudgetFailure({ code: 'AI_RESEARCH_BUDGET_EXCEEDED' })?.message).toBe(
    "Orvanta's research search allowance has been reached. Try a smaller request or try again later.\n\nReference code: ASK-BUDGET-EXCEEDED",
  );
  expect(aiBudgetFailure(new Error('x'))).toBeNull();
  expect(aiBudgetFailure()).toBeNull();
});
