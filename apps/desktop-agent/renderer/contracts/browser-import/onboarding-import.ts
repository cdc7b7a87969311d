import type { BrowserImportStatus, ImportableProfile } from '#shared/browser-import/contract.ts';
import type { ApiGlobal } from '../globals/api.ts';
import type { BrowserImportOperations, PasswordMode, PasswordOutcome } from './operations.ts';

/** What the first run can bring over from other browsers. */
export interface OnboardingImportStatus extends Partial<BrowserImportStatus> {
  readonly passwordImportAvailable: boolean;
  readonly safariPasswordImportAvailable: boolean;
  readonly browserPasswordImports: Readonly<Record<string, PasswordMode>>;
  /** Of Chrome: whether there is a profile to import, or one that was imported already. */
  readonly canImport?: boolean;
  readonly completed?: boolean;
  readonly profiles?: readonly ImportableProfile[];
  readonly selectedProfileId?: string;
  readonly message: string;
}

export interface OnboardingImportSelection {
  readonly browserId: string;
  readonly profileId: string;
  readonly includePasswords?: boolean;
  readonly includeOpenTabs?: boolean;
  /** `csv` also for a browser whose passwords could be read directly. */
  readonly passwordImportMode?: PasswordMode;
}

export interface OnboardingImportResult {
  readonly ok: boolean;
  readonly message: string;
  /** Of a failure. */
  readonly reason?: string;
  readonly bookmarkCount?: number;
  readonly openTabCount?: number;
  readonly openTabsMessage?: string;
  readonly savedAppCount?: number;
  readonly appsPending?: boolean;
  readonly warning?: string;
  readonly presentationWarning?: string;
  readonly passwordImportIncomplete?: boolean;
  readonly needsAttention?: boolean;
}

export type PasswordRetryResult = PasswordOutcome & { readonly passwordImportMessage?: string | undefined };

/** Importing as the first run does it. */
export interface OnboardingImport {
  /** Fails with words fit to show. */
  loadOnboardingChromeImport(): Promise<OnboardingImportStatus>;
  /** Never fails. */
  importChromeProfileForOnboarding(selection: OnboardingImportSelection): Promise<OnboardingImportResult>;
  /** Without a selection: the passwords of the last import. */
  retryOnboardingPasswords(selection?: OnboardingImportSelection): Promise<PasswordRetryResult>;
}

export interface ChromeImportOnboardingFeature {
  init(parts: {
    readonly apiRequest: ApiGlobal['request'];
    readonly chromeImport: BrowserImportOperations;
  }): OnboardingImport;
}
