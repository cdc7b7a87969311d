import type {
  BillingOperations,
  ResultFormatOperations,
} from '../../../contracts/tasks/answers/operations.ts';
import type { TaskInputInteraction } from '../../../contracts/tasks/answers/task-input.ts';
import type { ControllerArea } from '../../page-parts.ts';
import { configureAnswers } from '../conversation/answer-handlers.ts';
import { type AnswerActions, createNamedActions } from './named-actions.ts';
import { createResultPresentation } from './result-presentation.ts';
import { createTaskQuestions } from './task-questions.ts';

export interface TasksResultsParts {
  readonly results: ReturnType<typeof createResultPresentation>;
  readonly resultFormat: ResultFormatOperations;
  readonly billing: BillingOperations;
  readonly answerActions: AnswerActions;
  readonly taskQuestions: TaskInputInteraction;
}

export const tasksResultsArea: ControllerArea<TasksResultsParts> = {
  parts: {
    results: createResultPresentation,
    resultFormat: (page) => page.results.format,
    billing: (page) => page.results.billing,
    answerActions: createNamedActions,
    taskQuestions: createTaskQuestions,
  },
  atStart: ['taskQuestions', 'answerActions'],
  start: (page) => configureAnswers(page, page.results.outputCommandFromDetails),
};
