import { retainedTask } from '../../planner/retained-task.ts';
import type { ProviderTurn } from '../../providers/contract.ts';
import type { RuntimeServices } from '../../runtime/services.ts';
import { namedTask } from '../conversation/waiting-tasks.ts';
import type { PreparedTurn } from '../run/prepare-turn.ts';

type Request = Pick<ProviderTurn, 'planned' | 'message'> &
  Partial<Pick<ProviderTurn, 'activeUrl' | 'userRequest' | 'completedOperations'>>;

/** Has a connected app carry out what was planned. Null when none is meant or can do it. */
export async function askConnectedProvider(
  { inputs, browser }: PreparedTurn,
  { connectedProviders, serverOrigin }: Pick<RuntimeServices, 'connectedProviders' | 'serverOrigin'>,
  request: Request,
) {
  const { activeBrowserUrl, continuation, conversationMessages, message, threadState, waiting } = inputs;
  const task = namedTask(waiting, request.planned) ?? threadState.pendingTask;
  // After a sign-in the last words come again. They may have been about another step.
  const known = continuation && request.planned.task?.originalCommand;
  const answer = await connectedProviders.resolveConnectedProviderTurn({
    activeBrowserPage: browser.activeBrowserPage,
    conversationMessages,
    proposedCall: retainedTask(task)?.proposedCall,
    redirectUrl: providerRedirectUrl(serverOrigin),
    allowUnavailableFallback: true,
    ...request,
    activeUrl: request.activeUrl || activeBrowserUrl,
    userRequest: known || request.userRequest || message,
  });
  return answer && { ...answer, executableCommand: message };
}

/** Where a provider sends the user back to after a sign-in. */
export function providerRedirectUrl(serverOrigin: string): string {
  return `${serverOrigin}/api/connections/provider/callback`;
}
