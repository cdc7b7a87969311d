import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';

import { writeEvidenceCache } from '../storage/evidence-cache.ts';
import { createTurnStores } from './turn-stores.ts';

test('after a restart a thread goes on with the task that waits and with what was seen', async () => {
  const rootDir = await mkdtemp(join(tmpdir(), 'turns-'));
  onTestFinished(() => rm(rootDir, { recursive: true, force: true }));
  const profile = { rootDir, labelForService: String };
  const pendingTask = { action: 'send_email' as const, subject: 'Hi' };
  const before = createTurnStores(profile);
  const turn = before.threadStates.beginTurn('thread-1', 'turn-one');
  await turn.commit({ pendingTask }, () => writeEvidenceCache(rootDir, { title: 'Page' }, 'thread-1'));
  const entry = {
    ...{ id: 'thread-1', title: 'Mail', command: 'Mail Jo', startedAt: '', updatedAt: '' },
    ...{ messages: [], browserContext: null, lastTurnId: 'turn-one' },
    result: { ok: true, status: 'needs_input', pendingTask } as const,
  };
  expect(await before.taskHistory.saveFinishedTurn(entry, turn.isCurrent)).toBe(true);

  expect(await createTurnStores(profile).threadStates.get('thread-1')).toMatchObject({
    pendingTask,
    evidenceCache: { title: 'Page' },
  });
});
