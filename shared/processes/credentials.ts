/** Everything a secret can be stored for. */
export const SECURE_CREDENTIAL_SERVICES = Object.freeze([
  'external_integrations',
  'github',
  'gmail',
  'google_calendar',
  'google_drive',
  'google_workspace',
  'orvan_broker',
  'orvan_broker_local',
  'jira',
  'spotify',
  'stripe',
  'told_secrets',
  'website_passwords',
  'whatsapp',
  'youtube_music',
] as const);
export type CredentialService = (typeof SECURE_CREDENTIAL_SERVICES)[number];

/** Stored once for the installation; every other service belongs to one local profile. */
export const GLOBAL_SECURE_CREDENTIAL_SERVICES: ReadonlySet<string> = new Set<CredentialService>([
  'orvan_broker',
]);

/** Value of `ORVAN_SECURE_CREDENTIAL_STORE` that tells the runtime to keep its secrets through the host. */
export const HOST_CREDENTIAL_STORE = 'host';

export type CredentialOperation =
  'get' | 'has' | 'set' | 'delete' | 'setup-status' | 'setup-enable' | 'setup-verify';

export type CredentialErrorCode =
  | 'SECURE_STORAGE_STARTING'
  | 'SECURE_STORAGE_SETUP_REQUIRED'
  | 'SECURE_STORAGE_UNAVAILABLE'
  | 'SECURE_STORAGE_DENIED'
  | 'SECURE_STORAGE_FAILED'
  /** The disk or the folder refused, and `error` says what the person can do about it. */
  | 'SECURE_STORAGE_DISK';

/** Whether the system has refused its protected storage, so that the user can do something about it there. */
export const isStorageRefusal = (code: string): boolean =>
  /^SECURE_STORAGE_(?:SETUP_REQUIRED|DENIED|UNAVAILABLE|FAILED)$/.test(code);

/** What the user can do after the protected storage failed. */
export type SecureStorageRecoveryAction = 'restart' | 'retry';

export interface SecureStorageSetupStatus {
  readonly enabled: boolean;
  readonly interrupted?: true;
  readonly secureStorageRecoveryAction?: SecureStorageRecoveryAction;
}

export interface CredentialFailure {
  readonly ok: false;
  readonly code: CredentialErrorCode;
  /** Fit to show. */
  readonly error: string;
  readonly retryable: boolean;
  readonly secureStorageRecoveryAction?: SecureStorageRecoveryAction;
  /** A redacted report of the failed native operation; only for the hosted account's credential. */
  readonly nativeDiagnostic?: unknown;
}

export interface CredentialSuccess {
  readonly ok: true;
  /** get: the value or null; has: a boolean; setup-status and setup-enable: the status; setup-verify: `{ ready: true }`. */
  readonly value?: unknown;
  /** The stored secret no longer decrypts to a value; it stays where it is. */
  readonly credentialInvalid?: true;
}

export type CredentialAnswer = CredentialSuccess | CredentialFailure;
