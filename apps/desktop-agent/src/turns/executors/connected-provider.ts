import { textOf } from '#shared/checks.ts';
import { toolsForRequest } from '#shared/providers/tools-for-request.ts';
import type { PendingTask } from '#shared/turns/execution.ts';
import type { PlannedTurn } from '#shared/turns/plan.ts';
import { retainedTask, waitingStep } from '../../planner/retained-task.ts';
import type { ProviderTurn } from '../../providers/contract.ts';
import type { RuntimeServices } from '../../runtime/services.ts';
import { namedTask } from '../conversation/waiting-tasks.ts';
import type { PreparedTurn } from '../run/prepare-turn.ts';

type Request = Pick<ProviderTurn, 'planned' | 'message'> &
  Partial<Pick<ProviderTurn, 'activeUrl' | 'userRequest' | 'completedOperations'>>;

export type AskApp = (request: Request) => ReturnType<typeof askConnectedProvider>;

/**
 * Has a connected app carry out what was planned. Null when none is meant or can do it. `meaning` is the plan of the
 * whole message, of which this may be one step.
 */
export async function askConnectedProvider(
  { inputs, browser }: PreparedTurn,
  { connectedProviders, serverOrigin }: Pick<RuntimeServices, 'connectedProviders' | 'serverOrigin'>,
  request: Request,
  meaning: PlannedTurn | undefined,
) {
  const { activeBrowserUrl, continuation, conversationMessages, message, threadState, waiting } = inputs;
  const task = namedTask(waiting, request.planned) ?? threadState.pendingTask;
  // After a sign-in the last words come again. They may have been about another step.
  const known = continuation && request.planned.task?.originalCommand;
  const answer = await connectedProviders.resolveConnectedProviderTurn({
    activeBrowserPage: browser.activeBrowserPage,
    conversationMessages,
    proposedCall: isOtherTask(task, request.planned, meaning) ? undefined : retainedTask(task)?.proposedCall,
    redirectUrl: providerRedirectUrl(serverOrigin),
    allowUnavailableFallback: true,
    ...request,
    activeUrl: request.activeUrl || activeBrowserUrl,
    userRequest: known || request.userRequest || message,
  });
  return answer && { ...answer, executableCommand: message };
}

/**
 * Whether something else is meant than the call that was shown. After "Leave that, the rest yes" it must not be
 * proposed again in place of the rest. In doubt it is meant: "No, on Tuesday" changes it.
 */
function isOtherTask(
  pending: PendingTask | null,
  { task }: PlannedTurn,
  meaning: PlannedTurn | undefined,
): boolean {
  const shown = pending && waitingStep(pending);
  if (!shown) return meaning?.refuses_pending === true && meaning.relationship === 'new_task';
  const others = pending.taskPlan?.steps.filter((step) => step !== shown) ?? [];
  const steps = [shown, ...others].map(({ id, input }) => ({ id, description: input.description }));
  // Below its first paragraph stands what other steps have found.
  const [wanted = ''] = textOf(task?.description).split('\n\n');
  // The step whose words it shares most is meant, as it is among the tools of an app.
  const [meant] = toolsForRequest(steps, wanted, 1);
  return meant?.id !== shown.id;
}

/** Where a provider sends the user back to after a sign-in. */
export function providerRedirectUrl(serverOrigin: string): string {
  return `${serverOrigin}/api/connections/provider/callback`;
}
