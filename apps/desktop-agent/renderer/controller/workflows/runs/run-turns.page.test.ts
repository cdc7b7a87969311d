import { expect, onTestFinished, test, vi } from 'vitest';
import type { TaskLaunchOptions } from '../../../contracts/tasks/task-turn.ts';
import type { PageParts } from '../../page-parts.ts';
import { createRunOperations } from './run-turns.ts';

test('a run that was taken up is found in its task for as long as it goes on there, and has its tab', async () => {
  const run = {
    id: 'run',
    status: 'needs_input',
    pending: { type: 'workflow_inputs' },
    stepRuns: [],
    inputs: {},
  };
  const json = async () => ({ run: { ...run, workflowName: 'Invite', workflow: { steps: [] } } });
  vi.stubGlobal('OrvanApi', { json });
  vi.stubGlobal('OrvanRenderer', { getFeature: () => ({ async refresh() {}, close() {} }) });
  onTestFinished(() => void vi.unstubAllGlobals());
  const answer = Promise.withResolvers<null>();
  const collectWorkflowInputs = vi.fn(() => answer.promise);
  const tabs = new Map([['task', {}]]);
  const page = {
    stores: { taskTabs: tabs },
    document: { isInternal: false },
    taskLifecycle: {
      captureTaskInteraction: () => ({ taskId: 'task', epoch: 0 }),
      isTaskInteractionCurrent: () => true,
      isCurrentTaskInteraction: () => true,
    },
    workflows: { collectWorkflowInputs },
    history: { async saveCurrentTaskHistory() {} },
    turns: {
      startNewTask: (_command: string, _url: string, { execute }: TaskLaunchOptions) =>
        execute?.(new AbortController().signal, { taskId: 'task', streamTurnId: 'turn', onAnswerDelta() {} }),
    },
  };
  const runs = createRunOperations(page as unknown as PageParts);
  const viewed = runs.viewWorkflowRun('run', {});
  await vi.waitFor(() => expect(collectWorkflowInputs).toHaveBeenCalled());
  expect(runs.taskOfRun('run')).toBe('task');
  tabs.clear();
  expect(runs.taskOfRun('run')).toBeUndefined();
  tabs.set('task', {});
  answer.resolve(null);
  await viewed;
  expect(runs.taskOfRun('run')).toBeUndefined();
});

test('“Run again” after a write that nobody can confirm begins another run of the automation', async () => {
  const run = { id: 'run', workflowId: 'post-it', status: 'failed', inputs: { notes: 'Tea' } };
  const json = async () => ({ run: { ...run, failure: { outcomeUnknown: true } } });
  vi.stubGlobal('OrvanApi', { json });
  vi.stubGlobal('OrvanRenderer', { getFeature: () => ({ async refresh() {} }) });
  onTestFinished(() => void vi.unstubAllGlobals());
  const runComposedWorkflow = vi.fn();
  const startNewTask = vi.fn();
  const page = { document: {}, workflows: { runComposedWorkflow }, turns: { startNewTask } };
  const runs = createRunOperations(page as unknown as PageParts);
  await runs.viewWorkflowRun('run', { retry: true });
  expect(runComposedWorkflow).toHaveBeenCalledWith('post-it', { inputs: { notes: 'Tea' } });
  expect(startNewTask).not.toHaveBeenCalled();
  // Whoever only looks at it sees how it ended.
  await runs.viewWorkflowRun('run', {});
  expect(startNewTask).toHaveBeenCalledOnce();
});
