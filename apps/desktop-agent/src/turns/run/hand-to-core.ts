import type { PendingTask } from '#shared/turns/execution.ts';
import type { PlannedTurn } from '#shared/turns/plan.ts';
import type { AgentTurnResult } from '#shared/turns/result.ts';
import { parseWebUrl } from '#shared/web/web-url.ts';
import { withBrowserExecutionOwner } from '../../browser/contract.ts';
import { throwIfRequestCancelled } from '../../execution/request-cancellation.ts';
import { runHostedCapabilityWithAccessRecovery } from '../../hosted/access/ensure-hosted-access.ts';
import { withResponseDeltaHandler } from '../../hosted/ai/scope/answer-snapshots.ts';
import { collectCapabilityTimings } from '../../hosted/ai/scope/capability-timings.ts';
import { waitingStep } from '../../planner/retained-task.ts';
import type { RuntimeServices } from '../../runtime/services.ts';
import { refuseTasks } from '../approvals/move-on.ts';
import { continuedTasks, isUnclear, refusedTasks, stepsByRun } from '../conversation/waiting-tasks.ts';
import { websitePlan } from '../core/planning/retained-plan.ts';
import type { TurnCallbacks } from '../core/types.ts';
import { createCanonicalActionRunner } from '../executors/canonical-actions.ts';
import { type AskApp, askConnectedProvider } from '../executors/connected-provider.ts';
import { createGenericBrowserTurn } from '../executors/generic-browser-turn.ts';
import { replayOfferedWorkflow } from '../executors/offered-workflow.ts';
import { coreOptions } from './core-options.ts';
import { patiently } from './hosted-access-gate.ts';
import type { PreparedTurn } from './prepare-turn.ts';
import { withProviderAccessFallback } from './provider-access-fallback.ts';
import { turnBrowserOwner } from './turn.ts';

/** Has the core plan the turn and carry it out. `onBrowserWork` hears when others worked in the browser for it. */
export async function handToCore(
  prepared: PreparedTurn,
  services: RuntimeServices,
  onBrowserWork: () => void,
): Promise<AgentTurnResult> {
  const { turn, browser } = prepared;
  const refused: string[] = [];
  const runCore = async (recovered?: PendingTask) => {
    throwIfRequestCancelled(turn.signal);
    const current = recovered ? onWebsite(prepared, recovered) : prepared;
    const options = coreOptions(
      current,
      services.rootDir,
      createCallbacks(current, services, onBrowserWork, refused),
    );
    return withBrowserExecutionOwner(turnBrowserOwner(turn), () =>
      services.agentTurnCore.runAgentTurn(browser.browserRuntime, options),
    );
  };
  const run = () => withProviderAccessFallback(runCore, (task) => hasWebsite(prepared, services, task));
  const { result, timings } = await collectCapabilityTimings(() =>
    withResponseDeltaHandler(turn.answer.show, () =>
      runHostedCapabilityWithAccessRecovery(run, () => patiently(services.hostedServices.ensureAccess)),
    ),
  );
  turn.clock.aiCapabilities.push(...timings);
  if (refused.length === 0) return result;
  // Who writes the answer doesn't know what still stands on the page.
  const answer = result.assistantMessage || result.execution?.message;
  return { ...result, assistantMessage: [answer, ...refused].filter(Boolean).join('\n\n') };
}

/** The same turn, as if the user had chosen the website for the task. */
function onWebsite(prepared: PreparedTurn, pendingTask: PendingTask): PreparedTurn {
  const { inputs } = prepared;
  const threadState = { ...inputs.threadState, pendingTask };
  return {
    ...prepared,
    inputs: { ...inputs, threadState, continuation: 'browser_fallback', providerRouteChoice: 'browser' },
  };
}

/**
 * Whether the task can be done on a website. Without an address the browser could only ask for one, and the user is
 * better asked to connect the app.
 */
async function hasWebsite(
  { inputs }: PreparedTurn,
  services: RuntimeServices,
  pending: PendingTask,
): Promise<boolean> {
  if (!services.productPolicy.getDesktopProductPolicy()?.routing) return false;
  const plan = await websitePlan(pending, inputs, services);
  const task = plan?.task_plan ? waitingStep({ ...pending, taskPlan: plan.task_plan })?.input : plan?.task;
  return parseWebUrl(task?.url_or_query) !== null;
}

/** Names what still waits, for who has refused one of several without saying which. */
async function whatStillWaits(
  { turn: { threadId } }: PreparedTurn,
  { proposals }: Pick<RuntimeServices, 'proposals'>,
): Promise<string[]> {
  const standings = await proposals.standings(threadId);
  const left = standings.filter(({ state }) => state === 'waits').map(({ subject }) => subject.what);
  return left.length > 0 ? [`Still waiting for your decision: ${left.join(', ')}.`] : [];
}

function createCallbacks(
  prepared: PreparedTurn,
  services: RuntimeServices,
  onBrowserWork: () => void,
  refused: string[],
): TurnCallbacks {
  const { turn, inputs } = prepared;
  const { waiting } = inputs;
  const replaySavedWorkflow: TurnCallbacks['replaySavedWorkflow'] = ({ id }) =>
    replayOfferedWorkflow(prepared, services, id, onBrowserWork);
  const endRefusedTasks: TurnCallbacks['endRefusedTasks'] = async (planned) => {
    const unwanted = refusedTasks(waiting, planned);
    refused.push(...(await refuseTasks(turn, unwanted, services, { goesOn: Boolean(planned.task_plan) })));
    // A step that belongs to no task can't be named: it goes with the last of the others.
    if (unwanted.length === waiting.length)
      refused.push(...(await services.proposals.withdrawTask(turn.threadId, null, 'refused')));
    if (isUnclear(waiting, planned)) refused.push(...(await whatStillWaits(prepared, services)));
  };
  let meaning: PlannedTurn | undefined;
  const askApp: AskApp = (request) => askConnectedProvider(prepared, services, request, meaning);
  const onUnderstood: TurnCallbacks['onUnderstood'] = (planned) => {
    meaning = planned;
    if (isUnclear(waiting, planned)) return;
    turn.reply.noteTasks(continuedTasks(waiting, planned).map(({ task }) => task));
  };
  const goOnWithRun: TurnCallbacks['goOnWithRun'] = async (planned) => {
    const [meant, ...others] = stepsByRun(continuedTasks(waiting, planned));
    if (!meant || others.length > 0) return null;
    const [run, stepIds] = meant;
    return run.goOn(planned, { message: inputs.message, stepIds: planned.replaces ? stepIds : null });
  };
  if (turn.privateSession) {
    return {
      endRefusedTasks,
      onUnderstood,
      goOnWithRun,
      replaySavedWorkflow,
      resolveGenericBrowserTurn: null,
      resumeConnectedProviderTurn: null,
      canonicalActionRunner: null,
    };
  }
  return {
    endRefusedTasks,
    onUnderstood,
    goOnWithRun,
    replaySavedWorkflow,
    resolveGenericBrowserTurn: createGenericBrowserTurn(prepared, services, askApp, onBrowserWork),
    resumeConnectedProviderTurn: askApp,
    canonicalActionRunner: createCanonicalActionRunner(services),
  };
}
