import { createHostedAI } from '../hosted/ai/hosted-ai.ts';
import { createTaskBilling } from '../hosted/credits/task-billing.ts';
import { vacantAreas } from '../turns/areas.ts';
import { createActionExecutors } from '../turns/core/actions/action-executors.ts';
import { createAgentTurnCore } from '../turns/core/agent-turn-core.ts';
import { createTurnStores } from '../turns/turn-stores.ts';
import type { RouteHandler } from './route.ts';
import { createRouteChain } from './route-chain.ts';
import type { ProcessServices, RuntimeServices } from './services.ts';

export type ProfileIdentity = Pick<RuntimeServices, 'profileId' | 'rootDir' | 'hostedServices'>;

export interface ProfileServices {
  readonly services: RuntimeServices;
  readonly routes: RouteHandler;
  readonly stop: () => void;
}

/** What an area builds its service from: everything but the other areas' services. */
type Foundation = ProcessServices & ProfileIdentity & Pick<RuntimeServices, 'onStop'>;

/** Creates what belongs to the open profile, in one go, so that no call ever meets half of it. */
export function openProfileServices(
  processServices: ProcessServices,
  profile: ProfileIdentity,
  create: (foundation: Foundation) => RuntimeServices = createServices,
): ProfileServices {
  const stops: (() => void)[] = [];
  const stop = () => {
    for (const end of stops.splice(0).reverse()) end();
  };
  try {
    const services = create({ ...processServices, ...profile, onStop: (end) => stops.push(end) });
    const routes = createRouteChain(services);
    processServices.backgroundJobs.enqueue(openingJobs.map((job) => () => job(services)));
    return { services, routes, stop };
  } catch (error) {
    // The next attempt makes all of it anew.
    stop();
    throw error;
  }
}

/** Each area adds the service it keeps for the profile. */
export function createServices(foundation: Foundation): RuntimeServices {
  const billing = createTaskBilling(foundation);
  const ai = createHostedAI({ ...foundation, billing });
  const stores = createTurnStores(foundation);
  const executors = createActionExecutors({
    ...foundation,
    ...stores,
    hasBrowser: vacantAreas.browserWork !== null,
  });
  return Object.freeze({
    ...foundation,
    ...vacantAreas,
    ...stores,
    billing,
    ai,
    agentTurnCore: createAgentTurnCore({ ...foundation, ...vacantAreas, ai, executors }),
  });
}

/** Work for the background once the profile is open. Each runs beside the others, and its failure is its own. */
const openingJobs: readonly ((services: RuntimeServices) => unknown)[] = [settleOldBills];

/** Nothing can be settled before there is access, which may take until the user allows it. */
function settleOldBills({ hostedServices, backgroundJobs, billing }: RuntimeServices): void {
  void hostedServices.connected.then(() => backgroundJobs.enqueue(billing.retryPendingTaskSettlements));
}
