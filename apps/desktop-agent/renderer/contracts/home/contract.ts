import type { PendingFeature, PendingGlobal } from '../pending.ts';
import type { HomeFeedbackFeature } from './home-feedback.ts';
import type { HomeCardsDataFeature, HomeCardsFeature, HomeSuggestionsFeature } from './quick-actions.ts';

/** Home and the sidebar: cards, saved apps, Spaces, to-dos, bookmarks and activity. */
export interface HomeContract {
  features: {
    homeCards: HomeCardsFeature;
    homeCardsData: HomeCardsDataFeature;
    homeSuggestionsController: HomeSuggestionsFeature;
    homeFeedback: HomeFeedbackFeature;
    savedApps: PendingFeature;
    savedAppsFeature: PendingFeature;
    savedAppSaveFlow: PendingFeature;
    pendingSavedAppCompletion: PendingFeature;
    spaces: PendingFeature;
    spacesFeature: PendingFeature;
    sidebar: PendingFeature;
    todos: PendingFeature;
    todoLog: PendingFeature;
    toolbarTasks: PendingFeature;
    toolbarSearch: PendingFeature;
    bookmarks: PendingFeature;
    bookmarksPanel: PendingFeature;
    auditLog: PendingFeature;
    auditPanel: PendingFeature;
    personalShortcuts: PendingFeature;
    inviteFriends: { open(): Promise<unknown>; setStatus(text: string): void };
  };
  surfaces: {
    chromeProfile: 'home-greeting' | 'home-profile-name';
    'home-tasks':
      | 'home-task-count'
      | 'home-focus-copy'
      | 'home-focus-progress'
      | 'home-task-list'
      | 'home-focus-meta'
      | 'home-focus-tasks';
    'task-queue':
      | 'todo-queue'
      | 'todo-summary'
      | 'todo-form'
      | 'todo-input'
      | 'todo-due-date'
      | 'todo-voice'
      | 'todo-submit'
      | 'todo-running-state'
      | 'todo-running-title'
      | 'todo-running-detail'
      | 'task-status-filter-label'
      | 'todo-filters'
      | 'todo-filter-all'
      | 'todo-filter-active'
      | 'todo-filter-completed'
      | 'todo-count'
      | 'todo-active-count'
      | 'todo-done-count'
      | 'task-due-filter-label'
      | 'todo-due-filters'
      | 'todo-due-filter-all'
      | 'todo-due-filter-today'
      | 'todo-due-filter-week'
      | 'todo-due-filter-month'
      | 'todo-list'
      | 'todo-log-count'
      | 'todo-log-list';
    todoActions: string;
    toolbarTasks: string;
    sidebar: string;
  };
  globals: {
    readonly OrvanTodosFeature: PendingGlobal;
    readonly OrvanAuditFeature: PendingGlobal;
    readonly OrvanBookmarksFeature: PendingGlobal;
  };
}
