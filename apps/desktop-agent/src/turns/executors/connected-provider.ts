import { retainedTask } from '../../planner/retained-task.ts';
import type { ProviderTurn } from '../../providers/contract.ts';
import type { RuntimeServices } from '../../runtime/services.ts';
import { namedTask } from '../conversation/waiting-tasks.ts';
import type { PreparedTurn } from '../run/prepare-turn.ts';

type Request = Pick<ProviderTurn, 'planned' | 'message'> &
  Partial<Pick<ProviderTurn, 'activeUrl' | 'userRequest' | 'completedOperations'>>;

/** Has a connected app carry out what was planned. Null when none is meant or can do it. */
export function askConnectedProvider(
  { inputs, browser }: PreparedTurn,
  { connectedProviders, serverOrigin }: Pick<RuntimeServices, 'connectedProviders' | 'serverOrigin'>,
  request: Request,
) {
  const { activeBrowserUrl, conversationMessages, message, threadState, waiting } = inputs;
  const task = namedTask(waiting, request.planned) ?? threadState.pendingTask;
  return connectedProviders.resolveConnectedProviderTurn({
    activeBrowserPage: browser.activeBrowserPage,
    conversationMessages,
    proposedCall: retainedTask(task)?.proposedCall,
    redirectUrl: providerRedirectUrl(serverOrigin),
    allowUnavailableFallback: true,
    ...request,
    activeUrl: request.activeUrl || activeBrowserUrl,
    userRequest: request.userRequest || message,
  });
}

/** Where a provider sends the user back to after a sign-in. */
export function providerRedirectUrl(serverOrigin: string): string {
  return `${serverOrigin}/api/connections/provider/callback`;
}
