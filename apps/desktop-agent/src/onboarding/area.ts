import { type RuntimeArea, vacant } from '../area.ts';

export function create(): RuntimeArea {
  return {
    routes: [
      { step: 27, name: 'discoverySource', create: vacant },
      { step: 30, name: 'onboardingAnalytics', create: vacant },
    ],
  };
}
