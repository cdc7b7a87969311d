import type { HomeFeedbackFeature } from './home-feedback.ts';
import type { HomeCardsDataFeature, HomeCardsFeature, HomeSuggestionsFeature } from './quick-actions.ts';
import type { BookmarksFeature, SavedAppsFeature, SidebarFeature, SpaceListFeature } from './sidebar.ts';
import type {
  InviteFriendsFeature,
  PersonalShortcutsFeature,
  SavedAppSaveFlowFeature,
  SpacesFeature,
} from './spaces.ts';
import type { ActivityLogFeature, TodosFeature, ToolbarSearchFeature } from './todos.ts';

/** Home and the sidebar: cards, saved apps, Spaces, to-dos, bookmarks and activity. */
export interface HomeContract {
  features: {
    homeCards: HomeCardsFeature;
    homeCardsData: HomeCardsDataFeature;
    homeSuggestionsController: HomeSuggestionsFeature;
    homeFeedback: HomeFeedbackFeature;
    savedApps: SavedAppsFeature;
    spaceList: SpaceListFeature;
    savedAppSaveFlow: SavedAppSaveFlowFeature;
    spaces: SpacesFeature;
    sidebar: SidebarFeature;
    todos: TodosFeature;
    toolbarSearch: ToolbarSearchFeature;
    bookmarks: BookmarksFeature;
    auditLog: ActivityLogFeature;
    personalShortcuts: PersonalShortcutsFeature;
    inviteFriends: InviteFriendsFeature;
  };
  surfaces: {
    chromeProfile: 'home-greeting' | 'home-profile-name';
    'task-queue': 'todo-input' | 'todo-voice';
  };
}
