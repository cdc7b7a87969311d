import type { AreaContract, Done, Ok } from '../contracts/area-contract.ts';
import type { VaultAnswer } from './vault.ts';

export interface PasswordsContract extends AreaContract {
  methods: {
    getPasswordManagerStatus(): PasswordManagerStatus;
    openPasswordManager(): Done | PasswordManagerUnavailable;
    /** Shows the question again whether to save the sign-in that was just made in the selected tab. */
    reviewPendingPassword(): Done | PasswordManagerUnavailable;
    /** Saving and filling, on or off. */
    setPasswordAutofillEnabled(enabled: boolean): Ok<{ enabled: boolean }> | PasswordManagerUnavailable;
    /** Asks the person, then takes over what another browser has saved for one of its profiles. */
    importChromePasswords(
      profileId: string,
      context: 'onboarding' | 'preferences',
      browserId: string,
    ): PasswordImportAnswer;
    /** Takes over a file that the person exported from another browser and now chooses. */
    importBrowserPasswordCsv(): PasswordImportAnswer;
    /** Takes over such a file on macOS, which is also how Safari's passwords come along. */
    importSafariPasswords(): PasswordImportAnswer | PasswordManagerUnavailable;
    // The owner of the device confirms each of these.
    deleteWebsitePassword(origin: string, username: string): VaultAnswer | PasswordManagerUnavailable;
    /**
     * Changes a saved sign-in. `previousUsername` names the account that gets the password and, if it differs, the
     * username.
     */
    updateWebsitePassword(account: {
      readonly origin: string;
      readonly previousUsername: string;
      readonly username: string;
      readonly password: string;
    }): VaultAnswer | PasswordManagerUnavailable;
    /** Forgets on which websites no password is to be saved: it may be offered on all of them again. */
    resetPasswordSaveExceptions(): VaultAnswer | PasswordManagerUnavailable;
  };
  events: {
    /** Whether the person could have the last sign-in of a tab saved. */
    passwordWaiting: { readonly tabId: string; readonly isWaiting: boolean };
  };
}

export type PasswordImportAnswer =
  | Ok<{
      imported: number;
      replaced: number;
      skipped: number;
      /** The hosts of what was skipped, as far as they are known. */
      skippedSites?: readonly string[];
      total: number;
      conflicts?: number;
    }>
  | {
      readonly ok: false;
      /** The person declined, or has left the page that asked. */
      readonly canceled?: boolean;
      readonly code?: string;
      /** Fit to show. */
      readonly error?: string;
    };

/** What every password method answers in a build without a Password Manager. */
export interface PasswordManagerUnavailable {
  readonly ok: false;
  readonly available: false;
  readonly enabled: false;
  readonly plannedRelease: string;
}

/** Said where no system keyring is in use: any program of the same person can open the passwords. */
export const FILE_PROTECTION_ONLY = 'Protected by this computer’s file permissions only';

export interface PasswordManagerStatus extends Partial<PasswordImportStatus> {
  /** This build has a Password Manager. */
  readonly enabled?: boolean;
  /** The system's protected storage can be used. */
  readonly available: boolean;
  /** The key lies beside the passwords. */
  readonly fileProtectionOnly?: boolean;
  readonly autofillEnabled: boolean;
  readonly savedCount: number;
  readonly savedPasswords: readonly SavedPasswordEntry[];
  readonly neverSaveCount?: number;
  readonly csvImportAvailable?: boolean;
  /** Only in a build without a Password Manager. */
  readonly plannedRelease?: string;
}

export interface SavedPasswordEntry {
  readonly id: string;
  readonly origin: string;
  readonly username: string;
}

export interface PasswordImportStatus {
  /** The ways that are offered, by browser. */
  readonly browserPasswordImports: Readonly<Record<string, 'direct' | 'csv'>>;
  readonly directChromeImportAvailable: boolean;
  readonly safariPasswordImportAvailable: boolean;
  readonly passwordImportState: 'unavailable' | 'checking' | 'ready' | 'waiting_for_storage';
}
