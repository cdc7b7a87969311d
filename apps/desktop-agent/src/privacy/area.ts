import { type RuntimeArea, vacant } from '../area.ts';

export function create(): RuntimeArea {
  return { routes: [{ step: 18, name: 'cookies', create: vacant }] };
}
