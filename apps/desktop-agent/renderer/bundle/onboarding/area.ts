import type { OnboardingContract } from '../../contracts/onboarding/contract.ts';
import type { BundleArea } from '../core/bundle-area.tsx';
import { contextualGuidance } from './guidance/contextual-guidance.tsx';
import { createOnboardingGuide } from './guide.tsx';
import { tabEducation } from './tab-education.tsx';
import { onboardingTour } from './tour/guided-tour.tsx';
import { createOnboardingWelcome } from './welcome.tsx';

export const onboardingArea: BundleArea<OnboardingContract> = {
  features: {
    onboardingWelcome: createOnboardingWelcome,
    onboardingGuide: createOnboardingGuide,
    onboardingTour: () => onboardingTour,
    contextualGuidance: () => contextualGuidance,
    tabEducation: () => tabEducation,
  },
};
