import type { AreaContract, Done } from '../contracts/area-contract.ts';

export interface PasswordsContract extends AreaContract {
  methods: {
    getPasswordManagerStatus(): PasswordManagerStatus;
    openPasswordManager(): Done;
  };
}

export interface PasswordManagerStatus {
  /** This build has a Password Manager. */
  readonly enabled: boolean;
  /** The system's protected storage can be used. */
  readonly available: boolean;
  readonly savedCount: number;
}
