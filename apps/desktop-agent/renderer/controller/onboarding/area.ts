import type { OnboardingController } from '../../contracts/onboarding/first-run.ts';
import type { ContextualGuidance } from '../../contracts/onboarding/guidance.ts';
import type { GuidedTour } from '../../contracts/onboarding/tour.ts';
import type { ControllerArea } from '../page-parts.ts';
import { createOnboarding, startFirstRun } from './first-run.ts';
import { createContextualGuidance, createVoiceEducation, startTips } from './tips.ts';
import { createGuidedTour, offerTourKey, replayGuidedTour, startTourSignals } from './tour.ts';

export interface OnboardingParts {
  readonly onboarding: OnboardingController;
  readonly guidedTour: GuidedTour;
  /** Opens the tour on Home, from any page. False when it can't be shown. */
  readonly replayGuidedTour: () => Promise<boolean>;
  readonly contextualGuidance: ContextualGuidance;
  readonly voiceEducation: ReturnType<typeof createVoiceEducation>;
}

export const onboardingArea: ControllerArea<OnboardingParts> = {
  parts: {
    onboarding: createOnboarding,
    guidedTour: createGuidedTour,
    replayGuidedTour: (page) => () => replayGuidedTour(page),
    contextualGuidance: createContextualGuidance,
    voiceEducation: createVoiceEducation,
  },
  start(page) {
    // A tab that was dragged out, and the Preferences, are no place to be welcomed in.
    if (page.document.isInternal) return;
    if (!document.documentElement.dataset.orvantaTabWindow) void startFirstRun(page);
    void startWhenShown();

    /**
     * Starts tips and the tour once the first screen is shown: nothing there waits for them, and nobody who wants to
     * type does either.
     */
    async function startWhenShown(): Promise<void> {
      await window.OrvanShellPresentation.ready;
      await new Promise((shown) =>
        requestAnimationFrame(() => page.schedulePageTimeout(() => shown(true), 0)),
      );
      startTips(page);
      startTourSignals(page);
      void page.contextualGuidance;
      await offerTourKey(page);
    }
  },
};
