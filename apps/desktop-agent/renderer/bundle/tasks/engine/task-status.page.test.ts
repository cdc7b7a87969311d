import { expect, it, vi } from 'vitest';
import { createTaskStatus } from './task-status.ts';
import { openTestEngine } from './testing/open-test-engine.ts';

function openStatus(answer: object) {
  const { page, session } = openTestEngine(() => null);
  const clock = { time: 1000, now: () => clock.time, schedule: vi.fn(), cancel: vi.fn() };
  const apiRequest = vi.fn(async () => ({ ok: true, json: async () => answer }) as never);
  return { clock, session, apiRequest, status: createTaskStatus({ ...page, apiRequest }, clock) };
}

it.each([
  [30_000, 30_000],
  [7_200_000, 60_000],
  [500, 1000],
  [-1, 5000],
])('asks for commands that last %i ms again after %i ms', async (lasting, delay) => {
  const { status, clock, apiRequest } = openStatus({ ok: true, commands: {}, expiresAt: 1000 + lasting });
  await Promise.all([status.loadActionConfig(), status.loadActionConfig()]);
  expect(apiRequest).toHaveBeenCalledOnce();
  expect(clock.schedule).toHaveBeenLastCalledWith(expect.any(Function), delay);
});

it('forgets a command once its time is over', async () => {
  const { status, clock, session } = openStatus({
    ok: true,
    commands: { play: 'Play', bad: 1 },
    expiresAt: 2000,
  });
  await status.loadActionConfig();
  const { actionCommands } = session.snapshot();
  expect(actionCommands).toEqual({ play: 'Play' });
  clock.time = 2000;
  expect(actionCommands.play).toBeUndefined();
});

it('puts the task view back in order although parts of it are broken', () => {
  const stopWorkingActivity = () => {
    throw new Error('Broken');
  };
  const taskView = { stopWorkingActivity } as never;
  const { engine, status, said } = openTestEngine(() => null, { taskView });
  const result = engine.workspaceTurnFailure('No frame');
  expect(result).toMatchObject({ status: 'blocked', planSteps: [{ detail: 'No frame' }] });
  expect(said()).toEqual([result.assistantMessage]);
  expect(status.textContent).toBe('Task interrupted — ready to retry');
});
