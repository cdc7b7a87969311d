import { expect, onTestFinished, test, vi } from 'vitest';
import type { TaskLaunchOptions, TaskResult } from '../../../contracts/tasks/task-turn.ts';
import type { PageParts } from '../../page-parts.ts';
import { createRunOperations } from './run-turns.ts';

test('the to-do of a run leads to the task that has taken it up, and asks what it waits for', async () => {
  const run = {
    id: 'run',
    todoId: 'todo',
    status: 'needs_input',
    pending: { type: 'workflow_inputs' },
    stepRuns: [],
    inputs: {},
  };
  const json = async () => ({ run: { ...run, workflowName: 'Invite', workflow: { steps: [] } } });
  vi.stubGlobal('OrvanApi', { json });
  vi.stubGlobal('OrvanRenderer', {
    getFeature: () => ({ async refresh() {}, close() {}, taskHasPendingTurn: () => true }),
  });
  onTestFinished(() => void vi.unstubAllGlobals());
  const told: unknown[] = [];
  const page = {
    document: { isInternal: false },
    stores: { task: { resources: { automationRuns: new Map() } } },
    outputs: { capture: () => ({ isProjected: () => false }) },
    conversationChanges: { expectOutcome: () => () => {} },
    schedulePageTimeout() {},
    taskLifecycle: {
      captureTaskInteraction: () => ({ taskId: 'task', epoch: 0 }),
      isTaskInteractionCurrent: () => true,
      isCurrentTaskInteraction: () => true,
    },
    workflows: { collectWorkflowInputs: async () => void told.push('asks') },
    history: { async saveCurrentTaskHistory() {} },
    todos: {
      taskBegan: async (taskId: string, todoId: string) => void told.push([todoId, 'running', taskId]),
      taskEnded: async (taskId: string, { status, execution }: TaskResult) =>
        void told.push([execution?.todoId, status, taskId]),
    },
    turns: {
      startNewTask: (_command: string, _url: string, { execute }: TaskLaunchOptions) =>
        execute?.(new AbortController().signal, { taskId: 'task', streamTurnId: 'turn', onAnswerDelta() {} }),
    },
  };
  const runs = createRunOperations(page as unknown as PageParts);
  await runs.viewWorkflowRun('run', { resume: true });
  expect(told).toEqual([['todo', 'running', 'task'], ['todo', 'needs_input', 'task'], 'asks']);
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
