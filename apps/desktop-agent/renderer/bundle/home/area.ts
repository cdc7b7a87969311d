import type { HomeContract } from '../../contracts/home/contract.ts';
import { type BundleArea, stub, whenFirstShown } from '../core/bundle-area.tsx';
import { useWorkspaceView } from '../core/workspace-view.ts';
import { HomeFeedback, homeFeedback } from './home-feedback.tsx';
import { HomeGreeting } from './home-greeting.tsx';
import { HomeTasksCard } from './home-tasks-card.tsx';
import { createHomeCards, homeCardsData } from './quick-actions.tsx';
import { createHomeSuggestionsLoader } from './suggestions-loader.ts';
import { TasksPage } from './tasks-page.tsx';
import { UpNextCard } from './up-next-card.tsx';
import './sidebar.css';
import './home.css';

export const homeArea: BundleArea<HomeContract> = {
  features: {
    homeCards: () => createHomeCards(document.querySelector('.home-carousel-root')),
    homeCardsData: () => homeCardsData,
    homeSuggestionsController: () => ({ create: createHomeSuggestionsLoader }),
    homeFeedback: () => homeFeedback,
    savedApps: stub,
    savedAppsFeature: stub,
    savedAppSaveFlow: stub,
    pendingSavedAppCompletion: stub,
    spaces: stub,
    spacesFeature: stub,
    sidebar: stub,
    todos: stub,
    todoLog: stub,
    toolbarTasks: stub,
    toolbarSearch: stub,
    bookmarks: stub,
    bookmarksPanel: stub,
    auditLog: stub,
    auditPanel: stub,
    personalShortcuts: stub,
    inviteFriends: stub,
  },
  islands: {
    'home-greeting': HomeGreeting,
    'home-feedback': HomeFeedback,
    'home-tasks': HomeTasksCard,
    'home-calendar-card': UpNextCard,
    'task-queue': whenFirstShown(TasksPage, () => useWorkspaceView().todoQueueCollapsed !== true),
  },
};
