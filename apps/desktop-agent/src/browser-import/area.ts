import { type RuntimeArea, vacant } from '../area.ts';

export function create(): RuntimeArea {
  return { routes: [{ step: 32, name: 'browserImport', create: vacant }] };
}
