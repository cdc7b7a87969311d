import { type Runtime, type RuntimeArea, vacant } from '../area.ts';
import { createBriefSteps } from './brief-steps.ts';

export function create({ services }: Runtime): RuntimeArea {
  return {
    routes: [{ step: 17, name: 'meetingNotes', create: vacant }],
    executors: createBriefSteps(services),
  };
}
