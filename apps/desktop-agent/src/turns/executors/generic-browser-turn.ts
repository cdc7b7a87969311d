import { textOf } from '#shared/checks.ts';
import type { ActionName } from '#shared/turns/action-names.ts';
import type { PlannedTurn } from '#shared/turns/plan.ts';
import type { AgentTurnResult } from '#shared/turns/result.ts';
import { webHost } from '#shared/web/web-url.ts';
import { captureCrossAppSource } from '../../planner/connections/cross-app-source.ts';
import { browserTaskContext } from '../../planner/website/browser-task-context.ts';
import type { RuntimeServices } from '../../runtime/services.ts';
import type { BackendPlan } from '../../workflows/contract.ts';
import { namedTask } from '../conversation/waiting-tasks.ts';
import type { TurnCallbacks } from '../core/types.ts';
import type { PreparedTurn } from '../run/prepare-turn.ts';
import { attempt } from './attempt.ts';
import { runBackendPlan } from './backend-plan.ts';
import type { AskApp } from './connected-provider.ts';

type ResolveGenericBrowserTurn = NonNullable<TurnCallbacks['resolveGenericBrowserTurn']>;

/**
 * Finds who carries out a plan that names no action of its own: a workflow, a connected app, or browser steps of the
 * hosted planner. Null leaves it to the browser.
 */
export function createGenericBrowserTurn(
  prepared: PreparedTurn,
  services: RuntimeServices,
  askApp: AskApp,
  onBackendAttempt: () => void,
): ResolveGenericBrowserTurn {
  const { turn, inputs, browser } = prepared;
  const { executionRouting, websiteRoute, savedWorkflows } = services;

  return async ({ planned, activeTab = null, phase = 'all' }) => {
    const composed = phase === 'mcp' ? null : await attempt(() => composeWorkflow(planned, activeTab));
    if (composed) return composed;

    const source = phase === 'browser' ? { planned } : await captureSource(planned);
    if (source.error) {
      const { error: execution } = source;
      return { ok: false, status: 'needs_input', assistantMessage: execution.message, execution };
    }
    const activeUrl = activeTab?.url || inputs.activeBrowserUrl;
    const usesWebsite = websiteRoute.browserRouteChoiceApplies(source.planned, {
      choice: inputs.providerRouteChoice,
      activeUrl: inputs.activeBrowserUrl,
      activePageContext: inputs.activePageContext,
      pendingTask: namedTask(inputs.waiting, planned) ?? inputs.threadState.pendingTask,
    });
    for (const route of executionRouting.executionRoutesForPlan(source.planned)) {
      if (route === 'browser') return null;
      const result = await attempt(() => tryRoute(route));
      if (result) return result;
    }
    return null;

    async function tryRoute(route: string): Promise<AgentTurnResult | null> {
      const plan = source.planned;
      if (route === 'connected_provider' && phase !== 'browser' && !usesWebsite) {
        return askApp({
          planned: plan,
          message: inputs.message,
          activeUrl,
        });
      }
      if (route !== 'backend_workflow' || phase === 'mcp') return null;
      onBackendAttempt();
      return turn.clock.time('Backend workflow', () =>
        runBackendPlan(prepared, services, backendTask(plan, activeUrl, usesWebsite)),
      );
    }
  };

  function composeWorkflow(planned: PlannedTurn, activeTab: { readonly url?: string | null } | null) {
    const { browserRuntime, activeBrowserPage, captureStableBrowserPage } = browser;
    const { message, startedAt } = inputs;
    return savedWorkflows.executeComposedWorkflowTurn({
      browserRuntime,
      message,
      planned,
      activeTab,
      activeBrowserPage,
      startedAt,
      captureStableBrowserPage,
    });
  }

  function captureSource(planned: PlannedTurn) {
    const { connectedProviders, googleApps, browserAutomation, rootDir } = services;
    return captureCrossAppSource(planned, {
      activePageContext: inputs.activePageContext,
      activeBrowserPage: browser.activeBrowserPage,
      activeBrowserUrl: inputs.activeBrowserUrl,
      rootDir,
      accessGuidance: (_rootDir, service) => connectedProviders.lookupServiceAccessGuidance(service),
      readDocument: googleApps.readGoogleDocSource,
      readSource: browserAutomation.readBrowserPageSource,
      providerConnections: connectedProviders.bundledProviderConnectionsForSearch,
    });
  }

  function backendTask(plan: PlannedTurn, activeUrl: string | null, usesWebsite: boolean) {
    const task = plan.task ?? {};
    const goal = plan.goal ?? {};
    const url = textOf(task.url_or_query || activeUrl).trim();
    const { conversationMessages, message } = inputs;
    const said = browserTaskContext(services.productPolicy, message, conversationMessages, plan.relationship);
    return {
      message: textOf(task.description || goal.outcome) || message,
      domain: webHost(url) || webHost(inputs.activeBrowserUrl),
      activeUrl: url,
      context: {
        structuredGoal: plan.goal ?? null,
        localRoute: 'sandboxed_browser_steps' satisfies ActionName,
        executionPolicyRoute: 'backend_workflow',
        executionPolicyVersion: plan.execution_policy?.version ?? null,
      },
      taskContext: { ...said, service: textOf(goal.service || task.service) || null },
      pageUrl: ({ plan: steps }: BackendPlan) => url || steps?.page_url,
      // Browser steps may do the research of such a task, but not stand for what it changes in the app.
      requiresConnectedProviderCompletion: goal.effect === 'state_change' && !usesWebsite,
    };
  }
}
