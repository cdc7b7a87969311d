import { membersOf } from '#shared/checks.ts';
import { actionFrom } from '#shared/turns/action-names.ts';
import type { PlanStep } from '#shared/turns/result.ts';
import type { ChartmogulExecution } from '../../../contracts/tasks/answers/structured-result.ts';
import type { TaskResult } from '../../../contracts/tasks/task-turn.ts';
import { isRedundantResultVerificationStep } from '../../../page/results/result-policy.ts';

/** The steps worth showing of a finished plan. */
export function conciseResultPlanSteps(
  execution: TaskResult['execution'],
  steps: readonly PlanStep[],
  chartmogul: ChartmogulExecution | null | undefined,
): readonly PlanStep[] {
  const isFromCache = membersOf(execution?.cache).hit === true;
  if (execution?.action === 'get_calendar_meetings' && isFromCache) return [];
  const worthwhile = steps.filter((step) => !isRedundantResultVerificationStep(step));
  if (!chartmogul) return worthwhile;
  const detail = chartmogulDetail(chartmogul);
  return worthwhile.map((step) => ({ ...step, detail }));
}

function chartmogulDetail({ action, output }: ChartmogulExecution): string {
  if (actionFrom(action) === 'get_chartmogul_customers')
    return 'Verified the latest customer list from ChartMogul.';
  const count = Object.keys(membersOf(output?.extracted_values)).length;
  return `Verified ${count} revenue ${count === 1 ? 'field' : 'fields'} from ChartMogul.`;
}
