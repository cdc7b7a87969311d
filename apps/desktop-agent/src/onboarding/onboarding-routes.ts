import { createHash, randomUUID } from 'node:crypto';

import { textOf } from '#shared/checks.ts';
import { isTourEvent, type TourEvent } from '#shared/onboarding/contract.ts';
import type { HostedClient } from '../hosted/hosted-client.ts';
import { readJsonRequest } from '../runtime/body-readers.ts';
import type { RouteHandler } from '../runtime/route.ts';
import { createRouteTable } from '../runtime/route-table.ts';
import { sendJson } from '../runtime/send-json.ts';
import type { RuntimeServices } from '../runtime/services.ts';
import type { DiscoverySource } from './discovery-source.ts';

const PLATFORMS: Partial<Record<NodeJS.Platform, string>> = {
  darwin: 'macos',
  win32: 'windows',
  linux: 'linux',
};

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
        const { status, message } = Object(error);
        if (status === 400) sendJson(reply, 400, { ok: false, error: message });
        else sendJson(reply, 503, NOT_SAVED);
      }
    },
  });
}

const NOT_SAVED = { ok: false, error: 'Could not save the optional setup answer.' } as const;

/** Tells the hosted service how people get on with the guided tour. Nobody waits for it. */
export function createTourAnalyticsRoute({
  hostedAccount,
  backgroundJobs,
  runtimeVersion,
  releaseChannel,
}: Pick<HostedClient, 'hostedAccount'> &
  Pick<RuntimeServices, 'backgroundJobs' | 'runtimeVersion' | 'releaseChannel'>): RouteHandler {
  const session = randomUUID();

  /** The same event of one session counts once. */
  const report = ({ event, step, source }: TourEvent) =>
    hostedAccount.recordBrokerDesktopEvent({
      event: `onboarding_tour_${event}`,
      insertId: createHash('sha256')
        .update([session, 'onboarding-tour', event, step, source].join(':'))
        .digest('hex'),
      occurredAt: new Date().toISOString(),
      properties: {
        step,
        source,
        platform: PLATFORMS[process.platform] ?? 'unknown',
        app_version: runtimeVersion.replace(/^desktop-/, ''),
        release_channel: releaseChannel,
      },
    });

  return createRouteTable({
    'POST /api/analytics/onboarding-tour'(request, reply) {
      const { event, step, source } = readJsonRequest(request, 1024);
      const told = {
        event: textOf(event),
        step: textOf(step ?? 'none'),
        source: textOf(source ?? 'first_run'),
      };
      if (isTourEvent(told))
        backgroundJobs.enqueue(() =>
          report(told).catch((error) => console.warn('[analytics] A tour event was not delivered:', error)),
        );
      sendJson(reply, 200, { ok: true, scheduled: true });
    },
  });
}
