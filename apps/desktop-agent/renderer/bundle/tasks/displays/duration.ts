/*
 * Patches the duration part of the task header: zero or a missing time hides it, while other times
 * read as "Took" plus formatted text.
 */
import type { DurationFeature } from '../../../contracts/tasks/answers/result-features.ts';
import { formatDuration } from '../../../page/utilities/time-utils.ts';
import { surfaceState } from '../../core/surface-state.ts';

/** How long the task took, beside its title. */
export const duration: DurationFeature = {
  render: (ms) =>
    surfaceState('taskHeader').patch('duration', {
      hidden: !ms,
      children: `Took ${ms ? formatDuration(ms) : '--'}`,
    }),
};
