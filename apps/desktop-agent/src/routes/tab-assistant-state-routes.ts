import { readJsonRequest } from '../runtime/body-readers.ts';
import type { RouteHandler, RouteRequest } from '../runtime/route.ts';
import { createRouteTable, type Route } from '../runtime/route-table.ts';
import { decodeTarget } from '../runtime/route-target.ts';
import { sendJson } from '../runtime/send-json.ts';
import type { RuntimeServices } from '../runtime/services.ts';
import { answerBadRequest } from './answer-bad-request.ts';

/** Which conversation the panel beside a browser tab shows. */
export function createTabAssistantStateRouteHandler({
  tabAssistants,
}: Pick<RuntimeServices, 'tabAssistants'>): RouteHandler {
  return createRouteTable([
    route('GET', async (_request, tabId) => ({ state: await tabAssistants.getTabAssistantState(tabId) })),
    route('POST', async (request, tabId) => {
      const { conversationId } = readJsonRequest(request);
      return { state: await tabAssistants.bindTabAssistantConversation({ tabId, conversationId }) };
    }),
    route('DELETE', async (request, tabId) => {
      const { expectedConversationId } = readJsonRequest(request);
      return { removed: await tabAssistants.deleteTabAssistantState(tabId, expectedConversationId) };
    }),
  ]);
}

function route(
  method: Route['method'],
  work: (request: RouteRequest, tabId: string) => Promise<object>,
): Route {
  return {
    method,
    segment: '/api/tab-assistant-state/:tabId',
    answer: answerBadRequest('Invalid tab assistant state.', async (request, reply, tab) => {
      sendJson(reply, 200, { ok: true, ...(await work(request, decodeTarget(tab))) });
    }),
  };
}
