import type { HomeContract } from '../../contracts/home/contract.ts';
import { type BundleArea, whenFirstShown } from '../core/bundle-area.tsx';
import { useWorkspaceView } from '../core/workspace-view.ts';
import { AuditPanel, activityLog } from './activity-log.tsx';
import { SidebarApps } from './apps/app-list.tsx';
import { savedApps } from './apps/saved-apps.ts';
import { BookmarksPanel, bookmarks } from './bookmarks/bookmarks-panel.tsx';
import { HomeFeedback, homeFeedback } from './home-feedback.tsx';
import { HomeGreeting } from './home-greeting.tsx';
import { InviteFriendsDialog, inviteFriends } from './invite-friends.tsx';
import { ModelNotice } from './model-notice.tsx';
import { onChangeElsewhere, tellOtherWindows } from './other-windows.ts';
import { ConnectedAppsMenu, personalShortcuts } from './personal-shortcuts.tsx';
import { createHomeCards, homeCardsData } from './quick-actions.tsx';
import { SidebarResizeHandle } from './sidebar/rail-edges.tsx';
import { SidebarLayoutControl, SidebarNav, sidebar } from './sidebar/sidebar.tsx';
import { spaceList } from './sidebar/space-list.ts';
import { SpacesSwitcher } from './sidebar/space-switcher.tsx';
import { launchArrival } from './spaces/arrival.ts';
import { deleteSpaceWithContents, spaceDeleteConfirmation } from './spaces/deletion.ts';
import { createSavedAppSaveFlow } from './spaces/saving.ts';
import { createHomeSuggestionsLoader } from './suggestions-loader.ts';
import { HomeTasksCard } from './todos/home-tasks-card.tsx';
import { TasksPage } from './todos/tasks-page.tsx';
import { todos } from './todos/todo-queue.ts';
import { ToolbarSearchForm, ToolbarTasksControl, toolbarSearch } from './todos/toolbar-tasks.tsx';
import { UpNextCard } from './up-next-card.tsx';
import './home.css';

export const homeArea: BundleArea<HomeContract> = {
  features: {
    homeCards: () => createHomeCards(document.querySelector('.home-carousel-root')),
    homeCardsData: () => homeCardsData,
    homeSuggestionsController: () => ({ create: createHomeSuggestionsLoader }),
    homeFeedback: () => homeFeedback,
    savedApps: () => savedApps,
    spaceList: () => spaceList,
    savedAppSaveFlow: () => ({ createSavedAppSaveFlow }),
    spaces: () => ({
      launchArrival,
      spaceDeleteConfirmation,
      deleteSpaceWithContents,
      tellOtherWindows,
      onChangeElsewhere,
    }),
    sidebar: () => sidebar,
    todos: () => todos,
    toolbarSearch: () => toolbarSearch,
    bookmarks: () => bookmarks,
    auditLog: () => activityLog,
    personalShortcuts: () => personalShortcuts,
    inviteFriends: () => inviteFriends,
  },
  islands: {
    'home-greeting': HomeGreeting,
    'home-feedback': HomeFeedback,
    'model-notice': ModelNotice,
    'sidebar-controls': SidebarLayoutControl,
    'sidebar-nav': SidebarNav,
    'sidebar-spaces': SpacesSwitcher,
    'sidebar-apps': SidebarApps,
    'sidebar-resize': SidebarResizeHandle,
    'bookmarks-panel': BookmarksPanel,
    'activity-log': AuditPanel,
    'personal-shortcuts': ConnectedAppsMenu,
    'invite-friends': InviteFriendsDialog,
    'toolbar-tasks': ToolbarTasksControl,
    'toolbar-search': ToolbarSearchForm,
    'home-tasks': HomeTasksCard,
    'home-calendar-card': UpNextCard,
    'task-queue': whenFirstShown(TasksPage, () => useWorkspaceView().todoQueueCollapsed !== true),
  },
};
