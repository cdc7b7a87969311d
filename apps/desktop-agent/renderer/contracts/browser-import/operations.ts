import type { ImportedBrowserData, ImportedProfile } from '#shared/browser-import/contract.ts';
import type { SavedApp } from '#shared/home/contract.ts';

/** How a browser's passwords come over: read after a question, or from a file that the person has exported. */
export type PasswordMode = 'direct' | 'csv';

export interface ImportOptions {
  readonly browserId?: string;
  readonly includePasswords?: boolean;
  readonly includeOpenTabs?: boolean;
  readonly passwordImportMode?: PasswordMode | null;
  readonly context?: 'preferences' | 'onboarding';
}

export interface PasswordOutcome {
  /** Null when the host gave no number. */
  readonly passwordImportedCount?: number | null;
  readonly passwordSkippedCount?: number;
  readonly passwordConflictCount?: number;
  readonly passwordImportCanceled?: boolean;
  readonly passwordImportIncomplete?: boolean;
  readonly passwordImportCode?: string | undefined;
  readonly passwordMessage?: string;
}

/** Passwords that the Preferences have imported, or tried to, as every window hears of them. */
export interface PasswordsImported {
  readonly browserId: string;
  readonly profileId: string;
  readonly result: PasswordOutcome;
}

/** What an import brought, without the addresses of the tabs that it opened. */
export interface ImportOutcome extends PasswordOutcome {
  readonly imported: { readonly bookmarks?: number; readonly history?: number; readonly openTabs?: number };
  readonly summary?: ImportedBrowserData['summary'];
  readonly savedApps?: readonly SavedApp[];
  readonly appsPending?: boolean;
  readonly warning?: string | undefined;
  readonly openTabsMessage?: string;
  readonly openTabsIncomplete?: boolean;
  /** The import stands, but the page doesn't show it yet. */
  readonly presentationWarning?: string;
}

/** What Preferences and the first run share. */
export interface BrowserImportOperations {
  /** Fails with words fit to show and, where there is one, a `reason`. */
  runProfileImport(profileId: string, options?: ImportOptions): Promise<ImportOutcome>;
  /** Never fails. */
  runPasswordImport(profileId: string, options?: ImportOptions): Promise<PasswordOutcome>;
  /** Greets the person by the name that their browser profile has. */
  updateChromeProfileIdentity(
    profile: Partial<Pick<ImportedProfile, 'displayName'>> | null | undefined,
  ): void;
}
