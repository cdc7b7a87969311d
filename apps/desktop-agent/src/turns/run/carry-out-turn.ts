import { listOf, membersOf } from '#shared/checks.ts';
import type { AgentTurnResult, CapabilityTiming } from '#shared/turns/result.ts';
import { withBrowserExecutionOwner } from '../../browser/execution-owner.ts';
import { runHostedCapabilityWithAccessRecovery } from '../../hosted/access/ensure-hosted-access.ts';
import { withPersonalAgentAIContext } from '../../hosted/ai/scope/agent-context.ts';
import { withResponseDeltaHandler } from '../../hosted/ai/scope/answer-snapshots.ts';
import { collectCapabilityTimings } from '../../hosted/ai/scope/capability-timings.ts';
import { withAITaskScope } from '../../hosted/ai/scope/task-scope.ts';
import { browserTaskContext } from '../../planner/website/browser-task-context.ts';
import type { RuntimeServices } from '../../runtime/services.ts';
import { shouldTryBackendFallback } from '../../workflows/recorded-workflow.ts';
import type { TurnCallbacks } from '../core/types.ts';
import { attempt } from '../executors/attempt.ts';
import { domainOf, runBackendPlan } from '../executors/backend-plan.ts';
import { createCanonicalActionRunner } from '../executors/canonical-actions.ts';
import { askConnectedProvider } from '../executors/connected-provider.ts';
import { coreOptions } from '../executors/core-options.ts';
import { createGenericBrowserTurn } from '../executors/generic-browser-turn.ts';
import { replayChosenWorkflow } from '../executors/planner-chosen-workflow.ts';
import { type AnswerStream, createAnswerStream } from './answer-stream.ts';
import { patiently } from './hosted-access-gate.ts';
import type { PreparedTurn } from './prepare-turn.ts';
import { turnBrowserOwner } from './turn.ts';

export interface CarriedOutTurn {
  readonly result: AgentTurnResult;
  /** The calls of the hosted AI that the core made. */
  readonly timings: CapabilityTiming[];
}

/** Does what the turn asks: a matching workflow does it, or the core, or browser steps of the hosted planner. */
export async function carryOutTurn(
  prepared: PreparedTurn,
  services: RuntimeServices,
): Promise<CarriedOutTurn> {
  const { turn, inputs, replayed, workflows, followed } = prepared;
  const { clock } = turn;
  const stream = createAnswerStream(turn, services);
  const timings: CapabilityTiming[] = [];
  /** Others have had a go at the task, so that another browser plan is out of the question. */
  let isTried = Boolean(replayed || followed || inputs.activePageContext || inputs.threadState.pendingTask);
  const markTried = () => {
    isTried = true;
  };

  const result = await withPersonalAgentAIContext(inputs.personalAgent?.profile, () =>
    // All answers of the turn cost once.
    withAITaskScope(turn.turnId, () => services.billing.withAskBillingSession(carryOut)),
  );
  return { result, timings };

  async function carryOut(): Promise<AgentTurnResult> {
    const local = await clock.timeAlone(
      'Local orchestration',
      async () => replayed ?? (await runComposedWorkflow()) ?? (await runCore()),
    );
    logResponse(prepared, local, stream);
    if (isTried || !shouldTryBackendFallback(local)) return local;
    return (await clock.time('Backend workflow', () => attempt(() => runFallback(local)))) ?? local;
  }

  async function runComposedWorkflow(): Promise<AgentTurnResult | null> {
    const { composed: workflow } = workflows;
    const { message, startedAt } = inputs;
    if (!workflow) return null;
    return attempt(() =>
      services.savedWorkflows.executeKnownComposedWorkflowTurn({ workflow, message, startedAt }),
    );
  }

  async function runCore(): Promise<AgentTurnResult> {
    const options = coreOptions(prepared, services.rootDir, createCallbacks());
    const run = () =>
      withBrowserExecutionOwner(turnBrowserOwner(turn), () =>
        services.agentTurnCore.runAgentTurn(prepared.browser.runtime, options),
      );
    const core = await collectCapabilityTimings(() =>
      withResponseDeltaHandler(stream.show, () =>
        runHostedCapabilityWithAccessRecovery(run, () => patiently(services.hostedServices.ensureAccess)),
      ),
    );
    timings.push(...core.timings);
    return core.result;
  }

  function createCallbacks(): TurnCallbacks {
    return {
      replaySavedWorkflow: ({ id }) => replayChosenWorkflow(prepared, services, id, markTried),
      ...(turn.privateSession
        ? { resolveGenericBrowserTurn: null, resumeConnectedProviderTurn: null, canonicalActionRunner: null }
        : {
            resolveGenericBrowserTurn: createGenericBrowserTurn(prepared, services, markTried),
            resumeConnectedProviderTurn: (request) => askConnectedProvider(prepared, services, request),
            canonicalActionRunner: createCanonicalActionRunner(services),
          }),
    };
  }

  function runFallback(local: AgentTurnResult): Promise<AgentTurnResult | null> {
    const { message, conversationMessages, activeBrowserUrl } = inputs;
    return runBackendPlan(prepared, services, {
      message,
      domain: domainOf(activeBrowserUrl),
      activeUrl: activeBrowserUrl,
      context: { conversationMessages: conversationMessages.slice(-6) },
      taskContext: browserTaskContext(services.productPolicy, message, conversationMessages),
      pageUrl: ({ plan }) => plan?.page_url || activeBrowserUrl,
      requiresConnectedProviderCompletion:
        membersOf(membersOf(local.details?.data).goal).effect === 'state_change',
    });
  }
}

function logResponse({ turn }: PreparedTurn, result: AgentTurnResult, stream: AnswerStream): void {
  const { ok, status, assistantMessage = '', execution } = result;
  const shown = (text = '') => (turn.privateSession ? null : text.slice(0, 300));
  console.log('[agent-turn:response]', {
    ok: ok === true,
    status,
    assistantMessage: shown(assistantMessage),
    executionAction: execution?.action,
    followUpSuggestionCount: listOf(execution?.followUpSuggestions).length,
    nextActionCount: listOf(execution?.nextActions).length,
    nextActionsSource: execution?.nextActionsSource,
    executionMessage: shown(execution?.message),
    executionRoute: execution?.route,
    ...stream.seen(),
  });
}
