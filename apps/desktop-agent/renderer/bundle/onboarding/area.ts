import type { OnboardingContract } from '../../contracts/onboarding/contract.ts';
import { type BundleArea, stub } from '../core/bundle-area.tsx';

export const onboardingArea: BundleArea<OnboardingContract> = {
  features: {
    onboardingWelcome: stub,
    onboardingGuide: stub,
    onboardingTour: stub,
    contextualGuidance: stub,
    tabEducation: stub,
  },
};
