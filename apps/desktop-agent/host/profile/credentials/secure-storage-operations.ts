import { randomUUID } from 'node:crypto';

import { codedError } from '#shared/coded-error.ts';
import type { SecureStorageRecoveryAction } from '#shared/processes/credentials.ts';
import type { Decrypted, Failure, FailureCode, Outcome, Secrets } from '#shell/types/index.ts';
import { isUnreadable, UNREADABLE } from './secure-storage-error.ts';

/** The system's protected storage. Any of these may have the system ask the person for permission. */
export interface SecureStorageOperations {
  encryptString(text: string): Promise<Uint8Array>;
  decryptString(sealed: Uint8Array): Promise<Decrypted>;
  /** Proves that it works, once, until something fails. For a person who is setting it up, never in passing. */
  verify(): Promise<{ readonly ready: true }>;
  /** Whether it can be expected to work. Asking touches nothing. */
  isReady(): boolean;
  state(): SecureStorageState;
  /** The person wants it again: what failed before counts no more. */
  forgetFailure(): void;
}

export type SecureStorageState = 'checking' | 'ready' | 'waiting_for_storage';

const CODES: Partial<Record<FailureCode, string>> = {
  denied: 'SECURE_STORAGE_DENIED',
  cancelled: 'SECURE_STORAGE_DENIED',
  unavailable: 'SECURE_STORAGE_UNAVAILABLE',
  unsupported: 'SECURE_STORAGE_UNAVAILABLE',
  gone: UNREADABLE,
};

export function createSecureStorageOperations(
  secrets: Secrets,
  platform: NodeJS.Platform = process.platform,
): SecureStorageOperations {
  // macOS asks once in the life of a process and keeps the answer.
  const secureStorageRecoveryAction: SecureStorageRecoveryAction =
    platform === 'darwin' ? 'restart' : 'retry';
  let verification: Promise<{ ready: true }> | undefined;
  let underWay = 0;
  let failing = false;
  let failures = 0;
  /** Whether there is a protected storage. Taken for granted until the system has said otherwise. */
  let hasBackend = true;
  let isBackendAsked = false;

  const encryptString = (text: string) => attempt(() => secrets.encrypt(text));
  const decryptString = (sealed: Uint8Array) => attempt(() => secrets.decrypt(sealed));

  async function attempt<Value>(operation: () => Promise<Outcome<Value>>): Promise<Value> {
    const failuresBefore = failures;
    underWay += 1;
    try {
      const outcome = await operation();
      if (!outcome.ok) throw failed(outcome);
      // A success that began before a failure says nothing about it.
      if (failures === failuresBefore) failing = false;
      return outcome.value;
    } catch (error) {
      if (!isUnreadable(error)) noteFailure();
      throw error;
    } finally {
      underWay -= 1;
    }
  }

  function verify(): Promise<{ ready: true }> {
    verification ??= checkOnce();
    verification.catch(forgetVerification);
    return verification;
  }

  async function checkOnce(): Promise<{ ready: true }> {
    const challenge = randomUUID();
    const { text } = await decryptString(await encryptString(challenge));
    if (text === challenge) return { ready: true };
    noteFailure();
    throw failed({ code: 'failed', message: 'Secure storage verification failed.' });
  }

  function isReady(): boolean {
    if (!isBackendAsked)
      void secrets.backend().then((backend) => {
        hasBackend = backend !== 'none';
      });
    isBackendAsked = true;
    return hasBackend && !failing;
  }

  function state(): SecureStorageState {
    if (underWay > 0) return 'checking';
    return isReady() ? 'ready' : 'waiting_for_storage';
  }

  function noteFailure(): void {
    failing = true;
    failures += 1;
    forgetVerification();
  }

  function failed({ code, message }: Pick<Failure, 'code' | 'message'>): Error {
    return codedError(CODES[code] ?? 'SECURE_STORAGE_FAILED', message, { secureStorageRecoveryAction });
  }

  function forgetVerification(): void {
    verification = undefined;
  }

  return Object.freeze({
    encryptString,
    decryptString,
    verify,
    isReady,
    state,
    forgetFailure() {
      failing = false;
    },
  } satisfies SecureStorageOperations);
}
