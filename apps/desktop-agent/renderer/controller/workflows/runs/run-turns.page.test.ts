import { expect, onTestFinished, test, vi } from 'vitest';
import type { WorkflowRun } from '#shared/workflows/contract.ts';
import type { PageParts } from '../../page-parts.ts';
import { runExecutor } from './run-turns.ts';

test('the to-do of a run that waits leads to its conversation before the person has answered', async () => {
  const todo = { id: 'todo', status: 'running' };
  const report = async (_id: string, status: string, details: object) => {
    Object.assign(todo, { status }, details);
  };
  vi.stubGlobal('OrvanRenderer', { getFeature: () => ({ report, async refresh() {}, close() {} }) });
  vi.stubGlobal('OrvanApi', {});
  onTestFinished(() => void vi.unstubAllGlobals());
  const answer = Promise.withResolvers<null>();
  const collectWorkflowInputs = vi.fn(() => answer.promise);
  const page = {
    taskLifecycle: {
      captureTaskInteraction: () => ({ taskId: 'task', epoch: 0 }),
      isTaskInteractionCurrent: () => true,
      isCurrentTaskInteraction: () => true,
    },
    workflows: { collectWorkflowInputs },
    history: { async saveCurrentTaskHistory() {}, historySafeResult() {} },
    turns: {},
  } as unknown as PageParts;
  const run = {
    ...{ id: 'run', todoId: 'todo', status: 'needs_input', pending: { type: 'workflow_inputs' } },
    ...{ stepRuns: [], inputs: {}, workflow: { steps: [] } },
  } as unknown as WorkflowRun;

  const execute = runExecutor(page, 'Invite', () => run);
  void execute(new AbortController().signal, { taskId: 'task', streamTurnId: 'turn', onAnswerDelta() {} });
  await vi.waitFor(() => expect(collectWorkflowInputs).toHaveBeenCalled());
  expect(todo).toEqual({ id: 'todo', status: 'needs_input', taskHistoryId: 'task' });
});
