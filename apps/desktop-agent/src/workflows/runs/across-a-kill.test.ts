import { fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { expect, onTestFinished, test, vi } from 'vitest';

import type { WorkflowDefinition, WorkflowRun } from '#shared/workflows/contract.ts';
import { approval } from '../testing/test-skills.ts';

const workflow: WorkflowDefinition = {
  id: 'report',
  inputs: { type: 'object', properties: {}, required: ['to'] },
  steps: [
    { id: 'market', skillId: 'think', inputs: {} },
    { id: 'rivals', skillId: 'think', inputs: {} },
    {
      id: 'mail',
      skillId: 'send',
      inputs: { to: '$inputs.to', text: ['$steps.market.by', '$steps.rivals.by'] },
    },
    { id: 'check', skillId: 'read', inputs: {} },
  ],
};

/** A service that never answers the first request for each of the `slow` steps, and an engine to kill meanwhile. */
async function openWorld(...slow: string[]) {
  const rootDir = await mkdtemp(join(tmpdir(), 'runs-'));
  const asked: [string, unknown][] = [];
  const count = (step: string) => asked.filter(([name]) => name === step).length;
  const server = process.getBuiltinModule('node:http').createServer(async (request, reply) => {
    const step = request.url?.slice(1) ?? '';
    asked.push([step, JSON.parse(await text(request))]);
    if (!slow.includes(step) || count(step) > 1) reply.end(JSON.stringify({ by: step }));
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const start = () =>
    fork(join(import.meta.dirname, '../testing/engine-process.ts'), [rootDir, address], { execArgv: [] });
  let child = start();
  const kill = () => Promise.all([once(child, 'exit'), child.kill('SIGKILL')]);
  onTestFinished(async () => {
    await kill();
    server.close();
    await rm(rootDir, { recursive: true });
  });

  return {
    asked,
    count,
    async ask(message: object): Promise<WorkflowRun> {
      child.send(JSON.stringify(message));
      return (await once(child, 'message'))[0];
    },
    async killDuring(...steps: string[]) {
      await vi.waitUntil(() => steps.every((step) => count(step) > 0));
      await kill();
      child = start();
    },
  };
}

test('a run with parallel steps, a question and an approval ends across kills, and writes once', {
  timeout: 180_000,
}, async () => {
  const { ask, killDuring, asked, count } = await openWorld('market', 'rivals', 'check');
  const { id: runId, pending } = await ask({ workflow });
  expect(pending).toEqual({ type: 'workflow_inputs', fields: ['to'] });
  await killDuring();
  void ask({ runId, inputs: { to: 'ada@example.com' } });
  // Neither is answered, so both are under way at once.
  await killDuring('market', 'rivals');
  const waiting = await ask({ runId });
  await killDuring();

  void ask({ runId, ...approval(waiting) });
  await killDuring('check');

  expect(await ask({ runId })).toMatchObject({ status: 'completed', output: { check: { by: 'check' } } });
  expect(asked.filter(([step]) => step === 'mail')).toEqual([
    ['mail', { to: 'ada@example.com', text: ['market', 'rivals'] }],
  ]);
  expect(count('check')).toBe(2);
});

test('a write that a kill interrupted is never made again', { timeout: 180_000 }, async () => {
  const { ask, killDuring, count } = await openWorld('mail');
  const next = { id: 'invitation', name: 'Invite Bo', skillId: 'send', inputs: { after: '$steps.mail.by' } };
  const { id: runId } = await ask({ workflow: { ...workflow, steps: [...workflow.steps!, next] } });
  void ask({ runId, ...approval(await ask({ runId, inputs: { to: 'ada@example.com' } })) });
  await killDuring('mail');

  const failure = { outcomeUnknown: true, retryable: false, reason: 'execution_outcome_unknown' };
  const message = expect.stringContaining('Not done: “Invite Bo”.');
  expect(await ask({ runId })).toMatchObject({ status: 'failed', failure, message });
  expect(await ask({ runId, retry: true })).toMatchObject({ status: 'failed', failure });
  expect([count('mail'), count('check')]).toEqual([1, 0]);
});
