/*
 * Importing this module is what makes the task displays known to the registry, each under its
 * name. `taskProgress` is registered with a factory for its controller, the others as the feature
 * objects themselves.
 */
import { registerFeature } from '../../core/registry.ts';
import { duration } from './duration.ts';
import { performedStepsBuilder } from './performed-steps-builder.ts';
import { performedSteps, plan } from './result-steps.tsx';
import { createTaskProgress } from './task-progress.ts';
import { workingActivity } from './working-activity.tsx';
import './working-activity.css';

registerFeature('taskProgress', { createController: createTaskProgress });
registerFeature('workingActivity', workingActivity);
registerFeature('duration', duration);
registerFeature('plan', plan);
registerFeature('performedSteps', performedSteps);
registerFeature('performedStepsBuilder', performedStepsBuilder);
