import type { WorkspaceTransitionFeature } from '../../contracts/core/workspace-transition.ts';

const WORKSPACE_CLOSE_DESTINATIONS = Object.freeze({ BROWSER: 'browser', HOME: 'home', TASK: 'task' });

export const workspaceTransition: WorkspaceTransitionFeature = {
  resolveBrowserPageClose({ remainingPageCount = 0, hasTaskState = false, originatingTaskId = '' } = {}) {
    if (remainingPageCount > 0)
      return { destination: WORKSPACE_CLOSE_DESTINATIONS.BROWSER, resetTask: false };
    if (originatingTaskId) return { destination: WORKSPACE_CLOSE_DESTINATIONS.TASK, resetTask: false };
    return { destination: WORKSPACE_CLOSE_DESTINATIONS.HOME, resetTask: hasTaskState === true };
  },
};
