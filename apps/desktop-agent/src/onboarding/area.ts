import type { Runtime, RuntimeArea } from '../area.ts';
import { createDiscoverySource, createDiscoverySourceDelivery } from './discovery-source.ts';
import { createDiscoverySourceRoutes, createTourAnalyticsRoute } from './onboarding-routes.ts';

export interface Onboarding {
  /** Tells the hosted service in the background how the person heard of the product, once they have said so. */
  deliverDiscoverySource(): void;
}

export function create({ rootDir, hostedAccount, backgroundJobs, onStop }: Runtime): RuntimeArea<Onboarding> {
  const answer = createDiscoverySource(rootDir);
  const delivery = createDiscoverySourceDelivery({
    answer,
    recordSource: (given) => hostedAccount.recordBrokerDiscoverySource(given),
  });
  const deliverDiscoverySource = () => void backgroundJobs.enqueue(delivery.sync);
  onStop(delivery.dispose);

  return {
    service: { deliverDiscoverySource },
    routes: [
      {
        step: 27,
        name: 'discoverySource',
        create: () => createDiscoverySourceRoutes(answer, deliverDiscoverySource),
      },
      { step: 30, name: 'onboardingAnalytics', create: createTourAnalyticsRoute },
    ],
    start: delivery.sync,
  };
}
