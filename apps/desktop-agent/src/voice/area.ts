import { type RuntimeArea, vacant } from '../area.ts';

export function create(): RuntimeArea {
  return {
    routes: [
      { step: 7, name: 'voice', create: vacant },
      { step: 7, name: 'autoBrowse', create: vacant },
    ],
  };
}
