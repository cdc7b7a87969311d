import { storageTrouble } from '#common/storage/storage-trouble.ts';
import { errorCode, errorMessage } from '#shared/coded-error.ts';
import type { CredentialErrorCode } from '#shared/processes/credentials.ts';

export interface SecureStorageFailure {
  readonly code: Extract<
    CredentialErrorCode,
    'SECURE_STORAGE_UNAVAILABLE' | 'SECURE_STORAGE_DENIED' | 'SECURE_STORAGE_FAILED' | 'SECURE_STORAGE_DISK'
  >;
  readonly retryable: boolean;
  readonly error: string;
}

/** The code of what nobody can open any more: it is damaged, or its key is gone. The storage itself works. */
export const UNREADABLE = 'SECURE_STORAGE_UNREADABLE';

export const isUnreadable = (error: unknown): boolean => errorCode(error) === UNREADABLE;

const UNAVAILABLE = /(?:secure storage|keychain).*(?:unavailable|not available|unsupported)/is;
const DENIED = /denied|cancelled|canceled|not allowed|authorization failed/i;

/** The few kinds of failure that other processes tell apart. */
export function classifySecureStorageError(cause: unknown): SecureStorageFailure {
  const trouble = storageTrouble(cause);
  if (trouble) return { code: 'SECURE_STORAGE_DISK', retryable: true, error: trouble };
  const told = errorMessage(cause) || (cause instanceof Error ? '' : String(cause ?? ''));
  const error = told || 'Secure credential storage failed.';
  const code = errorCode(cause).toUpperCase();
  if (code.includes('UNAVAILABLE') || UNAVAILABLE.test(error)) {
    return { code: 'SECURE_STORAGE_UNAVAILABLE', retryable: false, error };
  }
  if (code.includes('DENIED') || code.includes('CANCEL') || DENIED.test(error)) {
    return { code: 'SECURE_STORAGE_DENIED', retryable: true, error };
  }
  return { code: 'SECURE_STORAGE_FAILED', retryable: true, error };
}
