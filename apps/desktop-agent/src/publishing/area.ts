import { type RuntimeArea, vacant } from '../area.ts';

export function create(): RuntimeArea {
  return { routes: [{ step: 5, name: 'contentPublishing', create: vacant }] };
}
