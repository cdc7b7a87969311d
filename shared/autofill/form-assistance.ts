// The person's choices on help inside web forms: how they are stored in a profile, and what they add up to.
import { isPlainRecord } from '../bridge/bounded-value.ts';

export interface FormAssistanceSettings {
  /** All of them together: the others count only while it is on. */
  readonly enabled: boolean;
  readonly formFilling: boolean;
  readonly savedPasswordFilling: boolean;
  readonly documentUploads: boolean;
  readonly autoSignIn: boolean;
}

type Setting = keyof FormAssistanceSettings;

/** Each setting's preference, and what holds until the person decides. */
export const FORM_ASSISTANCE_KEYS = Object.freeze({
  enabled: ['formAssistanceEnabled', true],
  formFilling: ['formAutofillEnabled', true],
  savedPasswordFilling: ['passwordAutofillEnabled', true],
  documentUploads: ['documentUploadEnabled', true],
  autoSignIn: ['automaticSignInEnabled', false],
} as const satisfies Record<Setting, readonly [string, boolean]>);

type PreferenceKey = (typeof FORM_ASSISTANCE_KEYS)[Setting][0];
export type FormAssistancePatch = Partial<Record<PreferenceKey, boolean>>;

/** A profile's preferences, as far as they are read here. */
type StoredPreferences = { readonly [Key in PreferenceKey | 'passwordManagerIntroductionSeen']?: unknown };

/**
 * The settings of form assistance in a profile's preferences. Read from their file as they are, switches may be texts.
 */
export function formAssistanceSettings(stored: StoredPreferences = {}): FormAssistanceSettings {
  const settings = Object.entries(FORM_ASSISTANCE_KEYS).map(([setting, [key, initially]]) => {
    const value = Object.hasOwn(stored, key) ? stored[key] : initially;
    return [setting, value !== false && value !== 'false'];
  });
  return Object.fromEntries(settings) as unknown as FormAssistanceSettings;
}

/** The preferences that a page wants changed. Fails unless it names known settings, each on or off. */
export function formAssistancePatch(input: unknown): FormAssistancePatch {
  const changes = isPlainRecord(input) ? Object.entries(input) : [];
  const isKnown = ([setting, value]: [string, unknown]) =>
    Object.hasOwn(FORM_ASSISTANCE_KEYS, setting) && typeof value === 'boolean';
  if (changes.length === 0 || !changes.every(isKnown))
    throw new Error('Invalid form assistance preferences.');
  return Object.fromEntries(
    changes.map(([setting, value]) => [FORM_ASSISTANCE_KEYS[setting as Setting][0], value]),
  );
}

/** What the Password Manager may do in websites. */
export function websitePasswordPolicy(stored: StoredPreferences, available = true) {
  const settings = formAssistanceSettings(stored);
  const enabled = available && settings.enabled && settings.savedPasswordFilling;
  return {
    enabled,
    autoSignIn: enabled && settings.autoSignIn,
    /** Nobody has told the person of it yet. */
    offerSetup: enabled && stored.passwordManagerIntroductionSeen !== true,
  };
}
