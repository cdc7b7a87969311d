import { membersOf, textOf } from '#shared/checks.ts';
import type {
  BillingOperations,
  ResultFormatOperations,
} from '../../../contracts/tasks/answers/operations.ts';
import type { TaskResult } from '../../../contracts/tasks/task-turn.ts';
import {
  createAnswerActions,
  directAnswerFollowUpActions,
  isProviderConnectionRecovery,
} from '../../../page/results/answer-actions.ts';
import { formatMovieResponseForDisplay } from '../../../page/results/movie-table.ts';
import { normalizeUserFacingResult } from '../../../page/results/normalize-result.ts';
import {
  approvalPreparationStatus,
  compactResultMessage,
  isTypedActionRetryResult,
} from '../../../page/results/result-policy.ts';
import { createStructuredResults } from '../../../page/results/structured-models.ts';
import { feature } from '../../feature.ts';
import type { PageParts } from '../../page-parts.ts';
import {
  assistantTurnErrorMessage,
  creditRecoveryActions,
  isAskBillingResult,
  isCreditExhaustionError,
} from './credit-problems.ts';
import { conciseResultPlanSteps } from './plan-steps.ts';
import { shouldSuggestWorkflowForResult } from './repeated-tasks.ts';
import { shouldReturnCompletedTaskToWorkspace } from './return-to-workspace.ts';
import { createSiteCommands } from './site-commands.ts';

/** Everything that makes of a result what the user reads and clicks. */
export function createResultPresentation(page: PageParts) {
  const { task } = page.stores;
  const sites = createSiteCommands({}, window.OrvanSiteUrlConfig);
  const currentExecution = () => task.snapshot().currentExecution;
  const currentCommand = () => task.snapshot().currentTaskCommand;

  const structured = createStructuredResults({
    parseChartmogulMetricSummary: (text) => {
      const summaries = window.OrvanChartmogulResult;
      if (summaries.mayBeMetricSummary(text)) void summaries.ensureSummaryFormat();
      return summaries.parseMetricSummary(text);
    },
  });
  const { answerActionsForExecution } = createAnswerActions({
    openCommand: sites.openCommand,
    actionCommand,
    approvalActionLabel: () => 'Approve',
    outputCommandFromDetails,
    getCurrentTaskCommand: currentCommand,
    getWorkflowSaveSuggestion: () => task.snapshot().workflowSaveSuggestionVisible,
  });
  const researchReport = feature('researchReportDownloadController').init({
    apiRequest: window.OrvanApi.request,
    getExecution: currentExecution,
    getTitle: currentCommand,
    saveReport: async (payload) =>
      (await window.orvanBrowser?.saveResearchReport?.(payload)) ?? { ok: false },
  });

  function actionCommand(action: string, fallback = ''): string {
    return task.snapshot().actionCommands[action] ?? fallback;
  }

  function outputCommandFromDetails(): string {
    const { executableCommand, command } = membersOf(currentExecution());
    return textOf(executableCommand || command);
  }

  const billing: BillingOperations = Object.freeze({
    isAskBillingResult,
    isCreditExhaustionError,
    creditRecoveryActions: (result: TaskResult) => creditRecoveryActions(result, currentCommand()),
    loadAccountIdentity: () => feature('accountIdentity').load(),
    resolveAskBillingResult: feature('taskExecution').createBillingResultResolver({
      isAskBillingResult,
      assistantTurnErrorMessage,
      loadAccountIdentity: () => billing.loadAccountIdentity(),
    }),
  });

  const format: ResultFormatOperations = Object.freeze({
    ...window.OrvanExecutionFallback,
    assistantTurnErrorMessage,
    normalizeUserFacingResult,
    answerActionsForExecution,
    directAnswerFollowUpActions: ({ execution }) => directAnswerFollowUpActions(execution),
    isProviderConnectionRecovery,
    isTypedActionRetryResult,
    approvalPreparationStatus,
    conciseResultPlanSteps: (execution, steps) =>
      conciseResultPlanSteps(execution, steps, structured.chartmogulResultExecution(execution)),
    formatMovieResponseForDisplay,
    shouldReturnCompletedTaskToWorkspace: (result) =>
      shouldReturnCompletedTaskToWorkspace(
        result,
        page.stores,
        page.assistant.currentTaskBelongsToBrowserView(),
      ),
    shouldSuggestWorkflowForResult: (result) => {
      const { currentTaskInitialCommand, currentTaskCommand } = task.snapshot();
      return shouldSuggestWorkflowForResult(
        result,
        currentTaskInitialCommand || currentTaskCommand,
        localStorage,
      );
    },
    mayBeChartmogulSummary: (text) => window.OrvanChartmogulResult.mayBeMetricSummary(text),
    ensureChartmogulSummaryFormat: async () => window.OrvanChartmogulResult.ensureSummaryFormat(),
  } satisfies ResultFormatOperations);

  return Object.freeze({
    ...sites,
    actionCommand,
    outputCommandFromDetails,
    billing,
    format,
    structured,
    researchReport,
    compactResultMessage: (message: string) =>
      compactResultMessage(message, page.stores.view.taskTitle?.textContent ?? ''),
  });
}
