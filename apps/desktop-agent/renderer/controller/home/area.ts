import type { SidebarOperations, TodoOperations } from '../../contracts/home/operations.ts';
import { standIn } from '../../page/inert-api.ts';
import type { ControllerArea } from '../page-parts.ts';
import { createHomeCardLaunch, type HomeCardLaunch } from './card-launch.ts';
import { createHomeSubmission, type HomeSubmission } from './home-submission.ts';

export interface HomeParts {
  readonly home: HomeSubmission;
  readonly homeCardLaunch: HomeCardLaunch;
  readonly sidebar: SidebarOperations;
  readonly todos: TodoOperations;
}

export const homeArea: ControllerArea<HomeParts> = {
  parts: {
    home: createHomeSubmission,
    homeCardLaunch: createHomeCardLaunch,
    sidebar: () =>
      standIn('sidebar', {
        isCollapsed: () => false,
        hasAutoCollapseReason: () => false,
        keepCollapsed: () => undefined,
        releaseFromAssistant: () => undefined,
        setAutoCollapse: () => undefined,
        backgroundRetentionFor: () => undefined,
      }),
    todos: () =>
      standIn('todos', {
        showOpenCount: () => undefined,
        updateExecutionState: async () => undefined,
        syncOwnedFromResult: async () => undefined,
      }),
  },
  atStart: ['home', 'homeCardLaunch'],
};
