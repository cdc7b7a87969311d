import type { Outcome } from './outcome.ts';

/** Encrypts small texts so that only this person's account on this computer can read them again. */
export interface Secrets extends Sealing {
  /**
   * What protects them: the system's secret service, or a key in a file that only the person can read. `none` where
   * neither works. Looking never makes the system ask the person anything.
   */
  backend(): Promise<SecretsBackend>;
  /** By a key in a file alone: the system never asks the person anything. */
  readonly unasked: Sealing;
}

export interface Sealing {
  /** A failure is `denied` by the person, `unavailable` for now, or `failed`. */
  encrypt(text: string): Promise<Outcome<Uint8Array>>;
  decrypt(sealed: Uint8Array): Promise<Outcome<Decrypted>>;
}

export type SecretsBackend = 'secret-service' | 'keychain' | 'data-protection' | 'key-file' | 'none';

export interface Decrypted {
  readonly text: string;
  /** Sealed with an older key: encrypt it again and keep the new bytes. */
  readonly reencrypt: boolean;
}
