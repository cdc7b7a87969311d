import { type RuntimeArea, vacant } from '../area.ts';

export function create(): RuntimeArea {
  return {
    routes: [
      { step: 25, name: 'browserReward', create: vacant },
      { step: 31, name: 'releaseAccess', create: vacant },
    ],
  };
}
