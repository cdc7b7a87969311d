import type {
  BillingOperations,
  ResultFormatOperations,
  TaskWorkflowRecovery,
} from '../../../contracts/tasks/answers/operations.ts';
import type { TaskInputInteraction } from '../../../contracts/tasks/answers/task-input.ts';
import type { TaskResult } from '../../../contracts/tasks/task-turn.ts';
import { feature } from '../../feature.ts';
import type { ControllerArea, PageParts } from '../../page-parts.ts';
import { configureAnswers } from '../conversation/answer-handlers.ts';
import { captureOutcome } from '../conversation/decided-outcome.ts';
import { type AnswerActions, createNamedActions } from './named-actions.ts';
import { createResultPresentation } from './result-presentation.ts';
import { createTaskQuestions } from './task-questions.ts';
import { createTaskWorkflowRecovery } from './workflow-recovery.ts';

export interface TasksResultsParts {
  readonly results: ReturnType<typeof createResultPresentation>;
  readonly resultFormat: ResultFormatOperations;
  readonly billing: BillingOperations;
  readonly answerActions: AnswerActions;
  readonly taskQuestions: TaskInputInteraction;
  readonly taskWorkflowRecovery: TaskWorkflowRecovery;
}

export const tasksResultsArea: ControllerArea<TasksResultsParts> = {
  parts: {
    results: createResultPresentation,
    resultFormat: (page) => page.results.format,
    billing: (page) => page.results.billing,
    answerActions: createNamedActions,
    taskQuestions: createTaskQuestions,
    taskWorkflowRecovery: recoverWorkflows,
  },
  atStart: ['taskQuestions', 'answerActions'],
  start(page) {
    configureAnswers(page, page.results.outputCommandFromDetails);
    page.answerActions.offer<'runs'>({
      go_on_with_run: () => goOnWithRun(page),
      retry_run: ({ dataset }) => page.workflows.retryWorkflowRun(dataset.runId ?? ''),
    });
  },
};

function goOnWithRun({
  stores: { task, taskTabs },
  taskWorkflowRecovery,
}: PageParts): Promise<void> | undefined {
  const { currentTaskId } = task.snapshot();
  const result = taskTabs.get(currentTaskId)?.snapshot?.result;
  return currentTaskId && result
    ? taskWorkflowRecovery.restorePendingWorkflowApproval(result as TaskResult, currentTaskId)
    : undefined;
}

function recoverWorkflows(page: PageParts): TaskWorkflowRecovery {
  const { task, taskTabs } = page.stores;
  return createTaskWorkflowRecovery({
    state: task,
    api: window.OrvanApi,
    workflow: page.workflows,
    hasInlineApproval: (taskId) => Boolean(taskTabs.session(taskId)?.inlineApproval),
    hasOpenQuestion: (taskId) => Boolean(feature('taskInput').describe(taskId)),
    goesOnAfterJira: (taskId) => page.inlineJira.isResuming(taskId),
    waitingRuns: () =>
      page.conversation.conversationMessages().flatMap(({ waitingRunId }) => waitingRunId || []),
    isToldSince(runId, said) {
      const messages = page.conversation.conversationMessages();
      const waited = messages.findLastIndex(({ waitingRunId }) => waitingRunId === runId);
      return messages.slice(waited).some(({ text }) => text === said);
    },
    renderResult: (result) => page.turns.renderResult(result),
    tell: (text) => page.conversation.appendMessage('assistant', text),
    commit(result, taskId) {
      captureOutcome(page, taskId).commit(result);
      page.todos.taskEnded(taskId, result).catch(() => null);
    },
  });
}
