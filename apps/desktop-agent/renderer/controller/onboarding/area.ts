import type { None } from '../../contracts/pending.ts';
import type { ControllerArea } from '../page-parts.ts';

export type OnboardingParts = None;

export const onboardingArea: ControllerArea<OnboardingParts> = {
  parts: {},
};
