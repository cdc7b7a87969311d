import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';

import type { SandboxBrowserPlan } from '#shared/browser/plan.ts';
import { writeEvidenceCache } from '../storage/evidence-cache.ts';
import { withdrawFromPage } from './approvals/move-on.ts';
import { testStep } from './approvals/testing/test-step.ts';
import { withDecidedProposals } from './conversation/decided-proposals.ts';
import { createTurnStores } from './turn-stores.ts';

test('after a restart a thread goes on with the task that waits and with what was seen', async () => {
  const rootDir = await mkdtemp(join(tmpdir(), 'turns-'));
  onTestFinished(() => rm(rootDir, { recursive: true, force: true, maxRetries: 5 }));
  const profile = { rootDir, labelForService: String };
  const pendingTask = { action: 'send_email' as const, subject: 'Hi' };
  const before = createTurnStores(profile);
  const turn = before.threadStates.beginTurn('thread-1', 'turn-one');
  await turn.commit({ pendingTask }, () => writeEvidenceCache(rootDir, { title: 'Page' }, 'thread-1'));
  const entry = {
    id: 'thread-1',
    title: 'Mail',
    command: 'Mail Jo',
    startedAt: '',
    updatedAt: '',
    messages: [],
    browserContext: null,
    lastTurnId: 'turn-one',
    result: { ok: true, status: 'needs_input', pendingTask } as const,
  };
  expect(await before.taskHistory.saveFinishedTurn(entry, turn.isCurrent)).toBe(true);

  expect(await createTurnStores(profile).threadStates.get('thread-1')).toMatchObject({
    pendingTask,
    evidenceCache: { title: 'Page' },
  });
});

test('who presses it on the page themselves is not asked for it again, and the AI knows that it was done', async () => {
  const rootDir = await mkdtemp(join(tmpdir(), 'turns-'));
  onTestFinished(() => rm(rootDir, { recursive: true, force: true, maxRetries: 5 }));
  const turnStores = createTurnStores({ rootDir, labelForService: String });
  const stores = { ...turnStores, privateThreadStates: turnStores.threadStates };
  const order = async (mcpApproval: string) => {
    const sandboxPlan = { mcpApproval } as unknown as SandboxBrowserPlan;
    const step = testStep(`Press “Order” ${mcpApproval}`, { plans: { sandboxPlan } });
    await stores.threadStates.change(step.threadId, () => ({ pendingTask: step.pendingTask }));
    await stores.proposals.propose(step);
  };
  const told = async () => {
    const decided = (await stores.proposals.standings('thread-1')).slice(-1);
    return withDecidedProposals([], decided, 1, () => 20)[0]?.text;
  };

  await order('left');
  await withdrawFromPage(['left'], stores);
  expect((await stores.threadStates.get('thread-1')).pendingTask).not.toBeNull();
  expect(await told()).toContain('it was not done');

  await order('pressed');
  await withdrawFromPage(['pressed', 'pressed'], stores);
  expect((await stores.threadStates.get('thread-1')).pendingTask).toBeNull();
  expect(await told()).toMatch(/themselves.*must not be repeated.*Press “Order” pressed/);
});
