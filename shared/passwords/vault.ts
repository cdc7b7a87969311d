// What the Password Manager page and the host say to each other.
import type { PasswordImportAnswer } from './contract.ts';

/** The page's only way to the host. */
export interface PasswordVaultApi {
  call<Action extends VaultAction>(
    action: Action,
    input?: PasswordVaultActions[Action]['input'],
  ): Promise<VaultAnswer<PasswordVaultActions[Action]['result']>>;
}

export const PASSWORD_VAULT_CHANNEL = 'orvan-password-vault:call';

export type VaultAction = keyof PasswordVaultActions;

/** A refusal without an error and without `canceled` has no words of its own. */
export type VaultAnswer<Result = object> =
  | ({ readonly ok: true } & Result)
  | { readonly ok: false; readonly error?: string; readonly canceled?: boolean; readonly code?: string };

/** A saved login or, with `draftId`, a generated password that no account is known for yet. */
export interface VaultAccount {
  readonly origin: string;
  readonly username: string;
  readonly draftId?: string | undefined;
}

/** One saved record without its password. A website where nothing is to be saved has no username. */
export interface PasswordVaultEntry extends Omit<VaultAccount, 'username'> {
  readonly username?: string;
  readonly neverSave: boolean;
  readonly generatedDraft?: true;
}

/** A profile of another browser, from which passwords can be taken over. */
export interface VaultImportProfile {
  readonly id: string;
  readonly name: string;
  readonly displayName: string;
  readonly email: string;
}

export interface PasswordVaultSettings {
  readonly autofillEnabled: boolean;
  readonly directChromeImportAvailable: boolean;
  readonly csvImportAvailable: boolean;
  readonly fileProtectionOnly?: boolean;
  readonly profiles: readonly VaultImportProfile[];
}

interface NewPassword {
  readonly origin: string;
  readonly username: string;
  readonly password: string;
  /** The account that it belongs to so far; without it the account is a new one. */
  readonly previousUsername?: string;
}

type Done = object;
type Imported = Omit<Extract<PasswordImportAnswer, { ok: true }>, 'ok'>;

export interface PasswordVaultActions {
  list: { input: object; result: { readonly records: readonly PasswordVaultEntry[] } };
  settings: { input: object; result: PasswordVaultSettings };
  'set-autofill': { input: { readonly enabled: boolean }; result: Done };
  generate: { input: object; result: { readonly password: string } };
  'import-csv': { input: object; result: Imported };
  import: { input: { readonly profileId: string }; result: Imported };

  // The owner of the device confirms each of these.
  reveal: { input: VaultAccount; result: { readonly password: string } };
  copy: { input: VaultAccount & { readonly field: 'username' | 'password' }; result: Done };
  save: { input: NewPassword; result: Done };
  rename: { input: Omit<NewPassword, 'password'>; result: Done };
  delete: { input: VaultAccount; result: Done };
  'delete-many': {
    input: { readonly records: readonly VaultAccount[] };
    result: { readonly deleted: number };
  };
  /** Passwords may be offered to be saved on this website again. */
  allow: { input: { readonly origin: string }; result: Done };
  'reset-exceptions': { input: object; result: Done };
  export: { input: object; result: Done };
  /** The accounts that share a password, in groups. */
  checkup: { input: object; result: { readonly groups: readonly (readonly VaultAccount[])[] } };

  // Of the page itself.
  /** The owner has to confirm the next reveal again. */
  lock: { input: object; result: Done };
  /** Opens a page of Preferences in this tab's place. */
  preferences: { input: { readonly route: string }; result: Done };
}
