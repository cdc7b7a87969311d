import { createAgentExecutionRouteHandler } from '../routes/agent-execution-routes.ts';
import { createAgentTurnRoute } from '../routes/agent-turn-route.ts';
import { createAgentTurnStreamRoute } from '../routes/agent-turn-stream-route.ts';
import { createConfigRouteHandler } from '../routes/config-routes.ts';
import { createFeedbackRoute } from '../routes/feedback-route.ts';
import { createPermissionGrantRoutes } from '../routes/permission-grant-routes.ts';
import { createPermissionListRoute, createPermissionSettingsRoute } from '../routes/permission-routes.ts';
import { createResetSessionRoute } from '../routes/reset-session-route.ts';
import { createStatusRoute } from '../routes/status-route.ts';
import { createTabAssistantStateRouteHandler } from '../routes/tab-assistant-state-routes.ts';
import { createTaskHistoryRouteHandler } from '../routes/task-history-routes.ts';
import type { RouteFactory, RouteHandler } from './route.ts';
import type { RuntimeServices } from './services.ts';
import { createStaticFileRoute, sendText } from './static-files.ts';

export interface RouteSlot {
  /**
   * Its place in the order in which a call is offered; the first that takes it answers it. Some routes
   * claim whole families of addresses, so the order counts.
   */
  readonly step: number;
  readonly name: string;
  readonly create: RouteFactory;
}

const methodNotAllowed: RouteFactory = () => async (_request, reply) => {
  sendText(reply, 405, 'Method not allowed');
  return true;
};

/** The routes of the ground. Those of the areas take their places among them. */
export const GROUND_ROUTES: readonly RouteSlot[] = Object.freeze([
  { step: 5, name: 'config', create: createConfigRouteHandler },
  { step: 8, name: 'runtimeStatus', create: createStatusRoute },
  { step: 9, name: 'agentTurnStream', create: createAgentTurnStreamRoute },
  { step: 18, name: 'taskHistory', create: createTaskHistoryRouteHandler },
  { step: 18, name: 'tabAssistantState', create: createTabAssistantStateRouteHandler },
  { step: 18, name: 'agentExecutions', create: createAgentExecutionRouteHandler },
  { step: 24, name: 'permissions', create: createPermissionListRoute },
  { step: 29, name: 'permissionSettings', create: createPermissionSettingsRoute },
  { step: 33, name: 'permissionGrants', create: createPermissionGrantRoutes },
  { step: 35, name: 'agentTurn', create: createAgentTurnRoute },
  { step: 36, name: 'feedback', create: createFeedbackRoute },
  { step: 37, name: 'resetSession', create: createResetSessionRoute },
  { step: 39, name: 'staticFiles', create: createStaticFileRoute },
  { step: 40, name: 'methodNotAllowed', create: methodNotAllowed },
]);

/** Offers a call to one route after the other until one has answered it. */
export function createRouteChain(services: RuntimeServices, slots: readonly RouteSlot[]): RouteHandler {
  const handlers = slots.toSorted((a, b) => a.step - b.step).map(({ create }) => create(services));
  return async (request, reply) => {
    for (const handle of handlers) {
      if (await handle(request, reply)) return true;
    }
    return false;
  };
}
