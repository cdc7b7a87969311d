import { type RuntimeArea, vacant } from '../area.ts';

export function create(): RuntimeArea {
  return { routes: [{ step: 17, name: 'meetingNotes', create: vacant }] };
}
