/*
 * Names the features of Home and the sidebar and gives them their types. `homeFeedback` alone has
 * an interface of its own; the others share `PendingFeature`.
 */
import type { HomeFeedbackFeature } from './home-feedback.ts';
import type { PendingFeature } from './pending-feature.ts';

/** Home and the sidebar: cards, saved apps, Spaces, to-dos, bookmarks, activity and meeting notes. */
export interface HomeFeatures {
  homeCards: PendingFeature;
  homeCardsData: PendingFeature;
  homeFeedback: HomeFeedbackFeature;
  homeSuggestionsController: PendingFeature;
  savedApps: PendingFeature;
  /**
   * Separate from `savedApps`, as `spacesFeature` is from `spaces`: the suffix is part of the key
   * and therefore of the global's name.
   */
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
  agentsRequestPanel: PendingFeature;
  personalShortcuts: PendingFeature;
  inviteFriends: PendingFeature;
  meetingNotes: PendingFeature;
  meetingNotesFeature: PendingFeature;
  meetingNotesPanel: PendingFeature;
  /**
   * Gets the derived global name `OrvanCalendarWidget`: the renaming table matches whole keys, so
   * its entry for `calendar` does not touch this one.
   */
  calendarWidget: PendingFeature;
}
