/*
 * Hands a calendar step to the step runner with a stubbed `carryOutAction`, and looks at the turn
 * that the stub was given. Its message has to be `originalCommand` and `saidSince` joined by a
 * blank line.
 */
import { expect, test, vi } from 'vitest';

import type { TaskPlan, TaskPlanStep } from '#shared/tasks/task-plan.ts';
import { createStepRunner, type StepRunnerOptions } from './step-runner.ts';

test('an invitation that is tried again is still read from all that the person has said', async () => {
  const carryOutAction = vi.fn<StepRunnerOptions['carryOutAction']>(
    async () => ({ execution: { ok: true } }) as never,
  );
  const step: TaskPlanStep = {
    ...{ id: 'invite', capability: 'send_calendar_invite', input: { title: 'Lunch' } },
    ...{ dependsOn: [], approvalRequired: true, verification: '' },
  };
  const taskPlan: TaskPlan = { schemaVersion: 1, goal: 'Lunch', steps: [step] };
  const progress = {
    ...{ taskPlan, outputs: {}, originalCommand: 'Lunch with tom@a.test at 12' },
    saidSince: ['tell ben@a.test too'],
  };
  // As after a retry, the turn holds only the last words. Passed on unchanged, it would lose Tom
  // and the time.
  const turn = { message: 'tell ben@a.test too' };
  const run = createStepRunner({
    carryOutAction,
    answerQuestion: vi.fn(),
    browserRuntime: null,
    turn,
    progress,
  });
  await run(step, {});
  const message = 'Lunch with tom@a.test at 12\n\ntell ben@a.test too';
  expect(carryOutAction.mock.lastCall?.[0].turn).toEqual({ message });
});
