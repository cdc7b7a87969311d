import type { AreaContract, Done, Ok } from '../contracts/area-contract.ts';
import type { OnboardingDiscoverySource } from '../text/onboarding-discovery-sources.ts';
import type { TourEvent } from './tour-events.ts';

export * from './tour-events.ts';

export interface OnboardingContract extends AreaContract {
  routes: {
    /** How the person heard of the product; null until they say so. */
    'GET /api/onboarding/discovery-source': { result: Ok<{ source: OnboardingDiscoverySource | null }> };
    'POST /api/onboarding/discovery-source': {
      body: { source: OnboardingDiscoverySource };
      result: Ok<{ source: OnboardingDiscoverySource }>;
    };
    'POST /api/analytics/onboarding-tour': { body: TourEvent; result: Done & { scheduled?: true } };
  };
}
