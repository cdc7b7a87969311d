import type { None } from '../pending.ts';

/** Saved passwords. */
export interface PasswordsContract {
  features: None;
}
