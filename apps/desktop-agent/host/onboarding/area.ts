import type { AreaPreferences } from '../app/preferences/preference-keys.ts';
import type { Host, HostArea } from '../area.ts';
import { grownGuidance } from './guidance-state.ts';

export const preferences = {
  texts: {
    onboardingState: { announced: true },
    onboardingTourState: {},
    contextualGuidanceState: { accept: grownGuidance, announced: true },
  },
} satisfies AreaPreferences;

export function create({ areas, preferences: choices }: Host): HostArea {
  return {
    // The page gives the window its full size when the first run is over.
    connect: () =>
      void areas.windows.listen({ showsOnboarding: () => !choices.getUiPreference('onboardingState') }),
  };
}
