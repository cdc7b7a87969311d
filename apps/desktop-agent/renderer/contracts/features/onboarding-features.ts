import type { PendingFeature } from './pending-feature.ts';

/** First run, guidance and the import of browser data. */
export interface OnboardingFeatures {
  onboardingWelcome: PendingFeature;
  onboardingGuide: PendingFeature;
  onboardingTour: PendingFeature;
  contextualGuidance: PendingFeature;
  tabEducation: PendingFeature;
  chromeImport: PendingFeature;
  chromeImportOnboarding: PendingFeature;
  chromeImportPanel: PendingFeature;
}
