import type { AreaPreferences } from '../app/preferences/preference-keys.ts';
import type { HostArea } from '../area.ts';
import { grownGuidance } from './guidance-state.ts';

export const preferences = {
  texts: {
    onboardingState: {},
    onboardingTourState: {},
    contextualGuidanceState: { accept: grownGuidance, announced: true },
  },
} satisfies AreaPreferences;

export function create(): HostArea {
  return {};
}
