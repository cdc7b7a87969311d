import { randomUUID } from 'node:crypto';

import { codedError } from '#shared/coded-error.ts';
import type { SecureStorageRecoveryAction } from '#shared/processes/credentials.ts';
import type { Decrypted, Failure, FailureCode, Outcome, Secrets } from '#shell/types/index.ts';

/** The system's protected storage. Any of these may have the system ask the person for permission. */
export interface SecureStorageOperations {
  encryptString(text: string): Promise<Uint8Array>;
  decryptString(sealed: Uint8Array): Promise<Decrypted>;
  /** Proves that it works, once, until something fails. For a person who is setting it up, never in passing. */
  verify(): Promise<{ readonly ready: true }>;
}

const CODES: Partial<Record<FailureCode, string>> = {
  denied: 'SECURE_STORAGE_DENIED',
  cancelled: 'SECURE_STORAGE_DENIED',
  unavailable: 'SECURE_STORAGE_UNAVAILABLE',
  unsupported: 'SECURE_STORAGE_UNAVAILABLE',
};

export function createSecureStorageOperations(
  secrets: Secrets,
  platform: NodeJS.Platform = process.platform,
): SecureStorageOperations {
  // macOS asks once in the life of a process and keeps the answer.
  const secureStorageRecoveryAction: SecureStorageRecoveryAction =
    platform === 'darwin' ? 'restart' : 'retry';
  let verification: Promise<{ ready: true }> | undefined;

  const encryptString = async (text: string) => unwrap(await secrets.encrypt(text));
  const decryptString = async (sealed: Uint8Array) => unwrap(await secrets.decrypt(sealed));

  function verify(): Promise<{ ready: true }> {
    verification ??= checkOnce();
    verification.catch(forgetVerification);
    return verification;
  }

  async function checkOnce(): Promise<{ ready: true }> {
    const challenge = randomUUID();
    const { text } = await decryptString(await encryptString(challenge));
    if (text !== challenge) throw failed({ code: 'failed', message: 'Secure storage verification failed.' });
    return { ready: true };
  }

  function unwrap<Value>(outcome: Outcome<Value>): Value {
    if (outcome.ok) return outcome.value;
    forgetVerification();
    throw failed(outcome);
  }

  function failed({ code, message }: Pick<Failure, 'code' | 'message'>): Error {
    return codedError(CODES[code] ?? 'SECURE_STORAGE_FAILED', message, { secureStorageRecoveryAction });
  }

  function forgetVerification(): void {
    verification = undefined;
  }

  return Object.freeze({ encryptString, decryptString, verify });
}
