import type { JsonRecord } from '#shared/checks.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import { isOutcomeUnknown } from '../../execution/failure.ts';
import { throwIfRequestCancelled } from '../../execution/request-cancellation.ts';
import { providerDisplayLabel } from '../display-label.ts';
import { createProviderPlan, executeProviderPlan, type PlanOutcome, tellResult } from './plans.ts';
import { noResult, providerFailureExecution } from './records.ts';
import { providerPlannerContext } from './sequence/ask-planner.ts';
import type { ProviderTaskTools } from './task-tools.ts';
import { declaredArguments, safeArguments } from './tools/arguments.ts';
import { bindProviderSourceArguments } from './tools/source-bindings.ts';
import type { ProviderTask } from './types.ts';

/**
 * Has the AI pick the one call that does it all, and makes or holds it. Null when no tool fits; unfit when the one that
 * does lacks an argument that was given, which only a planner of steps can be told.
 */
export async function runSingleTool(
  tools: ProviderTaskTools,
  task: ProviderTask,
): Promise<{ readonly execution: TaskExecution; readonly isFailedRead?: boolean } | 'unfit' | null> {
  const { connection, planned } = task;
  const source = planned.task?.source ?? null;
  const failure = (message: string) => ({ execution: providerFailureExecution(connection, message) });
  const context = { ...providerPlannerContext(tools.productPolicy, task), source };
  const facts = {
    request: task.message,
    goal: planned.goal,
    provider: connection.label,
    tools: task.tools,
    context,
  };
  const selection = await tools.ai.selectProviderToolWithAI(facts).catch(() => null);
  throwIfRequestCancelled();
  if (!selection?.ok) return null;

  const args = boundArguments(selection.arguments, source);
  if (!args) return failure('The provider action required invalid or oversized inputs. Nothing was changed.');
  const tool = task.tools.find(({ name }) => name === selection.tool.name);
  if (!tool) return failure('The provider selected an unavailable action. Nothing was changed.');
  if (declaredArguments(tool.inputSchema, args).error) return 'unfit';
  const call = { connection, tool, arguments: args };
  const plan = createProviderPlan(tools, task, call, selection.summary);
  const isRead = plan.risk === 'read_only';
  if (task.readOnly && !isRead) {
    return failure('This workflow only permits verified read actions. No changes were made.');
  }

  // Thrown, the failure would send a private read on to the website without a word.
  const { execution, result }: PlanOutcome = await executeProviderPlan(tools, plan, {
    redirectUrl: task.redirectUrl,
  }).catch((error) => {
    throwIfRequestCancelled();
    if (isOutcomeUnknown(error)) throw error;
    return failure(noResult(providerDisplayLabel(connection), error));
  });
  const hasFailed = execution.reason === 'provider_action_failed' && !execution.outcomeUnknown;
  return {
    // A workflow wants what the app sent.
    execution: task.readOnly ? execution : await tellResult(tools, plan, execution, result),
    isFailedRead: isRead && hasFailed && !connection.setupTool,
  };
}

function boundArguments(written: unknown, source: unknown): JsonRecord | null {
  try {
    return safeArguments(bindProviderSourceArguments(written, source));
  } catch {
    return null;
  }
}
