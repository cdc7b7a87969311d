/*
 * Types the features for preferences, the account and feedback by name only, since all of them are
 * `PendingFeature` and none has an interface of its own.
 */
import type { PendingFeature } from './pending-feature.ts';

/** Preferences, the account and feedback. */
export interface SettingsFeatures {
  settings: PendingFeature;
  settingsController: PendingFeature;
  settingsAsk: PendingFeature;
  accountRecovery: PendingFeature;
  secureStorageRecovery: PendingFeature;
  defaultBrowserRewards: PendingFeature;
  feedbackDialog: PendingFeature;
  feedbackFiles: PendingFeature;
}
