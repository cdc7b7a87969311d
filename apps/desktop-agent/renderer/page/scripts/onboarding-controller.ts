import type { OnboardingOptions } from '../../contracts/onboarding/first-run.ts';
import { createOnboardingController } from '../onboarding/onboarding-controller.ts';
import { publish } from '../publish.ts';

publish('OrvanOnboarding', {
  createOnboardingController: (options: OnboardingOptions) =>
    createOnboardingController(options, window.OrvanRenderer),
});
