import { expect, test, vi } from 'vitest';

import type { JsonRecord } from '#shared/checks.ts';
import { createMarketReportRequester } from './market-report.ts';

const REVISION = 'a'.repeat(64);

function open(report: JsonRecord = {}) {
  const state = { scope: 'account', now: 0, revision: REVISION as string | null };
  const request = vi.fn(async (facts: object) => ({
    ok: true,
    cacheUntil: new Date(1000).toISOString(),
    facts,
    ...report,
  }));
  const ask = createMarketReportRequester({
    getScope: () => state.scope,
    getPolicy: async () => {
      if (!state.revision) throw new Error('Offline.');
      return { schemaVersion: 1, revision: state.revision };
    },
    request,
    now: () => state.now,
    maxEntries: 2,
  });
  return { state, request, ask: (companyWebsite = 'a') => ask({ companyWebsite }) };
}

test('a report serves everyone who asks for it until its time is over', async () => {
  const { state, request, ask } = open();
  const [first, second] = await Promise.all([ask(), ask()]);
  expect(first).toEqual(second);
  expect(first).not.toBe(second);
  await ask();
  expect(request).toHaveBeenCalledOnce();
  state.now = 1000;
  await ask();
  expect(request).toHaveBeenCalledTimes(2);
});

test.each([
  ['failed', { ok: false }],
  ['names no time', { cacheUntil: undefined }],
  ['was made under another policy', { policyRevision: 'b'.repeat(64) }],
])('a report that %s serves once', async (_, report) => {
  const { request, ask } = open(report);
  await ask();
  await ask();
  expect(request).toHaveBeenCalledTimes(2);
});

test('nothing is kept without a policy, nor more than there is room for', async () => {
  const { state, request, ask } = open();
  for (const website of ['a', 'b', 'c', 'c', 'b', 'a']) await ask(website);
  expect(request).toHaveBeenCalledTimes(4);
  state.revision = null;
  await ask();
  await ask();
  expect(request).toHaveBeenCalledTimes(6);
});

test('a report never reaches another account', async () => {
  const { state, request, ask } = open();
  const written = Promise.withResolvers<void>();
  request.mockImplementationOnce(async (facts) => {
    await written.promise;
    return { ok: true, cacheUntil: new Date(1000).toISOString(), facts };
  });
  const pending = [ask(), ask()];
  await vi.waitFor(() => expect(request).toHaveBeenCalled());
  state.scope = 'other';
  written.resolve();
  const error = { status: 'rejected', reason: { code: 'AUTH_SESSION_CHANGED' } };
  expect(await Promise.allSettled(pending)).toMatchObject([error, error]);
  await ask();
  expect(request).toHaveBeenCalledTimes(2);
});
