import type { ShownPage } from '../tabs/pages/operations.ts';

/** Saved passwords. */
export interface PasswordsContract {
  features: {
    passwordButton: PasswordButtonFeature;
  };
}

/** The key in the address box. */
export interface PasswordButtonFeature {
  setPage(page: ShownPage): void;
}
