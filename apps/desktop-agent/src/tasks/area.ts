import { type RuntimeArea, vacant } from '../area.ts';

export function create(): RuntimeArea {
  return {
    routes: [
      { step: 19, name: 'reports', create: vacant },
      { step: 34, name: 'commands', create: vacant },
    ],
  };
}
