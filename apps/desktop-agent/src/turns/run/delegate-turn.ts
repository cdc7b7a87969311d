import { listOf } from '#shared/checks.ts';
import type { AgentTurnResult } from '#shared/turns/result.ts';
import { withPersonalAgentAIContext } from '../../hosted/ai/scope/agent-context.ts';
import { withAITaskScope } from '../../hosted/ai/scope/task-scope.ts';
import { runtimeLog } from '../../runtime/runtime-log.ts';
import type { RuntimeServices } from '../../runtime/services.ts';
import { attempt } from '../executors/attempt.ts';
import { mayKnowSteps, runBackendFallback } from '../executors/backend-fallback.ts';
import { redactKeptText } from '../redaction/message.ts';
import { handToCore } from './hand-to-core.ts';
import type { PreparedTurn } from './prepare-turn.ts';
import type { Turn } from './turn.ts';

/** Hands the turn to whoever can do what it asks. All that is asked of the hosted AI on the way belongs to one task and costs once. */
export function delegateTurn(prepared: PreparedTurn, services: RuntimeServices): Promise<AgentTurnResult> {
  const { turn, inputs } = prepared;
  return withPersonalAgentAIContext(inputs.personalAgent?.profile, () =>
    withAITaskScope(turn.turnId, () =>
      services.billing.withAskBillingSession(() => tryInOrder(prepared, services)),
    ),
  );
}

/** A workflow that fits does it, else the core, else browser steps of the hosted planner. */
async function tryInOrder(prepared: PreparedTurn, services: RuntimeServices): Promise<AgentTurnResult> {
  const { turn, replayed } = prepared;
  let hasWorkedInBrowser = false;
  const onBrowserWork = () => {
    hasWorkedInBrowser = true;
  };
  const result = await turn.clock.timeAlone(
    'Local orchestration',
    async () =>
      replayed ??
      (await runComposedWorkflow(prepared, services)) ??
      handToCore(prepared, services, onBrowserWork),
  );
  logResponse(turn, result);
  if (hasWorkedInBrowser || !mayKnowSteps(prepared, result)) return result;
  const fallback = () => attempt(() => runBackendFallback(prepared, result, services));
  return (await turn.clock.time('Backend workflow', fallback)) ?? result;
}

async function runComposedWorkflow(
  { inputs: { message, startedAt }, workflows: { composed: workflow } }: PreparedTurn,
  { savedWorkflows }: Pick<RuntimeServices, 'savedWorkflows'>,
): Promise<AgentTurnResult | null> {
  if (!workflow) return null;
  return attempt(() => savedWorkflows.executeKnownComposedWorkflowTurn({ workflow, message, startedAt }));
}

function logResponse({ threadId, privateSession, answer }: Turn, result: AgentTurnResult): void {
  const { ok, status, assistantMessage, execution } = result;
  const shown = (text: unknown) => (privateSession ? null : redactKeptText(text, threadId).slice(0, 300));
  runtimeLog.info('agent-turn:response', {
    ok: ok === true,
    status,
    assistantMessage: shown(assistantMessage),
    executionAction: execution?.action,
    followUpSuggestionCount: listOf(execution?.followUpSuggestions).length,
    nextActionCount: listOf(execution?.nextActions).length,
    nextActionsSource: execution?.nextActionsSource,
    executionMessage: shown(execution?.message),
    executionRoute: execution?.route,
    ...answer.seen(),
  });
}
