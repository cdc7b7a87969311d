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
  /** Its place in the order in which a call is offered; the first that takes it answers it. */
  readonly step: number;
  readonly name: string;
  readonly create: RouteFactory;
}

/** Stands where no area has moved in yet. */
const vacant: RouteFactory = () => async () => false;

const methodNotAllowed: RouteFactory = () => async (_request, reply) => {
  sendText(reply, 405, 'Method not allowed');
  return true;
};

/**
 * Every area of the API in the order that counts: some claim whole families of addresses. An area moves in by
 * putting its factory in the place of `vacant`.
 */
export const routeChain: readonly RouteSlot[] = Object.freeze([
  { step: 1, name: 'genericApiConnections', create: vacant },
  { step: 2, name: 'browserOpenUsage', create: vacant },
  { step: 3, name: 'workflowAuthoring', create: vacant },
  { step: 3, name: 'personalAgents', create: vacant },
  { step: 3, name: 'googleWorkspaceSite', create: vacant },
  { step: 3, name: 'domainMcp', create: vacant },
  { step: 4, name: 'codexConnection', create: vacant },
  { step: 5, name: 'documentLibrary', create: vacant },
  { step: 5, name: 'generatedImages', create: vacant },
  { step: 5, name: 'jobSearch', create: vacant },
  { step: 5, name: 'contentPublishing', create: vacant },
  { step: 5, name: 'providerConnection', create: vacant },
  { step: 5, name: 'config', create: createConfigRouteHandler },
  { step: 6, name: 'googleCalendarCallback', create: vacant },
  { step: 7, name: 'voice', create: vacant },
  { step: 7, name: 'autoBrowse', create: vacant },
  { step: 8, name: 'runtimeStatus', create: createStatusRoute },
  { step: 9, name: 'agentTurnStream', create: createAgentTurnStreamRoute },
  { step: 10, name: 'integrationStatus', create: vacant },
  { step: 11, name: 'calendarSnapshot', create: vacant },
  { step: 12, name: 'googleConnections', create: vacant },
  { step: 13, name: 'googleCloudConnection', create: vacant },
  { step: 14, name: 'calendarConnection', create: vacant },
  { step: 15, name: 'library', create: vacant },
  { step: 15, name: 'appFolders', create: vacant },
  { step: 16, name: 'spaces', create: vacant },
  { step: 17, name: 'meetingNotes', create: vacant },
  { step: 18, name: 'taskHistory', create: createTaskHistoryRouteHandler },
  { step: 18, name: 'tabAssistantState', create: createTabAssistantStateRouteHandler },
  { step: 18, name: 'cookies', create: vacant },
  { step: 18, name: 'writing', create: vacant },
  { step: 18, name: 'agentExecutions', create: createAgentExecutionRouteHandler },
  { step: 19, name: 'suggestions', create: vacant },
  { step: 19, name: 'reports', create: vacant },
  { step: 20, name: 'todos', create: vacant },
  { step: 21, name: 'skills', create: vacant },
  { step: 22, name: 'agentMarketplace', create: vacant },
  { step: 22, name: 'skillCatalog', create: vacant },
  { step: 22, name: 'providerFormats', create: vacant },
  { step: 23, name: 'workflows', create: vacant },
  { step: 24, name: 'permissions', create: createPermissionListRoute },
  { step: 25, name: 'browserReward', create: vacant },
  { step: 26, name: 'account', create: vacant },
  { step: 27, name: 'accountAccess', create: vacant },
  { step: 27, name: 'discoverySource', create: vacant },
  { step: 28, name: 'accountSessions', create: vacant },
  { step: 28, name: 'localUsage', create: vacant },
  { step: 28, name: 'referrals', create: vacant },
  { step: 29, name: 'permissionSettings', create: createPermissionSettingsRoute },
  { step: 30, name: 'homeActivity', create: vacant },
  { step: 30, name: 'onboardingAnalytics', create: vacant },
  { step: 31, name: 'releaseAccess', create: vacant },
  { step: 32, name: 'browserImport', create: vacant },
  { step: 33, name: 'permissionGrants', create: createPermissionGrantRoutes },
  { step: 34, name: 'jira', create: vacant },
  { step: 34, name: 'commands', create: vacant },
  { step: 35, name: 'agentTurn', create: createAgentTurnRoute },
  { step: 36, name: 'feedback', create: createFeedbackRoute },
  { step: 37, name: 'resetSession', create: createResetSessionRoute },
  { step: 38, name: 'media', create: vacant },
  { step: 39, name: 'staticFiles', create: createStaticFileRoute },
  { step: 40, name: 'methodNotAllowed', create: methodNotAllowed },
]);

/** Offers a call to one route after the other until one has answered it. */
export function createRouteChain(services: RuntimeServices, slots = routeChain): RouteHandler {
  const handlers = slots.filter(({ create }) => create !== vacant).map(({ create }) => create(services));
  return async (request, reply) => {
    for (const handle of handlers) {
      if (await handle(request, reply)) return true;
    }
    return false;
  };
}
