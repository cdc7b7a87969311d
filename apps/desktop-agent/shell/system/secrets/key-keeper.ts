import type { Outcome, SecretsBackend } from '../../types/index.ts';

/** Where the one key that seals all secrets is kept. */
export interface KeyKeeper {
  readonly backend: SecretsBackend;
  /** Begins every text sealed with this keeper's key. */
  readonly mark: number;
  /** Never makes the system ask the person anything. */
  isThere(): Promise<boolean>;
  /** Nothing when no key has been made yet. May make the system ask the person. */
  read(): Promise<Outcome<Buffer | undefined>>;
  /** Keeps a new key unless there is one by now; whoever needs it reads it back. */
  keep(key: Buffer): Promise<Outcome<undefined>>;
}

export const KEY_BYTES = 32;
