import type { HomeContract } from '../../contracts/home/contract.ts';
import { type BundleArea, stub, whenFirstShown } from '../core/bundle-area.tsx';
import { useWorkspaceView } from '../core/workspace-view.ts';
import { AuditPanel, activityLog } from './activity-log.tsx';
import { HomeFeedback, homeFeedback } from './home-feedback.tsx';
import { HomeGreeting } from './home-greeting.tsx';
import { createHomeCards, homeCardsData } from './quick-actions.tsx';
import { spaceList } from './sidebar/space-list.ts';
import { createHomeSuggestionsLoader } from './suggestions-loader.ts';
import { HomeTasksCard } from './todos/home-tasks-card.tsx';
import { TasksPage } from './todos/tasks-page.tsx';
import { todos } from './todos/todo-queue.ts';
import { ToolbarSearchForm, ToolbarTasksControl, toolbarSearch } from './todos/toolbar-tasks.tsx';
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
    spaceList: () => spaceList,
    savedAppSaveFlow: stub,
    pendingSavedAppCompletion: stub,
    spaces: stub,
    spacesFeature: stub,
    sidebar: stub,
    todos: () => todos,
    toolbarSearch: () => toolbarSearch,
    bookmarks: stub,
    auditLog: () => activityLog,
    personalShortcuts: stub,
    inviteFriends: stub,
  },
  islands: {
    'home-greeting': HomeGreeting,
    'home-feedback': HomeFeedback,
    'activity-log': AuditPanel,
    'toolbar-tasks': ToolbarTasksControl,
    'toolbar-search': ToolbarSearchForm,
    'home-tasks': HomeTasksCard,
    'home-calendar-card': UpNextCard,
    'task-queue': whenFirstShown(TasksPage, () => useWorkspaceView().todoQueueCollapsed !== true),
  },
};
