/*
 * Takes a user's message, has it run as a turn and replies with the outcome; two smaller routes
 * warm up the browser and tell whether a page asks to sign in. A message passes the check for
 * blank text, then parseTurnRequest, then the supervisor, which reports progress through the call
 * while the turn runs.
 */
import { textOf } from '#shared/checks.ts';
import { asksToSignIn } from '../browser/contract.ts';
import { CHAT_ATTACHMENT_BODY_LIMIT } from '../runtime/body-limits.ts';
import { readJsonRequest } from '../runtime/body-readers.ts';
import type { RouteFactory } from '../runtime/route.ts';
import { createRouteTable } from '../runtime/route-table.ts';
import { sendJson } from '../runtime/send-json.ts';
import { parseTurnRequest } from '../turns/inputs/turn-request.ts';
import { createTurnSupervisor } from '../turns/run/supervise-turn.ts';
import { createTurnClock } from '../turns/run/turn-clock.ts';

/** Takes what the user asks of the agent and answers how it ended. A turn that is expected has its browser ready. */
export const createAgentTurnRoute: RouteFactory = (services) => {
  // Made once, outside the handlers, so that all turns posted to this route go through the same
  // supervisor.
  const superviseTurn = createTurnSupervisor(services);

  return createRouteTable({
    'POST /api/agent-turn/expect'(_call, reply) {
      // Started without waiting, so the reply does not hang on the browser. The empty catch keeps
      // a failed start from becoming an unhandled rejection.
      if (services.browser.available) services.browser.getRuntime().catch(() => {});
      sendJson(reply, 200, { ok: true });
    },
    async 'POST /api/agent-turn/signing-in'(call, reply) {
      const { browser, browserAutomation } = services;
      const pageId = textOf(readJsonRequest(call).activeBrowserPageId);
      // A missing browser and one that fails to start both become null here. The null carries
      // through to page, and the reply is then isSigningIn: false instead of an error.
      const browserRuntime = browser.available ? await browser.getRuntime().catch(() => null) : null;
      const page =
        browserRuntime && (await browserAutomation.resolveNativeBrowserPage(browserRuntime, pageId));
      sendJson(reply, 200, { ok: true, isSigningIn: page !== null && (await asksToSignIn(page)) });
    },
    async 'POST /api/agent-turn'(call, reply) {
      const clock = createTurnClock();
      const body = readJsonRequest(call, CHAT_ATTACHMENT_BODY_LIMIT);
      if (!textOf(body.message).trim()) {
        const error = 'I didn’t hear a request. Speak for a moment, then try again.';
        return sendJson(reply, 400, { ok: false, error });
      }
      const request = parseTurnRequest(body);
      const ended = await superviseTurn({ request, clock, pushProgress: call.onProgress });
      // The supervisor gives back either a result or, for a turn already under way, its running
      // execution, which goes out with the 409.
      if ('result' in ended) return sendJson(reply, 200, ended.result);
      const error = 'This turn is already running.';
      return sendJson(reply, 409, { ok: false, error, execution: ended.running });
    },
  });
};
