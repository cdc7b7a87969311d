import { type RuntimeArea, vacant } from '../area.ts';
import { noSavedWorkflows } from './saved-workflows.ts';

export function create(): RuntimeArea {
  return {
    turn: { savedWorkflows: noSavedWorkflows },
    routes: [
      { step: 3, name: 'workflowAuthoring', create: vacant },
      { step: 23, name: 'workflows', create: vacant },
    ],
  };
}
