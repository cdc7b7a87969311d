import type { BrowserTaskContext } from '#shared/ai/facts/browser-decision.ts';
import type { JsonRecord } from '#shared/checks.ts';
import { compactConversationContext } from '#shared/policy/context/compact-history.ts';
import { latestMessages } from '#shared/turns/latest-messages.ts';
import type { AgentTurnResult } from '#shared/turns/result.ts';
import { withBrowserExecutionOwner } from '../../browser/contract.ts';
import { requireFeatureContext } from '../../hosted/ai/context-budgets.ts';
import { shouldExecuteBackendPlan } from '../../planner/action-catalog.ts';
import type { RuntimeServices } from '../../runtime/services.ts';
import type { BackendPlan } from '../../workflows/contract.ts';
import type { PreparedTurn } from '../run/prepare-turn.ts';
import { turnBrowserOwner } from '../run/turn.ts';

export interface BackendTask {
  readonly message: string;
  readonly domain: string;
  readonly activeUrl: string | null;
  /** What the planner is told beside the conversation. */
  readonly context?: JsonRecord;
  readonly taskContext: BrowserTaskContext;
  /** The page to begin on. */
  readonly pageUrl: (plan: BackendPlan) => string | null | undefined;
  readonly requiresConnectedProviderCompletion: boolean;
}

/** Has the hosted planner write browser steps for a task, and runs them. Null when it knows none. */
export async function runBackendPlan(
  { turn, inputs, browser }: PreparedTurn,
  services: Pick<RuntimeServices, 'agentsAndSkills' | 'savedWorkflows' | 'productPolicy'>,
  task: BackendTask,
): Promise<AgentTurnResult | null> {
  const { agentsAndSkills, savedWorkflows, productPolicy } = services;
  const { message, domain, activeUrl, taskContext, requiresConnectedProviderCompletion } = task;
  const conversationMessages = compactConversationContext(
    latestMessages(inputs.conversationMessages, 6),
    requireFeatureContext(productPolicy, 'conversation'),
  );
  const backendPlan = await agentsAndSkills.planTaskWithBackend({
    query: message,
    domain,
    activeUrl,
    context: { conversationMessages, ...task.context },
  });
  if (!backendPlan || !shouldExecuteBackendPlan(backendPlan.intent)) return null;
  return withBrowserExecutionOwner(turnBrowserOwner(turn), () =>
    browser.withBrowserTargetLock(task.pageUrl(backendPlan) ?? '', (browserPage) =>
      savedWorkflows.executeBackendWorkflowPlan({
        browserRuntime: browser.browserRuntime,
        message,
        startedAt: inputs.startedAt,
        backendPlan,
        browserPage,
        taskContext,
        requiresConnectedProviderCompletion,
      }),
    ),
  );
}
