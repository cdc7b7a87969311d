import { readJsonRequest } from '../runtime/body-readers.ts';
import type { RouteHandler } from '../runtime/route.ts';
import { createRouteTable } from '../runtime/route-table.ts';
import { decodeTarget } from '../runtime/route-target.ts';
import { sendJson } from '../runtime/send-json.ts';
import type { RuntimeServices } from '../runtime/services.ts';
import { answerBadRequest } from './answer-bad-request.ts';

const INVALID = 'Invalid tab assistant state.';

/** Which conversation the panel beside a browser tab shows. */
export function createTabAssistantStateRouteHandler({
  tabAssistants,
}: Pick<RuntimeServices, 'tabAssistants'>): RouteHandler {
  return createRouteTable({
    'GET /api/tab-assistant-state/:tabId': answerBadRequest(INVALID, async (_request, reply, tab) => {
      sendJson(reply, 200, { ok: true, state: await tabAssistants.getTabAssistantState(decodeTarget(tab)) });
    }),
    'POST /api/tab-assistant-state/:tabId': answerBadRequest(INVALID, async (request, reply, tab) => {
      const tabId = decodeTarget(tab);
      const { conversationId } = readJsonRequest(request);
      const state = await tabAssistants.bindTabAssistantConversation({ tabId, conversationId });
      sendJson(reply, 200, { ok: true, state });
    }),
    'DELETE /api/tab-assistant-state/:tabId': answerBadRequest(INVALID, async (request, reply, tab) => {
      const tabId = decodeTarget(tab);
      const { expectedConversationId } = readJsonRequest(request);
      const removed = await tabAssistants.deleteTabAssistantState(tabId, expectedConversationId);
      sendJson(reply, 200, { ok: true, removed });
    }),
  });
}
