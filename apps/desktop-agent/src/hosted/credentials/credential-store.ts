import { errorMessage } from '#shared/coded-error.ts';
import type { CredentialService, SecureStorageSetupStatus } from '#shared/processes/credentials.ts';
import { runtimeLog } from '../../runtime/runtime-log.ts';

/** Where the secrets are kept. What it hands out belongs to the caller. */
export interface CredentialStore {
  /** Null when there is none, or none that can be read. */
  get(service: CredentialService): Promise<unknown>;
  has(service: CredentialService): Promise<boolean>;
  /** A JSON value. */
  set(service: CredentialService, value: unknown): Promise<void>;
  delete(service: CredentialService): Promise<void>;
  /** Something is stored, but it no longer decrypts to a secret. Known once it was read. */
  isUnreadable(service: CredentialService): boolean;
  readonly setup: SecureStorageSetup;
}

/** The user's consent to the system's protected storage. */
export interface SecureStorageSetup {
  status(): Promise<SecureStorageSetupStatus>;
  /** May show the system's own prompt. */
  enable(): Promise<SecureStorageSetupStatus>;
  /** Proves that the storage works, which may show the system's own prompt. */
  verify(): Promise<void>;
}

export function warnOfFailedRead(service: CredentialService, error: unknown): void {
  runtimeLog.warn('credentials:get', `${service}: ${errorMessage(error)}`);
}
