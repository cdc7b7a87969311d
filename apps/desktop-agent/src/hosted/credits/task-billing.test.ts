/*
 * Runs the charging of credits against a test service, from the reservation through the task to
 * the settlement. A settlement is sent in the background after its task has returned, so the
 * billing tests drain the job queue before they compare what reached the settle path. Lost replies
 * and refusals are arranged with `service.interfere` before the call they are meant for. What
 * could not be delivered is looked up in the settlements file of the test's own root folder.
 * Workflow options and the browser offer are checked at the end, without running a task.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';

import { codedError } from '#shared/coded-error.ts';
import { openTestAI } from '../ai/open-test-ai.ts';
import { billingHeaders } from './billing-scope.ts';
import { readBrowserOfferPolicy } from './browser-offer.ts';
import { createTaskBilling, workflowBillingOptions } from './task-billing.ts';

const RESERVE = '/usage/v1/billing/reserve';
const SETTLE = '/usage/v1/billing/settle';
const WORTH_IT = { ok: true, billingCompletion: { eligible: true } };

afterEach(() => vi.restoreAllMocks());

async function openBilling() {
  const opened = await openTestAI();
  const { service, root, backgroundJobs } = opened;
  // Reads the service's record anew on each call, so it has to be called after the requests it
  // should show.
  const bodiesTo = (path: string) => service.requestsTo(path).map(({ body }) => body);
  return {
    ...opened,
    ...opened.billing,
    bodiesTo,
    // Tasks do not wait for their settlements. Without the drain, the list could be read before a
    // bill has been sent.
    async settlements() {
      await backgroundJobs.drain({ timeoutMs: 45_000 });
      return bodiesTo(SETTLE);
    },
    // An empty list means that no bill is waiting any more.
    kept: async () => JSON.parse(await readFile(join(root, 'data/billing/settlements.json'), 'utf8')),
  };
}

test('credits are reserved and settled once, though replies are lost', async () => {
  const { billConnectedTask, settlements, service, bodiesTo, kept } = await openBilling();
  // The service still receives a request whose reply is lost, which is why it sees both the
  // reservation and the settlement twice.
  service.interfere(RESERVE, { lost: true });
  service.interfere(SETTLE, { lost: true });
  let headers = {};
  await billConnectedTask(async () => {
    // Taken while the task runs, since the reservation is in scope only then.
    headers = billingHeaders();
    return { ok: true };
  });
  // The repeat must equal the first request, `requestId` included. That is how two requests can
  // end as the one entry in `billedTasks`.
  const [settlement, repeated] = await settlements();
  expect(repeated).toEqual(settlement);
  expect(bodiesTo(RESERVE)).toHaveLength(2);
  expect(service.billedTasks).toMatchObject([{ capability: 'connected_app', status: 'completed' }]);
  expect(headers).toEqual({
    'x-orvan-billing-reservation': service.billedTasks[0]?.requestId,
    'x-orvan-billing-capability': 'connected_app',
  });
  expect(await kept()).toEqual([]);
});

test('without credits a connected task does not run', async () => {
  const { billConnectedTask, settlements, service } = await openBilling();
  const run = vi.fn();
  service.interfere(RESERVE, {
    reply: { status: 402, body: { ok: false, error: 'No credits left.', code: 'X' } },
  });
  // The caller gets the status and the message of the service's reply, not a general failure.
  await expect(billConnectedTask(run)).rejects.toMatchObject({ status: 402, message: 'No credits left.' });
  expect(run).not.toHaveBeenCalled();
  // The refusal comes before the task has begun, so there is no end of a task to tell of.
  expect(await settlements()).toEqual([]);
});

test('a settlement that does not get through is sent again by a later process', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const opened = await openBilling();
  const { billTask, settlements, service, kept } = opened;
  // Four refusals last through both tasks below, so that both bills are still in the file after
  // the second drain.
  service.interfere(SETTLE, { reply: { status: 503, body: { ok: false } }, times: 4 });
  const refused = { ok: false, error: { code: 'BILLING_REQUEST_INVALID', message: 'No.' } };

  // The result comes back unchanged, although its bill cannot be delivered.
  expect(await billTask('paid_workflow', async () => ({ ok: true }))).toEqual({ ok: true });
  // Drained between the two tasks, so that the first bill is kept before the second one exists.
  // The check below depends on that order.
  await settlements();
  await billTask('saved_workflow', async () => ({ ok: true }));
  await settlements();
  expect(await kept()).toMatchObject([{ capability: 'paid_workflow' }, { capability: 'saved_workflow' }]);

  // A second instance over the same root folder plays the later process: it finds the two bills in
  // the file.
  const later = createTaskBilling(opened);
  service.interfere(SETTLE, { reply: { status: 400, body: refused } });
  // Two bills are tried. One is refused as invalid and the other is taken, hence one settled. The
  // refused one leaves the file too, so the next retry finds nothing to attempt.
  expect(await later.retryPendingTaskSettlements()).toEqual({ attempted: 2, settled: 1 });
  expect(await kept()).toEqual([]);
  expect(await later.retryPendingTaskSettlements()).toEqual({ attempted: 0, settled: 0 });
});

test('a task inside another one is paid with it, unless it has a price of its own', async () => {
  const { billTask, billVoiceTranscription, settlements } = await openBilling();
  await billTask('paid_workflow', async () => {
    // Runs inside the reservation of `paid_workflow` and therefore leaves no settlement of its
    // own.
    await billTask('saved_workflow', async () => ({ ok: true }));
    // Voice is billed independently even here. The transcript is blank after trimming, so it is
    // settled as failed, and before the outer task, which is still running.
    await billVoiceTranscription(async () => ' ', { seconds: 12 });
    return { ok: true };
  });
  expect(await settlements()).toMatchObject([
    { capability: 'voice_dictation', seconds: 12, status: 'failed' },
    { capability: 'paid_workflow', status: 'completed' },
  ]);
});

// A missing status counts as completed, and `execution` decides in place of the result around it.
// So the second case passes despite its outer `ok: false`, the third fails on `needsApproval`, and
// the fourth fails on its status before `ok` is looked at.
test.each([
  ['done', { ok: true, status: 'completed' }, 'completed'],
  ['done by its execution', { ok: false, execution: { ok: true } }, 'completed'],
  ['waiting for approval', { execution: { ok: true, needsApproval: true } }, 'failed'],
  ['unfinished', { ok: true, status: 'needs_input' }, 'failed'],
])('a connected task that is %s is settled as such', async (_, result, status) => {
  const { billConnectedTask, settlements } = await openBilling();
  await billConnectedTask(async () => result);
  expect(await settlements()).toMatchObject([{ status }]);
});

test('a task that fails is settled as failed, and fails with its own error', async () => {
  const { billTask, settlements } = await openBilling();
  const run = async () => {
    throw new Error('Broken.');
  };
  const failureOutcome = () => ({ reason: 'broken' });
  // The settlement is queued first and then the same error is thrown on, so the caller sees the
  // task's failure and nothing of the billing.
  await expect(billTask('paid_workflow', run, { failureOutcome })).rejects.toThrow('Broken.');
  expect(await settlements()).toMatchObject([{ status: 'failed', outcome: { reason: 'broken' } }]);
});

test('what one turn asks of the AI costs once, and only when an answer was worth it', async () => {
  const { withAskBillingSession, billAskOperation, settlements } = await openBilling();
  // Holds a single id if both questions ran under the same reservation.
  const reservations = new Set<string | undefined>();
  const ask = (result: object) =>
    billAskOperation(async () => {
      reservations.add(billingHeaders()['x-orvan-billing-reservation']);
      // A copy, so that nothing done to an answer can change the shared `WORTH_IT`.
      return { ...result };
    });
  await withAskBillingSession(async () => {
    await ask({ ok: true });
    await ask(WORTH_IT);
  });
  // A session in which nothing is asked leaves no bill, which the empty `others` below confirms.
  await withAskBillingSession(async () => {});
  const [settlement, ...others] = await settlements();
  expect(others).toEqual([]);
  expect(settlement).toMatchObject({ capability: 'basic_ask', status: 'completed' });
  // Compares lists, so their lengths count as well: two different reservations would fail here
  // even if one of them matched the settlement.
  expect([settlement]).toMatchObject([...reservations].map((requestId) => ({ requestId })));
});

test('planning that leads to a paid task costs nothing more', async () => {
  const { withAskBillingSession, billAskOperation, billTask, settlements } = await openBilling();
  await withAskBillingSession(async () => {
    await billAskOperation(async () => ({ ok: true }));
    // Starting a paid task lets go of the open question first. Its bill therefore arrives ahead of
    // the workflow's, and as failed.
    await billTask('paid_workflow', async () => ({ ok: true }));
  });
  const bills = await settlements();
  expect(bills).toMatchObject([{ status: 'failed' }, { capability: 'paid_workflow', status: 'completed' }]);
});

test('an answer that turns out to need research is asked for and paid as such', async () => {
  const { billAskOperation, settlements } = await openBilling();
  const answer = await billAskOperation(async (capability) => {
    // This error makes the operation run a second time, now with `live_search`. The first attempt
    // is still settled, as failed, so two bills are expected.
    if (capability === 'basic_ask') throw codedError('AI_SEARCH_AUTHORIZATION_REQUIRED', 'Search first.');
    return { ...WORTH_IT, capability };
  });
  expect(answer.capability).toBe('live_search');
  expect(await settlements()).toMatchObject([
    { capability: 'basic_ask', status: 'failed' },
    { capability: 'live_search', status: 'completed' },
  ]);
});

test('a workflow run tells how much it found', () => {
  const { success, outcome, agentId } = workflowBillingOptions({ agentId: 'agent', automationId: null });
  // The steps hold 2, 1 and 0 jobs, as the text in `c` has none. The outcome is the largest count,
  // 2, and not the sum, 3.
  const result = { status: 'completed', output: { a: { jobs: [1, 2] }, b: { jobs: [1] }, c: 'x' } };
  expect([success?.(result), outcome?.(result), agentId]).toEqual([
    true,
    { verifiedResultCount: 2 },
    'agent',
  ]);
});

test('only an offer that makes sense is shown', async () => {
  const { service } = await openBilling();
  const read = () => readBrowserOfferPolicy(`${service.url}/v1`);
  expect(await read()).toEqual({ enabled: true, increaseCredits: 50 });
  const offer = { enabled: true, increaseCredits: 1_000_001 };
  service.interfere('/public/v1/default-browser-offer', {
    reply: { status: 200, body: { ok: true, offer } },
  });
  // A reply with status 200 and `ok: true` is not enough: an offer with an amount out of range is
  // read as no offer, without an error.
  expect(await read()).toBeNull();
  expect(await readBrowserOfferPolicy('')).toBeNull();
});
