/*
 * Gathers the contracts of the first run, the tour and the tips into one area, split into
 * features, surface names and globals.
 */
import type { OnboardingGlobal, OnboardingGuideFeature } from './first-run.ts';
import type { ContextualGuidanceFeature } from './guidance.ts';
import type { TabEducationFeature } from './tab-education.ts';
import type { OnboardingTourFeature } from './tour.ts';
import type { OnboardingWelcomeFeature } from './welcome.ts';

/** The first run, the tour and tips. */
export interface OnboardingContract {
  features: {
    /**
     * In neither list of `legacy-globals.ts`, so it has no legacy global name, unlike the guide
     * and the tour.
     */
    onboardingWelcome: OnboardingWelcomeFeature;
    onboardingGuide: OnboardingGuideFeature;
    onboardingTour: OnboardingTourFeature;
    contextualGuidance: ContextualGuidanceFeature;
    tabEducation: TabEducationFeature;
  };
  surfaces: {
    onboarding: 'onboarding-welcome';
    tabEducation: 'home-tab-education' | 'home-tab-education-open' | 'home-tab-education-dismiss';
  };
  globals: {
    readonly OrvanOnboarding: OnboardingGlobal;
  };
}
