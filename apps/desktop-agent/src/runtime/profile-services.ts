import { keepSecretsOf } from '#common/storage/told-secrets.ts';
import { type AreaEntry, createAreas, joinTables } from '#shared/areas.ts';
import type { AreaParts, Runtime } from '../area.ts';
import { RUNTIME_AREAS } from '../areas.ts';
import { createHostedAI } from '../hosted/ai/hosted-ai.ts';
import { createSecretKeeper } from '../hosted/credentials/secret-keeper.ts';
import { createTaskBilling } from '../hosted/credits/task-billing.ts';
import { createAgentTurnCore } from '../turns/core/agent-turn-core.ts';
import { type ActionExecutors, runnableCatalog } from '../turns/executors/action-executor.ts';
import { createActionExecutors } from '../turns/executors/action-executors.ts';
import type { TurnAreas } from '../turns/turn-areas.ts';
import { createTurnStores } from '../turns/turn-stores.ts';
import type { RouteHandler } from './route.ts';
import { createRouteChain, GROUND_ROUTES } from './route-chain.ts';
import type { ProcessServices, ProfileGround, RuntimeServices } from './services.ts';

export type ProfileIdentity = Pick<RuntimeServices, 'profileId' | 'rootDir' | 'hostedServices'>;

export interface ProfileServices {
  readonly services: RuntimeServices;
  readonly routes: RouteHandler;
  readonly stop: () => void;
}

/** What the profile's services are made from. */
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
  stops.push(keepSecretsOf(profile.rootDir, createSecretKeeper(processServices.credentials)));
  try {
    const services = create({ ...processServices, ...profile, onStop: (end) => stops.push(end) });
    const areaRoutes = services.areaParts.flatMap((area) => area.routes ?? []);
    const routes = createRouteChain(services, [...GROUND_ROUTES, ...areaRoutes]);
    processServices.backgroundJobs.enqueue([
      () => settleOldBills(services),
      ...services.areaParts.flatMap((area) => area.start ?? []),
    ]);
    return { services, routes, stop };
  } catch (error) {
    // The next attempt makes all of it anew.
    stop();
    throw error;
  }
}

/** The profile's ground, every area on it, and the core of turns made of what they bring. */
export function createServices(foundation: Foundation): RuntimeServices {
  const { areas, allAreas } = createAreas(RUNTIME_AREAS, (entry: AreaEntry<Runtime, AreaParts>) =>
    entry.create(runtime),
  );
  const billing = createTaskBilling(foundation);
  const plannerCatalog = runnableCatalog(foundation.plannerCatalog, () => executors);
  const ai = createHostedAI({ ...foundation, billing, plannerCatalog });
  const turnStores = createTurnStores(foundation, {
    loadAttachments: (threadId) => services.chatDocuments.readChatAttachments(threadId),
    taskSettled: (standing) => areas.home.settleTodosOf(standing),
  });
  const ground: ProfileGround = { ...foundation, ...turnStores, areas, billing, ai };
  const runtime: Runtime = Object.freeze({ ...ground, services: () => services });

  const areaParts = allAreas();
  const turnAreas = joinTables(areaParts.map((area) => area.turn)) as TurnAreas;
  const executors: ActionExecutors = joinTables([
    createActionExecutors({ ...ground, hasBrowser: turnAreas.browserWork !== null }),
    ...areaParts.map((area) => area.executors),
  ]);
  const services: RuntimeServices = Object.freeze({
    ...ground,
    ...turnAreas,
    areaParts,
    agentTurnCore: createAgentTurnCore({ ...ground, ...turnAreas, executors }),
  });
  return services;
}

/**
 * Settles what earlier tasks have cost. That can't be done before there is access, which may take until the
 * user allows it.
 */
function settleOldBills({ hostedServices, backgroundJobs, billing }: RuntimeServices): void {
  void hostedServices.connected.then(() => backgroundJobs.enqueue(billing.retryPendingTaskSettlements));
}
