import type { AccountFailure, AccountStatus, SentVerification } from '#shared/settings/account.ts';
import type { PreferencesRoute } from '#shared/tabs/internal-documents.ts';
import type { FeedbackDialogFeature } from './feedback-dialog.ts';

/** Preferences, the account and feedback. */
export interface SettingsContract {
  features: {
    settings: SettingsFeature;
    accountIdentity: AccountIdentityFeature;
    accountRecovery: { open(): void };
    secureStorageRecovery: SecureStorageRecoveryFeature;
    feedbackDialog: FeedbackDialogFeature;
  };
  surfaces: {
    /** The profile button, and the menu that it opens. */
    'control-center':
      | 'profile-menu-button'
      | 'workspace-profile-name'
      | 'control-center-profile-name'
      | ProfileMenuItem;
  };
}

export type ProfileMenuItem =
  | 'profile-account'
  | 'profile-agents'
  | 'profile-appearance'
  | 'profile-audit'
  | 'profile-chrome-import'
  | 'profile-documents'
  | 'profile-insights'
  | 'profile-integrations'
  | 'profile-invite-friends'
  | 'profile-notes'
  | 'profile-passwords'
  | 'profile-send-feedback'
  | 'profile-settings'
  | 'profile-workflows';

export interface SettingsFeature {
  /** Says what the items of the profile menu and of the Preferences navigation do. */
  configure(actions: SettingsActions): void;
  /** The route that this Preferences document shows now. */
  showRoute(route: PreferencesRoute, section: string): void;
}

export interface SettingsActions {
  openRoute(route: PreferencesRoute): unknown;
  openAccount(): unknown;
  closeProfileMenu(): void;
}

/** Where the person was when they were asked for their address. */
export type VerificationSource = 'account' | 'onboarding' | 'ai_usage' | 'agent_submission';

export interface AccountIdentityFeature {
  /**
   * The account as the service tells it; null when it cannot be loaded. Another identity than the last raises
   * `orvan:account-changed` on the window.
   */
  load(): Promise<AccountStatus | null>;
  /** Leads to what the account lacks: its access, or a verified address. */
  beginChange(options?: { readonly source?: VerificationSource }): Promise<void>;
  /** Fails with an error that carries an `AccountFailure`. */
  requestVerification(email: string): Promise<SentVerification>;
}

export interface SecureStorageRecoveryFeature {
  isFailure(failure: AccountFailure | null | undefined): boolean;
  /** Offers another try or a restart. True when the caller should repeat its action now. */
  recover(failure: AccountFailure): Promise<boolean>;
}
