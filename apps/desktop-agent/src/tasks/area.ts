import { type RuntimeArea, vacant } from '../area.ts';

export function create(): RuntimeArea {
  return {
    routes: [{ step: 34, name: 'commands', create: vacant }],
  };
}
