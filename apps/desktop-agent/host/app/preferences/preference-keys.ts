import { normalizeThemeMode } from '../theme.ts';
import { validFloatingPlacement } from './ask-preferences.ts';
import { mergeGuidanceState } from './guidance-state.ts';
import { normalizePendingBrowserSetup } from './pending-browser-setup.ts';

interface TextPreference {
  /** What is stored for a page's text, given what is stored now; undefined refuses it. Any text when left out. */
  readonly accept?: (text: string, stored: string | null) => string | undefined;
  /** Every open window is told of a new value. */
  readonly announced?: true;
}

/** The only choices that pages may read or write, in the order in which they are kept. */
export const TEXT_PREFERENCES = {
  pendingBrowserSetup: { accept: normalizePendingBrowserSetup, announced: true },
  sidebarCollapsed: {},
  sidebarHidden: {},
  sidebarWidth: {},
  topAppsVisibleSlots: { accept: matching(/^(?:[1-9]|1\d|20)$/), announced: true },
  sidebarPosition: { accept: matching(/^(?:left|top)$/), announced: true },
  sidebarLayoutVersion: {},
  onboardingState: {},
  onboardingTourState: {},
  contextualGuidanceState: { accept: grownGuidance, announced: true },
  defaultBrowserPromptState: {},
  defaultBrowserRewardNotices: {},
  browsingTimeNoticeState: {},
  musicProvider: {},
  lastWorkspaceTaskId: {},
  browserAssistantOpen: {},
  readingModePreferences: {},
  askPanelPosition: { accept: matching(/^(?:left|right)$/), announced: true },
  askPanelLayout: { accept: matching(/^(?:docked|floating)$/), announced: true },
  askPanelTransparency: { accept: matching(/^(?:\d|[1-4]\d|50)$/), announced: true },
  askFloatingPlacement: { accept: (text) => (validFloatingPlacement(text) ? text : undefined) },
  askIntroductionSeen: { announced: true },
  themeMode: { accept: normalizeThemeMode },
  betaFeaturesEnabled: {},
} as const satisfies Record<string, TextPreference>;

export type TextPreferenceKey = keyof typeof TEXT_PREFERENCES;
export const UI_PREFERENCE_KEYS = Object.freeze(Object.keys(TEXT_PREFERENCES));

export function isTextPreferenceKey(key: unknown): key is TextPreferenceKey {
  return typeof key === 'string' && Object.hasOwn(TEXT_PREFERENCES, key);
}

export function textPreference(key: TextPreferenceKey): TextPreference {
  return TEXT_PREFERENCES[key];
}

/** Switches of the host's own features, with what they are until somebody decides. Pages reach them through those features. */
export const SWITCH_PREFERENCES = Object.freeze({
  formAssistanceEnabled: true,
  formAutofillEnabled: true,
  documentUploadEnabled: true,
  automaticSignInEnabled: false,
  dictationEnabled: true,
  wakeWordEnabled: false,
  passwordAutofillEnabled: true,
  passwordManagerIntroductionSeen: false,
  diagnosticsEnabled: false,
  /** Without a decision it is on exactly when there are secrets already. */
  secureStorageEnabled: false,
  browsingActivityEnabled: true,
});

export type SwitchPreference = keyof typeof SWITCH_PREFERENCES;

function matching(pattern: RegExp): (text: string) => string | undefined {
  return (text) => (pattern.test(text) ? text : undefined);
}

function grownGuidance(text: string, stored: string | null): string | undefined {
  try {
    return mergeGuidanceState(stored ?? '', text);
  } catch {
    return undefined;
  }
}
