import type { AgentTurnResult } from '#shared/turns/result.ts';
import { withBrowserExecutionOwner } from '../../browser/execution-owner.ts';
import { throwIfRequestCancelled } from '../../execution/request-cancellation.ts';
import { runHostedCapabilityWithAccessRecovery } from '../../hosted/access/ensure-hosted-access.ts';
import { withResponseDeltaHandler } from '../../hosted/ai/scope/answer-snapshots.ts';
import { collectCapabilityTimings } from '../../hosted/ai/scope/capability-timings.ts';
import type { RuntimeServices } from '../../runtime/services.ts';
import type { TurnCallbacks } from '../core/types.ts';
import { createCanonicalActionRunner } from '../executors/canonical-actions.ts';
import { askConnectedProvider } from '../executors/connected-provider.ts';
import { createGenericBrowserTurn } from '../executors/generic-browser-turn.ts';
import { replayChosenWorkflow } from '../executors/planner-chosen-workflow.ts';
import { coreOptions } from './core-options.ts';
import { patiently } from './hosted-access-gate.ts';
import type { PreparedTurn } from './prepare-turn.ts';
import { turnBrowserOwner } from './turn.ts';

/** Has the core plan the turn and carry it out. `onBrowserWork` hears when others worked in the browser for it. */
export async function handToCore(
  prepared: PreparedTurn,
  services: RuntimeServices,
  onBrowserWork: () => void,
): Promise<AgentTurnResult> {
  const { turn, browser } = prepared;
  const options = coreOptions(prepared, services.rootDir, createCallbacks(prepared, services, onBrowserWork));
  const run = async () => {
    throwIfRequestCancelled(turn.signal);
    return withBrowserExecutionOwner(turnBrowserOwner(turn), () =>
      services.agentTurnCore.runAgentTurn(browser.runtime, options),
    );
  };
  const { result, timings } = await collectCapabilityTimings(() =>
    withResponseDeltaHandler(turn.answer.show, () =>
      runHostedCapabilityWithAccessRecovery(run, () => patiently(services.hostedServices.ensureAccess)),
    ),
  );
  turn.clock.aiCapabilities.push(...timings);
  return result;
}

function createCallbacks(
  prepared: PreparedTurn,
  services: RuntimeServices,
  onBrowserWork: () => void,
): TurnCallbacks {
  const replaySavedWorkflow: TurnCallbacks['replaySavedWorkflow'] = ({ id }) =>
    replayChosenWorkflow(prepared, services, id, onBrowserWork);
  if (prepared.turn.privateSession) {
    return {
      replaySavedWorkflow,
      resolveGenericBrowserTurn: null,
      resumeConnectedProviderTurn: null,
      canonicalActionRunner: null,
    };
  }
  return {
    replaySavedWorkflow,
    resolveGenericBrowserTurn: createGenericBrowserTurn(prepared, services, onBrowserWork),
    resumeConnectedProviderTurn: (request) => askConnectedProvider(prepared, services, request),
    canonicalActionRunner: createCanonicalActionRunner(services),
  };
}
