import type { AccountStatus, SentVerification } from '#shared/settings/account.ts';
import type { OnboardingDiscoverySource } from '#shared/text/onboarding-discovery-sources.ts';
import type {
  OnboardingImportResult,
  OnboardingImportSelection,
  OnboardingImportStatus,
  PasswordRetryResult,
} from '../browser-import/onboarding-import.ts';

/** What the welcome dialog works with. */
export interface WelcomeServices {
  loadImport?(): Promise<OnboardingImportStatus>;
  startImport?(selection: OnboardingImportSelection): Promise<OnboardingImportResult>;
  retryPasswords?(selection: OnboardingImportSelection): Promise<PasswordRetryResult>;
  loadAccount?(): Promise<AccountStatus | null>;
  requestVerification?(email: string): Promise<SentVerification>;
  /** Takes up an invitation. Fails with words fit to show. */
  claimReferral?(code: string): Promise<unknown>;
  loadDiscoverySource?(): Promise<unknown>;
  saveDiscoverySource?(source: OnboardingDiscoverySource): Promise<unknown>;
}

/** The first thing that a new person sees. It also goes on with imports that were left, at every start of the page. */
export interface OnboardingWelcomeFeature {
  configure(services: WelcomeServices): void;
}

/** What `capability-carousel:finish` says, sent from the dialog's root: the person has gone on. */
export interface WelcomeFinish {
  readonly skipGuidedTour?: boolean;
  /** Begins what the person has chosen, in the background. */
  readonly startSetup?: () => unknown;
  /** Keeps it for later instead. */
  readonly keepSetup?: () => unknown;
}
