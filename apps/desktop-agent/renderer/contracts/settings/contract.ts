import type { PendingFeature } from '../pending.ts';

/** Preferences, the account and feedback. */
export interface SettingsContract {
  features: {
    settings: PendingFeature;
    settingsController: PendingFeature;
    settingsAsk: PendingFeature;
    preferencesRouter: PendingFeature;
    accountRecovery: PendingFeature;
    secureStorageRecovery: PendingFeature;
    defaultBrowserRewards: PendingFeature;
    feedbackDialog: PendingFeature;
    feedbackFiles: PendingFeature;
  };
  surfaces: {
    settings: string;
  };
}
