import { parseFloatingPlacement } from '../ask/floating-placement.ts';
import { normalizePendingBrowserSetup } from '../browser-import/pending-browser-setup.ts';
import { grownGuidance } from '../onboarding/guidance-state.ts';
import { normalizeThemeMode } from './theme-mode.ts';

/** What the host does with a text that a page stores. */
export interface UiPreference {
  /** What is stored for a page's text, given what is stored now; undefined refuses it. Any text when left out. */
  readonly accept?: (text: string, stored: string | null) => string | undefined;
  /** Every open window is told of a new value. */
  readonly announced?: true;
  /** The most characters that are kept: 120 when left out. */
  readonly longest?: number;
  /** Part of such a value would be worth nothing, so a longer one is refused and not cut. */
  readonly whole?: true;
  /** Nobody says so when the disk refuses it, so it holds at once and is written as soon as it can be. */
  readonly heldUntilWritten?: true;
}

/**
 * The person's small choices that our pages may read and write, by the keys under which each profile stores them.
 * The host's own switches stand in the `preferences` of its areas.
 */
export const UI_PREFERENCES = {
  themeMode: { accept: normalizeThemeMode },
  betaFeaturesEnabled: {},
  /** How large Home and tasks are drawn; 1 is their own size. */
  contentZoom: { heldUntilWritten: true, accept: matching(/^(?:[01](?:\.\d\d?)?|2)$/) },

  sidebarCollapsed: { heldUntilWritten: true },
  sidebarHidden: { heldUntilWritten: true },
  sidebarWidth: { heldUntilWritten: true },
  sidebarPosition: { accept: matching(/^(?:left|top)$/), announced: true },
  sidebarLayoutVersion: {},
  topAppsVisibleSlots: { accept: matching(/^(?:[1-9]|1\d|20)$/), announced: true },

  /** Whether Ask is open, for each place that has it. */
  browserAssistantOpen: { heldUntilWritten: true, longest: 100_000, whole: true },
  askPanelPosition: { accept: matching(/^(?:left|right)$/), announced: true },
  askPanelLayout: { accept: matching(/^(?:docked|floating)$/), announced: true },
  askPanelTransparency: { accept: matching(/^(?:\d|[1-4]\d|50)$/), announced: true },
  /** The empty text forgets it. */
  askFloatingPlacement: {
    accept: (text) => (text === '' || parseFloatingPlacement(text) ? text : undefined),
    longest: 512,
    whole: true,
  },
  askIntroductionSeen: { heldUntilWritten: true, announced: true },

  onboardingState: { announced: true },
  onboardingTourState: {},
  contextualGuidanceState: {
    heldUntilWritten: true,
    accept: grownGuidance,
    announced: true,
    longest: 4_096,
    whole: true,
  },
  pendingBrowserSetup: {
    accept: normalizePendingBrowserSetup,
    announced: true,
    longest: 16_384,
    whole: true,
  },
  defaultBrowserPromptState: {},
  defaultBrowserRewardNotices: { longest: 100_000 },

  /** Left, top, width, height, and whether it was maximized. */
  firstWindowPlace: { heldUntilWritten: true, accept: matching(/^(?:-?\d{1,6},){2}(?:\d{1,6},){2}[01]$/) },
  lastWorkspaceTaskId: { heldUntilWritten: true },
  /** Whether Home stands in the first window's strip. */
  homeTab: { heldUntilWritten: true, accept: matching(/^(?:open|closed|minimized)$/) },
  /** The tasks in each window's strip. */
  openTaskTabs: { heldUntilWritten: true, longest: 100_000, whole: true },
  /** Those without a page that were closed by themselves, in whichever window. */
  closedConversations: { heldUntilWritten: true, longest: 100_000, whole: true },
  /** Where the tabs stood that were closed lately. */
  closedPlaces: { heldUntilWritten: true, longest: 100_000, whole: true },
  musicProvider: { heldUntilWritten: true },
  readingModePreferences: {},
  browsingTimeNoticeState: {},
} as const satisfies Record<string, UiPreference>;

export type UiPreferenceKey = keyof typeof UI_PREFERENCES;

/** The choices that a profile has made. */
export type UiPreferenceTexts = Readonly<Partial<Record<UiPreferenceKey, string>>>;

export function isUiPreferenceKey(key: unknown): key is UiPreferenceKey {
  return typeof key === 'string' && Object.hasOwn(UI_PREFERENCES, key);
}

/** Accepts the texts that match. */
function matching(pattern: RegExp): (text: string) => string | undefined {
  return (text) => (pattern.test(text) ? text : undefined);
}
