import type { PendingFeature, PendingGlobal } from '../pending.ts';

/** The first run, the tour and tips. */
export interface OnboardingContract {
  features: {
    onboardingWelcome: PendingFeature;
    onboardingGuide: PendingFeature;
    onboardingTour: PendingFeature;
    contextualGuidance: PendingFeature;
    tabEducation: PendingFeature;
  };
  surfaces: {
    onboarding: string;
    tabEducation: string;
  };
  globals: {
    readonly OrvanOnboarding: PendingGlobal;
  };
}
