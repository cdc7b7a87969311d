/*
 * Derives the names and types of the page globals that older scripts read from the type of the
 * feature registry. A feature's key is turned into a global name, either by a fixed pattern or
 * through a small table of exceptions, and the resulting map pairs that name with the feature's
 * own type. A change to a feature's contract therefore reaches its global without an edit here.
 */
import type { RendererFeatures } from './features.ts';

/** Features that are also published as a page global: `auditLog` as `OrvanAuditLog`. */
export type ConventionalLegacyFeature =
  | 'accountRecovery'
  | 'addressSuggestions'
  | 'agentResponseStreamController'
  | 'agents'
  | 'answerActionsListController'
  | 'auditLog'
  | 'bookmarks'
  | 'browserAssistantPanel'
  | 'browserAssistantSuggestions'
  | 'browserAssistantSuggestionsController'
  | 'browserTabs'
  | 'calendarWidget'
  | 'chatActionApproval'
  | 'chromeImportOnboarding'
  | 'chromeImportPanel'
  | 'composerAutocomplete'
  | 'composerAutocompleteFeature'
  | 'conversation'
  | 'debugTimings'
  | 'duration'
  | 'embeddedBrowserError'
  | 'feedbackDialog'
  | 'integrationStatusController'
  | 'inviteFriends'
  | 'movieResponseFormat'
  | 'onboardingGuide'
  | 'onboardingTour'
  | 'performedSteps'
  | 'performedStepsBuilder'
  | 'personalShortcuts'
  | 'plan'
  | 'researchReportDownloadController'
  | 'resultMessages'
  | 'savedApps'
  | 'sharedAgentReview'
  | 'sidebar'
  | 'spaces'
  | 'structuredPreview'
  | 'structuredResultController'
  | 'tabEducation'
  | 'taskHistoryRestore'
  | 'taskInlineJiraController'
  | 'taskInteractionController'
  | 'taskOutput'
  | 'taskSwitcher'
  | 'taskSwitcherFeature'
  | 'todos'
  | 'workflowInspector'
  | 'workflowRecordingFeature'
  | 'workflows';

/** Legacy globals that do not follow the name of their feature. */
export interface RenamedLegacyGlobals {
  calendar: 'OrvanCalendarFeature';
  music: 'OrvanMediaFeature';
  orvanDialog: 'OrvanDialogFeature';
  voiceDiscovery: 'OrvanVoiceEducation';
  voiceMode: 'OrvanVoiceModeFeature';
}

/**
 * The pattern is tried first: `savedApps` gives `OrvanSavedApps`, while `music` falls through to
 * the table and gives `OrvanMediaFeature`. A feature in neither list gives `never`.
 */
export type LegacyGlobalName<Name extends keyof RendererFeatures> = Name extends ConventionalLegacyFeature
  ? `Orvan${Capitalize<Name>}`
  : Name extends keyof RenamedLegacyGlobals
    ? RenamedLegacyGlobals[Name]
    : never;

/** The objects of the registry as globals, for the scripts that were written before it. */
export type LegacyGlobals = {
  /**
   * A key that maps to `never` is dropped, so a feature without a legacy name adds no member.
   */
  readonly [Name in keyof RendererFeatures as LegacyGlobalName<Name>]: RendererFeatures[Name];
};
