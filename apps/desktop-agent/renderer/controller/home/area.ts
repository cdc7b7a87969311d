import type {
  ConnectionReadiness,
  SidebarOperations,
  SpaceOperations,
  TodoOperations,
} from '../../contracts/home/operations.ts';
import type { HomeSuggestionsLoader } from '../../contracts/home/quick-actions.ts';
import type { ControllerArea } from '../page-parts.ts';
import { createHomeCardLaunch, type HomeCardLaunch } from './card-launch.ts';
import { createHomeSubmission, type HomeSubmission } from './home-submission.ts';
import { startSaveToSpace } from './save-to-space.ts';
import { createSidebarOperations, startSidebar } from './sidebar.ts';
import { createSpaces, startSpaces } from './spaces.ts';
import {
  createConnectionReadiness,
  createHomeSuggestions,
  offerInvitation,
  startHomeSuggestions,
} from './suggestions.ts';
import { createTodoOperations } from './todos.ts';

export interface HomeParts {
  readonly home: HomeSubmission;
  readonly homeCardLaunch: HomeCardLaunch;
  readonly sidebar: SidebarOperations;
  readonly spaces: SpaceOperations;
  readonly homeSuggestions: HomeSuggestionsLoader;
  readonly connectionReadiness: ConnectionReadiness;
  readonly todos: TodoOperations;
}

export const homeArea: ControllerArea<HomeParts> = {
  parts: {
    home: createHomeSubmission,
    homeCardLaunch: createHomeCardLaunch,
    sidebar: createSidebarOperations,
    spaces: createSpaces,
    homeSuggestions: createHomeSuggestions,
    connectionReadiness: createConnectionReadiness,
    todos: createTodoOperations,
  },
  atStart: ['home', 'todos', 'homeCardLaunch'],
  start(page) {
    startSidebar(page);
    void offerInvitation(page);
    page.documents.onRoute(({ route }) => {
      if (route === 'connections') void page.connectionReadiness.refreshBrowserConnectionReadiness();
    });
    if (page.document.isInternal) return;
    startSpaces(page);
    startSaveToSpace(page);
    startHomeSuggestions(page);
  },
};
