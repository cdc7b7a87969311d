import type { SidebarOperations, SpaceOperations, TodoOperations } from '../../contracts/home/operations.ts';
import { standIn } from '../../page/inert-api.ts';
import { feature } from '../feature.ts';
import type { ControllerArea } from '../page-parts.ts';
import { createHomeCardLaunch, type HomeCardLaunch } from './card-launch.ts';
import { createHomeSubmission, type HomeSubmission } from './home-submission.ts';
import { createSidebarOperations, startSidebar } from './sidebar.ts';
import { createTodoOperations } from './todos.ts';

export interface HomeParts {
  readonly home: HomeSubmission;
  readonly homeCardLaunch: HomeCardLaunch;
  readonly sidebar: SidebarOperations;
  readonly spaces: SpaceOperations;
  readonly todos: TodoOperations;
}

export const homeArea: ControllerArea<HomeParts> = {
  parts: {
    home: createHomeSubmission,
    homeCardLaunch: createHomeCardLaunch,
    sidebar: createSidebarOperations,
    spaces: () =>
      standIn('spaces', {
        load: () => feature('spaceList').load(),
        activate: async () => undefined,
        createNew: async () => undefined,
        manage: async () => undefined,
        chooseApps: async () => undefined,
      }),
    todos: createTodoOperations,
  },
  atStart: ['home', 'todos', 'homeCardLaunch'],
  start: startSidebar,
};
