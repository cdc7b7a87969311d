import { failureFacts } from '#shared/coded-error.ts';
import { readJsonRequest } from '../runtime/body-readers.ts';
import type { RouteHandler } from '../runtime/route.ts';
import { createRouteTable } from '../runtime/route-table.ts';
import { sendJson } from '../runtime/send-json.ts';
import type { RuntimeServices } from '../runtime/services.ts';
import type { DiscoverySource } from './discovery-source.ts';

/** The optional question of how the person heard of the product. */
export function createDiscoverySourceRoutes(answer: DiscoverySource, deliver: () => unknown): RouteHandler {
  return createRouteTable({
    'GET /api/onboarding/discovery-source': (_request, reply) =>
      answer.read().then(
        ({ source }) => sendJson(reply, 200, { ok: true, source }),
        () => sendJson(reply, 503, NOT_SAVED),
      ),

    async 'POST /api/onboarding/discovery-source'(request, reply) {
      try {
        const source = await answer.save(readJsonRequest(request, 512).source);
        deliver();
        sendJson(reply, 200, { ok: true, source });
      } catch (error) {
        const { status, message } = failureFacts(error);
        if (status === 400) sendJson(reply, 400, { ok: false, error: message });
        else sendJson(reply, 503, NOT_SAVED);
      }
    },
  });
}

const NOT_SAVED = { ok: false, error: 'Could not save the optional setup answer.' } as const;

/** Tells the hosted service how people get on with the guided tour. Nobody waits for it. */
export function createTourAnalyticsRoute({
  areas,
  backgroundJobs,
}: Pick<RuntimeServices, 'areas' | 'backgroundJobs'>): RouteHandler {
  return createRouteTable({
    'POST /api/analytics/onboarding-tour'(request, reply) {
      const told = { ...readJsonRequest(request, 1024) };
      backgroundJobs.enqueue(() => areas.usage.analytics.trackOnboardingTourEvent(told));
      sendJson(reply, 200, { ok: true, scheduled: true });
    },
  });
}
