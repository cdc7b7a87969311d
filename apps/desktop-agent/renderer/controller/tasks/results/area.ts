import type {
  BillingOperations,
  ResultFormatOperations,
} from '../../../contracts/tasks/answers/operations.ts';
import type { ControllerArea } from '../../page-parts.ts';
import { configureAnswers } from '../conversation/answer-handlers.ts';
import { createResultPresentation } from './result-presentation.ts';

export interface TasksResultsParts {
  readonly results: ReturnType<typeof createResultPresentation>;
  readonly resultFormat: ResultFormatOperations;
  readonly billing: BillingOperations;
}

export const tasksResultsArea: ControllerArea<TasksResultsParts> = {
  parts: {
    results: createResultPresentation,
    resultFormat: (page) => page.results.format,
    billing: (page) => page.results.billing,
  },
  start: (page) => configureAnswers(page, page.results.outputCommandFromDetails),
};
