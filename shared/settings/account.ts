/** The account as the user sees it. */
export interface AccountStatus {
  readonly connected: boolean;
  /** Only a code from the user's mail brings the account back. */
  readonly recoveryRequired: boolean;
  readonly primaryEmail: string | null;
  readonly verified: boolean;
  readonly verificationMethod: unknown;
  /** What verifying the address brings, in the service's words. */
  readonly benefits: { readonly [Name in (typeof ACCOUNT_BENEFITS)[number]]?: string } | null;
  /** An address that the user could verify at once, being signed in to it here. */
  readonly candidateEmail: string | null;
  readonly candidateAvailable: boolean;
  readonly candidateUpdatedAt: unknown;
}

export const ACCOUNT_BENEFITS = [
  'verificationSummary',
  'candidateVerificationSummary',
  'verificationBenefit',
] as const;

/** The account answered after all, or a code is on its way to the account's address. */
export type RecoveryRequest =
  { readonly connected: true } | { readonly challengeId: unknown; readonly expiresAt: unknown };

/** Why a device could not get its access, as far as the person is shown it. */
export interface EnrollmentReport {
  readonly stage?: unknown;
  readonly enrollmentHttpStatus?: unknown;
  readonly clientRequestId?: unknown;
}

/** A failure to reach the account, with what helps to get past it. */
export interface AccountFailure {
  readonly error?: string;
  readonly code?: string | null;
  readonly reason?: string | null;
  readonly secureStorageRecoveryAction?: string | null;
  /** Only in builds that ask for such reports. */
  readonly enrollmentDebug?: { readonly first?: EnrollmentReport; readonly current?: EnrollmentReport };
}

/** What the service says of a verification link. */
export interface SentVerification {
  readonly linkLifetimeText?: unknown;
  /** The file in which the link lies: a service on this machine sends no mail. */
  readonly savedIn?: unknown;
}
